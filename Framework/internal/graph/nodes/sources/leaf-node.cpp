/*
 * Decides which part of a source gets loaded for a rectangle that the graph wants to read.
 * add_roi() cuts the rectangle to the source, or clamps it to the edge pixels, rounds it out to
 * whole groups of pixels and may widen it to the whole source before the base class records it.
 * find_matching_roi() must cut its rectangle in the same spirit, or it would ask for more than was
 * recorded. The rest describes the source to hashes, printed graphs and kernels.
 */
#include "graph/nodes/sources/leaf-node.h"

#include <algorithm>

#include "core/hash.h"
#include "core/host.h"
#include "core/print.h"
#include "core/sides.h"

namespace VL {

std::string SourceModes::words() const {
  std::string words;
  switch (alpha) {
    case AlphaMode::Premultiplied: break;
    case AlphaMode::Opaque: words += " alpha_one"; break;
    case AlphaMode::Unpremultiplied: words += " alpha_unpremul"; break;
    case AlphaMode::PremultipliedClearEdges: words += " alpha_premul-clear-edges"; break;
    case AlphaMode::UnpremultipliedClearEdges: words += " alpha_unpremul-clear-edges"; break;
    default: words += " alpha_unknown";
  }
  if (edge != EdgeMode::Black) words += edge == EdgeMode::Clamp ? " edge_clamp" : " edge_unknown";
  if (nearest) words += " nearestsampling";
  if (cache) words += " cache";
  return words;
}

void print_identity(FILE* f, ImageLeafContentDigest digest, const std::string& otherwise) {
  if (digest)
    fprintf(f, " content:%016llX", digest);
  else
    fprintf(f, "%s", otherwise);
}

LeafNode::LeafNode(ImageIndex image, ImageLeafContentDigest content, PixelFormat source, PixelFormat requested,
                   ISize size, const SourceModes& modes)
    : imageIndex_(image),
      contentDigest_(content),
      sourceFormat_(source),
      texture_{requested},
      size_(size),
      modes_(modes) {}

// Follows the first child alone, so of several inputs only the first one's source is found. A warp
// or an intermediate ends the walk, and the cast then gives null.
LeafNode* LeafNode::below(Node& node) {
  Node* n = &node;
  while (n && !n->is_warp() && n->type() != Type::NoopNode && n->child_count() > 0) n = n->child(0);
  return dynamic_cast<LeafNode*>(n);
}

LXRect LeafNode::extent_unclamped() const {
  return {0, 0, static_cast<double>(size_.width), static_cast<double>(size_.height)};
}

void LeafNode::add_modes_to_hash(XXHashHelper& hash) const {
  hash.add(size_);
  hash.add(modes_.alpha);
  hash.add(modes_.edge);
  hash.add(uint32_t{modes_.nearest});
  hash.add(uint32_t{texture_.srgb});
}

bool LeafNode::repeats_edge_pixels() const {
  const PixelFormat f = texture_.format;
  if (!format_is_ycc_biplanar(f) || format_is_ycc_444(f)) return true;
  // A 5x4 image in 4:2:0 fails on its width. In 4:2:2 a size of 4x5 passes, since chroma is halved
  // across but not in height.
  return size_.width % 2 == 0 && (size_.height % 2 == 0 || !format_is_ycc_420(f));
}

vec2 LeafNode::chroma_scale(PixelFormat format, ISize luma, ISize chroma) {
  if (format_is_ycc_444(format)) return {1, 1};
  vec2 scale{0.5f, 0.5f};
  // Off the desktop the factor depends on the real plane sizes: 5 luma columns over 3 chroma
  // columns give 5/6, while 6 over 3 give 1.
  if (!host().desktop)
    scale = {static_cast<float>(luma.width) / (2 * chroma.width),
             static_cast<float>(luma.height) / (2 * chroma.height)};
  if (format_is_ycc_422(format)) scale.y = 1;
  return scale;
}

bool LeafNode::takes_nearly_all(const LXRect& r, uint64_t maxSize) const {
  if (std::max(size_.width, size_.height) > maxSize) return false;
  constexpr double spare = 2;  // pixels that may be missing on each side
  // For 100x100 pixels, a region that contains 2 to 98 in both directions is enough. A side of 4
  // pixels or fewer leaves nothing inside, so there the region has to contain the whole source.
  const LXRect inner{spare, spare, size_.width - 2 * spare, size_.height - 2 * spare};
  return LXRectContainsRect(r, inner.width > 0 && inner.height > 0 ? inner : extent_unclamped());
}

LXRect LeafNode::find_matching_roi(const LXRect& rect) const {
  return Node::find_matching_roi(LXRectIntersection(rect, extent_unclamped()));
}

namespace {

constexpr double kSmallSource = 4096;

double area(const LXRect& r) { return r.width * r.height; }

// In some formats neighbours share a word or their chroma. Rounds a region out to whole groups of them, plus one more
// on each side if chroma is interpolated.
LXRect in_whole_groups(const LXRect& r, PixelFormat f) {
  const bool half = format_is_ycc_420(f) || format_is_ycc_422(f);
  // The size of a group in pixels: 3x1 if packed, 6x1 if packed 4:2:2, 2x2 for 4:2:0. For biplanar
  // 4:2:0, columns 5 to 9 become groups 2 to 5, with the extra ones 1 to 6, hence columns 2 to 12.
  // That can pass the source's edge, so the caller cuts the result again.
  const double across = (format_is_packed(f) ? 3 : 1) * (half ? 2 : 1), up = format_is_ycc_420(f) ? 2 : 1;
  const double more = half && format_is_ycc_biplanar(f) ? 1 : 0;
  const LXRect groups = Rectangle(r).scale(1 / across, 1 / up).integralize(1e-6).inset(-more, up > 1 ? -more : 0);
  return Rectangle(groups).scale(across, up);
}

}  // namespace

LXRect clamped_region(const LXRect& rect, const LXRect& source) {
  const LXRect region = LXRectFromIRect(IRectFromLXRect(rect));
  if (LXRectIsInfinite(region)) return source;
  // A region outside becomes the edge pixels that are repeated there.
  const auto side = [](Side read, Side source) -> Side {
    // With a source from 0 to 100, a read from 120 to 130 gives 99 to 100, and one from -10 to -5
    // gives 0 to 1. The source must be at least one pixel long, or the bounds of the clamp would
    // cross.
    const double from = std::clamp(read.from, source.from, source.to - 1);
    return {from, std::clamp(read.to, from + 1, source.to)};
  };
  return by_sides(side, region, source);
}

void LeafNode::add_roi(uint64_t bytesLimit, uint64_t maxSize, const LXRect& rect, const parentROI& parent) {
  const LXRect all = extent_unclamped();
  // An empty rectangle is passed on as it is, since clamping would make at least one pixel of it.
  if (LXRectIsEmpty(rect) || LXRectIsEmpty(all)) return Node::add_roi(bytesLimit, maxSize, rect, parent);
  LXRect region = modes_.edge == EdgeMode::Clamp ? clamped_region(rect, all)
                                                 : LXRectIntersection(LXRectFromIRect(IRectFromLXRect(rect)), all);
  if (!LXRectIsEmpty(region)) region = LXRectIntersection(in_whole_groups(region, texture_.format), all);
  // Three quarters of the area suffice for a small source: of 1000x1000 pixels, a region of
  // 900x850 becomes the whole. Larger sources need takes_nearly_all() or needs_whole_source(). A
  // null region stays null in all these cases, so nothing is loaded for a read outside.
  const bool most = std::max(all.width, all.height) <= kSmallSource && 4 * area(region) >= 3 * area(all);
  if (!LXRectIsNull(region) && (most || needs_whole_source() || takes_nearly_all(region, maxSize))) region = all;
  Node::add_roi(bytesLimit, maxSize, region, parent);
}

}  // namespace VL
