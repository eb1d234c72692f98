/*
 * Renders an image into a bitmap, in as many parts as the largest texture requires.
 * image_render_to_bitmap() clears what the image leaves uncovered, picks the size of the parts and
 * has render_part() render each and read it back, while JoinedTask makes one task of them. An
 * image that reads the bitmap's own memory is rendered there only if one part is enough and isn't
 * declined; otherwise it goes to a second bitmap, by another call of image_render_to_bitmap(), and
 * is copied.
 */
#include <cstring>

#include "device/context.h"
#include "render/joined-task.h"
#include "render/printing/render-dump.h"
#include "render/render-destination.h"
#include "render/render-request.h"
#include "render/render.h"
#include "render/textures/own-sources.h"
#include "render/textures/packed-pixels.h"
#include "values/bitmap.h"

namespace VL {
namespace {

PixelMemory memory_of(const Bitmap& b) {
  return {static_cast<const uint8_t*>(b.pixels), b.length(), b.rowBytes, static_cast<uint64_t>(b.bytesPerPixel)};
}

// The largest part of a bitmap to render at once. A texture must hold it with the margins that are read beyond its
// edges, or the passes are cut once more.
ISize largest_part(const Context& context, const Image& image, const LXRect& rect, const Bitmap& bitmap,
                   const output_swizzle_info& swizzle) {
  const uint64_t most = std::min<uint64_t>(context.max_texture_size(), INT32_MAX);
  // Up to half the limit, a bitmap is taken to leave enough room for margins, so what the image
  // reads isn't looked up. The zero size used instead never exceeds the limit below.
  const LXSize read = std::max(bitmap.width, bitmap.height) > most / 2 ? largest_read(image, rect) : LXSize{};
  const auto side = [](uint64_t length, double read, uint64_t most, uint64_t step) {
    // Leaves an eighth for the margins. With a limit of 16384 and 17000 rows read, a part has at
    // most 14336 rows, so even a bitmap of 16000 rows is cut.
    if (read > static_cast<double>(most)) most -= most / 8;
    return length <= most ? length : std::min(length_of_parts(length, most, step), most);
  };
  constexpr uint64_t kStep = 64;
  // Widths count bitmap pixels, of which xdiv take up xmul texture pixels. With a limit of 16384,
  // xdiv 2 and xmul 1 allow 32768, while xdiv 1 and xmul 3 allow 5461.
  const uint64_t mostPacked = std::max<uint64_t>(most / swizzle.xmul, 1) * swizzle.xdiv;
  return {side(bitmap.width, read.width, mostPacked, kStep * swizzle.xdiv),
          side(bitmap.height, read.height, most, kStep)};
}

// Renders one part of a bitmap. `request` has what all parts have in common, `rect` is what this one shows. Returns
// null if the image would read pixels of the bitmap that were replaced before.
Ref<RenderTask> render_part(const Ref<Context>& context, const Ref<Image>& image, const LXRect& rect,
                            const Ref<Bitmap>& part, OutputRequest request) {
  const output_swizzle_info& swizzle = request.swizzle;
  TextureDescriptor texture{swizzle.format};
  request.rect = scaled({0, 0, rect.width, rect.height}, swizzle);
  // Moves the part's corner to the texture's origin. Across, that counts in texture pixels: x 512
  // with xdiv 2 moves by -256.
  request.transform = Affine(1, 0, 0, 1, -rect.x / static_cast<double>(swizzle.xdiv), -rect.y);
  // Points to a local, so this copy of the request mustn't be used after the function returns.
  request.texture = &texture;
  request.memory = memory_of(*part);
  const LXSize size = texture_size(part->width, part->height, {.xdiv = swizzle.xdiv});
  const auto set_destination = [&] { return context->set_bitmap_destination(part.get(), size, texture, swizzle.xmul); };
  const Ref<RenderTask> task = render_request(context, image, request, set_destination);
  if (!task) return nullptr;
  // Needed after a failure, too: the tiles before it are still being written, and the memory is the caller's.
  context->readback_bitmap(part.get(), swizzle);
  dump_output(*context, *task, [&] { return part->create_LXImage(); });
  return task;
}

// For images that are read from the bitmap's own memory: renders to another bitmap, and copies that.
Ref<RenderTask> render_and_copy(const Ref<Context>& context, const Ref<Image>& image, const LXRect& rect,
                                const Ref<Bitmap>& bitmap, const RenderDestination* destination) {
  const auto made =
      make<Bitmap>(bitmap->width, bitmap->height, bitmap->format, true, bitmap->colorSpace, bitmap->rowBytes);
  if (!made->pixels) return RenderTask::failed("Could not allocate memory.");
  // The image doesn't read the new memory, so this call won't end up here again.
  const Ref<RenderTask> task = image_render_to_bitmap(context, image, rect, made, destination);
  if (!task->error().empty()) return task;
  // Only the pixels of a row are copied; the bytes between them and the next row stay as they are.
  const uint64_t row = format_bytes_per_row(bitmap->format, bitmap->width);
  for (uint64_t y = 0; y < bitmap->height; ++y)
    std::memcpy(static_cast<uint8_t*>(bitmap->pixels) + y * bitmap->rowBytes,
                static_cast<const uint8_t*>(made->pixels) + y * made->rowBytes, row);
  return task;
}

}  // namespace

void clear_around(const Bitmap& bitmap, const LXRect& rect, const LXRect& covered) {
  if (LXRectIsEmpty(covered) || LXRectIsInfinite(covered)) return;
  // Rounds up, so that a partly covered pixel is cleared before the image is drawn there. With
  // `rect` from 0 to 100 and `covered` from 10.5 to 60.5, left is 11 and right is 40.
  const auto up = [](double v) { return static_cast<uint64_t>(std::max(std::ceil(v), 0.0)); };
  const uint64_t width = up(rect.width), height = up(rect.height);
  const uint64_t left = up(covered.x - rect.x), right = up(LXRectGetMaxX(rect) - LXRectGetMaxX(covered));
  const uint64_t first = up(covered.y - rect.y), last = up(LXRectGetMaxY(rect) - LXRectGetMaxY(covered));
  // The unsigned difference would wrap where the rounded strips overlap: height 1 with first and
  // last both 1 must give 0.
  const uint64_t between = height > first + last ? height - first - last : 0;
  clearBitmap(bitmap, width, first, 0, 0);
  clearBitmap(bitmap, width, last, 0, static_cast<int32_t>(height - last));
  clearBitmap(bitmap, left, between, 0, static_cast<int32_t>(first));
  clearBitmap(bitmap, right, between, static_cast<int32_t>(width - right), static_cast<int32_t>(first));
}

Ref<RenderTask> image_render_to_bitmap(const Ref<Context>& context, const Ref<Image>& image, const LXRect& rect,
                                       const Ref<Bitmap>& bitmap, const RenderDestination* destination) {
  if (!context) return RenderTask::failed("Invalid context");
  const bool readsItself = reads(*image, memory_of(*bitmap));
  // Must come before the rendering, and must not happen while the image still has to read these
  // pixels.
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
    // The first of several parts would replace pixels that the others read.
    const bool isOne = bitmap->width <= most.width && bitmap->height <= most.height;
    // Only a null leads to the copy; a task that failed is returned as it is.
    const auto task = isOne ? render_part(context, image, rect, bitmap, request) : nullptr;
    return task ? task : render_and_copy(context, image, rect, bitmap, destination);
  }

