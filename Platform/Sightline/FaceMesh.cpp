/*
 * Measures a face from the points of its mesh. Places in the picture come from at(), which turns
 * the mesh's downward y into a height above the bottom edge; pose and smile are measured in three
 * dimensions, through inSpace() and axesOf(). Smiling and closed eyes are judged by ratios of
 * lengths, so the size of the face cancels out, and above() turns these into probabilities.
 */
#include "Sightline/FaceMesh.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "Lattix/Points.h"

namespace sightline {
namespace {

constexpr uint16_t kForehead = 10, kChin = 152;
constexpr uint16_t kLeftMouthCorner = 61, kRightMouthCorner = 291, kLowerLip = 14;

// x runs right, y up, and z towards the camera.
struct Vector {
  double x = 0, y = 0, z = 0;
  Vector operator-(const Vector& o) const { return {x - o.x, y - o.y, z - o.z}; }
  double dot(const Vector& o) const { return x * o.x + y * o.y + z * o.z; }
  Vector cross(const Vector& o) const { return {y * o.z - z * o.y, z * o.x - x * o.z, x * o.y - y * o.x}; }
  double length() const { return std::sqrt(dot(*this)); }
  Vector unit() const { return {x / length(), y / length(), z / length()}; }
};

// Flipping both y and z is a half turn about x, so the system stays right-handed and cross
// products keep their sense.
Vector inSpace(const vision::MeshPoint& p) { return {p.x, -p.y, -p.z}; }

// Both lists of lids start at the left corner and run the same way, so the pairs match. The result
// isn't a unit vector: smiling() needs its length.
Vector betweenTheEyes(const vision::Mesh& mesh) {
  Vector sum;
  constexpr size_t kCount = std::size(kEyes[Left].lids);
  for (size_t i = 0; i < kCount; i++) {
    const Vector v = inSpace(mesh[kEyes[Right].lids[i]]) - inSpace(mesh[kEyes[Left].lids[i]]);
    sum = {sum.x + v.x / kCount, sum.y + v.y / kCount, sum.z + v.z / kCount};
  }
  return sum;
}

// The head's axes: right, up and forward.
std::array<Vector, 3> axesOf(const vision::Mesh& mesh) {
  const Vector right = betweenTheEyes(mesh).unit();
  // The line from chin to forehead needn't be at right angles to the eyes, so up is rebuilt from
  // the other two axes. With right (1, 0, 0) and a line (0.1, 1, 0), forward is (0, 0, 1) and up
  // (0, 1, 0).
  const Vector forward = right.cross(inSpace(mesh[kForehead]) - inSpace(mesh[kChin])).unit();
  return {right, forward.cross(right), forward};
}

// A logistic function: 0.5 at the threshold, and nearly 0 or 1 at the given distance from it.
float above(double measure, double threshold, double distance) {
  return static_cast<float>(1 / (1 + std::exp(3 * (threshold - measure) / distance)));
}

}  // namespace

double distance(LXPoint a, LXPoint b) { return std::hypot(a.x - b.x, a.y - b.y); }

void FaceMesh::encodeWithCoder(BWCoder& coder) const {
  coder.encodeObject(BWData::withBytes(mesh_.data(), sizeof mesh_), "mesh");
  coder.encodeDouble(picture_.width, "pictureWidth");
  coder.encodeDouble(picture_.height, "pictureHeight");
}

std::shared_ptr<const FaceMesh> FaceMesh::withCoder(BWCoder& coder) {
  constexpr double kFarthest = 1e6;
  // Comparisons with NaN are false, so NaN is rejected like infinity.
  const auto isNear = [](double v) { return std::abs(v) < kFarthest; };
  const auto data = coder.decode<BWData>("mesh");
  const LXSize size{coder.decodeDouble("pictureWidth"), coder.decodeDouble("pictureHeight")};
  vision::Mesh mesh;
  // The length must match before memcpy() reads that many bytes, and sides of at least 1 keep
  // normalized() from dividing by zero.
  if (data->length() != sizeof mesh || !isNear(size.width) || !isNear(size.height) || size.width < 1 || size.height < 1)
    return nullptr;
  std::memcpy(mesh.data(), data->bytes(), sizeof mesh);
  if (!std::ranges::all_of(mesh, [&](const auto& p) { return isNear(p.x) && isNear(p.y) && isNear(p.z); }))
    return nullptr;
  return std::make_shared<FaceMesh>(mesh, size);
}

LXPoint FaceMesh::centerOf(Spots spots) const {
  LXPoint sum;
  for (const size_t spot : spots) sum = {sum.x + at(spot).x, sum.y + at(spot).y};
  return {sum.x / spots.size(), sum.y / spots.size()};
}

LXRect FaceMesh::bounds() const {
  std::array<LXPoint, vision::kSurfacePoints> points;
  for (size_t i = 0; i < points.size(); i++) points[i] = at(i);
  return LXRectAroundPoints(points);
}

LXRect FaceMesh::normalized(const LXRect& r) const {
  return LXRectApplyAffineTransform(r, LXAffineTransformMakeScale(1 / picture_.width, 1 / picture_.height));
}

OQPose FaceMesh::pose() const {
  OQPose pose;
  for (size_t i = 0; const Vector& axis : axesOf(mesh_))
    pose.columns[i++] = {static_cast<float>(axis.x), static_cast<float>(axis.y), static_cast<float>(axis.z), 0};
  return pose;
}

// A smile lifts the corners of the mouth and widens it. Both are measured along the head's axes, in units of the
// distance between the eyes.
float FaceMesh::smiling() const {
  const auto [right, up, forward] = axesOf(mesh_);
  const Vector leftCorner = inSpace(mesh_[kLeftMouthCorner]), rightCorner = inSpace(mesh_[kRightMouthCorner]);
  const Vector lip = inSpace(mesh_[kLowerLip]);
  const double unit = betweenTheEyes(mesh_).length();
  // With eyes 60 apart, corners 6 above the lip give a lift of 0.1, which scores 0.94. A width of
  // 54 gives 0.9 and scores 0.82, and the lower score is the result.
  const double lift = ((leftCorner - lip).dot(up) + (rightCorner - lip).dot(up)) / 2 / unit;
  const double width = (rightCorner - leftCorner).dot(right) / unit;
  return std::min(above(lift, 0.055, 0.05), above(width, 0.85, 0.1));
}

// The lids of a closed eye are 0.06 to 0.13 of the eye's width apart, those of an open one at least 0.18.
float FaceMesh::eyeClosed(Side side) const {
  const auto& lids = kEyes[side].lids;
  // Height between the middles of the lids over the width between the corners. An opening of 0.1
  // gives 0.96 for closed, 0.18 gives 0.18.
  const double opening = distance(at(lids[2]), at(lids[6])) / distance(at(lids[0]), at(lids[4]));
  return 1 - above(opening, 0.155, 0.05);
}

}  // namespace sightline
