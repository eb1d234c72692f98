/*
 * Copies the pixels of an LXImage into surfaces, for the whole image, a region or a tile.
 * surfaceOf() does the work for all of them: it crops the image, then fills a surface from the
 * blocks of its provider or, without a provider, from its bitmap. The surface comes from the
 * cache, described by contentOf(), or is made anew if the modes ask for that. The cache identity
 * derives from the image's identifier, so whatever replaces or drops the image has to update it as
 * well.
 */
#include "graph/nodes/sources/lx-node.h"

#include <cstring>

#include "Pixway/Pixway.h"
#include "core/hash.h"
#include "core/log.h"
#include "core/print.h"
#include "core/timer.h"
#include "device/context.h"
#include "format/pixel-format-type.h"
#include "format/platform-format.h"
#include "graph/nodes/sources/source-failure.h"
#include "surface/planes.h"
#include "values/bitmap.h"

namespace VL {
namespace {

constexpr uint64_t kTileSide = 1024;

std::string cacheID(const Ref<LXImage>& image) { return bwFormat("LXImageRef %d", LXImageGetIdentifier(image)); }

Ref<LXImageBlockSet> blocksOf(const Ref<LXImageProvider>& provider) {
  const LXRect all{0, 0, provider->size().width, provider->size().height};
  const Ref<BWDictionary> options = {{kLXImageBlockMarkAsReadOnlyRequest, true},
                                     {kLXImageBlockSingletonRequest, false},
                                     {kLXImageBlockTileRequest, 0}};
  // The request with options comes first, and the plain one is the fallback. A set that doesn't
  // span the whole provider counts as none, so that fill() fails instead of leaving a part out.
  Ref<LXImageBlockSet> set = LXImageProviderCopyImageBlockSetWithOptions(provider, all, options);
  if (!set) {
    fail_if_unreadable(provider);
    set = LXImageProviderCopyImageBlockSet(provider, all);
  }
  if (!set) vl_logger_render().log(BWLog::Error, "Source provider block set is nil.");
  return set && LXRectContainsRect(set->rect(), all) ? set : nullptr;
}

// The set's own rectangle can span the image although there are gaps between its blocks, so their
// areas are added up. This relies on blocks that don't overlap: two of 50x100 cover an image of
// 100x100.
bool coversAll(const LXImageBlockSet& set, const LXRect& all) {
  double covered = 0;
  for (size_t i = 0; i < set.count(); i++) {
    const LXRect part = LXRectIntersection(set[i]->rect(), all);
    covered += part.width * part.height;
  }
  return covered >= all.width * all.height;
}

// Copies all of the provider's pixels; those that no block covers are transparent. Returns false if some aren't
// available.
bool fill(const Ref<LXImageProvider>& provider, PixelFormat source, PixelFormat requested, const Ref<Plexa>& surface) {
  const Ref<LXImageBlockSet> set = blocksOf(provider);
  if (!set) return false;
  // Three channels of 16 bits take 6 bytes and four take 8, so these rows can't be copied as they
  // are. All other pairs of formats are copied byte by byte and need the same pixel layout on both
  // sides.
  const bool widens = source == kVLFormatRGB16 && requested == kVLFormatRGBA16;
  const size_t pixel = provider->pixelSize(), surfacePixel = PlexaGetBytesPerElement(surface);
  bool complete = true;
  const PlexaStatus status =
      SurfaceApplyPlaneBlock(surface, [&](uint8_t* base, size_t, uint64_t width, uint64_t height, uint64_t rowBytes) {
        const LXRect all{0, 0, static_cast<double>(width), static_cast<double>(height)};
        // If the blocks cover the plane, they overwrite all of its pixels and clearing it first
        // would be wasted.
        if (!coversAll(*set, all)) std::memset(base, 0, rowBytes * height);
        for (size_t n = 0; n < set->count(); n++) {
          const Ref<LXImageBlock> block = (*set)[n];
          const LXRect part = LXRectIntersection(block->rect(), all);
          if (LXRectIsEmpty(part)) continue;
          if (!block->data()) {
            vl_logger_render().log(BWLog::Error, "Failed to access image block data.");
            // The callback returns nothing, so this flag carries the failure out. The surface may
            // be partly filled by then.
            complete = false;
            return;
          }
          const auto columns = static_cast<size_t>(part.width), rows = static_cast<size_t>(part.height);
          // Both offsets start from the part inside the image. A block that begins at column 1024
          // is read from its own column 0 and written to column 1024 of the surface.
          const uint8_t* from = block->data() + static_cast<size_t>(part.y - block->rect().y) * block->bytesPerRow() +
                                static_cast<size_t>(part.x - block->rect().x) * pixel;
          uint8_t* to = base + static_cast<size_t>(part.y) * rowBytes + static_cast<size_t>(part.x) * surfacePixel;
          if (widens) {
            // The added channel gets 65535, the largest 16-bit value, which makes the pixels
            // opaque. The cast is needed because the buffer type has no const variant; the source
            // is only read.
            PixwayConvert_RGB16UtoRGBA16U({const_cast<uint8_t*>(from), rows, columns, block->bytesPerRow()}, 65535,
                                          {to, rows, columns, rowBytes});
            continue;
          }
          for (size_t y = 0; y < rows; y++)
            std::memcpy(to + y * rowBytes, from + y * block->bytesPerRow(), columns * pixel);
        }
      });
  return complete && status == kPlexaSuccess;
}

// Copies the bytes of an image that has no provider.
bool copyBytes(const Ref<LXImage>& image, const Ref<Plexa>& surface) {
  const auto bitmap = bitmap_from_client(image);
  // Rows are copied unchanged, so a pixel must have as many bytes in the bitmap as in the surface.
  // Otherwise colours would shift, or a row could run past its end.
  if (!bitmap->pixels || static_cast<size_t>(bitmap->bytesPerPixel) != PlexaGetBytesPerElement(surface)) return false;
  const auto* from = static_cast<const uint8_t*>(bitmap->pixels);
  const size_t row = bitmap->width * static_cast<size_t>(bitmap->bytesPerPixel);
  return SurfaceApplyPlaneBlock(surface, [&](uint8_t* to, size_t, uint64_t, uint64_t, uint64_t rowBytes) {
           for (uint64_t y = 0; y < bitmap->height; y++)
             std::memcpy(to + y * rowBytes, from + y * bitmap->rowBytes, row);
         }) == kPlexaSuccess;
}

// An image without a provider gets an empty grid.
TileGrid gridOf(const Ref<LXImage>& image) {
  if (!LXImageGetImageProvider(image)) return {};
  return Tileable::TileRectGridMakeEqualSizedTilesWithImageSize(kTileSide, kTileSide, image->width(), image->height());
}

}  // namespace

// The base classes read the parameter before it is moved into image_. After that the identifier
// has to come from the member, so image_ must be declared before pictureShown_.
LXNode::LXNode(ImageIndex index, Ref<LXImage> image, ImageLeafContentDigest digest, Queue fillQueue,
               PixelFormat requested, const SourceModes& modes)
    : LeafNode(index, digest, format_from_LXImage(image), requested, {image->width(), image->height()}, modes),
      Tileable(gridOf(image), {image->width(), image->height()}),
      image_(std::move(image)),
      pictureShown_(LXImageGetIdentifier(image_)),
      fillQueue_(std::move(fillQueue)) {
  updateCacheIdentity(cacheID(image_));
}

// If an application wraps the same LXImage anew for each frame, its cached surfaces are still found.
void LXNode::set_image(ImageIndex owner, Ref<LXImage> image, ImageLeafContentDigest digest, Queue fillQueue) {
  // contentOf() passes imageIndex_ on, so the former owner stays as long as the identifier is the
  // same. The image, digest and queue are replaced in any case.
  if (const uint32_t picture = LXImageGetIdentifier(image); picture != pictureShown_) {
    pictureShown_ = picture;
    imageIndex_ = owner;
  }
  image_ = std::move(image);
  contentDigest_ = digest;
  fillQueue_ = std::move(fillQueue);
  updateCacheIdentity(cacheID(image_));
}

// pictureShown_ and imageIndex_ are kept, so if the same picture is set again, it continues under
// its former owner. Surfaces can't be made until set_image() has been called.
void LXNode::release_resources() {
  image_ = nullptr;
  fillQueue_ = nullptr;
  updateCacheIdentity({});
}

// A part is a new image each time. The whole one stays the same, so that backends find its texture again.
Ref<LXImage> LXNode::lxImageForROI(const LXRect& r) const {
  const LXRect all{0, 0, static_cast<double>(size_.width), static_cast<double>(size_.height)};
  return LXRectContainsRect(r, all) ? image_ : LXImageCreateWithImageInRect(image_, r);
}

// Gives 0 for a provider whose format isn't recognised; surfaceOf() makes no surface for it
// either.
uint32_t LXNode::surfaceFormat() const {
  return format_from_LXImageProvider(LXImageGetImageProvider(image_))
             ? PixelFormatType_approx_from_format(texture_.format)
             : 0;
}

SurfaceContent LXNode::contentOf(const IRect& rect) const {
  return {.format = PixelFormatType_approx_from_format(texture_.format),
          .rect = rect,
          .identifier = identity(),
          .imageIndex = imageIndex_};
}

// `pixels` is set only when the cache has the surface filled. It stays untouched if a finished
// surface is found or the cache is bypassed.
SurfaceUse LXNode::surfaceOf(const IRect& rect, uint64_t& pixels) const {
  // The surface gets the full size of `rect`, but the image is cropped to what exists. If `rect`
  // reaches past the edge, fill() finds the rest uncovered and clears it.
  const Ref<LXImage> part = lxImageForROI(LXRectIntersection(LXRectFromIRect(rect), extent_unclamped()));
  const Ref<LXImageProvider> provider = LXImageGetImageProvider(part);
  const PixelFormat source = format_from_LXImageProvider(provider);
  const uint32_t code = PixelFormatType_approx_from_format(texture_.format);
  if (!code || (provider && !source)) return {};
  const auto make = [part, provider, source, requested = texture_.format](const Ref<Plexa>& surface) {
    return provider ? fill(provider, source, requested, surface) : copyBytes(part, surface);
  };
  SurfaceUse surface;
  if (modes_.cache) {
    const Ref<Plexa> made = CreateSurface(rect.width, rect.height, 16, code, false);
    // A surface that couldn't be filled is dropped, so the caller gets an empty result and no
    // half-written pixels.
    if (made && run_client(kLXImageCode, [&] { return make(made); })) surface = SurfaceUse(made);
  } else {
    // The callback captures `pixels` and `make` by reference, so it must have finished before this
    // function returns, whichever queue it runs on.
    surface = GetSurfaceFromClient(kLXImageCode, contentOf(rect), fillQueue_, [&](const Ref<Plexa>& s) {
      pixels = rect.width * rect.height;
      return make(s);
    });
  }
  if (!surface) vl_logger_render().log(BWLog::Fault, "Failed to allocate Plexa for LXNode");
  return surface;
}

SurfaceUse LXNode::surfaceForROI(Context& context, const LXRect& r, Stats& stats) {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), context.index(), index(), "surface_for_roi_from_lx", 0,
                                   "[%g %g %g %g]", r.x, r.y, r.width, r.height);
  uint64_t pixels = 0;
  SurfaceUse surface = surfaceOf(IRectFromLXRect(r), pixels);
  // Counts the area of the region even if its surface came from the cache. The count from
  // surfaceOf() isn't used here.
  stats.pixels += static_cast<uint64_t>(r.width) * static_cast<uint64_t>(r.height);
  return surface;
}

