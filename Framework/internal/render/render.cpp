#include "render/render.h"

#include <cmath>
#include <cstring>

#include "core/log.h"
#include "device/context.h"
#include "format/pixel-format-type.h"
#include "format/platform-format.h"
#include "render/joined-task.h"
#include "render/own-sources.h"
#include "render/render-destination.h"
#include "render/render-dump.h"
#include "render/render-request.h"
#include "surface/planes.h"
#include "surface/surface-image.h"
#include "surface/surface.h"
#include "values/bitmap.h"

namespace VL {

namespace {

// Kernels that exchange values between neighbours, or write several pixels at once, leave out the last odd ones.
void use_kernels_for_odd_sizes(output_swizzle_info& swizzle, const LXRect& rect) {
  const auto width = static_cast<int64_t>(rect.width), height = static_cast<int64_t>(rect.height);
  const auto replace = [&](SwizzleType combine, SwizzleType simd, SwizzleType by, bool withHeight) {
    const bool odd = (width & 1) || (withHeight && (height & 1));
    if (!odd || (swizzle.kind != combine && swizzle.kind != simd)) return;
    vl_logger_performance().log(
        BWLog::Info, "%{public}s Rendering a region that has odd width (%d)%{public}s may impact performance",
        "image_render_to_surface", width, withHeight ? bwFormat(" or height (%d)", height) : "");
    swizzle.kind = by;
    swizzle.xdiv = swizzle.ydiv = swizzle.xmul = swizzle.ymul = 1;
  };
  replace(kSwizzle_combine_420, kSwizzle_writeSIMD_420, kSwizzle_writeTG_420, true);
  replace(kSwizzle_combine_422, kSwizzle_writeSIMD_422, kSwizzle_writeTG_422, false);
}

LXSize texture_size(uint64_t width, uint64_t height, const output_swizzle_info& s) {
  return {static_cast<double>(width / s.xdiv * s.xmul), static_cast<double>(height / s.ydiv * s.ymul)};
}

LXRect scaled(const LXRect& r, const output_swizzle_info& s) {
  const double x = 1.0 / static_cast<double>(s.xdiv), y = 1.0 / static_cast<double>(s.ydiv);
  return {r.x * x, r.y * y, std::ceil(r.width * x), std::ceil(r.height * y)};
}

// Pixels that are packed together stay so.
std::vector<Part> parts_of(const Image& image, const LXRect& rect, const output_swizzle_info& s) {
  return s.xdiv * s.ydiv == 1 ? parts_by_content(image, rect) : std::vector<Part>{{rect}};
}

bool needs_bitmap_route(const Context& context, PixelFormat f) {
  if (!context.traits().writesPackedChannels && format_is_packed(f) && !format_is_ycc(f)) return true;
  return !context.traits().writesThreeChannels &&
         (f == kVLFormatRGB8 || f == kVLFormatRGB16 || f == kVLFormatRGBh || f == kVLFormatRGBf);
}

// Straight into the surface, in as many parts as its content asks for.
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
  const auto set_destination = [&] { return context->set_surface_destination(surface.get(), size, texture); };
  JoinedTask joined(*context, [&](const Part& part) {
    request.rect = scaled(part.rect, swizzle);
    request.shortcuts = &part.shortcuts;
    texture = {swizzle.format};
    return render_request(context, image, request, set_destination);
  });
  joined.add(reads(*image, request.memory) ? std::vector<Part>{{rect}} : parts_of(*image, rect, swizzle));
  const Ref<RenderTask> task = joined.finished();
  if (request.isAwaited) context->waitForCompletion();
  dump_output(*context, *task,
              [&] { return SurfaceCreateLXImage(surface, destination ? destination->colorspace : nullptr); });
  return task;
}

// Into the surface's memory, where no texture can show it.
Ref<RenderTask> render_through_bitmap(const Ref<Context>& context, const Ref<Image>& image, const LXRect& rect,
                                      const Ref<Plexa>& surface, const RenderDestination* destination) {
  if (PlexaGetPlaneCount(surface) >= 2) return RenderTask::failed("Unsupported format for large or biplanar surfaces");
  const LXRect shown = LXRectIntersection(rect, image->extent());
  Ref<RenderTask> task;
  const PlexaStatus status = SurfaceApplyPlaneBlock(surface, [&](uint8_t*, size_t, uint64_t, uint64_t, uint64_t) {
    const auto bitmap = make<Bitmap>(surface, IRectFromLXRect(shown), format_from_Plexa(surface));
    task = image_render_to_bitmap(context, image, shown, bitmap, destination);
    task->waitUntilCompleted();
  });
  return status == kPlexaSuccess && task ? task : RenderTask::failed("Could not access memory of destination surface.");
}

PixelMemory memory_of(const Bitmap& b) {
  return {static_cast<const uint8_t*>(b.pixels), b.length(), b.rowBytes, static_cast<uint64_t>(b.bytesPerPixel)};
}

// The most of a bitmap that is rendered at once. A texture must hold it, and also what is read beyond its edges, or the
// passes are cut once more.
ISize largest_part(const Context& context, const Image& image, const LXRect& rect, const Bitmap& bitmap,
                   const output_swizzle_info& swizzle) {
  const uint64_t most = std::min<uint64_t>(context.max_texture_size(), INT32_MAX);
  const LXSize read = std::max(bitmap.width, bitmap.height) > most / 2 ? largest_read(image, rect) : LXSize{};
  const auto side = [](uint64_t length, double read, uint64_t most, uint64_t step) {
    if (read > static_cast<double>(most)) most -= most / 8;
    return length <= most ? length : std::min(length_of_parts(length, most, step), most);
  };
  constexpr uint64_t kStep = 64;
  const uint64_t mostPacked = std::max<uint64_t>(most / swizzle.xmul, 1) * swizzle.xdiv;
  return {side(bitmap.width, read.width, mostPacked, kStep * swizzle.xdiv),
          side(bitmap.height, read.height, most, kStep)};
}

// The request says what all parts of the bitmap have in common, the rectangle what this one shows. None where it can't
// take the picture, because that is read from there.
Ref<RenderTask> render_part(const Ref<Context>& context, const Ref<Image>& image, const LXRect& rect,
                            const Ref<Bitmap>& part, OutputRequest request) {
  const output_swizzle_info& swizzle = request.swizzle;
  TextureDescriptor texture{swizzle.format};
  request.rect = scaled({0, 0, rect.width, rect.height}, swizzle);
  request.transform = Affine(1, 0, 0, 1, -rect.x / static_cast<double>(swizzle.xdiv), -rect.y);
  request.texture = &texture;
  request.memory = memory_of(*part);
  const LXSize size = texture_size(part->width, part->height, {.xdiv = swizzle.xdiv});
  const auto set_destination = [&] { return context->set_bitmap_destination(part.get(), size, texture, swizzle.xmul); };
  const Ref<RenderTask> task = render_request(context, image, request, set_destination);
  if (!task) return nullptr;
  // Also after a failure: the tiles before it are still being written, and the memory is the caller's.
  context->readback_bitmap(part.get(), swizzle);
  dump_output(*context, *task, [&] { return part->create_LXImage(); });
  return task;
}

// The picture is read from the bitmap's memory, and goes there when it is whole.
Ref<RenderTask> render_and_copy(const Ref<Context>& context, const Ref<Image>& image, const LXRect& rect,
                                const Ref<Bitmap>& bitmap, const RenderDestination* destination) {
  const auto made =
      make<Bitmap>(bitmap->width, bitmap->height, bitmap->format, true, bitmap->colorSpace, bitmap->rowBytes);
  if (!made->pixels) return RenderTask::failed("Could not allocate memory.");
  const Ref<RenderTask> task = image_render_to_bitmap(context, image, rect, made, destination);
  if (!task->error().empty()) return task;
  const uint64_t row = format_bytes_per_row(bitmap->format, bitmap->width);
  for (uint64_t y = 0; y < bitmap->height; ++y)
    std::memcpy(static_cast<uint8_t*>(bitmap->pixels) + y * bitmap->rowBytes,
                static_cast<const uint8_t*>(made->pixels) + y * made->rowBytes, row);
  return task;
}

}  // namespace

