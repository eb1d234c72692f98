// The mesh points of each landmark region. Callers use the index of some points, so the order must not change.
#include "Sightline/FaceMesh.h"

BW_CLASS_IMPLEMENT(OQFaceLandmarkRegion2D, BWObject)
BW_CLASS_IMPLEMENT(OQFaceLandmarks2D, BWObject)

using namespace sightline;
using Region = OQFaceLandmarks2D::Region;

namespace {

// An open line of 21 points from 234 to 454. Point 152, which also ends the median line, is in the
// middle at index 10.
constexpr uint16_t kFaceContour[] = {234, 93,  132, 58,  172, 136, 150, 149, 176, 148, 152,
                                     377, 400, 378, 379, 365, 397, 288, 361, 323, 454};
constexpr uint16_t kLeftEyebrow[] = {70, 63, 105, 66, 107, 55, 65, 52, 53, 46};
constexpr uint16_t kRightEyebrow[] = {336, 296, 334, 293, 300, 276, 283, 282, 295, 285};
constexpr uint16_t kNose[] = {129, 198, 6, 420, 358, 327, 2, 98};
constexpr uint16_t kNoseCrest[] = {168, 197, 1};
// Shares points with other regions: 168, 197 and 1 with the nose crest, 2 with the nose, 13 and 14
// with the inner lips.
constexpr uint16_t kMedianLine[] = {9, 168, 197, 1, 2, 0, 13, 14, 17, 152};
constexpr uint16_t kInnerLips[] = {81, 13, 311, 402, 14, 178};

// Joins the parts in the order given, so a point's index is its place in its part plus the sizes
// of the parts before. Without a mesh there is no region, rather than an empty one.
Region regionOf(const std::shared_ptr<const FaceMesh>& mesh, std::initializer_list<Spots> parts) {
  if (!mesh) return nullptr;
  std::vector<LXPoint> points;
  for (const Spots spots : parts)
    for (const size_t spot : spots) points.push_back(mesh->normalized(mesh->at(spot)));
  return make<OQFaceLandmarkRegion2D>(std::move(points));
}

}  // namespace

// Scales without rounding or clamping: in an image of 640 by 480, (0.5, 0.25) becomes (320, 120).
std::vector<LXPoint> OQFaceLandmarkRegion2D::pointsInImageOfSize(LXSize size) const {
  std::vector<LXPoint> points;
  for (const LXPoint p : points_) points.push_back({p.x * size.width, p.y * size.height});
  return points;
}

// The contour takes indexes 0 to 20, and the left eye's lids start at 21. Adding a point to one
// part moves all parts after it. Points that regions share, such as 152, occur more than once.
Region OQFaceLandmarks2D::allPoints() const {
  return regionOf(mesh_, {kFaceContour, kEyes[Left].lids, kEyes[Right].lids, kEyes[Left].iris, kEyes[Right].iris,
                          kLeftEyebrow, kRightEyebrow, kNose, kNoseCrest, kMedianLine, kOuterLips, kInnerLips});
}
Region OQFaceLandmarks2D::faceContour() const { return regionOf(mesh_, {kFaceContour}); }
Region OQFaceLandmarks2D::leftEye() const { return regionOf(mesh_, {kEyes[Left].lids}); }
Region OQFaceLandmarks2D::rightEye() const { return regionOf(mesh_, {kEyes[Right].lids}); }
// Gives the points of the iris, as there are none for the pupil itself here.
Region OQFaceLandmarks2D::leftPupil() const { return regionOf(mesh_, {kEyes[Left].iris}); }
Region OQFaceLandmarks2D::rightPupil() const { return regionOf(mesh_, {kEyes[Right].iris}); }
Region OQFaceLandmarks2D::leftEyebrow() const { return regionOf(mesh_, {kLeftEyebrow}); }
Region OQFaceLandmarks2D::rightEyebrow() const { return regionOf(mesh_, {kRightEyebrow}); }
Region OQFaceLandmarks2D::nose() const { return regionOf(mesh_, {kNose}); }
Region OQFaceLandmarks2D::noseCrest() const { return regionOf(mesh_, {kNoseCrest}); }
Region OQFaceLandmarks2D::medianLine() const { return regionOf(mesh_, {kMedianLine}); }
Region OQFaceLandmarks2D::outerLips() const { return regionOf(mesh_, {kOuterLips}); }
Region OQFaceLandmarks2D::innerLips() const { return regionOf(mesh_, {kInnerLips}); }
