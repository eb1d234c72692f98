/*
 * Turns pixels that an application supplies into leaves of the recipe and, at render time, into
 * source nodes. The constructors fill in what the digests depend on and call make_digests last.
 * render_graph_core gives read_with a callback that makes the node once the format and modes to
 * read with are settled. restore_resources later hands a node the leaf's image, provider or
 * surface again, and returns false for a node of another type. An image with a provider may also
 * be read at a reduced size.
 */
#include "image/source-images.h"

#include "Basework/Dictionary.h"
#include "color/color-tags.h"
#include "core/hash.h"
#include "core/print.h"
#include "device/surface-cache.h"
#include "format/platform-format.h"
#include "graph/nodes/sources/lx-node.h"
#include "graph/nodes/sources/surface-node.h"
#include "image/image-to-node-map.h"

namespace VL {
namespace {

// The headroom if neither the source nor the caller tells one; 0 is unknown.
float usualHeadroom(PixelFormat f) { return format_is_extended(f) ? 0 : 1; }

int32_t matrixOf(const Ref<Plexa>& surface, PixelFormat f) {
  const int32_t tagged = SurfaceGetYCCMatrix(surface);
  return tagged ? tagged : format_get_default_ycc_color_matrix(f);
}

}  // namespace

LXImageLeaf::LXImageLeaf(Ref<LXImage> image, float headroom, ImageLeafContentDigest digest,
                         Ref<BWDictionary> properties, const SourceModes& modes)
    : RasterImage(digest, {image->width(), image->height()}, format_from_LXImage(image), modes,
                  headroom != 0 ? headroom : usualHeadroom(format_from_LXImage(image)), std::move(properties)),
      image_(std::move(image)),
      fillQueue_(work::Queue::create("VL_LXNode_SurfaceCacheQueue")) {
  sourcePassthrough_ = true;
  // One halving is tried as a probe. The result must be set before make_digests, because it goes
  // into the hash.
  hasReducibleSource_ = modes_.edge == EdgeMode::Black && !modes_.nearest && smaller({.count = 1});
  make_digests();
}

LXImageLeaf::~LXImageLeaf() {
  // Members outlive the destructor's body, so a count of 1 is this leaf's own reference.
  if (bwRetainCount(image_.get()) == 1) PurgeCacheEntriesForImage(index());
}

Ref<LXImage> LXImageLeaf::smaller(const Halvings& h) const {
  const Ref<LXImageProvider>& provider = image_->imageProvider();
  // The provider averages in its own colour space, but this copy of the image may have another one.
  if (!provider || provider->colorSpace() != image_->colorSpace()) return nullptr;
  const ISize size = h.of(size_);
  return LXImageProviderCopySmaller(provider, {h.side(), h.origin(), h.origin(), size.width, size.height});
}

Halvings LXImageLeaf::halvings(int32_t most) const {
  // Each step asks the provider anew. If it offers 2 halvings but not 3, a request for at most 3
  // returns 2; a request for 0 returns none without asking.
  for (; most > 0; most--)
    if (const Halvings h{most}; smaller(h)) return h;
  return {};
}

void LXImageLeaf::add_identity_to_hash(XXHashHelper& hash) const {
  hash.add(contentDigest_ ? contentDigest_ : LXImageGetIdentifier(image_));
}

void LXImageLeaf::add_args_to_hash(XXHashHelper& hash) const {
  RasterImage::add_args_to_hash(hash);
  hash.add(image_->bitmapInfo());
  hash.add(uint32_t{tileable()});
  // The map of halvings is keyed by digest. If a leaf that can't be reduced shared its digest with
  // one that can, render_graph_core would take the other's entry and get no smaller image.
  hash.add(uint32_t{has_reducible_source()});
}

Ref<Node> LXImageLeaf::render_graph_core(Context& context, const ImageToNodeMap& nodes, const RegionMap& regions,
                                         int32_t useCount) const {
  if (const Halvings h = nodes.halvings_of(*this)) {
    const auto small = make<LXImageLeaf>(smaller(h), headroom_, digest_of_smaller(h), nullptr, modes_);
    // It is read up to its edges, whatever region is requested.
    const RegionMap all{{small->digest(), LXRectInset(small->extent(), -1, -1)}};
    // The empty map holds no halvings, so this call reads the small leaf as it is and doesn't
    // reduce it again.
    const Ref<Node> node = small->render_graph_core(context, {}, all, useCount);
    if (auto* source = object_cast<LXNode>(LeafNode::below(*node))) {
      // The small leaf is only a local helper. The node records the halvings, from which
      // restore_resources makes the same reduced image, and belongs to this leaf's index.
      source->set_halvings(h);
      source->set_owner(index());
    }
    return node;
  }
  const PixelFormat f = tileable() ? ProviderNode::FormatConversion(format_) : format_;
  return read_with(context, regions, f, [&](PixelFormat requested, const SourceModes& modes) -> Ref<Node> {
    return make<LXNode>(index(), image_, contentDigest_, fillQueue_, requested, modes);
  });
}

bool LXImageLeaf::restore_resources(Node& node) const {
  auto* own = object_cast<LXNode>(&node);
  if (!own) return false;
  const Ref<LXImage> image = own->halvings() ? smaller(own->halvings()) : image_;
  // Without halvings the image is the leaf's own, and digest_of_smaller adds 0, which leaves the
  // digest unchanged.
  if (own->image() != image) own->set_image(index(), image, digest_of_smaller(own->halvings()), fillQueue_);
  return true;
}

void LXImageLeaf::print_for_graph_core(FILE* f, const NodeText&) const {
  fprintf(f, "LXImageRef %p", static_cast<const void*>(image_.get()));
  print_identity(f, contentDigest_, bwFormat("(%d)", LXImageGetIdentifier(image_)));
  fprintf(f, " %s %ldx%ld%s", name_for_format(format_), size_.width, size_.height, modes_.words());
}

ProviderImage::ProviderImage(Provider provider, ImageLeafContentDigest digest, float headroom, int32_t yccMatrix,
                             Ref<BWDictionary> properties, const SourceModes& modes)
    : RasterImage(digest, provider.size, provider.format, modes, headroom_or_default(headroom, provider.format),
                  std::move(properties)),
      provider_(std::move(provider)),
      givenMatrix_(yccMatrix) {
  // Each image gets a queue of its own, in place of one that came with the provider.
  provider_.fillQueue = work::Queue::create("ProviderImageSurfaceCacheQueue");
  // yccMatrix_ holds the matrix in effect and is set here for Y'CbCr formats only, while
  // givenMatrix_ keeps the caller's value, so that only a given one is printed.
  if (format_is_ycc_or_ycca(format_)) yccMatrix_ = yccMatrix ? yccMatrix : format_get_default_ycc_color_matrix(format_);
  sourcePassthrough_ = true;
  make_digests();
}

ProviderImage::~ProviderImage() { PurgeCacheEntriesForImage(index()); }

void ProviderImage::add_delivery_to_hash(XXHashHelper& hash) const {
  RasterImage::add_delivery_to_hash(hash);
  hash.add(uint32_t{provider_.sharesFrames});
  provider_.grid.add_to_hash(hash);
}

Ref<Node> ProviderImage::render_graph_core(Context& context, const ImageToNodeMap&, const RegionMap& regions,
                                           int32_t) const {
  return read_with(context, regions, ProviderNode::FormatConversion(format_),
                   [&](PixelFormat requested, SourceModes modes) -> Ref<Node> {
                     // This can only clear the flag: shared frames are not cached, and a source
                     // whose modes already forbid caching stays uncached.
                     modes.cache &= !provider_.sharesFrames;
                     return make<ProviderNode>(index(), contentDigest_, provider_, requested, modes);
                   });
}

bool ProviderImage::restore_resources(Node& node) const {
  auto* own = object_cast<ProviderNode>(&node);
  // Unlike the other two leaves, this one doesn't compare first, so the provider is set again each
  // time.
  if (own) own->set_provider(index(), contentDigest_, provider_);
  return own;
}

void ProviderImage::print_for_graph_core(FILE* f, const NodeText&) const {
  fprintf(f, "provider");
  print_identity(f, contentDigest_, bwFormat(" %d", index()));
  if (!provider_.name.empty()) fprintf(f, ":%s", provider_.name);
  fprintf(f, " %s", name_for_format(format_));
  if (givenMatrix_) fprintf(f, "-%d", givenMatrix_);
  if (const TileGrid& grid = provider_.grid; grid.columns()) {
    const uint64_t width = grid.widestTile(), height = grid.tallestTile();
    const char* words = grid.findHasVaryingTileSizes() ? " tiles of varying sizes with max" : " tile";
    // Equal square tiles print one number, as in "tile 256". Tiles of 512 by 256, or of varying
    // sizes, print two.
    if (width == height && !grid.findHasVaryingTileSizes())
      fprintf(f, "%s %zu", words, width);
    else
      fprintf(f, "%s %zu,%zu", words, width, height);
  }
  fprintf(f, "%s", modes_.words());
}

SurfaceImage::SurfaceImage(Ref<Plexa> surface, ImageLeafContentDigest digest, PixelFormat f, float headroom,
                           int32_t yccMatrix, Ref<BWDictionary> properties, const SourceModes& modes)
    : RasterImage(digest, {PlexaGetWidth(surface), PlexaGetHeight(surface)}, f, modes,
                  headroom != 0 ? headroom : usualHeadroom(f), std::move(properties)),
      surface_(std::move(surface)) {
  sourcePassthrough_ = true;
  // A given matrix wins over the surface's tag, and that over the format's usual one. The
  // parameter has been moved from by now, so the member is read.
  if (format_is_ycc_or_ycca(f)) yccMatrix_ = yccMatrix ? yccMatrix : matrixOf(surface_, f);
  make_digests();
}

void SurfaceImage::add_args_to_hash(XXHashHelper& hash) const {
  RasterImage::add_args_to_hash(hash);
  hash.add(PlexaGetPixelFormat(surface_));
}

Ref<Node> SurfaceImage::render_graph_core(Context& context, const ImageToNodeMap&, const RegionMap& regions,
                                          int32_t) const {
  return read_with(context, regions, format_, [&](PixelFormat requested, const SourceModes& modes) -> Ref<Node> {
    return make<SurfaceNode>(index(), surface_, contentDigest_, requested, modes);
  });
}

bool SurfaceImage::restore_resources(Node& node) const {
  auto* own = object_cast<SurfaceNode>(&node);
  // A node that already reads this surface is left alone, but still counts as restored.
  if (own && own->surface() != surface_) own->set_surface(index(), contentDigest_, surface_);
  return own;
}

void SurfaceImage::print_for_graph_core(FILE* f, const NodeText&) const {
  fprintf(f, "Plexa");
  print_identity(f, contentDigest_, name_for_surface(surface_));
  fprintf(f, " %s%s", name_for_format(format_), name_for_compression(PlexaGetPixelFormat(surface_)));
  if (yccMatrix_) fprintf(f, " %d", yccMatrix_);
  fprintf(f, "%s", modes_.words());
}

}  // namespace VL
