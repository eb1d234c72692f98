/*
 * Runs the vision requests for faces and maps their normalised results to pixels of the image.
 * VLOQDetectFaces renders the image once, finds rectangles, and hands the faces from one optional
 * detail step to the next. The landmark functions then go through denormalizationTransform, which
 * needs the orientation that the detection used. The last functions measure sets of points and
 * serve both the detector and the eye regions.
 */
#include <cfloat>

#include "Codexa/ImageProperties.h"
#include "Lattix/Points.h"
#include "Sightline/FaceRequests.h"
#include "Velorin/VLFaceFunctions.h"
#include "Velorin/VLVector.h"
#include "core/log.h"
#include "detectors/detector.h"
#include "detectors/working-image.h"

namespace {

// A request for details of the faces that were found, and the option that asks for it.
struct Step {
  // The step runs only if the options hold a true value for this key.
  const char* option;
  // The class from which VLOQDetectFaces creates a fresh request for each run of the step.
  const BWClass& request;
  uint64_t revision;
  // Only names the step in the log message about a failure.
  const char* subject;
};
// The steps run in this order, and each takes the faces that the one before returned, so that the
// details add up on the same observations.
constexpr Step kSteps[] = {
    {kVLOQDetectOptionRequestAttributes, OQClassifyFaceAttributesRequest::class_, 0xDECAF002, "attributes"},
    {kVLOQDetectOptionRequestLandmarks, OQDetectFaceLandmarksRequest::class_, 2, "landmarks"},
    {kVLOQDetectOptionRequestPose, OQDetectFacePoseRequest::class_, 1, "pose"},
    {kVLOQDetectOptionRequestSegments, OQGenerateFaceSegmentsRequest::class_, 0, "segmentations"},
};

using Landmarks = OQFaceLandmarks2D;
// Pairs a landmark's key with the getter that reads it. VLOQDenormalizedLandmarks walks this
// table, so a region listed here appears in its dictionary without further code.
constexpr std::pair<const char*, Landmarks::Region (Landmarks::*)() const> kRegions[] = {
    {kVLOQLandmarkAllPoints, &Landmarks::allPoints},     {kVLOQLandmarkFaceContour, &Landmarks::faceContour},
    {kVLOQLandmarkInnerLips, &Landmarks::innerLips},     {kVLOQLandmarkLeftEye, &Landmarks::leftEye},
    {kVLOQLandmarkLeftEyebrow, &Landmarks::leftEyebrow}, {kVLOQLandmarkLeftPupil, &Landmarks::leftPupil},
    {kVLOQLandmarkMedianLine, &Landmarks::medianLine},   {kVLOQLandmarkNose, &Landmarks::nose},
    {kVLOQLandmarkNoseCrest, &Landmarks::noseCrest},     {kVLOQLandmarkOuterLips, &Landmarks::outerLips},
    {kVLOQLandmarkRightEye, &Landmarks::rightEye},       {kVLOQLandmarkRightEyebrow, &Landmarks::rightEyebrow},
    {kVLOQLandmarkRightPupil, &Landmarks::rightPupil},
};

// From normalised positions in the upright picture to pixels of the image.
LXAffineTransform denormalizationTransform(const Ref<VLImage>& image, int orientation) {
  const LXRect extent = image->extent();
  // Orientations 5 to 8 swap the sides, so the upright picture of a 4000 x 3000 image is 3000 x
  // 4000. With orientation 6, the point (0.5, 0.25) becomes (1500, 1000) in upright pixels.
  const auto toPixels = orientation >= 5 && orientation <= 8 ? LXAffineTransformMakeScale(extent.height, extent.width)
                                                             : LXAffineTransformMakeScale(extent.width, extent.height);
  // Scaling comes first, since the orientation transform works in pixels. Its inverse then leads
  // from the upright picture back to the image as stored.
  return LXAffineTransformConcat(toPixels, LXAffineTransformInvert(image->imageTransformForOrientation(orientation)));
}

// Asking for the points in a picture of size 1 x 1 turns them from positions within the face's box
// into normalised positions in the whole picture, which is what the transform expects.
Ref<BWArray> denormalizedOrientatedLandmarkPoints(const Landmarks::Region& region, const Ref<VLImage>& image,
                                                  int orientation) {
  const LXAffineTransform toImage = denormalizationTransform(image, orientation);
  auto points = make<BWArray>();
  for (const LXPoint p : region->pointsInImageOfSize({1, 1}))
    points->push_back(VLVector::vectorWithLXPoint(LXPointApplyAffineTransform(p, toImage)));
  return points;
}

}  // namespace

// Returns null if the search for rectangles fails. If a later step fails, the faces of the last
// step that succeeded are returned, without the missing details, so callers must not take a detail
// for granted.
Ref<BWArray> VLOQDetectFaces(const Ref<VLImage>& image, int orientation, const Ref<VLContext>& context,
                             const Ref<BWDictionary>& options) {
  const auto pixels = workingPixels(image, context ? context : VLContext::_singletonContext());
  const auto handler = OQImageRequestHandler::withDQPixelBuffer(pixels, orientation);
  Ref<BWArray> faces;
  Ref<BWError> error;  // the error of the first step that fails; later steps are skipped
  // Once `error` is set, the handler isn't called again. Steps that are skipped for this reason
  // still log a line, with the first error.
  const auto perform = [&](const Ref<OQRequest>& request, uint64_t revision, const char* subject) {
    request->revision = revision;
    if (!error && handler->performRequests({request}, &error))
      faces = request->results();
    else
      vl_logger_api().log(BWLog::Error, "%{public}s Error while detecting face %s: %{public}@", "VLOQDetectFaces",
                          subject, error);
  };

  const auto search = make<OQDetectFaceRectanglesRequest>();
  if ((*options)[kVLOQDetectOptionRequestFast]->boolValue()) search->detectionLevel = search->kDetectionLevelFast;
  search->minimumFaceSize = acceptedFaceSize(*options);
  perform(search, 3, "rects");
  for (const Step& step : kSteps) {
    if (!(*options)[step.option]->boolValue()) continue;
    const auto request = as<OQFacePartRequest>(Ref<BWObject>::adopt(step.request.create()));
    // Without this the request would not be tied to the faces already found. After a failed search
    // it is null, but then perform doesn't run the request.
    request->inputFaceObservations = faces;
    perform(request, step.revision, step.subject);
  }
  return faces;
}

