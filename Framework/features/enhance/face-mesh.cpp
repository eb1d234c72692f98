// Draws the landmarks of a face as a mesh, and converts points of an upright image to the image as it is stored.
#include "Velorin/image/orientation.h"
#include "filters/filter-kit.h"

namespace {

// The indexes below run from 0 to 62, so a mesh needs at least this many points.
constexpr size_t kMeshPoints = 63;
// Each pair is an edge between two landmarks, with the smaller index first and the pairs in
// ascending order, which makes a duplicate easy to notice.
constexpr uint8_t meshEndPointIndexes[][2] = {
    {0, 1},   {0, 8},   {0, 9},   {0, 40},  {1, 2},   {1, 9},   {2, 3},   {2, 4},   {2, 5},   {2, 9},   {2, 10},
    {2, 11},  {3, 4},   {3, 11},  {3, 51},  {3, 60},  {4, 5},   {4, 17},  {4, 59},  {4, 60},  {5, 6},   {5, 17},
    {5, 18},  {5, 19},  {6, 7},   {6, 19},  {7, 19},  {7, 20},  {7, 50},  {8, 9},   {8, 15},  {8, 40},  {8, 41},
    {9, 10},  {9, 14},  {9, 15},  {10, 11}, {10, 14}, {11, 12}, {11, 13}, {11, 14}, {11, 51}, {12, 13}, {12, 51},
    {12, 52}, {12, 61}, {13, 14}, {13, 52}, {14, 15}, {14, 41}, {14, 52}, {14, 53}, {15, 41}, {16, 17}, {16, 23},
    {16, 58}, {16, 59}, {16, 61}, {17, 18}, {17, 22}, {17, 23}, {17, 59}, {18, 19}, {18, 22}, {19, 20}, {19, 21},
    {19, 22}, {20, 21}, {20, 49}, {20, 50}, {21, 22}, {21, 49}, {22, 23}, {22, 49}, {22, 57}, {22, 58}, {23, 58},
    {24, 25}, {24, 33}, {24, 34}, {24, 53}, {25, 26}, {25, 34}, {25, 35}, {25, 53}, {25, 54}, {25, 55}, {26, 27},
    {26, 35}, {26, 55}, {27, 28}, {27, 35}, {27, 36}, {27, 55}, {27, 56}, {27, 57}, {28, 29}, {28, 36}, {28, 57},
    {29, 30}, {29, 36}, {29, 37}, {29, 46}, {29, 47}, {29, 48}, {29, 57}, {30, 31}, {30, 37}, {30, 38}, {30, 45},
    {30, 46}, {31, 32}, {31, 38}, {31, 45}, {32, 33}, {32, 38}, {32, 39}, {32, 44}, {32, 45}, {33, 34}, {33, 39},
    {33, 42}, {33, 43}, {33, 44}, {33, 53}, {34, 35}, {34, 38}, {34, 39}, {35, 36}, {35, 37}, {35, 38}, {36, 37},
    {37, 38}, {38, 39}, {40, 41}, {41, 42}, {41, 53}, {42, 43}, {42, 53}, {43, 44}, {44, 45}, {45, 46}, {46, 47},
    {47, 48}, {48, 49}, {48, 57}, {49, 50}, {49, 57}, {51, 60}, {51, 61}, {52, 53}, {52, 61}, {52, 62}, {53, 54},
    {53, 62}, {54, 55}, {54, 62}, {55, 56}, {55, 62}, {56, 57}, {56, 62}, {57, 58}, {57, 62}, {58, 61}, {58, 62},
    {59, 60}, {59, 61}, {60, 61}, {61, 62}};

}  // namespace

// Maps points of this upright image back to the stored one, whose corner is taken to be at 0, 0.
// An infinite image has no size to turn within, so it gives the identity.
LXAffineTransform VLImage::inverseImageTransformForOrientation(int orientation) const {
  const LXRect upright = _extentOfPicture();
  if (LXRectIsInfinite(upright)) return LXAffineTransformIdentity;
  LXRect stored{0, 0, upright.width, upright.height};
  // Orientations from 5 on swap the sides, and orientationTransform needs the size before turning.
  // An upright picture of 300 x 400 with orientation 6 was stored as 400 x 300.
  if (orientation >= 5) std::swap(stored.width, stored.height);
  return LXAffineTransformInvert(orientationTransform(orientation, stored));
}

// Returns the image itself if it is nil or if there are too few points. Points after the first 63
// are ignored, and those 63 have to be VLVectors, because the cast is used without a test. The
// transform moves the points, not the image.
Ref<VLImage> VLImage::imageWithMesh(const Ref<BWArray>& points, const LXAffineTransform& transform) const {
  if (isNil() || points->count() < kMeshPoints) return self();
  const auto pointAt = [&](size_t index) {
    return LXPointApplyAffineTransform(as<VLVector>((*points)[index])->LXPointValue(), transform);
  };
  const auto edges = make<BWArray>();
  for (const auto& [first, second] : meshEndPointIndexes) {
    const LXPoint from = pointAt(first), to = pointAt(second);
    // An edge is a single vector of four numbers, the start followed by the end.
    edges->push_back(vec(from.x, from.y, to.x, to.y));
  }
  // The lines are opaque yellow. The generator draws nothing but the mesh, so its output is laid
  // over the image afterwards.
  const Ref<BWDictionary> inputs{{"inputWidth", 1.5}, {"inputColor", vec(1, 1, 0, 1)}, {"inputMesh", edges}};
  return VLFilter::filterWithName("VLMeshGenerator", inputs)->outputImage()->imageByCompositingOverImage(self());
}
