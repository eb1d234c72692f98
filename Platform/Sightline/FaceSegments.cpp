// Maps of skin, sclera and iris, drawn from the mesh.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "Lattix/Points.h"
#include "Sightline/FaceMesh.h"
#include "Sightline/Picture.h"
#include "Sightline/Request.h"

BW_CLASS_IMPLEMENT(OQFaceSegments, BWObject)

using namespace sightline;

namespace {

// Neighbours in this list are joined by edges, and the last point by one to the first, so the
// order matters. The ring starts at the forehead (10) and passes the chin (152).
constexpr uint16_t kOutline[] = {10,  338, 297, 332, 284, 251, 389, 356, 454, 323, 361, 288,
                                 397, 365, 379, 378, 400, 377, 152, 148, 176, 149, 150, 136,
                                 172, 58,  132, 93,  234, 127, 162, 21,  54,  103, 67,  109};

using Points = std::vector<LXPoint>;

Points pointsAt(const FaceMesh& mesh, Spots spots) {
  Points points;
  for (const size_t spot : spots) points.push_back(mesh.at(spot));
  return points;
}

// Draws the iris as a regular polygon around its centre, with the mean distance of the rim points
// as radius: 5, 5, 6 and 6 give 5.5. With 32 corners the edges stay within 0.5% of the circle.
Points irisOf(const FaceMesh& mesh, const EyeSpots& eye) {
  constexpr int kCorners = 32;
  const LXPoint center = mesh.centerOf(eye.iris);
  double radius = 0;
  for (const size_t spot : eye.irisRim) radius += distance(mesh.at(spot), center) / std::size(eye.irisRim);
  Points points;
  for (int i = 0; i < kCorners; i++) {
    const double angle = 2 * std::numbers::pi * i / kCorners;
    points.push_back({center.x + radius * std::cos(angle), center.y + radius * std::sin(angle)});
  }
  return points;
}

// A polygon in the pixels of a map, with its edge blurred by a sigma of one pixel.
class SoftShape {
 public:
  SoftShape(Points corners, const LXAffineTransform& toMap) : corners_(std::move(corners)) {
    // The corners are moved to the map first, so that the blur is measured in the map's pixels
    // whatever the scale.
    for (LXPoint& p : corners_) p = LXPointApplyAffineTransform(p, toMap);
    reach_ = LXRectInset(LXRectAroundPoints(corners_), -kReach, -kReach);
  }

  // Finds out whether the point is inside by counting the edges that a ray to its right crosses,
  // and how far the nearest edge is, then blurs by that distance. There must be at least one
  // corner.
  float coverageAt(LXPoint p) const {
    if (!LXRectContainsPoint(reach_, p)) return 0;
    bool inside = false;
    double nearest = kReach * kReach;  // squared distance
    // Starting from the last corner includes the edge that closes the polygon.
    for (LXPoint a = corners_.back(); const LXPoint b : corners_) {
      const double dx = b.x - a.x, dy = b.y - a.y, px = p.x - a.x, py = p.y - a.y;
      // The first test is true only if the ends lie on different sides of the ray, so dy isn't 0
      // in the division. A corner exactly at the ray's height counts as below it for both of its
      // edges, so that a crossing there isn't counted twice.
      if ((a.y > p.y) != (b.y > p.y) && px < dx * py / dy) inside = !inside;
      // Clamping keeps the nearest point on the edge rather than on the endless line through it.
      // The small addend prevents 0 / 0 if two corners coincide.
      const double along = std::clamp((px * dx + py * dy) / (dx * dx + dy * dy + 1e-12), 0.0, 1.0);
      nearest = std::min(nearest, std::pow(px - along * dx, 2) + std::pow(py - along * dy, 2));
      a = b;
    }
    // The tail of a normal distribution: 0.5 on the edge, 0.16 at one pixel and 0.02 at two. A
    // point one pixel inside therefore has 0.84.
    const double beyond = nearest < kReach * kReach ? std::erfc(std::sqrt(nearest / 2)) / 2 : 0;
    return static_cast<float>(inside ? 1 - beyond : beyond);
  }

