// Renders without a task, into memory and into textures. Those into memory return when the pixels are there.
#include <cmath>

#include "Dequel/PixelBuffer.h"
#include "Quarn/Command.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "color/color-tags.h"
#include "core/complaints.h"
#include "device/context.h"
#include "render/render-destination.h"
#include "render/render.h"
#include "render/textures/own-sources.h"
#include "values/bitmap.h"

// The message names the calling method, so pass the public name that an application would
// recognize.
bool VLContext::canRender(const char* method) const {
  if (!context_)
    complain("%{public}s will not render because there is no VLContext.", method);
  else if (context_->deviceRemoved)
    complain("%{public}s will not render because the VLContext belongs to an ejected GPU.", method);
  return context_ && !context_->deviceRemoved;
}

// Shared by the methods that render without giving the caller a task. The bounds are the part of
// the image to render, and the point is where their origin lands in the destination. Returns null
// if there is no destination or the context can't render.
Ref<VLRenderTask> VLContext::renderTo(const char* method, const Ref<VLImage>& image,
                                      const Ref<VLRenderDestination>& destination, const LXRect& bounds, LXPoint at,
                                      const Ref<LXColorSpace>& space) {
  if (!destination || !canRender(method)) return nullptr;
  destination->setColorSpace(space);
  // The context's settings are applied only where they depart from the usual: premultiplied alpha
  // and clamping otherwise stay as the destination has them.
  if (!context_->outputPremultiplied) destination->setAlphaMode(VLRenderDestination::Unpremultiplied);
  if (!context_->allowClampToAlpha()) destination->setClamped(false);
  return startTaskToRender(image, bounds, destination, at);
}

// Returns false if the request is refused or the rendering fails. A rectangle that misses the
// image counts as success and leaves the memory untouched.
bool VLContext::render(const Ref<VLImage>& image, void* bitmap, ptrdiff_t rowBytes, const LXRect& asked, VLFormat code,
                       const Ref<LXColorSpace>& space) {
  constexpr const char* kMethod = "render";
  if (!bitmap || !image || !canRender(kMethod)) return false;
  VL::PixelFormat format = VL::format_modernize(code, kMethod);
  // These two formats are rendered as the gray formats of the same depth.
  if (format == VL::kVLFormatI8) format = VL::kVLFormatL8;
  if (format == VL::kVLFormatI16) format = VL::kVLFormatL16;
  if (!VL::format_is_supported_render_to_bitmap(format))
    return complain("%{public}s format %{public}s is unsupported.", kMethod, VL::name_for_format(format)), false;
  if (space && !VLRenderDestination::_canHoldColorSpace(format, space))
    return complain("%{public}s unsupported colorspace.", kMethod), false;

  const LXRect standard = LXRectStandardize(asked);
  // Origin and size are rounded down separately: x 1.5 with width 10.8 becomes x 1 with width 10.
  // A width below 1 becomes 0, so nothing is rendered.
  const LXRect bounds{std::floor(standard.x), std::floor(standard.y), std::floor(standard.width),
                      std::floor(standard.height)};
  if (LXRectIsInfinite(bounds)) return complain("%{public}s given an infinite rect", kMethod), false;
  if (LXRectIsEmpty(LXRectIntersection(bounds, image->extent()))) return true;
  const auto width = static_cast<size_t>(bounds.width), height = static_cast<size_t>(bounds.height);
  // With 3 rows and -400 row bytes, the given pointer is at the topmost row and memory starts 800
  // bytes before it. From here on the stride is positive, and the sign matters only for the flip.
  const auto stride = static_cast<size_t>(std::abs(rowBytes));
  // Negative row bytes lead from the topmost row, which is the last in memory, back to the first.
  auto* first = static_cast<uint8_t*>(bitmap) + (rowBytes < 0 ? static_cast<ptrdiff_t>(height - 1) * rowBytes : 0);
  const auto destination = VLRenderDestination::withBitmapData(first, width, height, stride, format);
  if (!destination) return false;
  // Positive row bytes mean that the topmost row comes first in memory, whereas y grows upwards in
  // images.
  destination->setFlipped(rowBytes > 0);
  // Pixels that the image doesn't cover become transparent.
  LXRect covered = LXRectOffset(LXRectIntersection(bounds, image->extent()), -bounds.x, -bounds.y);
  // The covered part is flipped along with the rows: 30 rows at the bottom of 100 start at row 70
  // in memory.
  if (rowBytes > 0) covered.y = bounds.height - LXRectGetMaxY(covered);
  const auto clearAround = [&](const LXRect& shown) {
    VL::clear_around(*make<VL::Bitmap>(first, width, height, stride, format, nullptr),
                     {0, 0, bounds.width, bounds.height}, shown);
  };
  // The image may read the very memory it is rendered into. Clearing first would then wipe out its
  // source, so the clearing is put off until the rendering is done.
  const bool readsItself = VL::reads(*image->_internalRepresentation(), {first, height * stride});
  if (!readsItself) clearAround(covered);
  const bool done{renderTo(kMethod, image, destination, bounds, {}, space)->waitUntilCompleted()};
  if (readsItself) clearAround(VL::pixels_around(covered));
  return done;
}

// Marks a destination whose caller will wait for the task. It must be applied before the task
// starts, and returns its argument so that it fits into the call.
static Ref<VLRenderDestination> awaited(Ref<VLRenderDestination> d) {
  if (const auto& own = d->_internalRenderDestination()) own->isAwaited = true;
  return d;
}

