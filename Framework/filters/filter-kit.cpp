/*
 * Turns kernels, tables and colour inputs into the images and arguments that filters chain
 * together. The kernelImage overloads wrap a kernel description in a VLKernel and apply it;
 * onStraightColorUpTo and halvings go through them. fitted and laidOver share transformOnto, which
 * divides by the size of its source, so that size must not be 0. Table images are filled by a
 * callback that holds on to its data. The state kept between calls is the set of classes that
 * isEndless has logged, guarded by a mutex.
 */
#include "filters/filter-kit.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>
#include <mutex>
#include <set>

#include "Lattix/Color/ColorInSRGB.h"
#include "Quarn/Device.h"
#include "Quarn/KernelBank.h"
#include "core/log.h"
#include "core/settings.h"
#include "filters/color/known-headroom.h"

// The factory returns the base class, so the cast is needed to reach the form of applyWithExtent
// that takes no region.
Ref<VLImage> kernelImage(const VL::ColorKernel& kernel, const LXRect& extent, const Arguments& arguments,
                         const Ref<BWDictionary>& options) {
  return as<VLColorKernel>(VLKernel::kernelWithInternalRepresentation(&kernel))
      ->applyWithExtent(extent, arguments, options);
}
Ref<VLImage> kernelImage(const VL::GeneralKernel& kernel, const LXRect& extent, const Region& region,
                         const Arguments& arguments, const Ref<BWDictionary>& options) {
  return VLKernel::kernelWithInternalRepresentation(&kernel)->applyWithExtent(extent, region, arguments, options);
}
// The image is passed apart from the arguments, so those hold just the kernel's own parameters.
Ref<VLImage> kernelImage(const VL::WarpKernel& kernel, const LXRect& extent, const Region& region,
                         const Ref<VLImage>& image, const Arguments& arguments) {
  return as<VLWarpKernel>(VLKernel::kernelWithInternalRepresentation(&kernel))
      ->applyWithExtent(extent, region, image, arguments);
}

Region grownBy(double dx, double dy) {
  return [=](int, LXRect r) { return LXRectInset(r, -dx, -dy); };
}
// Infinite rectangles pass through, as scaling their numbers would make them mean something else.
// Rounding outwards keeps pixels that are only partly covered.
Region scaledBy(double sx, double sy) {
  return [=](int, LXRect r) {
    return LXRectIsInfinite(r) ? r : LXRectIntegral({r.x * sx, r.y * sy, r.width * sx, r.height * sy});
  };
}

bool hasFiniteArea(const Ref<VLImage>& image) {
  return !LXRectIsEmpty(image->extent()) && !LXRectIsInfinite(image->extent());
}

// The set is keyed by class, so a second instance of the same filter logs nothing. It is allocated
// and never freed, so it stays usable while the program exits. The return value doesn't depend on
// whether a message was logged.
bool isEndless(const VLFilter& filter, const Ref<VLImage>& image) {
  if (!LXRectIsInfinite(image->extent())) return false;
  static constinit std::mutex lock;
  static auto& told = *new std::set<const BWClass*>;
  const std::lock_guard guard(lock);
  if (told.insert(&filter.isa()).second)
    vl_logger_filter().log(BWLog::Default, "%{public}s can't measure an image without an end. Crop it first.",
                           filter.isa().name);
  return true;
}

// The test is on the image before warping, because callers may warp with an infinite extent, which
// tells nothing about the source.
Ref<VLImage> withPictureIn(const LXRect& place, const Ref<VLImage>& image, const Ref<VLImage>& warped) {
  return LXRectIsInfinite(image->extent()) ? warped : warped->imageByCroppingToRect(place);
}

Ref<VLImage> atOrigin(const Ref<VLImage>& image) {
  const LXRect e = image->extent();
  if (!hasFiniteArea(image) || (e.x == 0 && e.y == 0)) return image;
  return image->imageByApplyingTransform(LXAffineTransformMakeTranslation(-e.x, -e.y));
}

// Maps the corner of one rectangle onto that of the other. From x = 10, width 100, to x = 0, width
// 50, the scale is 0.5 and the offset -5, so 10 goes to 0 and 110 to 50.
static LXAffineTransform transformOnto(const LXRect& from, const LXRect& to) {
  const double sx = to.width / from.width, sy = to.height / from.height;
  return {sx, 0, 0, sy, to.x - from.x * sx, to.y - from.y * sy};
}

