// Face detection: finds candidates, fits a mesh to each, and keeps the best fit of every face.
#include "Sightline/Vision/Faces.h"

#include "Sightline/Vision/Engines.h"
#include "Sightline/Vision/FaceFitting.h"

namespace vision {
namespace {

struct Fit {
  Face face;
  Window window;
  float doubt;
};

// If a head is tilted far from the angle of its search, the mesh is wrong. So the fit that is closest to upright is the
// best, unless the network has little confidence in it.
float doubtOf(const Face& face, const Window& window, const Sighting& sighting) {
  return angleBetween(window.angle, sighting.searchAngle) + kFullTurn * (1 - face.confidence * sighting.score);
}

// The mesh may also fit a lamp or a dog. So a candidate with a low score must fit with high confidence, and be detected
// again in a crop around the mesh.
std::optional<Fit> fitOf(const Pyramid& picture, const Sighting& sighting, bool refinesEyes) {
  constexpr float kClearScore = 0.85f, kSureFit = 0.95f;
  const std::optional<Face> face = fitFace(picture, sighting.face, refinesEyes);
  if (!face) return std::nullopt;
  const Window window = windowOf(face->mesh);
  if (sighting.score < kClearScore && (face->confidence < kSureFit || !showsFace(picture, window))) return std::nullopt;
  return Fit{*face, window, doubtOf(*face, window, sighting)};
}

bool areOneFace(const Window& a, const Window& b) {
  return cv::norm(a.center - b.center) < std::max(a.size.width, b.size.width) / 2;
}

}  // namespace

std::vector<Face> findFaces(const Pixels& pixels, const FaceSearch& search) {
  const Pyramid picture(uprightColors(pixels));
  return confirmFaces(picture, sightFaces(picture, search.depth, search.angles), search.refinesEyes);
}

std::vector<Face> confirmFaces(const Pyramid& picture, const std::vector<Sighting>& sightings, bool refinesEyes) {
  std::vector<std::optional<Fit>> tried(sightings.size());
  inParallel(sightings.size(), [&](size_t i) { tried[i] = fitOf(picture, sightings[i], refinesEyes); });

  std::vector<Fit> fits;
  for (const auto& fit : tried)
    if (fit) fits.push_back(*fit);
  std::ranges::sort(fits, std::less(), &Fit::doubt);
  std::vector<Fit> kept;
  for (const Fit& fit : fits)
    if (std::ranges::none_of(kept, [&](const Fit& better) { return areOneFace(better.window, fit.window); }))
      kept.push_back(fit);

  std::ranges::sort(kept, std::greater(), [](const Fit& fit) { return fit.window.size.area(); });
  std::vector<Face> faces;
  for (const Fit& fit : kept) faces.push_back(fit.face);
  return faces;
}

}  // namespace vision
