/*
 * Finds faces in a picture and turns them into observations. The searches go through facesIn(),
 * which pairs each mesh with the size of the upright image. Rectangle requests derive the depth of
 * the search from the minimum size and then drop faces that are still too small; the legacy
 * revision does the same with its own settings. Requests for a part search only if they were given
 * no faces, and return marked copies.
 */
#include "Sightline/FaceRequests.h"

#include <algorithm>

#include "Sightline/FaceMesh.h"
#include "Sightline/Picture.h"

BW_CLASS_IMPLEMENT(OQVisagenRequest, OQRequest)
BW_CLASS_IMPLEMENT(OQDetectFaceRectanglesRequest, OQVisagenRequest)
BW_CLASS_IMPLEMENT(OQFacePartRequest, OQRequest)
BW_CLASS_IMPLEMENT(OQDetectFaceLandmarksRequest, OQFacePartRequest)
BW_CLASS_IMPLEMENT(OQClassifyFaceAttributesRequest, OQFacePartRequest)
BW_CLASS_IMPLEMENT(OQDetectFacePoseRequest, OQFacePartRequest)
BW_CLASS_IMPLEMENT(OQGenerateFaceSegmentsRequest, OQFacePartRequest)

using Faces = std::vector<Ref<OQFaceObservation>>;

static Faces facesIn(const sightline::Picture& picture, const vision::FaceSearch& search) {
  Faces faces;
  for (const vision::Face& face : picture.engines.faces(picture.pixels, search))
    faces.push_back(make<OQFaceObservation>(std::make_shared<sightline::FaceMesh>(face.mesh, picture.uprightSize()),
                                            face.confidence));
  return faces;
}

static Ref<BWArray> arrayOf(const Faces& faces) {
  auto array = make<BWArray>();
  for (const auto& face : faces) array->push_back(face);
  return array;
}

// The minimum size in pixels; `part` is relative to the shorter side.
static double leastSize(const std::optional<float>& part, const vision::Pixels& pixels) {
  // Without a minimum this is 0, which no face falls below. A part of 0.1 in an image of 1920 ×
  // 1080 gives 108 pixels.
  return part.value_or(0) * std::min(pixels.width, pixels.height);
}

// The depth of search that finds faces of this size. Without a minimum size it depends on the speed.
static int depthFor(double least, const vision::Pixels& pixels, bool fast) {
  // Depth 0 for a fast search, 1 otherwise. With a minimum size the speed is ignored.
  if (!(least > 0)) return !fast;
  const auto& smallest = vision::kSmallestFace;
  const double size = least / std::max(pixels.width, pixels.height);
  // Takes the first depth whose smallest face is no larger than needed. The last entry is left out
  // of the search, so that it is the result if none is fine enough and the depth stays a valid
  // index. For 108 of 1920 pixels the size is 0.056: a step of 1/13 is too coarse, 1/26 is enough.
  const auto enough = std::find_if(smallest.begin(), smallest.end() - 1, [&](float s) { return s <= size; });
  return static_cast<int>(enough - smallest.begin());
}

Faces OQVisagenRequest::legacyFaces(const sightline::Picture& picture, bool fast) const {
  constexpr int kMostAngles = 12;
  const double least = leastSize(visagenMinimumFaceSize, picture.pixels);
  const vision::FaceSearch search{.depth = depthFor(least, picture.pixels, fast),
                                  .angles = std::clamp(visagenNumberOfDetectionAngles, 1, kMostAngles),
                                  // Without refinement, eyelids never look closed.
                                  .refinesEyes = visagenEnhanceEyesAndMouthLocalization || visagenExtractBlink};
  const uint32_t parts = OQFaceObservation::Legacy | (visagenExtractSmile ? OQFaceObservation::LegacySmile : 0) |
                         (visagenExtractBlink ? OQFaceObservation::LegacyBlink : 0);
  Faces faces;
  for (const auto& found : facesIn(picture, search)) {
    // The Legacy bit must be set first, as legacyVisagen() is empty without it.
    const auto face = found->_withParts(parts);
    const LXRect box = face->legacyVisagen()->faceBoundingBox;
    if (std::max(box.width, box.height) >= least) faces.push_back(face);
  }
  return faces;
}

Ref<BWArray> OQDetectFaceRectanglesRequest::perform(const sightline::Picture& picture) {
  if (revision == kRevisionVisagen) return arrayOf(legacyFaces(picture, visagenType == kVisagenTypeFast));
  const double least = leastSize(minimumFaceSize, picture.pixels);
  auto faces = facesIn(picture, {.depth = depthFor(least, picture.pixels, detectionLevel == kDetectionLevelFast)});
  // The depth is only a coarse limit, so smaller faces can turn up. The box is normalised and must
  // be scaled back to pixels before its longer side is compared.
  std::erase_if(faces, [&](const auto& face) {
    const LXRect box = face->boundingBox();
    return std::max(box.width * picture.uprightSize().width, box.height * picture.uprightSize().height) < least;
  });
  return arrayOf(faces);
}

Ref<BWArray> OQFacePartRequest::perform(const sightline::Picture& picture) {
  // An empty array isn't nil: it starts no search and gives an empty result.
  const Ref<BWArray> known = inputFaceObservations ? inputFaceObservations : arrayOf(facesIn(picture, {}));
  auto faces = make<BWArray>();
  for (const auto& observation : *known)
    if (const auto face = as<OQFaceObservation>(observation)) faces->push_back(face->_withParts(part_));
  return faces;
}
