#include "filters/color/false-color-maps.h"

#include <cmath>

#include "Lattix/ToneCurve.h"
#include "Pixway/Half.h"
#include "filters/filter-kit.h"

namespace {

constexpr int kEntries = 256;

// Both maps give a channel of an entry as an sRGB value.

// A cubic Hermite curve through five colours, from blue through green to yellow.
double parulaColorMap(int entry, int channel) {
  constexpr struct {
    double entry, color[3];
  } kStops[] = {{0, {0.2421, 0.1503, 0.6603}},
                {64, {0.2006, 0.4803, 0.9905}},
                {128, {0.0768, 0.7468, 0.7224}},
                {192, {0.7945, 0.7552, 0.1573}},
                {255, {0.9769, 0.9840, 0.0810}}};
  const auto slope = [&](int stop) {
    const auto &before = kStops[std::max(stop - 1, 0)], &after = kStops[std::min(stop + 1, 4)];
    return (after.color[channel] - before.color[channel]) / (after.entry - before.entry);
  };
  const int stop = entry / 64;
  const auto &a = kStops[stop], &b = kStops[stop + 1];
  const double width = b.entry - a.entry, t = (entry - a.entry) / width;
  return std::lerp(a.color[channel], b.color[channel], t * t * (3 - 2 * t)) +
         width * t * (1 - t) * ((1 - t) * slope(stop) - t * slope(stop + 1));
}

// Blue, green and red each rise, stay and fall, a quarter of the map apart.
double jetColorMap(int entry, int channel) { return 1.5 - std::fabs((entry + 1) / 64.0 - (3 - channel)); }

// In linear light, as RGBA in halves.
Ref<BWData> tableOf(double (*map)(int entry, int channel)) {
  std::vector<uint16_t> halves;
  for (int entry = 0; entry < kEntries; ++entry) {
    for (int channel = 0; channel < 3; ++channel)
      halves.push_back(
          PixwayHalfFromFloat(float(lxEvaluateCurve(lxSRGBCurve()->function(), within(map(entry, channel), 0, 1)))));
    halves.push_back(kPixwayHalfOne);
  }
  return BWData::withBytes(halves.data(), halves.size() * sizeof(uint16_t));
}

}  // namespace

Ref<VLImage> falseColorMap(FalseColors which) {
  static const auto& colormaps = *new std::array{tableOf(parulaColorMap), tableOf(jetColorMap)};
  const int index = static_cast<int>(which);
  return tableImage(bwFormat("VLSingleChannelColorMap_%d", index).c_str(), colormaps[size_t(index)], kEntries, 1,
                    kVLFormatRGBAh)
      ->imageByColorMatchingColorSpaceToWorkingSpace(LXColorSpaceCreateWithName(kLXColorSpaceLinearSRGB))
      ->imageByCroppingToRect({0, 0, kEntries, 1});
}