SurfaceUse LXNode::tileSurface(const IRect& tile, uint64_t, uint64_t& pixels) const {
  // A surface that is already there for this tile is preferred, and `pixels` then stays as it was.
  SurfaceUse kept = kept_part(contentOf(tile));
  return kept ? std::move(kept) : surfaceOf(tile, pixels);
}

// The surface of the whole image later serves its parts. With one for each tile, the image would be in memory twice.
SurfaceUse LXNode::surfaceOfNewTiles(const Context& context, const IRect& rect, uint64_t& pixels) const {
  IRect held;
  // `held` receives the rectangle of the surface that was found, which in_place() needs to locate
  // `rect` within it. If there is none, a new surface is made for the whole image alone, and a
  // smaller rectangle gets an empty result.
  if (SurfaceUse kept = GetFilledSurfaceAround(contentOf(rect), held))
    return in_place(context, std::move(kept), held, rect);
  return rect == IRect{0, 0, size_.width, size_.height} ? surfaceOf(rect, pixels) : SurfaceUse();
}

void LXNode::add_args_to_hash(XXHashHelper& hash, uint64_t) const {
  // With a digest, two LXImages of equal content add the same value. Without one, the identifier
  // tells them apart.
  if (contentDigest_)
    hash.add(contentDigest_);
  else
    hash.add(LXImageGetIdentifier(image_));
  add_modes_to_hash(hash);
}

void LXNode::print_for_graph_core(FILE* f, const NodeText&) const {
  fprintf(f, "LXImageRef");
  print_identity(f, contentDigest_,
                 bwFormat(" %p(%d)", static_cast<const void*>(image_.get()), LXImageGetIdentifier(image_)));
  fprintf(f, " %s%s%s", texture_.srgb ? "s" : "", name_for_format(sourceFormat_), modes_.words());
}

}  // namespace VL
