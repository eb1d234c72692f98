/*
 * Renders a requested image, or a part of it, and waits for the result. renderedNow() allocates a
 * bitmap, the render() for memory cuts the part into pieces that one task can handle, and the
 * render() for a destination runs the task and reports to the callback. The image is mirrored
 * beforehand, so rows in memory count from the top, and rectangles are turned back before the
 * application sees them.
 */
#include "Velorin/context/requested-picture.h"

#include "Lattix/Color/FilmLight.h"
#include "Velorin/VLRenderTask.h"
#include "Velorin/context/stored-headroom.h"
#include "core/timer.h"
#include "device/context.h"
#include "values/bitmap.h"

Ref<LXColorSpace> RequestedPicture::taggedSpace() const {
  if (space) return space;
  return VL::format_is_luminance(format) ? LXColorSpaceCreateDeviceGray() : LXColorSpaceCreateDeviceRGB();
}

// How much brighter than white the stored values can be.
static float mostHeadroom(VL::PixelFormat f, const Ref<LXColorSpace>& space) {
  constexpr float kPQ = kLXPQPeak / kLXFilmWhite, kHLG = kLXHLGPeak / kLXFilmWhite;
  if (LXColorSpaceIsPQBased(space)) return kPQ;
  if (LXColorSpaceIsHDR(space)) return kHLG;
  return LXColorSpaceUsesExtendedRange(space) && VL::format_is_float(f) ? kPQ : 1;
}

float RequestedPicture::headroom(const Ref<LXImage>& finished) const {
  const auto stored = finished ? VLImage::imageWithLXImage(finished) : nullptr;
  // The image may be brighter than its format and colour space can store, so the smaller value
  // counts.
  return std::min(storedHeadroom(*context, mirrored->imageByCroppingToRect(rect), space, stored),
                  mostHeadroom(format, space));
}

bool RequestedPicture::render(const LXRect& part, const Ref<VLRenderDestination>& destination) const {
  if (!destination) return false;
  // The image is mirrored already; a flipped destination would turn it upside down again.
  destination->setFlipped(false);
  destination->setColorSpace(space);
  destination->setAlphaMode(alpha);
  if (alpha == VLRenderDestination::Unpremultiplied) destination->setClamped(false);
  Ref<BWError> error;
  // If a part lies outside the image, there is nothing to do: it stays transparent.
  const bool done = LXRectIsEmpty(LXRectIntersection(part, mirrored->extent())) ||
                    context->startTaskToRender(mirrored, part, destination, {}, &error)->waitUntilCompleted(&error);
  // Undoes the mirroring: in a picture 100 high at y = 0, the part with rows 0 to 30 is reported
  // at y = 70. The callback also runs on success, with a nil error, and once for each piece of a
  // large part.
  if (callback)
    callback({part.x, rect.y + LXRectGetMaxY(rect) - LXRectGetMaxY(part), part.width, part.height}, error);
  else if (error)
    VL::Context::AbortIfUnhandledError(error->localizedDescription());
  return done;
}

bool RequestedPicture::render(const LXRect& part, void* memory, size_t rowBytes) const {
  const auto most = static_cast<double>(context->maximumOutputImageSize());
  // With a limit of 4096, a width of 10000 gives pieces of 4096, 4096 and 1808. The first that
  // fails ends the loop, and the pieces before it remain in memory.
  for (double y = 0; y < part.height; y += most)
    for (double x = 0; x < part.width; x += most) {
      const LXRect piece{part.x + x, part.y + y, std::min(most, part.width - x), std::min(most, part.height - y)};
      auto* first = static_cast<uint8_t*>(memory) + static_cast<size_t>(y) * rowBytes +
                    VL::format_bytes_per_row(format, static_cast<size_t>(x));
      if (!render(piece, VLRenderDestination::withBitmapData(first, pixels(piece.width), pixels(piece.height), rowBytes,
                                                             format)))
        return false;
    }
  return true;
}

static Ref<VL::Bitmap> newBitmap(const RequestedPicture& p) {
  const VL::Context& context = *p.context->_internalContext();
  const size_t alignment = std::max(VL::format_destination_rowbytes_requirement(p.format),
                                    VL_PLEXA_WRAPPING(2) ? context.surface_rowbytes_alignment_for_output(p.format) : 0);
  const size_t rowBytes = (VL::format_bytes_per_row(p.format, p.width()) + alignment - 1) / alignment * alignment;
  const VL::SignpostTimer timer(vl_signpost_log_render(), context.index(), 0, "new_bitmap", 0, "[%zu %zu]", p.width(),
                                p.height());
  return make<VL::Bitmap>(p.width(), p.height(), p.format, p.alpha == VLRenderDestination::Premultiplied, p.space,
                          rowBytes);
}

Ref<LXImage> renderedNow(const RequestedPicture& p) {
  const auto bitmap = newBitmap(p);
  // The bitmap has no pixels if its memory couldn't be allocated.
  return bitmap->pixels && p.render(p.rect, bitmap->pixels, bitmap->rowBytes) ? bitmap->create_LXImage() : nullptr;
}
