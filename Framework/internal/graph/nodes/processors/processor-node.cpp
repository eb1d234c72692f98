/*
 * Holds the graph node for work done by a callback, and works out which pixels that callback reads
 * and in which formats. append_to_tree strips edges that can't matter, builds the node, whose
 * constructor settles the formats left open, and then puts a sample mode node over inputs whose
 * format doesn't match. Region queries go from parts_of through regions_of to regions_of_child,
 * which turns the answers into what the child has to deliver.
 */
#include "graph/nodes/processors/processor-node.h"

#include <algorithm>

#include "core/hash.h"
#include "core/print.h"
#include "core/settings.h"
#include "format/pass-format.h"
#include "graph/append.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/sample-mode-node.h"

namespace VL {

// Cuts a region into squares, row by row, from the lowest on.
static LXRectArray squares_of(const LXRect& region, double side) {
  // A side of 4096 cuts 10000 x 5000 into six: widths of 4096, 4096 and 1808, heights of 4096 and
  // 904. An empty region gives no squares.
  LXRectArray squares;
  for (double y = 0; y < region.height; y += side)
    for (double x = 0; x < region.width; x += side)
      squares.push_back(
          {region.x + x, region.y + y, std::min(side, region.width - x), std::min(side, region.height - y)});
  return squares;
}

LXRectArray Processor::parts_of(int32_t input, const LXRect& output) const {
  LXRectArray read = regions ? regions(input, output) : LXRectArray{output};
  if (!joinsParts || LXRectIsEmpty(output)) return read;
  // Only the first rectangle is used when parts are joined, so the callback must return at least
  // one for an output that isn't empty.
  if (input == 0) return squares_of(read.front(), partSide);
  // Repeating the rectangle keeps the lists of all inputs equally long, so that entry n of each
  // belongs to part n.
  return LXRectArray(parts_of(0, output).size(), read.front());  // each part reads all of the other inputs
}

LXRectArray Processor::regions_of(int32_t input, const LXRect& output) const {
  LXRectArray read = parts_of(input, output);
  // The reading describes input 0 alone. It can move the region, cut it at a window, or lead it
  // through a processor that runs first.
  if (input == 0)
    for (LXRect& r : read) r = reading.region_of_node(r);
  return read;
}

// Regions that lie apart give one rectangle that also covers the gap between them; regions_of
// keeps them separate.
LXRect Processor::region_of(int32_t input, const LXRect& output) const {
  LXRect all = LXRectNull;
  for (const LXRect& r : regions_of(input, output)) all = LXRectUnion(all, r);
  return all;
}

// An unknown digest adds just 0 here. ProcessorNode::add_args_to_hash then adds the frame and the
// node's index to keep such results apart.
void Processor::add_to_hash(XXHashHelper& hash) const {
  hash.addstr(name);
  hash.add(argumentsDigest);
  for (const PixelFormat f : inputFormats) hash.add(f);
  hash.add(outputFormat);
  for (const bool flag : inputsAllowSRGB) hash.add(uint32_t{flag});
  for (const bool flag :
       {outputAllowsSRGB, alphaOne, allowsCompressed, canOutputLossyCompressed, canReduceOutputChannels,
        allowsPartialOutputRegion, synchronizeInputs, readsSources, suppliesEdges})
    hash.add(uint32_t{flag});
}

// The input without a clamp or crop that the processor would not see.
static Ref<Node> without_needless_edge(Ref<Node> input, const LXRect& read) {
  // A clamp changes only pixels outside its rectangle, so it has no effect if everything that is
  // read lies inside.
  if (const auto* clamp = object_cast<ClampNode>(input.get()); clamp && LXRectContainsRect(clamp->rect(), read))
    return adopt_child(*clamp);
  // A crop is dropped only directly above another processor; above other nodes it stays, even if
  // nothing outside it is read.
  if (const auto* crop = object_cast<CropNode>(input.get());
      crop && ProcessorNode::from(crop->child(0)) && LXRectContainsRect(crop->extent(), read))
    return adopt_child(*crop);
  return input;
}

// Whether another processor writes the input, in a format that this one doesn't read.
static bool needs_conversion(const Processor& reader, size_t i, const Node* input) {
  while (input->type() == Type::NoopNode) input = input->child(0);
  // Reading any format is not enough: the input must also be allowed to come as sRGB, or a
  // differing format still needs the conversion.
  const bool takesAny = reader.readsSources && reader.inputAllowsSRGB(i);
  return ProcessorNode::from(input) && !takesAny && input->output_format() != reader.inputFormat(i);
}

Ref<Node> ProcessorNode::append_to_tree(std::vector<Ref<Node>> inputs, Processor processor, const LXRect& extent,
                                        PixelFormat working) {
  // The regions are asked for while the processor is still here; the next step moves it into the
  // node.
  for (size_t i = 0; i < inputs.size(); ++i)
    inputs[i] = without_needless_edge(std::move(inputs[i]), processor.region_of(static_cast<int32_t>(i), extent));
  const auto node = make<ProcessorNode>(std::move(inputs), std::move(processor), extent, working);
  // This has to follow the construction, which replaces Nil input formats by real ones. If the
  // child writes RGBAh and this processor reads RGBA8, a point-sampling node goes between them.
  for (int32_t i = 0; i < node->child_count(); ++i)
    if (needs_conversion(node->processor(), static_cast<size_t>(i), node->child(i)))
      node->set_child(SampleModeNode::append_to_tree(Ref<Node>(node->child(i)), SampleMode::Point), i);
  return node;
}

namespace {

PixelFormat format_for_input(const Node& input, bool canReduce, PixelFormat working) {
  if (!canReduce || (!input.output_is_r() && !input.output_is_rg())) return working;
  // An input of one or two channels keeps its own format if that is known; otherwise the working
  // format is narrowed to as many channels.
  if (const PixelFormat own = input.output_format(); own != kVLFormatNil) return own;
  return format_with_channels(working, input.output_is_r() ? 1 : 2);
}

}  // namespace

// Input formats are settled before the output format, which may depend on that of input 0. Formats
// that the processor names are kept.
ProcessorNode::ProcessorNode(std::vector<Ref<Node>> inputs, Processor processor, const LXRect& extent,
                             PixelFormat working)
    : NodeWithChildren(std::move(inputs)), processor_(std::move(processor)), extent_(extent) {
  Processor& p = processor_;
  p.inputFormats.resize(children_.size());
  for (size_t i = 0; i < children_.size(); ++i)
    if (p.inputFormats[i] == kVLFormatNil) {
      // Only input 0 of a processor that reads sources may get a format other than the working one
      // to avoid loss.
      const bool takesAny = i == 0 && p.readsSources;
      p.inputFormats[i] = format_for_input(*children_[i], p.canReduceOutputChannels,
                                           takesAny ? children_[i]->format_without_loss(working) : working);
    }
  if (p.outputFormat == kVLFormatNil) {
    // Nil counts as neither one nor two channels, so a processor that can't reduce gets the
    // working format. With a one-channel input 0, one that can reduce gets the one-channel variant
    // of the working format.
    const PixelFormat first = p.canReduceOutputChannels ? p.inputFormat(0) : kVLFormatNil;
    p.outputFormat = format_is_r(first)    ? format_with_channels(working, 1)
                     : format_is_rg(first) ? format_with_channels(working, 2)
                                           : working;
  }
  // A known format without alpha makes the output opaque. Nil proves nothing, so then the given
  // flag stands.
  p.alphaOne |= p.outputFormat != kVLFormatNil && !format_has_alpha(p.outputFormat);
}

LXRectArray ProcessorNode::regions_of_child(const LXRect& rect, int32_t i) const {
  const Node* input = child(i);
  if (!input || LXRectIsEmpty(rect)) return {LXRectNull};
  LXRectArray regions = processor_.regions_of(i, rect);
  // Rectangles are replaced but never removed, so their positions still match the parts of the
  // other inputs.
  for (LXRect& r : regions) {
    if (LXRectIsEmpty(r)) r = LXRectNull;
    if (LXRectIsNull(r) || LXRectIsInfinite(r)) continue;
    const auto* below = from(input);
    // A child that can't render partially computes its full extent anyway, so that is what is
    // requested of it.
    if (below && below->makes_whole_extent()) r = below->extent();
    r = pixels_around(r);
  }
  return regions;
}

void ProcessorNode::add_args_to_hash(XXHashHelper& hash, uint64_t frame) const {
  processor_.add_to_hash(hash);
  // Adding the frame keeps a result from being taken for that of another frame, if its arguments
  // are unknown or it must run each time.
  if (!processor_.argumentsDigest || processor_.hasEffects) hash.add(frame);
  if (!processor_.argumentsDigest) hash.add(index());  // a frame may have two processors of one name
  if (processor_.readsSources) processor_.reading.add_to_hash(hash);
}

void ProcessorNode::print_for_graph_core(FILE* f, const NodeText& how) const {
  const char* gap = how.compact ? " " : "\n";
  fprintf(f, "processor %s", processor_.name);
  if (!how.compact && VL_GRAPHVIZ_INTERNAL())
    for (int32_t i = 0; i < child_count(); ++i) fprintf(f, "%s(%d)", i ? " " : gap, child(i)->index());
  if (processor_.argumentsDigest) fprintf(f, "%s%016llX", gap, processor_.argumentsDigest);
  if (output_format() != kVLFormatNil) fprintf(f, "%soutputFormat=%s", gap, name_for_format(output_format()));
  if (!allows_partial_output()) fprintf(f, "%snoPartialOutput", gap);
  if (processor_.canReduceOutputChannels) fprintf(f, "%scanReduceChannels", gap);
  if (processor_.allowsCompressed) fprintf(f, "%ssupportsCompressed", gap);
}

void ProcessorNode::release_resources() {
  set_callback(nullptr);
  // From here on, parts_of takes the output rectangle itself as the region read.
  set_roi_callback(nullptr);
}

// Answers only while the output format is open: the channel count is then that of input 0. That
// input must be infinite, since alpha_one() takes one or two channels to mean an opaque result.
const Node* ProcessorNode::channels_of() const {
  const Node* first = output_format() == kVLFormatNil && processor_.canReduceOutputChannels ? child(0) : nullptr;
  return first && LXRectIsInfinite(first->extent()) ? first : nullptr;
}
bool ProcessorNode::output_is_rg() const {
  return format_is_rg(output_format()) || (channels_of() && channels_of()->output_is_rg());
}
bool ProcessorNode::output_is_r() const {
  return format_is_r(output_format()) || (channels_of() && channels_of()->output_is_r());
}
bool ProcessorNode::output_is_luma() const { return format_is_luminance(output_format()) && alpha_one(); }
// 0 means that the format is unknown, 1 more than 8 bits per component, and -1 at most 8.
int32_t ProcessorNode::output_depth() const {
  if (output_format() <= 0) return 0;
  return format_bits_per_component(output_format()) > 8 ? 1 : -1;
}

}  // namespace VL
