/*
 * Renders an image into a surface, either directly through a texture over its memory or through a
 * bitmap on that same memory. The entry point at the end rejects a null context and unsupported
 * pixel formats, then picks the route from the format, the device's traits and the surface's size.
 * The direct route splits the work into parts and joins their tasks into one, while the bitmap
 * route hands over to the bitmap renderer and waits for it. Either way the caller gets a task, and
 * failures come back as failed tasks too.
 */
#include "core/log.h"
#include "device/context.h"
#include "format/pixel-format-type.h"
#include "format/platform-format.h"
#include "render/joined-task.h"
#include "render/printing/render-dump.h"
#include "render/render-destination.h"
#include "render/render-request.h"
#include "render/render.h"
#include "render/textures/own-sources.h"
#include "render/textures/packed-pixels.h"
#include "surface/planes.h"
#include "surface/surface-image.h"
#include "values/bitmap.h"

namespace VL {
namespace {

// Kernels that exchange values between neighbours, or write several pixels at once, leave out the last odd row or
// column. This chooses others for odd sizes.
void use_kernels_for_odd_sizes(output_swizzle_info& swizzle, const LXRect& rect) {
  const auto width = static_cast<int64_t>(rect.width), height = static_cast<int64_t>(rect.height);
  // The swizzle changes only if its kind is one of the two given and a relevant side is odd. A 101
  // by 100 region switches either family, while 100 by 101 switches 4:2:0 but not 4:2:2, which
  // passes false for the height.
  const auto replace = [&](SwizzleType combine, SwizzleType simd, SwizzleType by, bool withHeight) {
    const bool odd = (width & 1) || (withHeight && (height & 1));
    if (!odd || (swizzle.kind != combine && swizzle.kind != simd)) return;
    vl_logger_performance().log(
        BWLog::Info, "%{public}s Rendering a region that has odd width (%d)%{public}s may impact performance",
        "image_render_to_surface", width, withHeight ? bwFormat(" or height (%d)", height) : "");
    swizzle.kind = by;
    // The factors belong to the kernel that was replaced. With all of them at 1, the later size
    // and divisibility calculations no longer assume that several pixels share one texel.
    swizzle.xdiv = swizzle.ydiv = swizzle.xmul = swizzle.ymul = 1;
  };
  replace(kSwizzle_combine_420, kSwizzle_writeSIMD_420, kSwizzle_writeTG_420, true);
  replace(kSwizzle_combine_422, kSwizzle_writeSIMD_422, kSwizzle_writeTG_422, false);
}

// True for formats that the device can't write from a kernel: packed ones, except packed YCC, and
// the four RGB formats without a fourth channel. Each group has a trait of its own, so a device
// may need the detour for one and not for the other.
bool needs_bitmap_route(const Context& context, PixelFormat f) {
  if (!context.traits().writesPackedChannels && format_is_packed(f) && !format_is_ycc(f)) return true;
  return !context.traits().writesThreeChannels &&
         (f == kVLFormatRGB8 || f == kVLFormatRGB16 || f == kVLFormatRGBh || f == kVLFormatRGBf);
}

// Renders directly into the surface, in as many parts as its content needs.
Ref<RenderTask> render_into_surface(const Ref<Context>& context, const Ref<Image>& image, const LXRect& rect,
                                    const Ref<Plexa>& surface, const RenderDestination* destination,
                                    const output_swizzle_info& swizzle) {
  const PixelFormat format = format_from_Plexa(surface);
  if (!swizzle.format) return RenderTask::failed("Can't render to %s", name_for_format(format));
  const LXSize size = texture_size(PlexaGetWidth(surface), PlexaGetHeight(surface), swizzle);
  TextureDescriptor texture;
  WholeRecipe recipe;
  OutputRequest request{.name = "render_to_surface",
                        .destination = destination,
                        .format = format,
                        .swizzle = swizzle,
                        .texture = &texture,
                        .isAwaited = destination && destination->isAwaited,
                        .isPart = true,
                        .memory = memory_of(surface),
                        .recipe = &recipe};
  // Captures the texture descriptor by reference, so each call sees what the current part has put
  // there. The request points to the same variable, and both must therefore outlive the joined
  // task's calls.
  const auto set_destination = [&] { return context->set_surface_destination(surface.get(), size, texture); };
  JoinedTask joined(*context, [&](const Part& part) {
    request.rect = scaled(part.rect, swizzle);
    request.shortcuts = &part.shortcuts;
    // Assigning a fresh descriptor also resets its other fields, so nothing from the previous part
    // carries over into this one.
    texture = {swizzle.format};
    return render_request(context, image, request, set_destination);
  });
  // If the image reads the memory that it is rendered into, it must stay one part. Otherwise a
  // later part could read pixels that an earlier one has already overwritten.
  joined.add(reads(*image, request.memory) ? std::vector<Part>{{rect}} : parts_of(*image, rect, swizzle));
  const Ref<RenderTask> task = joined.finished();
  if (request.isAwaited) context->waitForCompletion();
  dump_output(*context, *task,
              [&] { return SurfaceCreateLXImage(surface, destination ? destination->colorspace : nullptr); });
  return task;
}

// Renders into the surface's memory, if the surface can't be used as a texture.
Ref<RenderTask> render_through_bitmap(const Ref<Context>& context, const Ref<Image>& image, const LXRect& rect,
                                      const Ref<Plexa>& surface, const RenderDestination* destination) {
  // The bitmap describes a single plane, so surfaces with two or more planes can't take this route
  // and fail here, whether their format or their size led them to it.
  if (PlexaGetPlaneCount(surface) >= 2) return RenderTask::failed("Unsupported format for large or biplanar surfaces");
  const LXRect shown = LXRectIntersection(rect, image->extent());
  Ref<RenderTask> task;
  const PlexaStatus status = SurfaceApplyPlaneBlock(surface, [&](uint8_t*, size_t, uint64_t, uint64_t, uint64_t) {
    const auto bitmap = make<Bitmap>(surface, IRectFromLXRect(shown), format_from_Plexa(surface));
    task = image_render_to_bitmap(context, image, shown, bitmap, destination);
    // The bitmap lies on the surface's memory, which is accessed inside this block. Returning
    // before the render has completed would let it write after that access has ended.
    task->waitUntilCompleted();
  });
  // The task stays null if the block never ran, so both the status and the task are checked before
  // the task is handed out.
  return status == kPlexaSuccess && task ? task : RenderTask::failed("Could not access memory of destination surface.");
}

}  // namespace

Ref<RenderTask> image_render_to_surface(const Ref<Context>& context, const Ref<Image>& image, const LXRect& rect,
                                        const Ref<Plexa>& surface, const RenderDestination* destination) {
  if (!context) return RenderTask::failed("Invalid context");
  const uint32_t code = PlexaGetPixelFormat(surface);
  if (!plexa_destination_format_supported_p(code)) {
    // Small codes are plain numbers and are reported as such. Larger ones are four characters,
    // highest byte first, so 0x42475241 is reported as BGRA.
    if (code < 41) return RenderTask::failed("render:toPlexa: failed because format was %ld.", code);
    const char text[] = {char(code >> 24), char(code >> 16), char(code >> 8), char(code), 0};
    return RenderTask::failed("render:toPlexa: failed because format was %.4s.", text);
  }
  const PixelFormat format = format_from_Plexa(surface);
  if (needs_bitmap_route(*context, format)) return render_through_bitmap(context, image, rect, surface, destination);
  output_swizzle_info swizzle = context->swizzler_for_output(format, DestinationType::Surface);
  // Must come before the size checks below, because it can set the divisors to 1. A surface 1921
  // pixels wide then passes the remainder test, which it would fail with a divisor of 2.
  use_kernels_for_odd_sizes(swizzle, rect);
  const uint64_t width = PlexaGetWidth(surface), height = PlexaGetHeight(surface);
  const LXSize size = texture_size(width, height, swizzle);
  // The texture must cover the surface in whole texels and stay within the device's limit on its
  // longer side. The limit applies to the size after the swizzle, not to the surface's own size in
  // pixels.
  const bool fits = width % swizzle.xdiv == 0 && height % swizzle.ydiv == 0 &&
                    std::max(size.width, size.height) <= static_cast<double>(context->max_texture_size());
  return fits ? render_into_surface(context, image, rect, surface, destination, swizzle)
              : render_through_bitmap(context, image, rect, surface, destination);
}

}  // namespace VL
