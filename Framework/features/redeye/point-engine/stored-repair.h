// The point form of a stored repair: a dictionary of numbers, which suits a picture at any size.
#pragma once
#include "Basework/Dictionary.h"
#include "redeye/point-engine/frame.h"

namespace VL::RedEye::PointEngine {

// The members are named as the keys are. Points count from the bottom left, in widths and heights of the picture, and
// lengths in its diagonals; shades and thresholds run from 0 to 1. A rectangle's "minimum Y" is its top.
struct StoredPointRepair {
  float pointX = 0, pointY = 0;
  int32_t forceCase = 0;
  std::optional<float> size;
  bool pupilShadeAlignment = false;
  float pupilShadeLow = 0, pupilShadeMedium = 0, pupilShadeHigh = 0, pupilShadeAverage = 0;
  float interocularDistance = 0;
  float snappedX = 0, snappedY = 0;
  float bitmaskX = 0, bitmaskY = 0, bitmaskThreshold = 0;
  float cornealReflectionX = 0, cornealReflectionY = 0, cornealReflectionThreshold = 0;
  float existingPupilLow = 0, existingPupilMedium = 0, existingPupilHigh = 0, existingPupilAverage = 0;
  float averageSkinLuminance = 0;
  int32_t finalEyeCase = 0;
  int32_t imageOrientation = 1;
  float imageSignalToNoiseRatio = 0;
  bool imageSpecialValue = false;
  float searchRectangleMinimumY = 0, searchRectangleMaximumY = 0, searchRectangleMinimumX = 0,
        searchRectangleMaximumX = 0;
  std::optional<int32_t> fullImageWidth, fullImageHeight;
  std::optional<float> repairRectangleMinimumY, repairRectangleMaximumY, repairRectangleMinimumX,
      repairRectangleMaximumX;
};

// The only way to read dictionaries, which may come from untrusted files. Returns nothing if a key is missing that
// isn't optional, or a value is no number, infinite, NaN or outside its range. `placedRepair` checks what depends on
// the image's size.
std::optional<StoredPointRepair> checkedRepair(const Any& dictionary);
Ref<BWDictionary> repairDictionary(const StoredPointRepair&);

StoredPointRepair storedRepair(const RepairRecord&, const Placement&);
// A pupil's size in the stored form.
float storedSize(const RepairRecord&, const Placement&);

// The area that a replay reads, in a picture of that size.
BitmapRect searchRectangle(const StoredPointRepair&, int32_t fullWidth, int32_t fullHeight);
// Returns the rectangle that the repair changed, in coordinates of a buffer. Empty if it wasn't recorded.
BitmapRect repairRectangle(const StoredPointRepair&, const Placement&);
// Converts the repair to coordinates of a buffer. Nothing if a position lies outside the area to be analysed, or the
// image is too small or too large for the repair.
std::optional<RepairData> placedRepair(const StoredPointRepair&, const Placement&);

}  // namespace VL::RedEye::PointEngine