// Clamping comes before scaling, so that interpolation at the edges mixes in edge pixels rather
// than transparent ones. The crop then removes the endless rest.
Ref<VLImage> fitted(const Ref<VLImage>& image, const LXRect& to) {
  const auto endless = image->imageByClampingToExtent();
  return endless->imageByApplyingTransform(transformOnto(image->extent(), to))->imageByCroppingToRect(to);
}

// The check for empty rectangles prevents a division by 0 and a scale of 0.
Ref<VLImage> laidOver(const Ref<VLImage>& image, const LXRect& to) {
  if (LXRectIsEmpty(image->extent()) || LXRectIsEmpty(to)) return VLImage::emptyImage();
  return image->imageByClampingToExtent()->imageByApplyingTransform(transformOnto(image->extent(), to), true);
}

Ref<VLImage> heldByTexture(const Ref<VLImage>& image) {
  const LXRect e = image->extent();
  if (!hasFiniteArea(image) || std::max(e.width, e.height) <= kLargestTexture) return image;
  // Each side is limited by itself, so proportions can change: 40000 by 1000 becomes 32000 by
  // 1000. The origin stays, but kernels that use positions in the image must allow for the scale.
  const LXRect held{e.x, e.y, std::min(e.width, kLargestTexture), std::min(e.height, kLargestTexture)};
  return laidOver(image, held)->imageByCroppingToRect(held);
}

// The kernel must take the image as its first argument, ahead of the others. Those are passed by
// value, so the insertion leaves the caller's list alone.
Ref<VLImage> onStraightColorUpTo(double headroom, const Ref<VLImage>& image, const VL::ColorKernel& kernel,
                                 Arguments others) {
  if (!image) return nullptr;
  const auto straight = image->imageByUnpremultiplyingAlpha();
  others.insert(others.begin(), straight);
  return kernelImage(kernel, straight->extent(), others, {{kVLImageContentHeadroom, headroom}})
      ->imageByPremultiplyingAlpha();
}

Ref<VLImage> onStraightColor(const Ref<VLImage>& image, const VL::ColorKernel& kernel, Arguments others) {
  return onStraightColorUpTo(0, image, kernel, std::move(others));
}

// The function must return an image for an image, since its result is converted back without a
// check.
Ref<VLImage> inColorSpace(const Ref<VLImage>& image, const Ref<LXColorSpace>& space,
                          const std::function<Ref<VLImage>(const Ref<VLImage>&)>& f) {
  if (!space) return f(image);
  const auto result = f(image->imageByColorMatchingWorkingSpaceToColorSpace(space))
                          ->imageByColorMatchingColorSpaceToWorkingSpace(space);
  // The values of an HDR space don't tell the peak.
  return LXColorSpaceIsHDR(space) ? result->_imageWithLightUpTo(image->_light()) : result;
}

Ref<VLImage> tableImage(const char* name, const Ref<BWData>& data, size_t width, size_t height, VLFormat format,
                        bool opaque) {
  const size_t row = VL::format_bytes_per_row(static_cast<VL::PixelFormat>(format), width),
               pixel = width ? row / width : 0;
  // Comparing with a quotient avoids an overflow of row * height. A row of no bytes returns before
  // the division.
  if (!row || height > data->length() / row) return nullptr;
  // The captures are copies, so the data lives as long as the callback.
  return VLImage::withImageProvider(
      [=](void* memory, size_t rowBytes, size_t x, size_t y, size_t w, size_t h) {
        // Copies row by row, because the rows of the destination may be longer than those of the
        // table, and a request may cover just a part of it.
        for (size_t r = 0; r < h; ++r)
          std::memcpy(static_cast<uint8_t*>(memory) + r * rowBytes, data->bytes() + (y + r) * row + x * pixel,
                      w * pixel);
      },
      width, height, format, nullptr,
      {{kVLImageProviderName, name},
       {kVLImageProviderContentDigest, data},
       {kVLImageFlipped, false},
       {kVLImageClampToEdge, true},
       {kVLImageCacheHint, true},
       {kVLImageAlphaOne, opaque}});
}

