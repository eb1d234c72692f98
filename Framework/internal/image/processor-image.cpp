#include "image/processor-image.h"

#include "core/hash.h"
#include "core/print.h"
#include "core/settings.h"
#include "device/context.h"
#include "graph/nodes/crop-node.h"
#include "graph/nodes/sample-mode-node.h"
#include "image/edge-pixels.h"
#include "image/image-to-node-map.h"
#include "image/processor-formats.h"

namespace VL {

static void resolve(PixelFormat& format, bool& allowsSRGB) {
  if (format != kVLFormatAllowSRGB) return;
  format = kVLFormatNil;
  allowsSRGB = true;
}

static Processor resolved(Processor p, size_t inputs) {
  p.inputFormats.resize(inputs);
  p.inputsAllowSRGB.resize(inputs);
  for (size_t i = 0; i < inputs; ++i) {
    bool allowsSRGB = p.inputsAllowSRGB[i] || (p.readsSources && p.inputFormats[i] == kVLFormatNil);
    resolve(p.inputFormats[i], allowsSRGB);
    p.inputsAllowSRGB[i] = allowsSRGB;
  }
  resolve(p.outputFormat, p.outputAllowsSRGB);
  p.outputAllowsSRGB |= p.readsSources && p.outputFormat == kVLFormatNil;
  p.alphaOne |= p.outputFormat != kVLFormatNil && !format_has_alpha(p.outputFormat);
  if (!inputs) {
    p.synchronizeInputs = false;
    p.regions = nullptr;
  }
  return p;
}

ProcessorImage::ProcessorImage(std::vector<Ref<Image>> inputs, const LXRect& extent, Processor processor)
    : ImageWithChildren(std::move(inputs)),
      processor_(resolved(std::move(processor), children_.size())),
      extent_(extent) {
  make_digests();
  if (!processor_.alphaOne) coveredArea_ = covered_area_over_children(*this, extent_, child_count());
}

LXRect ProcessorImage::region_of_child(const LXRect& rect, int32_t i) const {
  if (LXRectIsEmpty(rect)) return LXRectNull;
  const LXRect r = roi_of_child(rect, i);
  return LXRectIsEmpty(r) ? LXRectNull : pixels_around(r);
}

void ProcessorImage::add_args_to_hash(XXHashHelper& hash) const {
  hash.add(extent_);
  processor_.add_to_hash(hash);
}

// Without a digest of the arguments, processors of the same name can't be compared, so each image is unique.
void ProcessorImage::add_identity_to_hash(XXHashHelper& hash) const {
  if (!processor_.argumentsDigest) hash.add(index());
}

void ProcessorImage::print_for_graph_core(FILE* f, const NodeText& how) const {
  const Processor& p = processor_;
  const char* gap = how.compact ? " " : "\n  ";
  fprintf(f, "processor %s", p.name);
  if (!how.compact && VL_GRAPHVIZ_INTERNAL())
    for (int32_t i = 0; i < child_count(); ++i) fprintf(f, "%s(%d)", i ? " " : gap, child(i)->index());
  if (p.argumentsDigest) fprintf(f, "%s%016llX", how.compact ? ":" : "\n  argsDigest=", p.argumentsDigest);
  if (p.outputFormat != kVLFormatNil) fprintf(f, "%soutputFormat=%s", gap, name_for_format(p.outputFormat));
  if (!how.compact && child_count() == 1 && p.inputFormat(0) != kVLFormatNil)
    fprintf(f, "%sinputFormat=%s", gap, name_for_format(p.inputFormat(0)));
  if (!p.allowsPartialOutputRegion) fprintf(f, "%snoPartialOutput", gap);
  if (p.canReduceOutputChannels) fprintf(f, "%scanReduceChannels", gap);
  if (p.allowsCompressed) fprintf(f, "%ssupportsCompressed", gap);
}

// Makes an input an intermediate in format `f`. Sources get a pass that copies them. The output of another processor is
// handed over as it is, if format and row order match. An input with other readers is copied if `f` would lose some of
// its information.
static Ref<Node> input_node(Ref<Node> node, PixelFormat f, Context& context) {
  const Node* below = node.get();
  bool shared = below->isMultiUse();
  for (; below->type() == Type::NoopNode; shared |= below->isMultiUse()) below = below->child(0);
  const auto* processor = ProcessorNode::from(below);
  if (processor && processor->is_flipped() && (f == kVLFormatNil || f == below->output_format())) return node;
  const bool narrows =
      f != kVLFormatNil && f != context.workingFormat && !(format_has_alpha(f) && f == below->output_format());
  // The texture may decode while it is read.
  const Node* decoded = below->type() == Type::SRGBNode ? below->child(0) : below;
  if (processor || is_image_type(decoded->type()) || (shared && narrows))
    node = SampleModeNode::append_to_tree(std::move(node), SampleMode::Point);
  return append_input_format(std::move(node), f, context);
}

Ref<Node> ProcessorImage::render_graph_core(Context& context, const ImageToNodeMap& nodes, const RegionMap& regions,
                                            int32_t) const {
  Processor p = processor_;
  std::vector<Ref<Node>> inputs;
  for (size_t i = 0; i < children_.size(); ++i) {
    Ref<Node> input = nodes.node_of(*children_[i]);
    // A finite image is transparent outside its extent, so its alpha must be kept.
    if (p.suppliesEdges && !LXRectIsInfinite(input->extent())) p.canReduceOutputChannels = false;
    if (i == 0) p.reading = processor_reading(input, p, extent_);
    if (p.reading.of_node().gray) p.canReduceOutputChannels = false;  // all colours come from the input's one channel
    if (const auto& first = p.reading.first; i == 0 && first) {
      p.inputFormats[0] = first->inputFormat(0), p.inputsAllowSRGB[0] = first->inputAllowsSRGB(0);
      p.canReduceOutputChannels &= first->canReduceOutputChannels;
    } else if (i || !p.reading.stored) {
      input = input_node(std::move(input), p.inputFormat(i), context);
    }
    inputs.push_back(std::move(input));
  }
  Ref<Node> node = ProcessorNode::append_to_tree(std::move(inputs), std::move(p), extent_, context.workingFormat);
  // Whether pixels outside the extent are transparent without a crop. Not so for an application's code, which fills
  // whatever is requested, for processors that render only their whole extent, as that is stored without a margin, and
  // for formats without alpha.
  const bool endsByItself =
      processor_.readsSources && processor_.allowsPartialOutputRegion && format_has_alpha(node->output_format());
  node = append_output_format(std::move(node), processor_.outputFormat, context);
  const LXRect shown = LXRectIntegral(extent_);
  if (endsByItself || LXRectContainsRect(shown, union_roi(regions))) return node;
  return CropNode::append_to_tree(std::move(node), shown, false);
}

bool ProcessorImage::restore_resources(Node& node) const {
  if (node.type() != Type::ProcessorNode) return false;
  auto& own = static_cast<ProcessorNode&>(node);
  own.set_callback(processor_.callback);
  own.set_roi_callback(processor_.regions);
  return true;
}

}  // namespace VL