  JoinedTask joined(*context, [&](const Part& content) {
    const LXRect& place = content.rect;
    request.shortcuts = &content.shortcuts;
    // The bitmap starts at the corner of `rect`: a place at x 8292 in a rect from 100 begins at
    // column 8192.
    const auto part =
        bitmap->part(static_cast<uint64_t>(place.x - rect.x), static_cast<uint64_t>(place.y - rect.y),
                     static_cast<uint64_t>(std::ceil(place.width)), static_cast<uint64_t>(std::ceil(place.height)));
    return render_part(context, image, place, part, request);
  });
  for (uint64_t y = 0; y < bitmap->height; y += most.height)
    for (uint64_t x = 0; x < bitmap->width; x += most.width) {
      // The last part is cut to what is left: a width of 20000 in steps of 8192 gives parts at 0,
      // 8192 and 16384, the last 3616 wide.
      const LXRect fits = LXRectIntersection(rect, {rect.x + static_cast<double>(x), rect.y + static_cast<double>(y),
                                                    static_cast<double>(most.width), static_cast<double>(most.height)});
      if (LXRectIsEmpty(LXRectIntersection(fits, renderRectangle(*image)))) continue;
      if (!joined.add(parts_of(*image, fits, swizzle))) return joined.finished();
    }
  return joined.finished();
}

}  // namespace VL