 private:
  static constexpr double kReach = 4;  // beyond this distance the blur has no effect
  Points corners_;
  LXRect reach_;
};

// The intersection of some shapes, without some others.
struct Segment {
  std::vector<SoftShape> within, without;

  float coverageAt(LXPoint p) const {
    // An empty product would be 1 and fill the map, so a segment without shapes has to start at 0.
    float coverage = within.empty() ? 0 : 1;
    for (const SoftShape& shape : within) coverage *= shape.coverageAt(p);
    for (const SoftShape& shape : without) coverage *= 1 - shape.coverageAt(p);
    return coverage;
  }
};

// The whole value is compared, so several bits together match no case and give an empty segment.
// Sclera and iris of an eye add up to its opening, as one multiplies it by 1 - iris and the other
// by iris.
Segment segmentOf(const FaceMesh& mesh, uint64_t bit, const LXAffineTransform& toMap) {
  const auto opening = [&](Side side) { return SoftShape(pointsAt(mesh, kEyes[side].opening), toMap); };
  const auto iris = [&](Side side) { return SoftShape(irisOf(mesh, kEyes[side]), toMap); };
  switch (bit) {
    case OQFaceSegmentSkin: return {{SoftShape(pointsAt(mesh, kOutline), toMap)}, {opening(Left), opening(Right)}};
    case OQFaceSegmentLeftSclera: return {{opening(Left)}, {iris(Left)}};
    case OQFaceSegmentRightSclera: return {{opening(Right)}, {iris(Right)}};
    case OQFaceSegmentLeftIris: return {{opening(Left), iris(Left)}, {}};
    case OQFaceSegmentRightIris: return {{opening(Right), iris(Right)}, {}};
    default: return {};
  }
}

// The region is in pixels of the image.
Ref<DQPixelBuffer> mapOf(const FaceMesh& mesh, uint64_t bit, const LXRect& region, bool normalize) {
  constexpr double kNormalSide = 256;
  // Rounded up so that a fraction of a pixel still gets a column: a width of 10.2 gives 11.
  const double width = normalize ? kNormalSide : std::ceil(region.width);
  const double height = normalize ? kNormalSide : std::ceil(region.height);
  // Written as what must hold, so that NaN fails too.
  if (!(region.width > 0 && region.height > 0 && width <= kPlexaMaximumWidth && height <= kPlexaMaximumHeight))
    return nullptr;
  // The region's top left corner is moved to the origin before scaling, and the negative factor
  // makes rows run down. For y from 100 to 150 and 256 rows, 150 maps to 0 and 100 to 256.
  const auto toMap = LXAffineTransformTranslate(
      LXAffineTransformMakeScale(width / region.width, -height / region.height), -region.x, -LXRectGetMaxY(region));
  const Segment segment = segmentOf(mesh, bit, toMap);
  return drawnMap<float>(static_cast<int>(width), static_cast<int>(height), [&](const vision::Plane<float>& map) {
    for (int y = 0; y < map.height; y++) {
      // Rows can be longer than the map is wide, so the step comes from rowBytes.
      float* row = map.values + y * (map.rowBytes / sizeof(float));
      // Samples are taken at the centres of the pixels.
      for (int x = 0; x < map.width; x++) row[x] = segment.coverageAt({x + 0.5, y + 0.5});
    }
  });
}

}  // namespace

LXRect OQFaceSegments::boundingBox() const { return mesh_ ? mesh_->normalized(mesh_->bounds()) : LXRectZero; }

Ref<DQPixelBuffer> OQFaceSegments::createProbabilityImageOfFaceSegment(uint64_t segment, const LXRect& region,
                                                                       bool normalize, Ref<BWError>* error) const {
  if (mesh_) {
    const auto [w, h] = mesh_->pictureSize();
    const LXRect inPixels{region.x * w, region.y * h, region.width * w, region.height * h};
    if (const auto map = mapOf(*mesh_, segment, inPixels, normalize)) return map;
  }
  // Reached without a mesh or if mapOf() refuses the size. An unknown segment is no error and
  // gives a map of zeros.
  BWError::set(error, kOQErrorDomain, kOQErrorInvalidArgument, "There is no map of that region of a face.");
  return nullptr;
}
