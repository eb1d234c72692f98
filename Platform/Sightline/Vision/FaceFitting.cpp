/*
 * Fits a mesh to one face by running a network on a turned, square crop of the picture. fitFace
 * repeats fitOnce without refining the eyes until the crop's angle settles, each time taking the
 * next crop from the last mesh through windowOf, and then fits once more for the result. Within
 * fitOnce the mesh stays in the coordinates of the network's input, where the irises are guessed
 * and then optionally refined, and is moved to the picture's coordinates at the end.
 */
#include "Sightline/Vision/FaceFitting.h"

#include <utility>

#include "Sightline/Vision/Network.h"

namespace vision {
namespace {

constexpr int kInputSide = 192;
constexpr float kSurroundings = 1.5f;  // the networks' input is this much larger than the face or eye

// Holds indices into the mesh. The direction from leftCorner to rightCorner gives the eye's angle,
// `iris` is the first of kIrisPoints consecutive points, and `points` has the order of the eye
// network's output.
struct Eye {
  size_t leftCorner, rightCorner, iris;
  std::array<uint16_t, 71> points;  // points that the eye's network refines; the first 16 are the lids
};
constexpr size_t kLidPoints = 16;

// clang-format off
constexpr Eye kLeftEye{33, 133, kLeftIris, {
    33,  7,   163, 144, 145, 153, 154, 155, 133, 246, 161, 160, 159, 158, 157, 173, 130, 25,  110, 24,  23,  22,  26,
    112, 243, 247, 30,  29,  27,  28,  56,  190, 226, 31,  228, 229, 230, 231, 232, 233, 244, 113, 225, 224, 223, 222,
    221, 189, 35,  124, 46,  53,  52,  65,  143, 111, 117, 118, 119, 120, 121, 128, 245, 156, 70,  63,  105, 66,  107,
    55,  193}};
constexpr Eye kRightEye{362, 263, kRightIris, {
    263, 249, 390, 373, 374, 380, 381, 382, 362, 466, 388, 387, 386, 385, 384, 398, 359, 255, 339, 254, 253, 252, 256,
    341, 463, 467, 260, 259, 257, 258, 286, 414, 446, 261, 448, 449, 450, 451, 452, 453, 464, 342, 445, 444, 443, 442,
    441, 413, 265, 353, 276, 283, 282, 295, 372, 340, 346, 347, 348, 349, 350, 357, 465, 383, 300, 293, 334, 296, 336,
    285, 417}};
// clang-format on

cv::Point2f flat(const MeshPoint& p) { return {p.x, p.y}; }
void move(MeshPoint& p, cv::Point2f to) { p.x = to.x, p.y = to.y; }

// Assumes that the eye looks straight ahead: the iris has the usual size and lies between the lids.
void guessIris(Mesh& mesh, const Eye& eye) {
  cv::Point3f center;
  for (size_t i = 0; i < kLidPoints; i++) {
    const MeshPoint& lid = mesh[eye.points[i]];
    center += cv::Point3f(lid.x, lid.y, lid.z) / static_cast<float>(kLidPoints);
  }
  // The radius is 21% of the distance between the corners, so an eye 100 wide gets an iris 42
  // across.
  const float r = 0.21f * static_cast<float>(cv::norm(flat(mesh[eye.rightCorner]) - flat(mesh[eye.leftCorner])));
  const cv::Point2f offsets[kIrisPoints] = {{0, 0}, {r, 0}, {0, -r}, {-r, 0}, {0, r}};
  for (size_t i = 0; i < kIrisPoints; i++)
    mesh[eye.iris + i] = {center.x + offsets[i].x, center.y + offsets[i].y, center.z};
}

// Instead of pixels, the eye's network gets feature maps from the face's network, cropped to the eye.
void refineEye(Mesh& mesh, const Eye& eye, const Network& network, const cv::Mat& features) {
  constexpr int kSide = 16;
  constexpr float kOutputSide = 64;
  std::vector<cv::Point2f> rough;
  for (const size_t i : eye.points) rough.push_back(flat(mesh[i]));
  const float angle = directionOf(flat(mesh[eye.rightCorner]) - flat(mesh[eye.leftCorner]));
  const Window window = Window::around(rough, angle).scaled(kSurroundings);

  const int planes = features.size[1];
  // The window was measured in pixels of the face network's input, but the feature maps have their
  // own resolution. If they were 48 wide, the scale would be 48 / 192 = 0.25, and a centre at 100
  // would move to 25.
  const float scale = static_cast<float>(features.size[3]) / kInputSide;
  const Window inPlanes{window.center * scale, window.size * scale, angle};
  const cv::Mat input({1, planes, kSide, kSide}, CV_32F);
  for (int i = 0; i < planes; i++) {
    cv::Mat part = planeOf(input, i);
    inPlanes.sample(planeOf(features, i), part);
  }

  const auto outputs = network.run({input});
  const cv::Point2f *points = outputs[0].ptr<cv::Point2f>(), *iris = outputs[1].ptr<cv::Point2f>();
  // Only x and y are refined. The lids keep the depth from the face's network, and the irises the
  // one from guessIris, which therefore has to run first.
  for (size_t i = 0; i < eye.points.size(); i++) move(mesh[eye.points[i]], window.at(points[i] / kOutputSide));
  for (size_t i = 0; i < kIrisPoints; i++) move(mesh[eye.iris + i], window.at(iris[i] / kOutputSide));
}

Face fitOnce(const Pyramid& picture, const Window& around, bool refinesEyes) {
  static const Network& network = Network::builtIn("sightline-face-mesh.onnx");
  const Window window = around.squared().scaled(kSurroundings);
  const auto outputs = network.run({planarInput(picture.cut(window, kInputSide), 0, 1)});

  // The network returns a logit: 0 becomes 0.5, and about -2.2 just reaches the limit of 0.1 in
  // fitFace.
  Face face{.confidence = sigmoid(*outputs[2].ptr<float>())};
  std::copy_n(outputs[1].ptr<MeshPoint>(), kSurfacePoints, face.mesh.begin());
  guessIris(face.mesh, kLeftEye);
  guessIris(face.mesh, kRightEye);
  if (refinesEyes) {
    static const Network& left = Network::builtIn("sightline-left-eye.onnx");
    static const Network& right = Network::builtIn("sightline-right-eye.onnx");
    refineEye(face.mesh, kLeftEye, left, outputs[0]);
    refineEye(face.mesh, kRightEye, right, outputs[0]);
  }
  // This has to come last, since refineEye expects the mesh in pixels of the input. Depth is
  // scaled like x and y: for a crop 150 wide, by 150 / 192 = 0.78.
  for (MeshPoint& p : face.mesh) {
    move(p, window.at(flat(p) / kInputSide));
    p.z *= window.size.width / kInputSide;
  }
  return face;
}

}  // namespace

Window windowOf(const Mesh& mesh) {
  std::vector<cv::Point2f> points;
  for (const MeshPoint& p : mesh) points.push_back(flat(p));
  return Window::around(points, directionOf(flat(mesh[kRightEye.rightCorner]) - flat(mesh[kLeftEye.leftCorner])));
}

// The network is accurate only if its input is cropped to the mesh that it returns. So the first passes
// just find that crop.
std::optional<Face> fitFace(const Pyramid& picture, const Window& sighted, bool refinesEyes) {
  constexpr float kLeastConfidence = 0.1f;
  constexpr float kSettled = 0.15f;  // radians
  constexpr int kMostRoughFits = 3;
  Window window = sighted;
  for (int i = 0; i < kMostRoughFits; i++) {
    const Face rough = fitOnce(picture, window, false);
    // The negated comparison also rejects a confidence that is NaN.
    if (!(rough.confidence >= kLeastConfidence)) return std::nullopt;
    const Window before = std::exchange(window, windowOf(rough.mesh));
    // The limit is about 9°. If the angle goes from 0 to 0.5 and then to 0.55, the loop ends after
    // its second pass, and the fit below is the third. An angle that never settles isn't a
    // failure: the last crop is used.
    if (angleBetween(window.angle, before.angle) < kSettled) break;
  }
  const Face face = fitOnce(picture, window, refinesEyes);
  if (!(face.confidence >= kLeastConfidence)) return std::nullopt;
  return face;
}

}  // namespace vision
