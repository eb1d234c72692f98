// The interface between this layer and the vision module. It has only plain data and functions, so that the module
// needn't link with the library. Positions are in pixels, from the top left corner of the upright image.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace vision {

struct Pixels {
  const uint8_t* bgra;
  int width, height;
  size_t rowBytes;
  int orientation;  // Exif orientation, 1 to 8
};

// Memory that the module fills.
template <class T>
struct Plane {
  T* values;
  int width, height;
  size_t rowBytes;
};

struct Point {
  float x, y;
};

struct MeshPoint {
  float x, y, z;  // z grows away from the camera; 0 is at the middle of the head
};

// Each index of the mesh is the same point of every face. The points of the irises come after those of the surface: a
// centre, then four points on its rim. "Left" means left in the image of an upright face.
inline constexpr size_t kSurfacePoints = 468, kIrisPoints = 5;
inline constexpr size_t kLeftIris = kSurfacePoints, kRightIris = kLeftIris + kIrisPoints;
using Mesh = std::array<MeshPoint, kRightIris + kIrisPoints>;

struct Face {
  Mesh mesh;
  float confidence;
};

// The smallest face that a search of each depth finds, relative to the image's longer side.
inline constexpr std::array<float, 3> kSmallestFace{1.f / 13, 1.f / 26, 1.f / 57};

struct FaceSearch {
  int depth = 1;            // how often the image is split into smaller tiles
  int angles = 1;           // evenly spaced over 360°; each finds heads that are tilted up to 60° from it
  bool refinesEyes = true;  // otherwise lids are approximate, and irises are assumed to lie between them
};

struct Quadrilateral {
  Point topLeft, topRight, bottomRight, bottomLeft;
  float confidence;
};

struct RectangleSearch {
  float minimumSize;  // length of a rectangle's longer side, relative to the image's shorter side
  float minimumAspectRatio, maximumAspectRatio;  // shorter side divided by longer side
  float quadratureTolerance;                     // mean deviation of the corners from 90°, in degrees
  float minimumConfidence;
  size_t maximumCount;
  bool fast;
};

// A line of text that was cut out, straightened and converted to black on white.
struct TextLine {
  static constexpr int kMargin = 8;  // white pixels on each side
  int width, height;
  std::vector<uint8_t> gray;
  Point origin, across, down;  // position in the image: the top left corner, and the steps from one pixel to the next
};

// A dominant direction of straight lines. The angle, in radians counter-clockwise, is the rotation that would make them
// horizontal: near 0 for a horizon, and near -π/2 for vertical lines.
struct DetectedAngle {
  float angle;
  float strength;  // at least kLeastStrength
};
inline constexpr float kLeastStrength = 0.1f;

struct ModelFeature {
  std::string name;
  bool isImage;
  std::vector<int> shape;
};

// An application's network; all of its shapes are fixed.
class Model {
 public:
  using Values = std::vector<std::vector<float>>;  // for each feature, as many values as its shape has
  virtual ~Model() = default;
  virtual Values run(const Values&) const = 0;

  std::vector<ModelFeature> inputs, outputs;
  std::vector<std::pair<std::string, std::string>> metadata;
};

// Calls call(f, 0) … call(f, count - 1) on several threads, and returns when all of them are done.
using ForEach = void (*)(size_t count, void (*call)(const void* f, size_t i), const void* f);

// These functions are thread-safe. They throw a std::exception if a model can't be loaded or memory runs out.
struct Module {
  void (*setLoops)(size_t threads, ForEach);                     // call this first: sets the thread pool
  std::vector<Face> (*faces)(const Pixels&, const FaceSearch&);  // the largest first
  std::vector<Quadrilateral> (*rectangles)(const Pixels&, const RectangleSearch&);  // the best first
  // The mask has the size of the upright image. Pixels of a stretched image are pixelAspect times as wide as high.
  void (*personMask)(const Pixels&, float pixelAspect, bool followsEdges, const Plane<uint8_t>&);
  void (*saliency)(const Pixels&, const Plane<float>&);                  // the plane covers the whole image
  std::vector<TextLine> (*textLines)(const Plane<const uint8_t>& gray);  // from top to bottom
  // Loads an ONNX file. Widths and heights that it leaves open are set to `freeSide`.
  std::unique_ptr<const Model> (*loadModel)(std::span<const uint8_t> file, int freeSide);
  // The rotation, of less than 15°, that makes the lines in the middle of the image horizontal or vertical. 0 if
  // there are no lines.
  float (*horizonDetectionFFT)(const Pixels&);
  // Whether horizontal lines with that rotation are found at both sides of the image, as those of a horizon are.
  bool (*horizonGoesOnBothSides)(const Pixels&, float turn);
  // Horizontal and vertical lines separately, the strongest first. Of directions that differ by less than
  // `leastDifference`, only the strongest is returned.
  std::vector<DetectedAngle> (*horizonDetectionFFTAngles)(const Pixels&, float leastDifference, size_t maximumCount);
};

inline constexpr const char* kModuleSymbol = "sightline_module";

}  // namespace vision
