/*
 * Renders a subclass's colour chain either directly or through a lookup table baked from a copy of
 * the filter itself. output() asks dimension() which way to go, and keeps both the table and the
 * last result. setValue() is what discards them, so inputs must be changed through it.
 */
#include "filters/color/enhance/chain-or-cube.h"

#include <algorithm>

#include "Velorin/VLContext.h"

int ChainOrCube::dimension() const {
  constexpr int kLargest = 32;
  const int asked = valueForKey("inputUseCube")->intValue(), setting = cubeSetting();
  const int n = asked >= 0 && setting >= 0 ? setting : asked;
  // A 1 stands for the largest size rather than for one entry; 64 is cut to 32, and a negative
  // number becomes 0.
  return n == 1 ? kLargest : std::clamp(n, 0, kLargest);
}

void ChainOrCube::setValue(Any value, std::string_view key) {
  image_ = nullptr;
  if (key != kVLInputImageKey) lookUp_ = nullptr;
  VLFilter::setValue(std::move(value), key);
}

static Ref<VLFilter> baked(const VLFilter& filter, int dimension) {
  // The copy has to run the chain itself: with the cube left on, its output would bake another
  // copy, and so on.
  const auto direct = as<VLFilter>(filter.copy());
  direct->setValue(-1, "inputUseCube");  // a negative value turns the cube off, whatever the setting says
  auto space = as<LXColorSpace>(filter.valueForKey("inputUseCubeColorSpace"));
  if (!space) space = LXColorSpaceCreateDeviceRGB();
  const auto cube = VLContext::_cachedContext(std::string(filter.isa().name) + "-cubeContext",
                                              {{kVLContextWorkingFormat, kVLFormatRGBAh}})
                        ->createColorCubeDataForFilters({direct}, dimension, space);
  if (!cube) return nullptr;
  return VLFilter::filterWithName(
      "VLColorCubeWithColorSpace",
      {{"inputCubeData", cube}, {"inputCubeDimension", dimension}, {"inputColorSpace", space}});
}

Ref<VLImage> ChainOrCube::output() {
  const auto image = as<VLImage>(valueForKey(kVLInputImageKey));
  if (!image || isIdentity()) return image;
  const int entries = dimension();
  if (!entries) return chain();
  if (image_) return image_;
  if (!lookUp_) lookUp_ = baked(*this, entries);
  lookUp_->setValue(image, kVLInputImageKey);
  image_ = lookUp_->outputImage();
  lookUp_->setValue(nullptr, kVLInputImageKey);
  return image_;
}
