// What a VLDualRedEyeRepairSession measures of a face, and how it writes its pictures down; for tools that study a
// capture. Positions are pixels of the image, and arrays of points hold VLVectors.
#pragma once
#include <chrono>

#include "Velorin/VLFaceFunctions.h"

// Two vectors, from the middle of an eye to its corner and to its lid. Nil for too few points.
BW_EXPORT Ref<BWArray> axesForEyePointsV2(const Ref<BWArray>& points);  // of an outline of 8
BW_EXPORT Ref<BWArray> axesForEyePointsV3(const Ref<BWArray>& points);  // of 6
BW_EXPORT float areaForAxes(const Ref<VLVector>&, const Ref<VLVector>&);
// Eyes of three sizes are repaired differently. Each is the length of the long axis from which an eye has that size.
enum class RedEyeSize { Small = 0, Medium = 35, Large = 90 };
BW_EXPORT RedEyeSize VLRedEyeUtilsSizeFromScale(float scale);
// These two answer even numbers, so that pixels that share their chroma stay together.
// Around the points, and further by those parts of the long and the short axis.
BW_EXPORT LXRect repairROIforEyePoints(const Ref<BWArray>& points, const Ref<BWArray>& axes,
                                       std::array<float, 2> outset);
BW_EXPORT LXRect expandFromCenter(const LXRect&, double width, double height);
// Side 0 is the left one.
BW_EXPORT Ref<VLVector> orientedPupilFromLandmarks(const Ref<VLImage>&, const Ref<OQFaceLandmarks2D>&, int side);

// The middles of two irises, that of B first, from maps of the face's segments. The rectangles are where to look, in
// pixels of the maps. The second makes the maps itself: A is the right eye. It is nil for a face without segments.
BW_EXPORT Ref<BWArray> semanticPupils(const Ref<VLImage>&, const Ref<OQFaceObservation>&, int orientation,
                                      const Ref<VLImage>& irisA, const Ref<VLImage>& irisB, const Ref<VLImage>& scleraA,
                                      const Ref<VLImage>& scleraB, const LXRect& rectA, const LXRect& rectB);
BW_EXPORT Ref<BWArray> semanticPupilsForFaceObservation(const Ref<VLImage>&, const Ref<OQFaceObservation>&,
                                                        int orientation, const LXRect& rectA, const LXRect& rectB);

// Both are 0 where there is nothing to measure. The pixel buffer is not used.
struct VLFocusStats {
  float variance = 0;  // of the Laplacian, over the range of the brightness: large when sharp
  uint64_t count = 0;  // how many different Laplacians there are
};
BW_EXPORT VLFocusStats focusStatsForRegion(const Ref<DQPixelBuffer>&, const Ref<VLContext>&, const Ref<VLImage>&,
                                           const LXRect& region);

// Files in VL_TEMP_DIR, which only their owner can read. Failures are not reported.
using VLDumpDate = std::chrono::system_clock::time_point;
BW_EXPORT std::string dumpfilepathWithTag(std::string_view tag, std::string_view extension, VLDumpDate);
BW_EXPORT void dump(const Ref<VLImage>&, std::string_view tag, const Ref<VLContext>&, VLDumpDate);  // as TIFF
BW_EXPORT void dump420f(const Ref<DQPixelBuffer>&, std::string_view tag, VLDumpDate);  // the bytes of its planes
BW_EXPORT void dumpLinearPNG(const Ref<VLImage>&, const std::string& path);  // its values as they are, anywhere
