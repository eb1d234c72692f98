/*
 * Treats a tree of nodes as one program whose leaves are the inputs, each found by its path of
 * child indices from the root. Regions go through two stages: compute_regions_of_child works out
 * what a rectangle needs of an input, and once regions are recorded on the inputs,
 * roiKeys_of_child and the methods built on it look them up by tile. compare_readings digests
 * those records into readings_, which id_of mixes into the ids of values, so it has to run after
 * the recording and before ids are taken.
 */
#include "graph/programs/program-node.h"

#include <algorithm>

#include "core/hash.h"
#include "device/main-program.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/processors/processor-node.h"
#include "graph/nodes/sample-mode-node.h"
#include "graph/nodes/sources/leaf-node.h"

namespace VL {

// Programs are made on at most four threads at once; those of one node follow one another.
static Queue program_queue() {
  // Allocated once and not freed, so the pool still exists while static objects are destroyed at
  // exit.
  static auto& pool = *new QueuePool<4>("VL::MainProgramArgsQ");
  return pool.get();
}

ProgramNode::ProgramNode(Node& root, std::vector<Input> inputs)
    : root_(&root), inputs_(std::move(inputs)), readings_(inputs_.size()), queue_(program_queue()) {
  set_rois(root.rois());
  // The keys are views of the paths held in inputs_, so that vector must not grow, shrink or be
  // reordered afterwards. set_child replaces just the node of an entry and leaves its path alone.
  for (int32_t i = 0; i < child_count(); ++i) byPath_.try_emplace(inputs_[static_cast<size_t>(i)].path, i);
}

ProgramNode::~ProgramNode() { release_program_and_arguments(); }

void ProgramNode::set_child(Ref<Node> node, int32_t i) {
  if (input(i)) inputs_[static_cast<size_t>(i)].node = std::move(node);
}

std::string ProgramNode::description() const { return bwFormat("<VL::%s %p>", name_for_type(type()), this); }

// y becomes 2 * midY - y: in a place from y = 10 to 30, the rows 10 to 14 land on 26 to 30. The
// mirror is its own inverse, so it serves both directions.
static Affine mirror_in(const LXRect& place) { return {1, 0, 0, -1, 0, 2 * LXRectGetMidY(place)}; }

LXRect ProgramNode::part_of(const LXRect& place, const LXRect& piece) const {
  return LXRectIntersection(descriptor.flipped ? mirror_in(place).applyToRect(piece) : piece, place);
}

Affine ProgramNode::from_pixels_of(const LXRect& place) const {
  // The factors apply from left to right: a pixel moves to the place, is mirrored there, and
  // vertex_ then takes it to the program's coordinates. The mirror line is given in the
  // coordinates of the place, so the origin must come first.
  const Affine origin(1, 0, 0, 1, place.x, place.y);
  return (descriptor.flipped ? origin * mirror_in(place) : origin) * vertex_;
}

std::vector<const Kernel*> ProgramNode::clients_kernels() const {
  std::vector<const Kernel*> kernels;
  traverse_graph_preorder_stoppable([&](const TreeVisit& v) {
    if (v.input < 0 && is_kernel_node(v.node->type()))
      if (const Kernel& kernel = static_cast<const KernelNode*>(v.node)->kernel(); !kernel.is_builtin())
        kernels.push_back(&kernel);
    return false;
  });
  return kernels;
}

const Node* ProgramNode::colors() const {
  const Node* node = root_.get();
  // Each turn appends child 0 to the path. An input met on the way ends the search, since its
  // colours are computed outside this program.
  for (NodePath path; node && node->is_warp(); node = node->child(0))
    if (input_at(path += U'\0') >= 0) return nullptr;
  return node;
}

const Kernel* ProgramNode::writer() const {
  const Node* node = colors();
  if (!node || !is_kernel_node(node->type())) return nullptr;
  const Kernel& kernel = static_cast<const KernelNode*>(node)->kernel();
  return kernel.returnType() == KernelReturnType::None && !kernel.is_builtin() ? &kernel : nullptr;
}

// How inputs are read.

static int32_t index_of(char32_t step) { return static_cast<int32_t>(step); }

int32_t ProgramNode::input_at(NodePathView path) const {
  const auto found = byPath_.find(path);
  return found == byPath_.end() ? -1 : found->second;
}

// Stops one step before the end of the path. For an empty path this would be the root itself,
// which reads no input, so callers rule that out first.
Node* ProgramNode::above(const Input& in) const {
  Node* node = root_.get();
  for (size_t i = 0; i + 1 < in.path.size(); ++i) node = node->child(index_of(in.path[i]));
  return node;
}

bool ProgramNode::child_type_is_image(int32_t i) const {
  const Input* in = input(i);
  return in && !in->path.empty() && above(*in)->child_type_is_image(index_of(in->path.back()));
}

bool ProgramNode::child_can_sample_nearest(int32_t i) const {
  const Input* in = input(i);
  if (!in || in->path.empty()) return false;
  // A nearest mode directly above the input decides alone. Otherwise each step from the root down
  // has to keep pixels.
  if (is_nearest(above(*in))) return true;
  const Node* node = root_.get();
  for (const char32_t step : in->path) {
    if (!node->keeps_pixels(index_of(step))) return false;
    node = node->child(index_of(step));
  }
  return true;
}

// Whether a read may mix neighbouring pixels of the input: below a transform, a warp, a clamp or a kernel's sampler.
bool ProgramNode::reads_between_pixels(const Input& in) const {
  // Not the exact opposite of child_can_sample_nearest: a step that doesn't keep pixels counts
  // here only if its node is a warp or the child feeds a sampler.
  if (is_nearest(above(in))) return false;
  const Node* node = root_.get();
  for (const char32_t step : in.path) {
    const int32_t i = index_of(step);
    const auto* general = object_cast<GeneralKernelNode>(node);
    if ((node->is_warp() && !node->keeps_pixels(i)) || (general && general->child_is_ArgumentTypeSampler(i)))
      return true;
    node = node->child(i);
  }
  return false;
}

// Whether the input is a processor that always computes exactly its extent, so that no margin can be requested.
static bool has_no_margin(const Node* node) {
  const auto* program = object_cast<ProgramNode>(node);
  const auto* processor = program ? ProcessorNode::from(program->root()) : nullptr;
  return processor && processor->makes_whole_extent();
}

// Whether requests are limited to the extent: for format conversions of a source, which have no more pixels than that,
// and for an application's processor.
static bool ends_at_extent(const Node* root) {
  if (root->type() == Type::ConvertNode) return is_image_type(root->child(0)->type());
  const auto* processor = ProcessorNode::from(root);
  return processor && !processor->processor().readsSources && !LXRectIsInfinite(root->extent());
}

void ProgramNode::add_roi(uint64_t bytesLimit, uint64_t maxSize, const LXRect& rect, const parentROI& parent) {
  const bool ends = !LXRectIsEmpty(rect) && ends_at_extent(root_.get());
  const LXRect all = Rectangle(root_->extent_unclamped()).integralize(0.001);
  Node::add_roi(bytesLimit, maxSize, ends ? clamped_region(rect, all) : rect, parent);
}

LXRectArray ProgramNode::compute_regions_of_child(const LXRect& rect, int32_t i, uint64_t maxSize, RegionUse use) {
  const Input* in = input(i);
  if (!in || in->path.empty()) return {LXRectNull};
  LXRectArray rects{rect};
  Node* node = root_.get();
  parentROI link;
  // Each step turns the regions of a node into those of its child, and one rectangle may become
  // several. With `record`, the nodes passed get their regions, but the input doesn't: the loop
  // ends before reaching it.
  for (const char32_t step : in->path) {
    if (use.record)
      for (const LXRect& r : rects) node->add_roi(0, maxSize, r, link);
    const int32_t child = index_of(step);
    LXRectArray below;
    for (const LXRect& r : rects)
      for (const LXRect& region : node->regions_of_child(r, child)) below.push_back(region);
    rects = std::move(below);
    link = {.node = node, .roiIndex = node->rois_count() - 1, .tileIndex = 0, .childIndex = child};
    node = node->child(child);
  }
  const LXRect extent = in->node->extent_unclamped();
  if (has_no_margin(in->node.get())) {
    // Empty regions stay empty, so that a read of nothing doesn't ask for the whole extent.
    for (LXRect& r : rects)
      if (!LXRectIsEmpty(r)) r = pixels_around(in->node->extent());
    return rects;
  }
  if (use.wholeExtent && !LXRectIsInfinite(extent)) {
    // The negative inset adds a pixel on each side: (0, 0, 100, 50) becomes (-1, -1, 102, 52).
    const LXRect whole = pixels_around(LXRectInset(extent, -1, -1));
    if (root_->type() != Type::ProcessorNode) return {whole};
    // Programs repeat the edge pixels of their inputs, but a processor gets every pixel that it requests.
    for (LXRect& r : rects)
      if (LXRectContainsRect(whole, r)) r = whole;
    return rects;
  }
  if (reads_between_pixels(*in)) {
    const LXRect edge = LXRectIntegral(LXRectInset(in->node->extent(), -1, -1));
    // Interpolation reaches up to half a pixel further. A span from 10.5 to 20.5 grows to 10.001
    // to 20.999 and rounds out to 10 to 21; with a full 0.5, a small rounding error could add
    // another pixel. `edge` then limits this to one pixel around the extent.
    for (LXRect& r : rects)
      if (!LXRectIsEmpty(r)) r = LXRectIntersection(LXRectIntegral(LXRectInset(r, -0.499, -0.499)), edge);
  }
  return rects;
}

roiKeyVec ProgramNode::roiKeys_of_child(const parentROI& tile, int32_t i) const {
  roiKeyVec keys;
  const Input* in = input(i);
  if (!in) return keys;
  parentROI link = tile;
  link.childIndex = i;
  const SerialRectArray& asked = std::as_const(*in->node).rois();
  // Retired entries are consulted only when no current one matches, so the two kinds don't mix in
  // one result.
  for (const auto find : {&SerialRectArray::findParentROI, &SerialRectArray::findRetiredParentROI}) {
    for (const int32_t entry : (asked.*find)(link, nullptr)) keys.push_back({in->node.get(), entry});
    if (!keys.empty()) break;
  }
  return keys;
}

LXRect ProgramNode::region_of_child(const parentROI& tile, int32_t i) const {
  LXRect all = LXRectNull;
  for (const LXRect& region : roiKeys_of_child(tile, i).roi()) all = LXRectUnion(all, region);
  return all;
}

void ProgramNode::each_tile(const std::function<void(const parentROI&)>& block) const {
  for (int32_t e = 0; e < rois_count(); ++e)
    for (int32_t t = 0; t < rois()[e].tiles; ++t)
      block({.node = const_cast<ProgramNode*>(this), .roiIndex = e, .tileIndex = t});
}

LXRectArray ProgramNode::regions_of_child(const LXRect& rect, int32_t i) const {
  LXRectArray regions;
  each_tile([&](const parentROI& tile) {
    // each_tile can't be stopped, so the test for empty keeps the first match. Nothing is computed
    // here: a rectangle that equals no tile's gives an empty list.
    if (regions.empty() && LXRectEqualToRect(tile.roi(), rect)) regions = roiKeys_of_child(tile, i).roi();
  });
  return regions;
}

// Two reads of one input may use different regions of it. Values computed from them can't be shared then, so this
// records the regions of each read.
void ProgramNode::compare_readings() {
  readings_.assign(inputs_.size(), 0);
  for (int32_t i = 0; i < child_count(); ++i) {
    const Node* node = child(i);
    const bool again = std::ranges::count(inputs_, node, [](const Input& in) { return in.node.get(); }) > 1;
    // With fewer than two recorded regions, the reads can't differ, and the digest stays 0.
    // Otherwise, reads with the same regions for each tile still get equal digests and can share
    // values.
    if (!again || node->rois_count() < 2) continue;
    XXHashHelper hash;
    each_tile([&](const parentROI& tile) {
      for (const roiKey& key : roiKeys_of_child(tile, i)) hash.add(key.roi);
    });
    readings_[static_cast<size_t>(i)] = hash.digest();
  }
}

uint64_t ProgramNode::id_of(const Node& node, uint64_t warps, NodePathView path) const {
  XXHashHelper hash;
  // An input adds 0 here and is identified by the loop below, which finds it under its own path.
  // So two reads of one input at different paths can get the same id.
  hash.add(input_at(path) < 0 ? node.index() : 0);
  hash.add(warps);
  // Sharing a constant colour saves nothing, and each order of red and blue layers would need another program.
  if (node.type() == Type::FillNode) hash.add(path.data(), path.size() * sizeof(char32_t));
  // A node may occur twice in the tree, with other inputs below. Inputs are in the order of the tree.
  const auto below = std::ranges::lower_bound(inputs_, path, {}, [](const Input& in) { return NodePathView(in.path); });
  // For the path {0} and the inputs {0,0}, {0,1} and {1}, this hashes the first two and stops at
  // the third. It relies on inputs_ being sorted by path.
  for (auto in = below; in != inputs_.end() && in->path.starts_with(path); ++in) {
    hash.add(in->node->index());
    hash.add(readings_[static_cast<size_t>(in - inputs_.begin())]);
  }
  return hash.digest();
}

void ProgramNode::traverse_graph_preorder_stoppable(const std::function<bool(const TreeVisit&)>& block) const {
  NodePath path;
  traverse_preorder_stoppable(root_.get(), [&](Node* node, Node* parent, int32_t depth, int32_t index) {
    if (depth > 0) {
      // Cuts the path back to the parent's before adding this step: after {0,1,0}, a node at depth
      // 1 with index 2 gives {2}. The block gets a view of this buffer, which is valid only during
      // the call.
      path.resize(static_cast<size_t>(depth - 1));
      path.push_back(static_cast<char32_t>(index));
    }
    const int32_t in = depth > 0 ? input_at(path) : -1;
    return block({node, parent, depth, index, in, path}) || in >= 0;
  });
}

}  // namespace VL
