/*
 * Finds a pupil's rim in two passes over rays that leave the middle of its bright region. The
 * first pass takes the first clear edge on each ray, and only the mean and the spread of these
 * distances go on, to set how many rays the second pass sends and how long they are. The second
 * collects candidate edges on each ray and leaves the choice between them to the snake. The caller
 * gets nothing if no bright region, no first edge or no closed choice of radii is found.
 */
#include "redeye/point-engine/outline.h"

#include "redeye/bitmap/lookup.h"
#include "redeye/point-engine/histogram.h"
#include "redeye/point-engine/pupil-region.h"
#include "redeye/point-engine/snake.h"

namespace VL::RedEye::PointEngine {
namespace {

constexpr int32_t kSampleUnit = 64;  // a difference of one level, as bilinearLookupAccurate() returns it

// The channel along a ray, a pixel apart.
class Profile {
 public:
  Profile(const Bitmap& channel, vec2 start, vec2 step, int32_t count) : samples_(size_t(count)) {
    for (size_t j = 0; j < samples_.size(); j++) {
      const vec2 p = start + step * float(j);
      samples_[j] = bilinearLookupAccurate(channel, p.x, p.y);
    }
  }

  size_t last() const { return samples_.size() - 1; }
  float level(size_t j) const { return float(samples_[j]) / (255 * kSampleUnit); }
  // By how much the channel falls from the sample before to the one after; 0 where it rises.
  int32_t fall(size_t j) const { return std::max(samples_[j ? j - 1 : 0] - samples_[std::min(j + 1, last())], 0); }

