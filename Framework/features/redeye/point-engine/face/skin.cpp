#include "redeye/point-engine/face/skin.h"

namespace VL::RedEye::PointEngine {
namespace {

// The corners of the skin's chromas, as Cb and Cr. The polygon is open between the last and the first, which lie above
// all chromas.
constexpr LXPoint kSkinPolygon[] = {{77.832, 258.335}, {130.422, 138.85}, {125.578, 134.455}, {16.446, 257.786}};

// A linear function of the chroma for one side of the polygon: 255 on the side, and 256 more for each level inward.
struct LineFunction {
  int32_t perCb, perCr, atGrey;
};

std::vector<LineFunction> prepareLineFunctions() {
  std::vector<LineFunction> lines;
  for (size_t i = 1; i < std::size(kSkinPolygon); i++) {
    const LXPoint p = kSkinPolygon[i - 1], q = kSkinPolygon[i];
    const double length = std::hypot(q.x - p.x, q.y - p.y);
    const double a = (p.y - q.y) / length, b = (q.x - p.x) / length, c = (p.x * q.y - q.x * p.y) / length;
    lines.push_back({roundToInt(-256 * a), roundToInt(-256 * b), roundToInt(255 - 256 * (128 * (a + b) + c))});
  }
  return lines;
}

}  // namespace

uint8_t distanceMaskFromPoly(Chroma c) {
  static const auto& lines = *new std::vector<LineFunction>(prepareLineFunctions());
  int32_t least = 255;
  for (const LineFunction& line : lines)
    least = std::min(least, line.perCb * (c.cb - 128) + line.perCr * (c.cr - 128) + line.atGrey);
  return clampToByte(least);
}

std::optional<int32_t> averageSkinLuma(const Planes& planes, const Bitmap& alpha) {
  int32_t sum = 0, count = 0;
  for (int32_t y = 0; y < alpha.height; y++)
    for (int32_t x = 0; x < alpha.width; x++)
      if (alpha.at(x, y) == 0 && distanceMaskFromPoly(planes.chromaAt(x, y)) >= 51)
        sum += planes.luma.at(x, y), count++;
  if (!count) return std::nullopt;
  return roundToInt(double(sum) / count);
}

}  // namespace VL::RedEye::PointEngine
