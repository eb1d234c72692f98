/*
 * Starts the rendering of an image into a bitmap or a surface and gives back the task for it. Both
 * ways take the whole pixels that the image covers as the rectangle to render; for a bitmap it is
 * also cut to the bitmap's bounds. A surface in two planes is written directly only if its format,
 * position, size and row alignment allow it and the image doesn't read the same memory. Otherwise
 * the image goes into a surface of one plane, and the calling thread waits for that before it
 * copies the pixels over. What can't be rendered comes back as a failed task.
 */
#include "render/render-destination.h"

#include <cmath>
#include <cstring>

#include "Lattix/ColorSpace.h"
#include "core/timer.h"
#include "device/context.h"
#include "format/pixel-format-type.h"
#include "format/platform-format.h"
#include "image/geometric-images.h"
#include "render/render-task.h"
#include "render/render.h"
#include "render/textures/own-sources.h"
#include "surface/planes.h"
#include "surface/surface.h"
#include "values/bitmap.h"

namespace VL {

RenderDestination::RenderDestination() = default;
RenderDestination::~RenderDestination() = default;

LXRect renderRectangle(const Image& image) { return pixels_around(image.extent()); }

void clearBitmap(const Bitmap& b, uint64_t width, uint64_t height, int32_t x, int32_t y) {
  // Negative positions must be refused before the casts below, which would turn -1 into a huge
  // number. Zeros aren't black in Y'CbCr, where chroma of zero gives green.
  if (x < 0 || y < 0 || !width || !height || format_is_ycc(b.format)) return;
  const uint64_t left = static_cast<uint64_t>(x), top = static_cast<uint64_t>(y);
  // A rectangle that doesn't fit is skipped, not trimmed: with x 10 and width 20 in a bitmap 25
  // wide, 30 exceeds 25 and nothing is cleared.
  if (left + width > b.width || top + height > b.height) return;
  const auto bytes = static_cast<uint64_t>(b.bytesPerPixel);
  // Goes row by row, since only part of each row may be cleared. With x 2, width 3 and 4 bytes per
  // pixel, bytes 8 to 19 of a row become zero.
  for (uint64_t row = top; row < top + height; ++row)
    std::memset(static_cast<uint8_t*>(b.pixels) + row * b.rowBytes + left * bytes, 0, width * bytes);
}

// The format is read through bitmap_, because b has been moved from by then. The bitmap must not
// be null.
RenderToBitmap::RenderToBitmap(Ref<Bitmap> b) : bitmap_(std::move(b)) { format = bitmap_->format; }
RenderToBitmap::~RenderToBitmap() = default;
std::string RenderToBitmap::description() const { return bwFormat("bitmap: %p", bitmap_.get()); }
const void* RenderToBitmap::pointer() const { return bitmap_->pixels; }
uint64_t RenderToBitmap::width() const { return bitmap_->width; }
uint64_t RenderToBitmap::height() const { return bitmap_->height; }

// The destination's first pixel is the origin of the image's coordinates. Only pixels inside the destination are
// rendered.
Ref<RenderTask> RenderToBitmap::render(const Ref<Image>& image, const LXRect&, const Ref<Context>& context) const {
  const LXRect inside{0, 0, static_cast<double>(width()), static_cast<double>(height())};
  // An image from -10 to 50 across, in a bitmap 40 wide, is rendered from 0 to 40.
  const LXRect rect = LXRectIntersection(renderRectangle(*image), inside);
  if (LXRectIsEmpty(rect)) return RenderTask::failed("No need to render");
  // The intersection leaves no negative coordinates, so the casts keep their values. The part has
  // the size of rect, which itself stays in the image's coordinates.
  const auto part = bitmap_->part(static_cast<uint64_t>(rect.x), static_cast<uint64_t>(rect.y),
                                  static_cast<uint64_t>(rect.width), static_cast<uint64_t>(rect.height));
  part->colorSpace = Ref<LXColorSpace>(image->colorspace());
  return image_render_to_bitmap(context, image, rect, part, this);
}

RenderToSurface::RenderToSurface(Ref<Plexa> s) : surface_(std::move(s)) {}
RenderToSurface::~RenderToSurface() = default;
std::string RenderToSurface::description() const { return bwFormat("surface: %p", surface_.get()); }
const void* RenderToSurface::pointer() const { return surface_.get(); }
uint64_t RenderToSurface::width() const { return PlexaGetWidth(surface_); }
uint64_t RenderToSurface::height() const { return PlexaGetHeight(surface_); }

namespace {

// Where two by two pixels share chroma, an odd start would fall in the middle of a sample. The
// lowest bit also tells for negative numbers: -2 is even, -1 is odd.
bool starts_even(const LXRect& r) {
  const IRect i = IRectFromLXRect(r);
  return !(i.x & 1) && !(i.y & 1);
}

}  // namespace

static Ref<RenderTask> render_side_by_side(const Ref<Image>& image, const Ref<Context>& context,
                                           const Ref<Plexa>& surface, PixelFormat format, const LXRect& shown,
                                           const RenderDestination* to) {
  const IRect r = IRectFromLXRect(renderRectangle(*image));
  const PixelFormat between = side_by_side(*context, format);
  vl_logger_performance().log(BWLog::Info,
                              "%{public}s VL_CONVERSIONS: Rendered via an intermediate YCC444 (%{public}s) buffer "
                              "instead of directly to a (%zux%zu) %{public}s surface.",
                              "render", name_for_format(between), to->width(), to->height(), name_for_format(format));
  // The surface is as large as the image's rectangle, not the destination, and its rows are
  // aligned for its own format. That is why a destination with unaligned rows can still be served.
  const Ref<Plexa> pixels = CreateSurface(r.width, r.height, context->surface_rowbytes_alignment_for_output(between),
                                          PixelFormatType_from_format(between), false);
  if (!pixels) return RenderTask::failed("Could not allocate memory.");

  // Moves the rectangle to the origin of the smaller surface. One that starts at (6, 4) is drawn
  // at (0, 0), and the copy below puts it back at (6, 4).
  const Ref<Image> moved =
      make<AffineImage>(image, Affine(1, 0, 0, 1, -static_cast<double>(r.x), -static_cast<double>(r.y)));
  const Ref<RenderTask> task = image_render_to_surface(context, moved, renderRectangle(*moved), pixels, to);
  // The copy needs finished pixels, so this blocks. An error at the start or a nonzero result of
  // the wait returns before the copy, which leaves the destination as it was.
  if (!task->error().empty() || task->waitUntilCompleted()) return task;
  const SignpostTimer timer(vl_signpost_log_render(), context->index(), 0, "convert_YCC444_to_420", 29);
  // The pixels outside `shown` were rendered for their share in the chroma at its edge. A copy
  // that fails is raised on the task, although its rendering is complete.
  if (CopyYCC444ToPlanes(pixels, surface, r.x, r.y, IRectFromLXRect(shown)) != kPlexaSuccess) {
    vl_logger_api().log(BWLog::Error, "%{public}s could not access surface.", "render");
    task->raise("Could not access memory of destination surface.");
  }
  return task;
}

Ref<RenderTask> RenderToSurface::render(const Ref<Image>& image, const LXRect& shown,
                                        const Ref<Context>& context) const {
  const PixelFormat f = format_from_Plexa(surface_);
  const size_t alignment = context->surface_rowbytes_alignment_for_output(f);
  const bool aligned = SurfaceIsRowBytesAligned(surface_, alignment);
  const LXRect rect = renderRectangle(*image);
  if (!format_is_ycc_biplanar(f)) {
    // Formats other than those in two planes have no second way here, so unaligned rows are an
    // error for them.
    if (!aligned) return RenderTask::failed("Surface rowbytes must be a multiple of %ld.", alignment);
    return image_render_to_surface(context, image, rect, surface_, this);
  }
  // Each condition from here on can only rule direct writing out, except the next one, which lets
  // in a supported format that isn't packed if the rectangle starts on even pixels.
  bool direct = context->format_is_directly_supported_for_output(f, DestinationType::Surface);
  if (!direct && !context->is_cpu())  // the software renderer can't write planes
    direct = !format_is_packed(f) && starts_even(rect) &&
             context->format_is_supported_for_output(f, DestinationType::Surface);
  // The context must know the codes of the planes, such as 10 bits within 16.
  direct = direct && context->format_is_directly_supported_for_input(format_of_plane(f, 0));
  // A pixel is read with the chroma of its neighbours, which must not have been replaced by then.
  direct = direct && !reads(*image, memory_of(surface_)) && LXRectContainsRect(shown, rect);
  // `direct` also requires that `shown` holds the whole rectangle, as direct rendering would write
  // the pixels around it too. The size that counts is the destination's, even for a small image.
  if (direct && aligned && std::max(width(), height()) <= context->max_texture_size())
    return image_render_to_surface(context, image, rect, surface_, this);
  return render_side_by_side(image, context, surface_, f, shown, this);
}

}  // namespace VL