void clear_around(const Bitmap& bitmap, const LXRect& rect, const LXRect& covered) {
  if (LXRectIsEmpty(covered) || LXRectIsInfinite(covered)) return;
  const auto up = [](double v) { return static_cast<uint64_t>(std::max(std::ceil(v), 0.0)); };
  const uint64_t width = up(rect.width), height = up(rect.height);
  const uint64_t left = up(covered.x - rect.x), right = up(LXRectGetMaxX(rect) - LXRectGetMaxX(covered));
  const uint64_t first = up(covered.y - rect.y), last = up(LXRectGetMaxY(rect) - LXRectGetMaxY(covered));
  const uint64_t between = height > first + last ? height - first - last : 0;
  clearBitmap(bitmap, width, first, 0, 0);
  clearBitmap(bitmap, width, last, 0, static_cast<int32_t>(height - last));
  clearBitmap(bitmap, left, between, 0, static_cast<int32_t>(first));
  clearBitmap(bitmap, right, between, static_cast<int32_t>(width - right), static_cast<int32_t>(first));
}

Ref<RenderTask> image_render(const char* name, const Ref<Context>& context, const Ref<Image>& image,
                             const RenderDestination* destination, const PixelMemory& memory,
                             const std::function<bool()>& set_destination) {
  OutputRequest request{.name = name, .rect = renderRectangle(*image), .destination = destination, .memory = memory};
  return render_request(context, image, request, set_destination);
}