Ref<BWDictionary> VLOQDenormalizedLandmarks(const Ref<VLImage>& image, int orientation,
                                            const Ref<OQFaceObservation>& face) {
  const Ref<Landmarks> landmarks = face->landmarks();
  auto regions = make<BWDictionary>();
  for (const auto& [name, region] : kRegions)
    regions->set(name, denormalizedOrientatedLandmarkPoints((*landmarks.*region)(), image, orientation));
  return regions;
}

int VLOQgetOrientation(const Ref<VLImage>& image) {
  return (*image->properties())[kLXImagePropertyOrientation]->intValue();
}

// The point is normalised in the upright picture, and the result is in pixels of the image as
// stored, before its orientation is applied.
LXPoint VLOQPointInOrientedImage(LXPoint normalized, const Ref<VLImage>& image) {
  return LXPointApplyAffineTransform(normalized, denormalizationTransform(image, VLOQgetOrientation(image)));
}

// Orientations only mirror and turn by quarter turns, so the result is still an upright rectangle.
// For 5 to 8 its width comes from the height of the normalised one.
LXRect VLOQRectInOrientedImage(const LXRect& normalized, const Ref<VLImage>& image) {
  return LXRectApplyAffineTransform(normalized, denormalizationTransform(image, VLOQgetOrientation(image)));
}

Ref<BWArray> VLOQLandmarkInOrientedImage(const Ref<OQFaceLandmarkRegion2D>& region, const Ref<VLImage>& image) {
  return denormalizedOrientatedLandmarkPoints(region, image, VLOQgetOrientation(image));
}

// Gives whole-pixel rectangles of the face and both eyes, or null if there are no faces.
// Observations passed in are used as they are: they must already have landmarks, and come from a
// detection with the orientation in the image's properties.
Ref<BWArray> VLOQOrientedImageLandmarkEyeRegions(const Ref<VLImage>& image, const Ref<BWArray>& observations,
                                                 const Ref<VLContext>& context) {
  const Ref<BWArray> faces = observations ? observations
                                          : VLOQDetectFaces(image, VLOQgetOrientation(image), context,
                                                            {{kVLOQDetectOptionRequestLandmarks, true}});
  if (!faces->count()) return nullptr;
  // Rounds outwards, so that no part is cut off: a span from 10.2 to 19.7 becomes 10 to 20.
  const auto whole = [](const LXRect& r) { return VLVector::vectorWithLXRect(LXRectIntegral(r)); };
  const auto around = [&](const Landmarks::Region& eye) {
    return whole(VLOQBoundingRect(VLOQLandmarkInOrientedImage(eye, image)));
  };
  auto regions = make<BWArray>();
  for (const auto& observation : *faces) {
    const auto face = as<OQFaceObservation>(observation);
    regions->push_back(
        BWDictionary::of({{kVLOQLandmarkFace, whole(VLOQRectInOrientedImage(face->boundingBox(), image))},
                          {kVLOQLandmarkLeftEye, around(face->landmarks()->leftEye())},
                          {kVLOQLandmarkRightEye, around(face->landmarks()->rightEye())}}));
  }
  return regions;
}

// Measures in a picture of the given size, without turning the result back by an orientation as
// the functions above do.
LXRect VLOQBoundsOfLandmarkRegion(const Ref<OQFaceLandmarkRegion2D>& region, LXSize imageSize) {
  return LXRectAroundPoints(region->pointsInImageOfSize(imageSize));
}

double VLOQAreaOfBoundsOfLandmarkRegion(const Ref<OQFaceLandmarkRegion2D>& region, LXSize imageSize) {
  const LXRect bounds = VLOQBoundsOfLandmarkRegion(region, imageSize);
  return bounds.width * bounds.height;
}

LXPoint VLOQAverage(const Ref<BWArray>& points) {
  LXPoint sum;
  for (const auto& point : *points) {
    const LXPoint p = as<VLVector>(point)->LXPointValue();
    sum = {sum.x + p.x, sum.y + p.y};
  }
  const auto count = static_cast<double>(points->count());
  return {sum.x / count, sum.y / count};
}

// The limits start out reversed, so that the first point sets all four of them; hence at least one
// point is needed. The points (2, 5) and (6, 3) give the origin (2, 3) and the size 4 x 2.
LXRect VLOQBoundingRect(const Ref<BWArray>& points) {
  // The lowest double is -DBL_MAX; DBL_MIN is a tiny positive number and would miss negative
  // coordinates.
  LXPoint low{DBL_MAX, DBL_MAX}, high{-DBL_MAX, -DBL_MAX};
  for (const auto& point : *points) {
    const LXPoint p = as<VLVector>(point)->LXPointValue();
    low = {std::min(low.x, p.x), std::min(low.y, p.y)};
    high = {std::max(high.x, p.x), std::max(high.y, p.y)};
  }
  return {low.x, low.y, high.x - low.x, high.y - low.y};
}
