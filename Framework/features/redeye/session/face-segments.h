// The maps of a face's segments. They are square, cover the segments' box, and are turned as the image is.
#pragma once
#include "Velorin/VLFaceFunctions.h"

namespace VL::RedEye {

constexpr uint64_t kEyeSegments =
    OQFaceSegmentRightSclera | OQFaceSegmentLeftSclera | OQFaceSegmentRightIris | OQFaceSegmentLeftIris;

// Returns a probability map for each bit of the mask, the lowest first. Nothing if one of them can't be made.
std::optional<std::vector<Ref<VLImage>>> probabilitiesForSegment(const Ref<OQFaceSegments>&, uint64_t mask,
                                                                 int orientation);

// The rectangle around a region, in pixels of a map with that side.
LXRect constellationRectInSegmentationRect(const Ref<VLImage>&, const Ref<OQFaceLandmarkRegion2D>&,
                                           const Ref<OQFaceSegments>&, double side);

}  // namespace VL::RedEye
