// Converts a recipe to a render graph: each image creates its node from those of its children.
#include "core/settings.h"
#include "graph/nodes/fill-node.h"
#include "graph/nodes/noop-node.h"
#include "graph/nodes/sample-mode-node.h"
#include "image/image-to-node-map.h"
#include "image/image.h"

namespace VL {

// Returns `none` for a missing key, so an image that the region walk didn't reach has an empty
// region and a use count of 0.
template <class Map>
static auto entry(const Map& map, typename Map::key_type key, typename Map::mapped_type none) {
  const auto found = map.find(key);
  return found == map.end() ? none : found->second;
}

LXRect Image::union_roi(const RegionMap& regions) const { return entry(regions, digest_, LXRectNull); }

bool Image::roi_of_child_intersects_extent(const RegionMap& regions, int32_t i) const {
  const Image& c = *child(i);
  const LXRect read = sampled_region_of_child(union_roi(regions), i);
  const double beyond = c.fades_at_edge() ? 1 : 0;  // a rotated corner may reach a pixel beyond the edge
  // Negative insets grow the edge: a fading child that ends at x = 100 still counts as read by a
  // region that starts at 100.5.
  return !LXRectIsEmpty(LXRectIntersection(read, LXRectInset(c.edge(), -beyond, -beyond)));
}

Ref<Node> Image::node_of_child(const ImageToNodeMap& nodes, const RegionMap& regions, int32_t i) const {
  // The null test must come first, as the region test dereferences the child.
  return child(i) && roi_of_child_intersects_extent(regions, i) ? nodes.node_of(*child(i)) : make<FillNode>();
}

bool Image::render_graph_early_out(const RenderGraphDigestMap& digests, ImageToNodeMap& nodes, const RegionMap& regions,
                                   const UseCountMap& uses) const {
  if (nodes.contains(digest_)) return true;
  // Images outside the region of interest get no node; `node_of` returns an empty fill for them.
  if (LXRectIsEmpty(union_roi(regions)) || entry(uses, digest_, 0) == 0) return true;
  // Only an image with a single child, and whose pixels vanish with that child's, can be replaced
  // by a fill here. It is if the child is read only outside its edge.
  const bool shows =
      !is_empty_if_regions_of_children_are_empty() || child_count() != 1 || roi_of_child_intersects_extent(regions, 0);
  if (shows) return false;
  nodes.add(digests, *this, make<FillNode>());
  return true;
}

// The children's nodes must be in the map by now, as `node_of` gives an empty fill for a missing
// one.
void Image::add_render_graph_to_map(Context& context, const RenderGraphDigestMap& digests, ImageToNodeMap& nodes,
                                    const RegionMap& regions, const UseCountMap& uses) const {
  const int32_t useCount = entry(uses, digest_, 0);
  Ref<Node> node = render_graph_core(context, nodes, regions, useCount);
  if (!node) node = make<FillNode>();
  if (VL_DISABLE_MERGING()) node = stored_as_sampled(std::move(node), NoopReason::DisableMerging);
  // Set on the outermost node, after any wrapping, since readers get that one from the map. A
  // ProcessorImage, for example, tests the flag to decide whether an input must be copied.
  if (useCount >= 2) node->setMultiUse();
  nodes.add(digests, *this, node);
}

bool Image::has_borrowing_node() const {
  const Type t = type();
  return is_raster_TypeImage(t) || t == Type::WarpKernelImage || t == Type::GeneralKernelImage ||
         t == Type::ProcessorImage || t == Type::NoopImage;
}

void ImageToNodeMap::add(const RenderGraphDigestMap& digests, const Image& image, const Ref<Node>& node) {
  add_ImageDigest_to_node(image.digest(), node);
  if (!image.has_borrowing_node()) return;
  // `digests` is searched by index, not by digest. An image missing from it keeps just the entry
  // made above.
  if (const auto found = digests.find(image.index()); found != digests.end())
    add_ImageDigestForRG_to_node(found->second, node);
}

Ref<Node> ImageToNodeMap::node_of(const Image& image) const {
  Ref<Node> node = findAndRef(image.digest());
  return node ? node : make<FillNode>();
}

void Image::restore_borrowed(const BorrowerMap& borrowers, const ImageToNodeMap& nodes) {
  // A cropped ProcessorImage, for example, rejects the CropNode and goes down to the first
  // ProcessorNode. Without the break it would also set its callbacks on processors that compute
  // its input.
  for (const auto& [digest, made] : nodes.borrowing()) {
    const auto image = borrowers.find(digest);
    if (image == borrowers.end()) continue;
    // The image's own node may lie under others that it added, such as a swizzle or a crop.
    for (Ref<Node> node = made; node; node = node->child(0))
      if (image->second->restore_resources(*node)) break;
  }
}

}  // namespace VL