// The origin of the bounds is also the point in the surface, so pixels keep their coordinates: the
// one at 10, 20 in the image lands at 10, 20. The bitmap version puts that origin at 0, 0 instead.
void VLContext::render(const Ref<VLImage>& image, const Ref<Plexa>& surface, const LXRect& bounds,
                       const Ref<LXColorSpace>& space) {
  if (!image || !surface) return;
  renderTo("render", image, awaited(VLRenderDestination::withPlexa(surface)), bounds, {bounds.x, bounds.y}, space)
      ->waitUntilCompleted();
}
void VLContext::render(const Ref<VLImage>& image, const Ref<DQPixelBuffer>& buffer, const LXRect& bounds,
                       const Ref<LXColorSpace>& space) {
  if (!image || !buffer) return;
  renderTo("render", image, awaited(VLRenderDestination::withPixelBuffer(buffer)), bounds, {bounds.x, bounds.y}, space)
      ->waitUntilCompleted();
}
// Renders into the whole surface, in the colour space that the surface itself carries.
void VLContext::render(const Ref<VLImage>& image, const Ref<DQPixelBuffer>& buffer) {
  if (!buffer) return;
  const auto& surface = buffer->plexa();
  render(image, buffer,
         {0, 0, static_cast<double>(PlexaGetWidth(surface)), static_cast<double>(PlexaGetHeight(surface))},
         CopySurfaceColorSpace(surface));
}

// On a Quarn-based context this returns without waiting for the pixels. On others it works just
// for a texture that has a surface and comes without a command buffer, and then it waits. The
// origin of the bounds lands at the texture's origin.
void VLContext::render(const Ref<VLImage>& image, const Ref<QRNTexture>& texture, const Ref<QRNCommandBuffer>& commands,
                       const LXRect& asked, const Ref<LXColorSpace>& space) {
  constexpr const char* kMethod = "render";
  const LXRect bounds = LXRectStandardize(asked);
  if (LXRectIsEmpty(LXRectIntersection(bounds, image->extent())) || !canRender(kMethod)) return;
  if (texture->textureType() != QRNTextureType2D)
    complain("%{public}s texture type must be QRNTextureType2D.", kMethod);
  else if (isQuarnBased())
    renderTo(kMethod, image, VLRenderDestination::withQRNTexture(texture, commands), bounds, {}, space);
  else if (!commands && texture->plexa())
    renderTo(kMethod, image, awaited(VLRenderDestination::withQRNTexture(texture)), bounds, {}, space)
        ->waitUntilCompleted();
  else
    complain("%{public}s requires a Quarn context (with the same device used to create the given texture).", kMethod);
}

// Runs a table of evenly spaced colours through the filters as if it were a picture, and returns
// the resulting pixels as the cube.
Ref<BWData> VLContext::createColorCubeDataForFilters(const std::vector<Ref<VLFilter>>& filters, int dimension,
                                                     const Ref<LXColorSpace>& given) {
  constexpr int kLargest = 1024;
  // At least 2 levels are needed, since the spacing divides by the dimension minus 1. The largest
  // cube takes 1024 x 1024 x 1024 x 4 bytes, which is 4 GiB.
  if (dimension < 2 || dimension > kLargest) return nullptr;
  const auto n = static_cast<size_t>(dimension);
  uint8_t *colors = nullptr, *results = nullptr;
  const auto cube = BWData::withLength(n * n * n * 4, &colors), result = BWData::withLength(n * n * n * 4, &results);
  if (!cube || !result) return nullptr;
  // Spreads the levels over 0 to 255 and rounds down: 3 levels give 0, 127 and 255.
  const auto level = [&](size_t i) { return static_cast<uint8_t>(i * 255 / (n - 1)); };
  // Red changes fastest and blue slowest, so a colour starts at byte 4 * (r + n * g + n * n * b).
  // The pointer is moved along and ends up behind the data.
  for (size_t b = 0; b < n; ++b)
    for (size_t g = 0; g < n; ++g)
      for (size_t r = 0; r < n; ++r)
        for (const uint8_t v : {level(r), level(g), level(b), uint8_t{255}}) *colors++ = v;

  const auto space = given ? given : LXColorSpaceCreateDeviceRGB();
  // The cube is laid out as a strip of its blue slices: 64 levels make an image of 64 x 4096.
  const LXSize size{static_cast<double>(n), static_cast<double>(n * n)};
  Ref<VLImage> image = VLImage::imageWithBitmapData(cube, n * 4, size, kVLFormatRGBA8, space);
  for (const auto& filter : filters) {
    // The filters belong to the caller, so each gets its former input back once its output has
    // been taken. That output is the input of the next filter.
    const auto before = filter->valueForKey(kVLInputImageKey);
    filter->setValue(image, kVLInputImageKey);
    image = filter->outputImage();
    filter->setValue(before, kVLInputImageKey);
  }
  // Has the same layout as the input, so each result stands at the position of the colour it came
  // from.
  const auto destination = VLRenderDestination::withBitmapData(results, n, n * n, n * 4, kVLFormatRGBA8);
  destination->setColorSpace(space);
  // A destination that didn't accept the colour space would give a cube for another one.
  if (destination->colorSpace() != space) return nullptr;
  // Waits, because the returned data is the memory being rendered into.
  const auto info = startTaskToRender(image, destination)->waitUntilCompleted();
  return info ? result : nullptr;
}
