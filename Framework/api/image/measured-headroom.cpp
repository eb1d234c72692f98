#include "Velorin/image/measured-headroom.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "Pixway/Half.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"

namespace {

using Half = int16_t;  // the bits of a half float; as integers, they keep the order of positive numbers
constexpr Half kOne = kPixwayHalfOne, kLargest = 0x7bff, kInfinity = 0x7c00;

Half median(Half a, Half b, Half c) { return std::max(std::min(a, b), std::min(std::max(a, b), c)); }

// Finds the maximum of a 3 × 3 median filter over rows of brightness values. The median removes specks.
class BrightestMedian {
 public:
  explicit BrightestMedian(size_t width) : low_(width), middle_(width), high_(width) {}

  // Adds the middle one of three rows. Its first and last pixels only serve as neighbours.
  void add(const Half* above, const Half* row, const Half* below) {
    const size_t width = low_.size();
    for (size_t x = 0; x < width; ++x) {
      const Half low = std::min(above[x], row[x]), high = std::max(above[x], row[x]);
      low_[x] = std::min(low, below[x]);
      middle_[x] = median(low, high, below[x]);
      high_[x] = std::max(high, below[x]);
    }
    Half most = most_;
    const Half *low = low_.data(), *middle = middle_.data(), *high = high_.data();
    for (size_t x = 2; x < width; ++x)
      most = std::max(most, median(std::max(std::max(low[x - 2], low[x - 1]), low[x]),
                                   median(middle[x - 2], middle[x - 1], middle[x]),
                                   std::min(std::min(high[x - 2], high[x - 1]), high[x])));
    most_ = most;
  }

  Half value() const { return most_; }

 private:
  // For each column, the lowest, the middle and the highest pixel of three rows.
  std::vector<Half> low_, middle_, high_;
  Half most_ = kOne;
};

}  // namespace

float measuredHeadroom(VLContext& context, const Ref<VLImage>& linear) {
  constexpr double kPixelsAtOnce = 1 << 20;
  const LXRect extent = LXRectIntegral(linear->extent());
  // Clamped, because with transparent surroundings the corners would have a median of 0.
  const auto lights = linear->imageByApplyingFilter("VLMaximumComponent")->imageByClampingToExtent();
  const double most = static_cast<double>(context.maximumOutputImageSize()) - 2;
  const double width = std::min(extent.width, most);
  const double height = std::clamp(std::floor(kPixelsAtOnce / width), 1.0, std::min(extent.height, most));
  const auto columns = static_cast<size_t>(width) + 2, rows = static_cast<size_t>(height) + 2;
  constexpr size_t kAlignment = 8 / sizeof(Half);  // rows of a destination are multiples of 8 bytes
  const size_t stride = (columns + kAlignment - 1) / kAlignment * kAlignment;
  std::vector<Half> light(stride * rows);
  const auto destination =
      VLRenderDestination::withBitmapData(light.data(), columns, rows, stride * sizeof(Half), kVLFormatRh);
  BrightestMedian brightest(columns);
  // The last parts are moved back, so that they end with the image.
  for (double y = 0; y < extent.height; y += height)
    for (double x = 0; x < extent.width; x += width) {
      const LXRect part{extent.x + std::min(x, extent.width - width) - 1,
                        extent.y + std::min(y, extent.height - height) - 1, width + 2, height + 2};
      if (!context.startTaskToRender(lights, part, destination, {})->waitUntilCompleted()) return 0;
      std::ranges::replace_if(light, [](Half h) { return h > kInfinity; }, Half{0});  // NaN counts as 0
      for (size_t row = 2; row < rows; ++row) {
        const Half* const below = &light[row * stride];
        brightest.add(below - 2 * stride, below - stride, below);
      }
    }
  return PixwayFloatFromHalf(static_cast<uint16_t>(std::min(brightest.value(), kLargest)));
}