Ref<VLImage> tableInRows(const char* name, const Ref<BWData>& data, VLFormat format, bool opaque) {
  const size_t pixel = VL::format_bytes_per_pixel(static_cast<VL::PixelFormat>(format)), count = data->length() / pixel;
  if (count <= kTableRowSteps) return tableImage(name, data, count, 1, format, opaque);
  // 40000 entries make 3 rows of 16001. Entry 16000 ends the first row and begins the second, and
  // entry 32000 does so for the next two.
  const size_t width = kTableRowSteps + 1, rows = (count - 1) / kTableRowSteps + 1;
  std::vector<uint8_t> folded;
  folded.reserve(width * rows * pixel);
  for (size_t row = 0; row < rows; ++row)
    for (size_t i = 0; i < width; ++i) {
      // Places after the last entry repeat it, so the last row is filled up without reading past
      // the data.
      const uint8_t* entry = data->bytes() + std::min(row * kTableRowSteps + i, count - 1) * pixel;
      folded.insert(folded.end(), entry, entry + pixel);
    }
  return tableImage(name, BWData::withBytes(folded.data(), folded.size()), width, rows, format, opaque);
}

Ref<VLImage> halvings(Ref<VLImage> image, int count, const VL::GeneralKernel& kernel) {
  for (; image && count > 0; --count) {
    const LXRect e = image->extent();
    // Odd sizes round up, so a width of 5 becomes 3, then 2, then 1, and stays there. The kernel
    // is given the size before halving.
    image = kernelImage(kernel, {e.x, e.y, std::ceil(e.width / 2), std::ceil(e.height / 2)}, scaledBy(2),
                        {image, vec(e.width, e.height)});
  }
  return image;
}

Ref<VLImage> meanOver(const Ref<VLImage>& image, const LXRect& extent) {
  return image->imageByApplyingFilter("VLAreaAverage", {{kVLInputExtentKey, VLVector::vectorWithLXRect(extent)}})
      ->imageByClampingToExtent();
}

// The function runs only if the bank is enabled and the device supports it. If it returns nil, the
// plain image is used.
Ref<VLImage> withBankForm(const Ref<VLImage>& image, const std::function<Ref<VLImage>()>& f) {
  if (!image || !VL_ENABLE_QKB() || !QKBSupportsQRNDevice(QRNCreateSystemDefaultDevice().get())) return image;
  const auto bank = f();
  return bank ? VLImage::imageForRenderingWithQKB(bank, image) : image;
}

// Clamped while still 64 bits wide, since the cast alone would not keep the limit: 3000000000
// gives 2147483647.
int truncated(double number) {
  return static_cast<int>(std::clamp<int64_t>(BWNumber::truncated(number), INT_MIN, INT_MAX));
}

// Keeps the sign: -4 gives -0.25, and 0 gives 1000000. fmax prefers a number to NaN, so NaN also
// gives a finite result.
double reciprocal(double size) { return std::copysign(1 / std::fmax(std::fabs(size), 0.000001), size); }

// The order is x axis, then y axis: an angle of 0 and a length of 2 give (2, 0, 0, 2).
Ref<VLVector> turnedAxes(double angle, double length) {
  const double c = length * std::cos(angle), s = length * std::sin(angle);
  return vec(c, s, -s, c);
}

// A vector of three numbers or fewer counts as opaque.
double alphaOf(const Ref<BWObject>& color) {
  if (const auto vector = as<VLVector>(color)) return vector->count() > 3 ? vector->W() : 1;
  return as<VLColor>(color)->alpha();
}

// Vectors are tried first, with their alpha from alphaOf, so (1, 0, 0) becomes opaque red. A
// colour object is returned as it is.
Ref<VLColor> colorOf(const Ref<BWObject>& color) {
  const auto vector = as<VLVector>(color);
  return vector ? VLColor::colorWithRed(vector->X(), vector->Y(), vector->Z(), alphaOf(vector)) : as<VLColor>(color);
}

// Goes through colorOf, so vectors work here too, and converts to sRGB before the components are
// read.
std::array<double, 4> numbersOf(const Ref<BWObject>& given) {
  std::array<double, 4> numbers{};
  std::ranges::copy(LXColorCreateCopyInSRGB(colorOf(given)->lxColor())->components(), numbers.begin());
  return numbers;
}
