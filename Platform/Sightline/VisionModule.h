// What this layer and the module that looks at pixels say to each other: plain data and functions, so that the module
// links with nothing of the library. Positions count in pixels from the top left corner of the upright picture.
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
  int orientation;  // 1 to 8, as image files have it
};

// For the module to fill.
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
  float x, y, z;  // z grows away from the camera, and is 0 at the middle of the head
};

// Each number of the mesh is one spot of every face. The irises follow the surface: a centre, then four points of the
// rim. "Left" is always the side that lies to the left in the picture of an upright face.
inline constexpr size_t kSurfacePoints = 468, kIrisPoints = 5;
inline constexpr size_t kLeftIris = kSurfacePoints, kRightIris = kLeftIris + kIrisPoints;
using Mesh = std::array<MeshPoint, kRightIris + kIrisPoints>;

struct Face {
  Mesh mesh;
  float confidence;
};

// The smallest face that a search of each depth finds, as a part of the picture's long side.
inline constexpr std::array<float, 3> kSmallestFace{1.f / 13, 1.f / 26, 1.f / 57};

struct FaceSearch {
  int depth = 1;            // how often the picture is halved into tiles
  int angles = 1;           // evenly around the circle; each finds heads that lean up to 60° from it
  bool refinesEyes = true;  // else the lids are rough, and the irises are taken to lie between them
};

struct Quadrilateral {
  Point topLeft, topRight, bottomRight, bottomLeft;
  float confidence;
};

struct RectangleSearch {
  float minimumSize;                             // of the longer side, as a part of the picture's short side
  float minimumAspectRatio, maximumAspectRatio;  // the shorter side over the longer
  float quadratureTolerance;                     // degrees by which corners may miss the right angle, on average
  float minimumConfidence;
  size_t maximumCount;
  bool fast;
};

// A line of text, cut out straight and made black on white.
struct TextLine {
  static constexpr int kMargin = 8;  // white pixels on each side
  int width, height;
  std::vector<uint8_t> gray;
  Point origin, across, down;  // in the picture: its top left corner, and the steps from one of its pixels to the next
};

// A direction in which a picture has straight lines. The angle, in radians counter-clockwise, would make them level:
// it is near 0 for a horizon, and near -π/2 for what stands upright.
struct DetectedAngle {
  float angle;
  float strength;  // from kLeastStrength on
};
inline constexpr float kLeastStrength = 0.1f;

struct ModelFeature {
  std::string name;
  bool isImage;
  std::vector<int> shape;
};

// A client's network, all of whose sizes are settled.
class Model {
 public:
  using Values = std::vector<std::vector<float>>;  // for each feature, as many as its shape says
  virtual ~Model() = default;
  virtual Values run(const Values&) const = 0;

  std::vector<ModelFeature> inputs, outputs;
  std::vector<std::pair<std::string, std::string>> metadata;
};

// Calls call(f, 0) … call(f, count - 1) on several threads, and returns when all are done.
using ForEach = void (*)(size_t count, void (*call)(const void* f, size_t i), const void* f);

// Any thread may call these. They throw a std::exception when a model can't be loaded or memory runs out.
struct Module {
  void (*setLoops)(size_t threads, ForEach);                     // before all others: what their loops run on
  std::vector<Face> (*faces)(const Pixels&, const FaceSearch&);  // the largest first
  std::vector<Quadrilateral> (*rectangles)(const Pixels&, const RectangleSearch&);  // the best first
  // Of the upright picture's size. Pixels of a picture that was stretched are pixelAspect times as wide as high.
  void (*personMask)(const Pixels&, float pixelAspect, bool followsEdges, const Plane<uint8_t>&);
  void (*saliency)(const Pixels&, const Plane<float>&);                  // stretched over it
  std::vector<TextLine> (*textLines)(const Plane<const uint8_t>& gray);  // from the top down
  // From an ONNX file. A width or height that it leaves free is the given one.
  std::unique_ptr<const Model> (*loadModel)(std::span<const uint8_t> file, int freeSide);
  // The turn, of less than 15°, that makes the lines in the middle of a picture level or upright; 0 without lines.
  float (*horizonDetectionFFT)(const Pixels&);
  // Whether level lines of such a turn are seen at both sides of the picture, as those of a horizon are.
  bool (*horizonGoesOnBothSides)(const Pixels&, float turn);
  // Level and upright lines by themselves, the strongest first. Directions that are nearer to each other count as one.
  std::vector<DetectedAngle> (*horizonDetectionFFTAngles)(const Pixels&, float leastDifference, size_t maximumCount);
};

inline constexpr const char* kModuleSymbol = "sightline_module";

}  // namespace vision
