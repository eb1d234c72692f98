#include "filters/color/false-color-maps.h"

#include <cmath>

#include "Lattix/Color/ToneCurve.h"
#include "Pixway/Half.h"
#include "filters/filter-kit.h"

namespace {

constexpr int kEntries = 256;

// The functions of both colour maps return a channel of an entry as an sRGB value.

// The published colours, in ten thousandths, at 64 even steps from blue through green to yellow.
constexpr uint16_t kParula[64][3] = {
    {2422, 1504, 6603}, {2504, 1650, 7076}, {2578, 1818, 7511}, {2647, 1978, 7952}, {2706, 2147, 8364},
    {2751, 2342, 8710}, {2783, 2559, 8991}, {2803, 2782, 9221}, {2813, 3006, 9414}, {2810, 3228, 9579},
    {2795, 3447, 9717}, {2760, 3667, 9829}, {2699, 3892, 9906}, {2602, 4123, 9952}, {2440, 4358, 9988},
    {2206, 4603, 9973}, {1963, 4847, 9892}, {1834, 5074, 9798}, {1786, 5289, 9682}, {1764, 5499, 9520},
    {1687, 5703, 9359}, {1540, 5902, 9218}, {1460, 6091, 9079}, {1380, 6276, 8973}, {1248, 6459, 8883},
    {1113, 6635, 8763}, {952, 6798, 8598},  {689, 6948, 8394},  {297, 7082, 8163},  {36, 7203, 7917},
    {67, 7312, 7660},   {433, 7411, 7394},  {964, 7500, 7120},  {1408, 7584, 6842}, {1717, 7670, 6554},
    {1938, 7758, 6251}, {2161, 7843, 5923}, {2470, 7918, 5567}, {2906, 7973, 5188}, {3406, 8008, 4789},
    {3909, 8029, 4354}, {4456, 8024, 3909}, {5044, 7993, 3480}, {5616, 7942, 3045}, {6174, 7876, 2612},
    {6720, 7793, 2227}, {7242, 7698, 1910}, {7738, 7598, 1646}, {8203, 7498, 1535}, {8634, 7406, 1596},
    {9035, 7330, 1774}, {9393, 7288, 2100}, {9728, 7298, 2394}, {9956, 7434, 2371}, {9970, 7659, 2199},
    {9952, 7893, 2028}, {9892, 8136, 1885}, {9786, 8386, 1766}, {9676, 8639, 1643}, {9610, 8890, 1537},
    {9597, 9135, 1423}, {9628, 9373, 1265}, {9691, 9606, 1064}, {9769, 9839, 805}};
double parulaColorMap(int entry, int channel) {
  const double place = entry * 63.0 / (kEntries - 1);
  const int step = std::min(static_cast<int>(place), 62);
  return std::lerp(kParula[step][channel], kParula[step + 1][channel], place - step) / 10000;
}

// Blue, green and red each rise, stay and fall, a quarter of the colour map apart.
double jetColorMap(int entry, int channel) { return 1.5 - std::fabs((entry + 1) / 64.0 - (3 - channel)); }

// Returns a colour map in linear light, as RGBA half floats.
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
