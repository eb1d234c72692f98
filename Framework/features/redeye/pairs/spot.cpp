/*
 * Takes colours as medians over the pixels that a predicate picks, so a few odd ones hardly shift
 * them. A spot is either a given disc or comes from the pixels that differ between two pictures.
 */
#include "redeye/pairs/spot.h"

namespace VL::RedEye::Pairs {
namespace {

MeanColor medianWhere(const Bitmap& eye, auto&& isMeant) {
  std::array<std::vector<uint8_t>, 3> samples;
  for (int32_t y = 0; y < eye.height; y++)
    for (int32_t x = 0; x < eye.width; x++)
      if (isMeant(x, y))
        for (size_t c = 0; c < samples.size(); c++) samples[c].push_back(eye.pixel(x, y)[c]);
  const auto median = [](std::vector<uint8_t>& values) -> double {
    if (values.empty()) return 0;
    // Of an even count this is the upper middle value: of four samples, the third smallest.
    const auto middle = values.begin() + std::ssize(values) / 2;
    std::ranges::nth_element(values, middle);
    return *middle;
  };
  return {median(samples[0]), median(samples[1]), median(samples[2])};
}

}  // namespace

Spot spotAt(const Bitmap& eye, LXPoint center, double radius) {
  const auto between = [&](double near, double far) {
    return medianWhere(eye, [&](int32_t x, int32_t y) {
      const double distance = length(LXPoint{double(x), double(y)} - center) / radius;
      return distance >= near && distance < far;
    });
  };
  // The gap between 0.9 and 1.4 keeps a soft rim out of both colours. With a radius of 10, the
  // surroundings are 14 to 22 pixels away.
  return {center, radius, between(0, 0.9), between(1.4, 2.2)};
}

Spot changedSpot(const Bitmap& before, const Bitmap& after) {
  if (!before || !after) return {};
  constexpr int kVisible = 12, kLeastPixels = 8;
  const auto isChanged = [&](int32_t x, int32_t y) {
    const uint8_t *a = before.pixel(x, y), *b = after.pixel(x, y);
    return std::max({std::abs(a[0] - b[0]), std::abs(a[1] - b[1]), std::abs(a[2] - b[2])}) > kVisible;
  };
  Points changed;
  for (int32_t y = 0; y < before.height; y++)
    for (int32_t x = 0; x < before.width; x++)
      if (isChanged(x, y)) changed.push_back({double(x), double(y)});
  if (changed.size() < kLeastPixels) return {};
  // Takes the radius of a disc with the same area: 314 changed pixels give about 10.
  Spot spot = spotAt(before, HullEngine::meanOf(changed), std::sqrt(double(changed.size()) / kPi));
  spot.color = medianWhere(before, isChanged);  // it needn't be round
  return spot;
}

}  // namespace VL::RedEye::Pairs
