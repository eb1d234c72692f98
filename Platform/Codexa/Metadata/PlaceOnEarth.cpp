/*
 * Turns new coordinates and altitudes into unsigned numbers with their side in a second entry.
 * Arrays, numbers and texts are first read into the same list of numbers. One pass over the angles
 * finds out whether the caller uses signs, which has to be known before the second pass can choose
 * any side. The result is a copy, in which values without finite numbers stay as they were given.
 */
#include "Codexa/Metadata/PlaceOnEarth.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "Basework/Array.h"
#include "Codexa/Metadata/NumbersInText.h"

namespace {

struct Sided {
  const char *key, *sideKey;
  Any positive, negative;
  bool isAngle = true;
};

std::vector<double> numbersOf(const Ref<BWObject>& value) {
  std::vector<double> numbers;
  if (const auto array = as<BWArray>(value))
    for (auto& part : *array) numbers.push_back(part->doubleValue());
  else if (value->isKindOf<BWNumber>())
    numbers.push_back(value->doubleValue());
  if (const auto text = as<BWString>(value)) {
    numbers = LXNumbersInText(*text);
    // "33.85 S" gives -33.85, so a text with a side is treated like a signed number from here on.
    if (!numbers.empty() && (text->str().ends_with('S') || text->str().ends_with('W'))) numbers[0] = -numbers[0];
  }
  return numbers;
}

bool isBelow0(const std::vector<double>& numbers) {
  return std::ranges::any_of(numbers, [](double n) { return n < 0; });
}

// Rounded as a whole, lest 33.85 have 50 minutes and 60 seconds.
std::vector<double> degreesMinutesSeconds(const std::vector<double>& parts) {
  // A step is a millionth of a second. At most 1e6 degrees make 3.6e15 steps, which fit in
  // int64_t.
  constexpr double kSteps = 1e6, kMost = 1e6;
  double degrees = 0, unit = 1;
  // Parts may have fractions or be left out: 33 and 51 give 33 + 51 / 60 = 33.85.
  for (const double part : parts) degrees += part / unit, unit *= 60;
  // 33.85 degrees are 121,860,000,000 steps, which the divisions below split into 33 degrees, 51
  // minutes and 0 seconds.
  const int64_t steps = std::llround(std::min(degrees, kMost) * 3600 * kSteps);
  constexpr int64_t kMinute = 60'000'000, kDegree = 60 * kMinute;
  return {static_cast<double>(steps / kDegree), static_cast<double>(steps % kDegree / kMinute),
          static_cast<double>(steps % kMinute) / kSteps};
}

}  // namespace

Ref<BWDictionary> LXPlaceWithSides(const Ref<BWDictionary>& place, const Ref<BWDictionary>& before) {
  if (!place) return nullptr;
  const Sided kSided[] = {{"Latitude", "LatitudeRef", "N", "S"},
                          {"Longitude", "LongitudeRef", "E", "W"},
                          {"DestLatitude", "DestLatitudeRef", "N", "S"},
                          {"DestLongitude", "DestLongitudeRef", "E", "W"},
                          {"Altitude", "AltitudeRef", 0, 1, false}};
  const auto isNew = [&](const Sided& s) {
    const auto value = (*place)[s.key];
    return value && !bwEqual(value.get(), (*before)[s.key].get());
  };
  // If one angle is given with a minus sign, the others are signed as well, so positive ones are north or east.
  const bool haveSigns = std::ranges::any_of(
      kSided, [&](const Sided& s) { return s.isAngle && isNew(s) && isBelow0(numbersOf((*place)[s.key])); });
  const auto sided = as<BWDictionary>(place->copy());
  for (const auto& s : kSided) {
    if (!isNew(s)) continue;
    const auto side = (*place)[s.sideKey], oldSide = (*before)[s.sideKey];
    std::vector<double> numbers = numbersOf((*place)[s.key]);
    if (numbers.empty() || !std::ranges::all_of(numbers, [](double n) { return std::isfinite(n); })) continue;
    const bool isNegative = isBelow0(numbers);
    for (double& n : numbers) n = std::abs(n);
    // Three numbers pass for degrees, minutes and seconds and are kept; other counts are added up
    // and split anew. An altitude is never split.
    if (s.isAngle && numbers.size() != 3) numbers = degreesMinutesSeconds(numbers);
    const auto sizes = make<BWArray>();
    for (const double n : numbers) sizes->push_back(n);
    sided->set(s.key, sizes);
    // A signed number takes precedence over the "Ref" of the file's old location.
    const bool isOld = side && bwEqual(side.get(), oldSide.get());
    // A side that the caller changed is kept, even beside a minus. If the old "S" is still there,
    // a new latitude of 40 stays south, but it becomes north when the new longitude is -70.
    if (!side || (isOld && (isNegative || (s.isAngle && haveSigns))))
      sided->set(s.sideKey, isNegative ? s.negative : s.positive);
  }
  return sided;
}