void image_render_to_display(const Ref<Context>& context, const Ref<Image>& image, const LXRect& rect,
                             PixelFormat format) {
  if (!context || !image || !context->set_user_destination()) return;
  const PixelFormat drawable = context->user_destination_format();
  OutputRequest request{.name = "render_to_display", .rect = rect, .format = drawable ? drawable : format};
  const Ref<RenderTask> task = render_request(context, image, request, [&] { return context->set_user_destination(); });
  if (!task->error().empty()) vl_logger_render().log(BWLog::Error, "%{public}s", task->error());
}

Ref<RenderTask> image_render_to_surface(const Ref<Context>& context, const Ref<Image>& image, const LXRect& rect,
                                        const Ref<Plexa>& surface, const RenderDestination* destination) {
  if (!context) return RenderTask::failed("Invalid context");
  const uint32_t code = PlexaGetPixelFormat(surface);
  if (!plexa_destination_format_supported_p(code)) {
    if (code < 41) return RenderTask::failed("render:toPlexa: failed because format was %ld.", code);
    const char text[] = {char(code >> 24), char(code >> 16), char(code >> 8), char(code), 0};
    return RenderTask::failed("render:toPlexa: failed because format was %.4s.", text);
  }
  const PixelFormat format = format_from_Plexa(surface);
  if (needs_bitmap_route(*context, format)) return render_through_bitmap(context, image, rect, surface, destination);
  output_swizzle_info swizzle = context->swizzler_for_output(format, DestinationType::Surface);
  use_kernels_for_odd_sizes(swizzle, rect);
  const uint64_t width = PlexaGetWidth(surface), height = PlexaGetHeight(surface);
  const LXSize size = texture_size(width, height, swizzle);
  const bool fits = width % swizzle.xdiv == 0 && height % swizzle.ydiv == 0 &&
                    std::max(size.width, size.height) <= static_cast<double>(context->max_texture_size());
  return fits ? render_into_surface(context, image, rect, surface, destination, swizzle)
              : render_through_bitmap(context, image, rect, surface, destination);
}

Ref<RenderTask> image_render_to_bitmap(const Ref<Context>& context, const Ref<Image>& image, const LXRect& rect,
                                       const Ref<Bitmap>& bitmap, const RenderDestination* destination) {
  if (!context) return RenderTask::failed("Invalid context");
  const bool readsItself = reads(*image, memory_of(*bitmap));
  if (!readsItself) clear_around(*bitmap, rect, LXRectIntersection(rect, image->extent()));
  const output_swizzle_info swizzle = context->swizzler_for_output(bitmap->format, DestinationType::Bitmap);
  if (!swizzle.format) return RenderTask::failed("Can't render to %s", name_for_format(bitmap->format));
  const ISize most = largest_part(*context, *image, rect, *bitmap, swizzle);
  WholeRecipe recipe;
  OutputRequest request{.name = "get_bitmap",
                        .destination = destination,
                        .colorSpace = bitmap->colorSpace,
                        .format = bitmap->format,
                        .swizzle = swizzle,
                        .isAwaited = true,
                        .isPart = true,
                        .mayBeDeclined = true,
                        .recipe = &recipe};
  if (readsItself) {
    // The first of several parts would replace what the others read.
    const bool isOne = bitmap->width <= most.width && bitmap->height <= most.height;
    const auto task = isOne ? render_part(context, image, rect, bitmap, request) : nullptr;
    return task ? task : render_and_copy(context, image, rect, bitmap, destination);
  }

  JoinedTask joined(*context, [&](const Part& content) {
    const LXRect& place = content.rect;
    request.shortcuts = &content.shortcuts;
    const auto part =
        bitmap->part(static_cast<uint64_t>(place.x - rect.x), static_cast<uint64_t>(place.y - rect.y),
                     static_cast<uint64_t>(std::ceil(place.width)), static_cast<uint64_t>(std::ceil(place.height)));
    return render_part(context, image, place, part, request);
  });
  for (uint64_t y = 0; y < bitmap->height; y += most.height)
    for (uint64_t x = 0; x < bitmap->width; x += most.width) {
      const LXRect fits = LXRectIntersection(rect, {rect.x + static_cast<double>(x), rect.y + static_cast<double>(y),
                                                    static_cast<double>(most.width), static_cast<double>(most.height)});
      if (LXRectIsEmpty(LXRectIntersection(fits, renderRectangle(*image)))) continue;
      if (!joined.add(parts_of(*image, fits, swizzle))) return joined.finished();
    }
  return joined.finished();
}

}  // namespace VL
