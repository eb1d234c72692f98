// The settings of the pupil search: those that callers may choose, and those that a repair stores.
#pragma once
#include "Basework/Dictionary.h"
#include "Lattix/Geometry.h"
#include "redeye/bitmap/bitmap-rect.h"

namespace VL::RedEye::HullEngine {

// The defaults also stand in for what a stored repair lacks.
struct RepairSettings {
  int32_t downsampleType = 1;     // 0 to 3: eyes are searched at 1, 1/2, 1/3 or 1/4 of their size; large ones smaller
  int32_t gradientChannel = 6;    // 0 to 9: the score of redness that the recognition map is made of
  float minMagnitude = 0.1f;      // least gradient of the recognition map that counts as an edge
  float regressionRadius = 2.5f;  // neighbours within this distance of an edge point are fitted with a line
  float capture = 3.14f;          // the largest distance to the next point of a chain
  float alignmentTolerance = 0.72f;  // largest distance of neighbouring points from the lines fitted through each other
  float connectThreshold = 7;        // the widest gap over which threads are joined

  int32_t side = 0;  // 0 for the left eye, 1 for the right
  float scale = 1;   // scale of the image in which the eyes are searched
  float IOD = 100;   // interocular distance: that between the eyes, if the face were seen from the front

  // These settings are only stored.
  float downsampleOversizeX = 1.3f, downsampleOversizeY = 1.8f;
  int32_t edgeFindingChannel = 6, faceIndex = 0;
  LXAffineTransform transform;  // from the eye images to the picture
  int32_t height = 3024;        // the height of the eye images
};

// Visits (key, number) of the settings that are options too.
void forEachOption(auto& settings, auto&& visit) {
  visit("downsampleType", settings.downsampleType);
  visit("downsampleOversizeX", settings.downsampleOversizeX);
  visit("downsampleOversizeY", settings.downsampleOversizeY);
  visit("gradientChannel", settings.gradientChannel);
  visit("edgeFindingChannel", settings.edgeFindingChannel);
  visit("minMagnitude", settings.minMagnitude);
  visit("regressionRadius", settings.regressionRadius);
  visit("capture", settings.capture);
  visit("alignmentTolerance", settings.alignmentTolerance);
  visit("connectThreshold", settings.connectThreshold);
}

RepairSettings settingsWithOptions(const BWDictionary& options);
LXSize imageSizeWithOptions(const BWDictionary& options);  // the size in "imageExtent"; zero without it

// Convert between rectangles with y upward and pixel rectangles with rows from the top. Origin and size are rounded
// separately.
BitmapRect bitmapRectWithImageSubRectangle(const LXRect&, LXSize imageSize);
LXRect imageRectWithBitmapRect(const BitmapRect&, LXSize imageSize);

// Single precision, in which repairs are stored, tells whole pixels apart up to here.
inline constexpr double kFarthestPixel = 1 << 24;

}  // namespace VL::RedEye::HullEngine
