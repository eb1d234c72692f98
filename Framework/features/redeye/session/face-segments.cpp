/*
 * Turns the segments of a face into probability maps and finds the pupils from them. The maps are
 * first turned to match the image; then iris and sclera are combined into a response, whose
 * centroid inside the eye's rectangle is the pupil. Rectangles go from image to map pixels for the
 * search, and the centroid goes back from map to image pixels. Both conversions use the same
 * rounded box of the segments, so they must be changed together.
 */
#include "redeye/session/face-segments.h"

#include "Basework/Null.h"
#include "Codexa/ImageProperties.h"
#include "Velorin/VLDualRedEyeFunctions.h"
#include "filters/filter-kit.h"
#include "redeye/session/face-segments.vlkl.h"

namespace VL::RedEye {
namespace {

// Every orientation is its own inverse, except for the two quarter turns.
Ref<VLImage> imageByApplyingOrientationInverse(const Ref<VLImage>& image, int orientation) {
  // A map for orientation 6 is thus transformed with 8, and one for 8 with 6.
  const int inverse = orientation == 6 ? 8 : orientation == 8 ? 6 : orientation;
  return image->imageByApplyingTransform(image->imageTransformForOrientation(inverse));
}

LXRect boxInImage(const Ref<OQFaceSegments>& segments, const Ref<VLImage>& image) {
  return LXRectIntegral(VLOQRectInOrientedImage(segments->boundingBox(), image));
}

// If there is no image, returns the centroid in pixels of the response.
LXPoint segmentationCentroidInImage(const Ref<OQFaceSegments>& segments, const Ref<VLImage>& response,
                                    const Ref<VLImage>& image, const LXRect& rect) {
  // The filter's result is read as one pixel of four floats, of which the first two are the x and
  // y of the centroid.
  float centroid[4] = {};
  VLContext::_cachedContext("VLFaceUtils-segmentationCentroid", {{kVLContextWorkingColorSpace, BWNull::null()}})
      ->render(response->imageByApplyingFilter("VLAreaRedCentroid", {{kVLInputExtentKey, rect}}), centroid,
               sizeof centroid, {0, 0, 1, 1}, ::kVLFormatRGBAf, nullptr);
  if (!image) return {centroid[0], centroid[1]};
  const LXRect box = boxInImage(segments, image), map = response->extent();
  // Takes the position as a fraction of the map and applies it to the box: 128 in a map 256 wide,
  // with a box 512 wide at x 100, gives 356.
  return {centroid[0] / map.width * box.width + box.x, centroid[1] / map.height * box.height + box.y};
}

}  // namespace

std::optional<std::vector<Ref<VLImage>>> probabilitiesForSegment(const Ref<OQFaceSegments>& segments, uint64_t mask,
                                                                 int orientation) {
  // The loop tests 15 bits, so higher bits of the mask have no effect.
  constexpr uint64_t kLastSegment = 1 << 14;
  std::vector<Ref<VLImage>> maps;
  for (uint64_t segment = 1; segment <= kLastSegment; segment <<= 1) {
    if (!(mask & segment)) continue;
    Ref<VLImage> map = VLImage::imageWithDQPixelBuffer(
        segments->createProbabilityImageOfFaceSegment(segment, segments->boundingBox(), true),
        {{kVLImageColorSpace, BWNull::null()}});
    // Orientation 0 leaves the map as it was made and sets no orientation property.
    if (orientation)
      map = imageByApplyingOrientationInverse(map, orientation)
                ->imageBySettingProperties(BWDictionary::of({{kLXImagePropertyOrientation, orientation}}));
    if (!map) return std::nullopt;
    // Maps are appended by rising bit, and callers pick them by position, so a gap would make them
    // read the wrong segment.
    maps.push_back(map);
  }
  return maps;
}

LXRect constellationRectInSegmentationRect(const Ref<VLImage>& image, const Ref<OQFaceLandmarkRegion2D>& region,
                                           const Ref<OQFaceSegments>& segments, double side) {
  const LXRect box = boxInImage(segments, image),
               eye = LXRectIntegral(VLOQBoundingRect(VLOQLandmarkInOrientedImage(region, image)));
  // The box must not be empty, since its size is the divisor. With side 256 and a box 512 wide at
  // x 100, an eye at x 200 that is 60 wide comes to x 50 and width 30.
  const double sx = side / box.width, sy = side / box.height;
  return LXRectIntegral({(eye.x - box.x) * sx, (eye.y - box.y) * sy, eye.width * sx, eye.height * sy});
}

}  // namespace VL::RedEye

using namespace VL::RedEye;

// The maps must already be turned like the image, and the rectangles must be in map pixels. Iris,
// sclera and rectangle of the same letter belong to one eye. The result holds the pupil of B
// first, then that of A.
Ref<BWArray> semanticPupils(const Ref<VLImage>& image, const Ref<OQFaceObservation>& face, int,
                            const Ref<VLImage>& irisA, const Ref<VLImage>& irisB, const Ref<VLImage>& scleraA,
                            const Ref<VLImage>& scleraB, const LXRect& rectA, const LXRect& rectB) {
  if (!irisA || !irisB || !scleraA || !scleraB) return nullptr;
  const auto pupil = [&](const Ref<VLImage>& iris, const Ref<VLImage>& sclera, const LXRect& rect) {
    const Ref<VLImage> response = kernelImage(VL::_resp_previs, iris->extent(), {iris, sclera, 0.4f});
    return segmentationCentroidInImage(face->faceSegments(), response, image, rect);
  };
  return BWArray::of(pupil(irisB, scleraB, rectB), pupil(irisA, scleraA, rectA));
}

Ref<BWArray> semanticPupilsForFaceObservation(const Ref<VLImage>& image, const Ref<OQFaceObservation>& face,
                                              int orientation, const LXRect& rectA, const LXRect& rectB) {
  const auto maps = probabilitiesForSegment(face->faceSegments(), kEyeSegments, orientation);
  if (!maps) return nullptr;
  // Without skin in the mask, the scleras are maps 0 and 1 and the irises 2 and 3, right before
  // left. So A is the right eye here, and rectA has to be its rectangle.
  return semanticPupils(image, face, orientation, (*maps)[2], (*maps)[3], (*maps)[0], (*maps)[1], rectA, rectB);
}
