// What a repair at a point decided, and what it made. Points and rectangles count in the engine's buffer.
#pragma once
#include "redeye/bitmap/bitmask-measures.h"

namespace VL::RedEye::PointEngine {

// How dark a pupil is, or is to become: levels of the lesser of green and blue.
struct ShadeTemplate {
  int32_t lo = 0, med = 0, hi = 0, average = 0;
};
inline constexpr ShadeTemplate kStandardTemplate{12, 22, 55, 40};

// The planes in which a pupil can stand out. The numbers are those of stored repairs.
enum Channel : int32_t {
  kRedness = 0,  // red less the mean of green and blue
  kRed = 1,      // for pupils that glow orange or yellow
  kLuma = 2,     // for pupils that glow white
};

enum Cancellation : int32_t { kRedCancellation = 0, kWhiteCancellation = 2 };

struct RedEyeImageInfo {
  int32_t orientation = 1;
  float SNR = 20;
  bool phoneModel = false;  // a flash so near to the lens that pupils glow white
};

// A flood fill: the pixels above a threshold that are connected with a seed.
struct Flood {
  IPoint seed;
  int32_t threshold = 0;
};

// All that it takes to make a repair again without searching.
struct RepairData {
  IPoint origHit, snapHit;  // the point given, and where it snapped to
  Flood bitmask;            // the pupil, in its channel
  Flood cornealReflection;  // the catch-light, in the luma; there is none with a threshold of 0
  bool align = false;       // whether the pupil is to get the shades of `mTemplate`
  ShadeTemplate mTemplate, existingTemplate;
  int32_t averageSkinMapY = 0;  // without a template: the average shade that suits the skin
  Channel characterizeCase = kRedness;
  int32_t finalEyeCase = kRedCancellation;
  float IOD = 0;  // the distance between the eyes; 0 when unknown
  RedEyeImageInfo O;
  BitmapRect CR;  // the area that was analysed
};

// How large a pupil is: by its alpha, and as the ellipse that fills its rectangle.
struct PupilSize {
  int32_t npixels = 0, bignpixels = 0;
};

struct RepairRecord {
  RepairData data;
  BitmaskInfo BI;  // the pupil's measures, within `data.CR`
  PupilSize size;
  BitmapRect YR;   // the rectangle that has changed
  Bitmap fullNew;  // the new pixels of that rectangle
};

}  // namespace VL::RedEye::PointEngine