 private:
  std::vector<int32_t> samples_;
};

// The vertex of the parabola through three values a step apart, if it lies between the outer two.
struct Vertex {
  float offset, value;  // the offset counts from the first value
};
// The parabola runs through a, b and c at 0, 1 and 2. For 0, 3 and 2 the curvature is -2 and the
// slope 5, so the vertex lies at 1.25 with the value 3.125. Nothing here checks that it is a
// maximum; the callers pass a middle value that is no lower than its neighbours.
std::optional<Vertex> maximumPointWithSamples(float a, float b, float c) {
  const float curvature = (a - 2 * b + c) / 2, slope = -1.5f * a + 2 * b - 0.5f * c;
  if (curvature == 0) return std::nullopt;
  const float t = -slope / (2 * curvature);
  if (t <= 0 || t >= 2) return std::nullopt;
  return Vertex{t, curvature * t * t + slope * t + a};
}

struct EdgeLimits {
  int32_t minFall;
  float minDistance;
};

std::optional<float> distanceOfFirstEdge(const Profile& profile, const EdgeLimits& limits) {
  for (size_t j = 1; j < profile.last(); j++) {
    const int32_t before = profile.fall(j - 1), here = profile.fall(j), after = profile.fall(j + 1);
    if (here < before || here < after || here <= limits.minFall) continue;
    const std::optional<Vertex> vertex = maximumPointWithSamples(float(before), float(here), float(after));
    // An edge too near the start doesn't end the search; a later one on the ray may still count.
    if (vertex && float(j - 1) + vertex->offset > limits.minDistance) return float(j - 1) + vertex->offset;
  }
  return std::nullopt;
}

// A first look at the pupil's size: how far from the centre the first edges lie, along rays from five points near it.
std::vector<float> probeEdges(const Bitmap& channel, vec2 center, const EdgeLimits& limits) {
  constexpr int32_t kProbes = 32;
  constexpr vec2 kShifts[] = {{0, 0}, {-0.25f, 0}, {0, -0.25f}, {0.25f, 0}, {0, 0.25f}};
  std::vector<float> distances;
  for (const vec2 shift : kShifts) {
    const vec2 start = center + shift;
    // The corner farthest from the start sets the length, so rays towards nearer sides run on past
    // the border.
    const vec2 corner{2 * start.x < float(channel.width - 1) ? float(channel.width - 1) : 0,
                      2 * start.y < float(channel.height - 1) ? float(channel.height - 1) : 0};
    const int32_t length = truncateToInt(std::ceil(distanceBetween(start, corner)));
    for (int32_t k = 0; k < kProbes; k++) {
      const vec2 step = direction(k, kProbes);
      if (const std::optional<float> way = distanceOfFirstEdge(Profile(channel, start, step, length), limits))
        distances.push_back(distanceBetween(start + step * *way, center));
    }
  }
  return distances;
}

struct Spread {
  float mean, deviation;
};
// The values must not be empty, since the mean divides by their count.
Spread spreadOf(const std::vector<float>& values) {
  const auto count = float(values.size());
  float sum = 0, squares = 0;
  for (const float v : values) sum += v;
  const float mean = sum / count;
  for (const float v : values) squares += (v - mean) * (v - mean);
  return {mean, count > 1 ? std::sqrt(squares / (count - 1)) : 0};
}

void mergeCloseEdges(EdgeList& edges) {
  for (size_t i = 0; i < edges.size(); i++)
    for (size_t j = i + 1; j < edges.size(); j++) {
      // Radii 10 and 12 with strengths 400 and 600 become one edge at 11 with strength 500 and the
      // level found at 12. Later edges are compared with this new radius, and j steps back because
      // erasing moves the next edge into its place.
      const Edge a = edges[i], b = edges[j];
      if (std::abs(a.radius - b.radius) >= 2.6f) continue;
      edges[i] = {(a.strength + b.strength) / 2, (a.radius + b.radius) / 2, a.radius > b.radius ? a.level : b.level};
      edges.erase(j--);
    }
}

EdgeList strongestEdges(const Profile& profile) {
  const auto gradient = [&](size_t j) { return float(profile.fall(j) * (j == 0 || j == profile.last() ? 1 : 2)); };
  EdgeList edges;
  std::optional<size_t> plateau;  // where the gradient rose to its present value
  for (size_t j = 1; j < profile.last(); j++) {
    const float before = gradient(j - 1), here = gradient(j), after = gradient(j + 1);
    if (here > before) plateau = j;
    if (!plateau || here <= after) continue;
    // A flat top is placed at its middle: equal gradients at 5 and 6 give 5.5.
    if (*plateau < j)
      edges.insert({here, float(*plateau + j) / 2, profile.level(j)});
    else if (const std::optional<Vertex> vertex = maximumPointWithSamples(before, here, after))
      edges.insert({vertex->value, float(j - 1) + vertex->offset, profile.level(j)});
    plateau.reset();
  }
  mergeCloseEdges(edges);
  return edges;
}

}  // namespace

std::optional<Outline> traceOutline(const Bitmap& channel, int32_t pupilArea) {
  const Levels levels = histogramBitmap(channel);
  // A median of 40 and a high of 190 give a threshold of 90, a third of the way up.
  const std::optional<BitmapRect> bright = closestConnectedComponent(channel, (levels.high + 2 * levels.median) / 3);
  if (!bright) return std::nullopt;
  const vec2 center = toVector(IPoint{(bright->mincol + bright->maxcol) / 2, (bright->minrow + bright->maxrow) / 2});

  // The fall must exceed 20 levels at most; in a dim channel less will do, such as 15 for a median
  // of 10 and a high of 20.
  const EdgeLimits limits{kSampleUnit * std::min((levels.median + levels.high) >> 1, 20), radiusOfDisc(pupilArea) / 2};
  const std::vector<float> distances = probeEdges(channel, center, limits);
  if (distances.empty()) return std::nullopt;
  const Spread radius = spreadOf(distances);
  // A mean of 10 with a deviation of 2 gives 63 directions and 15 steps.
  const int32_t directions = roundToInt(2 * std::numbers::pi * radius.mean);
  const int32_t steps = roundToInt(radius.mean + 2.5 * radius.deviation);
  if (directions < 3 || steps < 3) return std::nullopt;

  std::vector<EdgeList> edges;
  for (int32_t i = 0; i < directions; i++)
    edges.push_back(strongestEdges(Profile(channel, center, direction(i, directions), steps + 1)));
  Outline outline{center, computeOutlineByTracingSnake(std::move(edges))};
  if (outline.radii.empty()) return std::nullopt;
  return outline;
}

}  // namespace VL::RedEye::PointEngine
