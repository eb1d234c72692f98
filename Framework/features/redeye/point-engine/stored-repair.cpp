/*
 * Converts a repair between the pixels of a buffer and a dictionary of numbers that don't depend
 * on the picture's size. To save, `storedRepair` turns a record into fractions of the picture, and
 * `repairDictionary` boxes them. To load, `checkedRepair` reads the keys and tests their ranges,
 * and `placedRepair` turns the result into pixels of one buffer, or refuses it. `forEachField`
 * drives both reading and writing, so the two use the same keys. `storedPoint` and `placedPoint`
 * undo each other up to rounding, and must change together.
 */
#include "redeye/point-engine/stored-repair.h"

#include "redeye/point-engine/geometry.h"
#include "redeye/point-engine/repair-sizes.h"

namespace VL::RedEye::PointEngine {
namespace {

// Calls f(key, member) in the order in which the keys are written.
template <class Repair, class F>
void forEachField(Repair& r, F f) {
// The key is the member's own name, so renaming a member changes the stored format, and its value
// is no longer found in dictionaries that already exist.
#define FIELD(name) f(#name, r.name)
  FIELD(pointX), FIELD(pointY), FIELD(forceCase), FIELD(size), FIELD(pupilShadeAlignment);
  FIELD(pupilShadeLow), FIELD(pupilShadeMedium), FIELD(pupilShadeHigh), FIELD(interocularDistance);
  FIELD(snappedX), FIELD(snappedY), FIELD(bitmaskX), FIELD(bitmaskY), FIELD(bitmaskThreshold);
  FIELD(cornealReflectionX), FIELD(cornealReflectionY), FIELD(cornealReflectionThreshold), FIELD(pupilShadeAverage);
  FIELD(existingPupilLow), FIELD(existingPupilMedium), FIELD(existingPupilHigh), FIELD(existingPupilAverage);
  FIELD(averageSkinLuminance), FIELD(finalEyeCase);
  FIELD(imageOrientation), FIELD(imageSignalToNoiseRatio), FIELD(imageSpecialValue);
  FIELD(searchRectangleMinimumY), FIELD(searchRectangleMaximumY);
  FIELD(searchRectangleMinimumX), FIELD(searchRectangleMaximumX);
  FIELD(fullImageWidth), FIELD(fullImageHeight);
  FIELD(repairRectangleMinimumY), FIELD(repairRectangleMaximumY);
  FIELD(repairRectangleMinimumX), FIELD(repairRectangleMaximumX);
#undef FIELD
}

// Accepts numbers of any type, because those that come from metadata are all floats.
template <class T>
bool read(const Ref<BWObject>& object, T& member) {
  if (!as<BWNumber>(object)) return false;
  const double value = object->doubleValue();
  // A negated test, so that NaN, which fails both comparisons, is refused. It must come before the
  // cast, which is undefined for a value that an integer type can't hold. Fractions are cut off,
  // so an integer reads 2.9 as 2, and a bool accepts 0 to 1.
  if (!(value >= std::numeric_limits<T>::lowest() && value <= std::numeric_limits<T>::max())) return false;
  member = static_cast<T>(value);
  return true;
}
template <class T>
bool read(const Ref<BWObject>& object, std::optional<T>& member) {
  // A missing key is fine and leaves the member empty, but a value that is there must be readable.
  return !object || read(object, member.emplace());
}

template <class T>
Any boxed(const T& member) {
  return member;
}
template <class T>
Any boxed(const std::optional<T>& member) {
  return member ? Any(*member) : nullptr;
}

// Levels are whole numbers from 0 to 255 in memory, and fractions when stored: 200 becomes about
// 0.7843, which `levelOf` rounds back to 200.
float storedLevel(int32_t level) { return float(level) * (1 / 255.f); }
int32_t levelOf(float stored) { return roundToInt(stored * 255); }

// Returns whether all levels fit into bytes, and none is below the one before.
bool areRisingLevels(std::initializer_list<float> stored) {
  // Compares the rounded levels, so -0.001 passes as level 0. Once the list is known to be sorted,
  // its two ends bound the rest. It must not be empty.
  return std::ranges::is_sorted(stored, {}, levelOf) && levelOf(*stored.begin()) >= 0 &&
         levelOf(stored.end()[-1]) <= 255;
}

// Lets optional members pass when they're absent. The reflection's threshold counts only for
// `kRedness`, as its seed does in `placedRepair`. The signal-to-noise ratio has to stay above 1,
// because the amount of noise in a repair comes from dividing by it.
bool isInRange(const StoredPointRepair& r) {
  const auto isCase = [](int32_t number) { return number >= 0 && number <= 2; };
  const auto isLevel = [](float stored) { return areRisingLevels({stored}); };
  return isCase(r.forceCase) && isCase(r.finalEyeCase) &&
         areRisingLevels({r.pupilShadeLow, r.pupilShadeMedium, r.pupilShadeHigh}) && isLevel(r.pupilShadeAverage) &&
         areRisingLevels({r.existingPupilLow, r.existingPupilMedium, r.existingPupilHigh}) &&
         isLevel(r.existingPupilAverage) && isLevel(r.averageSkinLuminance) && isLevel(r.bitmaskThreshold) &&
         (r.forceCase != kRedness || isLevel(r.cornealReflectionThreshold)) && r.interocularDistance >= 0 &&
         r.size.value_or(0) >= 0 && r.imageOrientation >= 1 && r.imageOrientation <= 8 &&
         r.imageSignalToNoiseRatio > 1 && r.imageSignalToNoiseRatio <= 1000 && r.fullImageWidth.value_or(0) >= 0 &&
         r.fullImageHeight.value_or(0) >= 0;
}

// Limits the time, as the analysis passes over all of its area many times.
constexpr int32_t kMaxSearchSide = 1024;

// Flips the rows, so that the bottom one is stored as 0. In a picture of 200 by 100 pixels, column
// 50 of row 99 becomes (0.25, 0), and row 0 gets a Y of 0.99. A rectangle's exclusive end at row
// 100 becomes -0.01, so a negative number can be valid.
vec2 storedPoint(IPoint p, const Placement& place) {
  const IPoint inPicture = pointFromArea(p, place.subRectangle);
  const auto width = float(place.fullWidth), height = float(place.fullHeight);
  return {float(inPicture.x) * (1 / width), (height - 1 - float(inPicture.y)) * (1 / height)};
}

IPoint placedPoint(float x, float y, const Placement& place) {
  const IPoint fromBottom = nearestPixel({x * float(place.fullWidth), y * float(place.fullHeight)});
  // The 1.0 makes this a subtraction of doubles, which a row far outside the picture can't
  // overflow.
  return pointInArea({fromBottom.x, truncateToInt(place.fullHeight - 1.0 - fromBottom.y)}, place.subRectangle);
}

// Flipping the rows back gives the top edge the larger stored Y: with a height of 100, 0.89 and
// 0.69 become rows 10 and 30.
BitmapRect placedRectangle(float minX, float minY, float maxX, float maxY, const Placement& place) {
  const IPoint first = placedPoint(minX, minY, place), last = placedPoint(maxX, maxY, place);
  return makeBitmapRect(first.x, first.y, last.x, last.y);
}

// On a very small thumbnail, nothing is left of the pupil.
bool isScaledDownTooFar(const StoredPointRepair& r, const RepairData& data, const Placement& place) {
  constexpr double kMostReduced = 4;
  // Either side may have been up to 4 times as long as now: a stored width of 4000 still suits one
  // of 1000, but not one of 999. Without a stored size, the IOD decides, or the height of the
  // search area if the IOD is 0.
  if (r.fullImageWidth && r.fullImageHeight)
    return *r.fullImageWidth > kMostReduced * place.fullWidth || *r.fullImageHeight > kMostReduced * place.fullHeight;
  return data.IOD == 0 ? data.CR.height() < 20 : data.IOD < 45;
}

}  // namespace

std::optional<StoredPointRepair> checkedRepair(const Any& object) {
  const Ref<BWDictionary> dictionary = as<BWDictionary>(object);
  if (!dictionary) return std::nullopt;
  StoredPointRepair repair;
  bool complete = true;
  forEachField(repair, [&](const char* key, auto& member) { complete &= read((*dictionary)[key], member); });
  if (!complete || !isInRange(repair)) return std::nullopt;
  return repair;
}

Ref<BWDictionary> repairDictionary(const StoredPointRepair& repair) {
  const auto dictionary = make<BWDictionary>();
  forEachField(repair, [&](const char* key, const auto& member) { dictionary->set(key, boxed(member)); });
  return dictionary;
}

float storedSize(const RepairRecord& record, const Placement& place) {
  return radiusOfDisc(record.size.npixels) * (1 / place.diagonal());
}

StoredPointRepair storedRepair(const RepairRecord& record, const Placement& place) {
  const RepairData& d = record.data;
  const auto x = [&](int32_t column) { return storedPoint({column, 0}, place).x; };
  const auto y = [&](int32_t row) { return storedPoint({0, row}, place).y; };
  // The initialisers have to follow the order of the struct's members. A new member also needs a
  // `FIELD` entry, or it's neither written nor read.
  return {.pointX = x(d.origHit.x),
          .pointY = y(d.origHit.y),
          .forceCase = d.characterizeCase,
          .size = storedSize(record, place),
          .pupilShadeAlignment = d.align,
          .pupilShadeLow = storedLevel(d.mTemplate.lo),
          .pupilShadeMedium = storedLevel(d.mTemplate.med),
          .pupilShadeHigh = storedLevel(d.mTemplate.hi),
          .pupilShadeAverage = storedLevel(d.mTemplate.average),
          .interocularDistance = d.IOD * (1 / place.diagonal()),
          .snappedX = x(d.snapHit.x),
          .snappedY = y(d.snapHit.y),
          .bitmaskX = x(d.bitmask.seed.x),
          .bitmaskY = y(d.bitmask.seed.y),
          .bitmaskThreshold = storedLevel(d.bitmask.threshold),
          .cornealReflectionX = x(d.cornealReflection.seed.x),
          .cornealReflectionY = y(d.cornealReflection.seed.y),
          .cornealReflectionThreshold = storedLevel(d.cornealReflection.threshold),
          .existingPupilLow = storedLevel(d.existingTemplate.lo),
          .existingPupilMedium = storedLevel(d.existingTemplate.med),
          .existingPupilHigh = storedLevel(d.existingTemplate.hi),
          .existingPupilAverage = storedLevel(d.existingTemplate.average),
          .averageSkinLuminance = storedLevel(d.averageSkinMapY),
          .finalEyeCase = d.finalEyeCase,
          .imageOrientation = d.O.orientation,
          .imageSignalToNoiseRatio = d.O.SNR,
          .imageSpecialValue = d.O.phoneModel,
          .searchRectangleMinimumY = y(d.CR.minrow),
          .searchRectangleMaximumY = y(d.CR.maxrow),
          .searchRectangleMinimumX = x(d.CR.mincol),
          .searchRectangleMaximumX = x(d.CR.maxcol),
          .fullImageWidth = place.fullWidth,
          .fullImageHeight = place.fullHeight,
          .repairRectangleMinimumY = y(record.YR.minrow),
          .repairRectangleMaximumY = y(record.YR.maxrow),
          .repairRectangleMinimumX = x(record.YR.mincol),
          .repairRectangleMaximumX = x(record.YR.maxcol)};
}

BitmapRect searchRectangle(const StoredPointRepair& r, int32_t fullWidth, int32_t fullHeight) {
  return placedRectangle(r.searchRectangleMinimumX, r.searchRectangleMinimumY, r.searchRectangleMaximumX,
                         r.searchRectangleMaximumY, {fullWidth, fullHeight});
}

BitmapRect repairRectangle(const StoredPointRepair& r, const Placement& place) {
  // If all four are absent, both corners fall on the same point, which leaves a rectangle without
  // width.
  return placedRectangle(r.repairRectangleMinimumX.value_or(0), r.repairRectangleMinimumY.value_or(0),
                         r.repairRectangleMaximumX.value_or(0), r.repairRectangleMaximumY.value_or(0), place);
}

std::optional<RepairData> placedRepair(const StoredPointRepair& r, const Placement& place) {
  const BitmapRect search = searchRectangle(r, place.fullWidth, place.fullHeight);
  // Tested before clipping, so the limit holds for the whole search area, even if the buffer shows
  // little of it.
  if (search.width() > kMaxSearchSide || search.height() > kMaxSearchSide) return std::nullopt;
  BitmapRect area = relativeBitmapRect(intersectBitmapRects(search, place.subRectangle), place.subRectangle);
  if (area.empty()) return std::nullopt;
  // Makes both sides even, since chroma has one sample for two pixels each way: 101 columns become
  // 100. Moving the far edge inward keeps the area within the buffer.
  area.maxcol -= area.width() % 2;
  area.maxrow -= area.height() % 2;

  const RepairData data{.origHit = placedPoint(r.pointX, r.pointY, place),
                        .snapHit = placedPoint(r.snappedX, r.snappedY, place),
                        .bitmask = {placedPoint(r.bitmaskX, r.bitmaskY, place), levelOf(r.bitmaskThreshold)},
                        .cornealReflection = {placedPoint(r.cornealReflectionX, r.cornealReflectionY, place),
                                              levelOf(r.cornealReflectionThreshold)},
                        .align = r.pupilShadeAlignment,
                        .mTemplate = {levelOf(r.pupilShadeLow), levelOf(r.pupilShadeMedium), levelOf(r.pupilShadeHigh),
                                      levelOf(r.pupilShadeAverage)},
                        .existingTemplate = {levelOf(r.existingPupilLow), levelOf(r.existingPupilMedium),
                                             levelOf(r.existingPupilHigh), levelOf(r.existingPupilAverage)},
                        .averageSkinMapY = levelOf(r.averageSkinLuminance),
                        .characterizeCase = Channel(r.forceCase),
                        .finalEyeCase = r.finalEyeCase,
                        .IOD = r.interocularDistance * place.diagonal(),
                        .O = {r.imageOrientation, r.imageSignalToNoiseRatio, r.imageSpecialValue},
                        .CR = area};
  // Positions are tested against the clipped area, so a repair is refused when a seed was cut off
  // with the part outside the buffer.
  const auto isInside = [&](IPoint p) { return area.contains(p.x, p.y); };
  const bool holdsTogether = isInside(data.origHit) && isInside(data.snapHit) && isInside(data.bitmask.seed) &&
                             (data.characterizeCase != kRedness || isInside(data.cornealReflection.seed));
  if (!holdsTogether || data.IOD > kMaxIOD || isScaledDownTooFar(r, data, place)) return std::nullopt;
  return data;
}

}  // namespace VL::RedEye::PointEngine
