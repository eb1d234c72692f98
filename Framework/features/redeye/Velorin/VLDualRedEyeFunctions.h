// Functions with which a VLDualRedEyeRepairSession measures faces and dumps images, for tools that study a capture.
// Positions are in pixels of the image, and arrays of points hold VLVectors.
#pragma once
#include <chrono>

#include "Velorin/VLFaceFunctions.h"

// Return two vectors, from the centre of an eye to its corner and to its lid. Nil if there are too few points.
BW_EXPORT Ref<BWArray> axesForEyePointsV2(const Ref<BWArray>& points);  // for outlines of 8 points
BW_EXPORT Ref<BWArray> axesForEyePointsV3(const Ref<BWArray>& points);  // for outlines of 6 points
BW_EXPORT float areaForAxes(const Ref<VLVector>&, const Ref<VLVector>&);
// The repair depends on the size of the eye. Each value is the least length of the long axis, from the eye's centre to
// its corner, in pixels.
enum class RedEyeSize { Small = 0, Medium = 35, Large = 90 };
BW_EXPORT RedEyeSize VLRedEyeUtilsSizeFromScale(float scale);
// Returns the bounding box of the points, grown by fractions of the long and of the short axis. Like
// expandFromCenter(), it returns even coordinates, so that pixels that share their chroma stay together.
BW_EXPORT LXRect repairROIforEyePoints(const Ref<BWArray>& points, const Ref<BWArray>& axes,
                                       std::array<float, 2> outset);
BW_EXPORT LXRect expandFromCenter(const LXRect&, double width, double height);
// Returns the position of the pupil, or the centre of the eye if the landmarks have no pupils. Side 0 is the left eye.
BW_EXPORT Ref<VLVector> orientedPupilFromLandmarks(const Ref<VLImage>&, const Ref<OQFaceLandmarks2D>&, int side);

// Return the centres of the irises of two eyes, A and B, from probability maps of the face's segments. The centre for B
// comes first. The rectangles limit the search, in pixels of the maps. The second function makes the maps itself, with
// the right eye as A, and returns nil for a face without segments.
BW_EXPORT Ref<BWArray> semanticPupils(const Ref<VLImage>&, const Ref<OQFaceObservation>&, int orientation,
                                      const Ref<VLImage>& irisA, const Ref<VLImage>& irisB, const Ref<VLImage>& scleraA,
                                      const Ref<VLImage>& scleraB, const LXRect& rectA, const LXRect& rectB);
BW_EXPORT Ref<BWArray> semanticPupilsForFaceObservation(const Ref<VLImage>&, const Ref<OQFaceObservation>&,
                                                        int orientation, const LXRect& rectA, const LXRect& rectB);

// Both numbers are 0 if there is nothing to measure. `focusStatsForRegion` doesn't use the pixel buffer.
struct VLFocusStats {
  // Variance of the Laplacian, divided by the range of the brightness; large if the region is sharp.
  float variance = 0;
  uint64_t count = 0;  // number of different values of the Laplacian
};
BW_EXPORT VLFocusStats focusStatsForRegion(const Ref<DQPixelBuffer>&, const Ref<VLContext>&, const Ref<VLImage>&,
                                           const LXRect& region);

// Files in VL_TEMP_DIR, which only their owner can read. Failures are not reported.
using VLDumpDate = std::chrono::system_clock::time_point;
BW_EXPORT std::string dumpfilepathWithTag(std::string_view tag, std::string_view extension, VLDumpDate);
// Writes a TIFF file.
BW_EXPORT void dump(const Ref<VLImage>&, std::string_view tag, const Ref<VLContext>&, VLDumpDate);
BW_EXPORT void dump420f(const Ref<DQPixelBuffer>&, std::string_view tag, VLDumpDate);  // writes the bytes of all planes
// Doesn't convert colours; writes to any path.
BW_EXPORT void dumpLinearPNG(const Ref<VLImage>&, const std::string& path);
