/*
 * Adapts the georeference in a TIFF directory to a picture that was cropped or scaled, or removes
 * it. `first` is where the new picture begins in the old one, and `pixel` is the size of a new
 * pixel in old ones.
 */
#include "Codexa/Metadata/PlaceOnMap.h"

#include <cstring>

static constexpr uint16_t kPixelSize = 0x830E, kTiePoints = 0x8482, kMatrix = 0x85D8, kKeys = 0x87AF;

// Heights and the like are measured at points, the middles of pixels.
static bool areMeasuredAtPoints(const LXTagDirectory& main) {
  constexpr double kRasterType = 1025, kPoints = 2;
  const auto keys = main.find(kKeys);
  // Behind 4 numbers of header, each group of 4 begins with its key and ends with the value.
  for (size_t i = 4; keys != main.end() && i + 3 < keys->second.count(); i += 4)
    if (keys->second.number(i) == kRasterType) return keys->second.number(i + 3) == kPoints;
  return false;
}

template <class Change>
static void changeNumbers(LXTagDirectory& main, uint16_t tag, size_t group, Change change) {
  const auto found = main.find(tag);
  if (found == main.end()) return;
  // Numbers that don't fill a last group are dropped.
  std::vector<double> numbers(found->second.count() / group * group);
  for (size_t i = 0; i < numbers.size(); i++) numbers[i] = found->second.number(i);
  for (size_t i = 0; i < numbers.size(); i += group) change(&numbers[i]);
  found->second = {LXTagType::Double, std::vector<uint8_t>(numbers.size() * sizeof(double))};
  if (!numbers.empty()) std::memcpy(found->second.bytes.data(), numbers.data(), found->second.bytes.size());
}

void LXMoveOnMap(LXTagDirectory& main, LXPoint first, LXSize pixel) {
  // If a new pixel covers 2 by 2 old ones, its middle lies halfway between the old points 0 and 1,
  // at 0.5.
  if (areMeasuredAtPoints(main)) first = {first.x + (pixel.width - 1) / 2, first.y + (pixel.height - 1) / 2};
  changeNumbers(main, kPixelSize, 3, [&](double* size) {
    size[0] *= pixel.width;
    size[1] *= pixel.height;
  });
  changeNumbers(main, kTiePoints, 6, [&](double* point) {  // a place in the picture, then the one on earth
    point[0] = (point[0] - first.x) / pixel.width;
    point[1] = (point[1] - first.y) / pixel.height;
  });
  changeNumbers(main, kMatrix, 4, [&](double* row) {
    // Needs the factors from before the scaling below. With a factor of 10, first.x = 100 moves
    // the origin by 1000; pixels of double width then make the factor 20.
    row[3] += row[0] * first.x + row[1] * first.y;
    row[0] *= pixel.width;
    row[1] *= pixel.height;
  });
}

void LXForgetPlaceOnMap(LXTagDirectory& main) {
  // The keys stay in the directory.
  for (const uint16_t tag : {kPixelSize, kTiePoints, kMatrix}) main.erase(tag);
}
