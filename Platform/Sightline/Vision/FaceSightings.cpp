#include "Sightline/Vision/FaceSightings.h"

#include "Sightline/Vision/Network.h"

namespace vision {
namespace {

constexpr int kInputSide = 192;
constexpr int kCells = 48;  // on each side; each cell predicts one face

// The network's output for a cell, in pixels of its input and relative to the cell's centre.
struct Cell {
  cv::Point2f center;
  cv::Size2f size;
  cv::Point2f leftEye, rightEye, others[4];
};

struct Tile {
  Window window;
  // Faces that extend beyond this part of the window are cut off. They are left to the neighbouring tile that
  // has all of them.
  cv::Rect2f whole;
};

// Centres of the tiles along one side of the image, relative to its middle. Neighbours overlap by at least a quarter.
std::vector<float> tileCenters(float length, float side) {
  const float rest = length - side;
  const int steps = static_cast<int>(std::ceil(rest / (0.75f * side) - 0.01f));
  if (steps < 1) return {0};
  std::vector<float> centers;
  for (int i = 0; i <= steps; i++) centers.push_back(rest * (static_cast<float>(i) / steps - 0.5f));
  return centers;
}

void addTiles(const Window& picture, float side, std::vector<Tile>& tiles) {
  constexpr float kMargin = 0.02f, kOpen = -10;
  const std::vector<float> xs = tileCenters(picture.size.width, side), ys = tileCenters(picture.size.height, side);
  for (const float y : ys)
    for (const float x : xs) {
      const auto margin = [](bool outermost) { return outermost ? kOpen : kMargin; };
      const cv::Point2f topLeft(margin(x == xs.front()), margin(y == ys.front()));
      const cv::Point2f bottomRight(1 - margin(x == xs.back()), 1 - margin(y == ys.back()));
      const Window window{picture.center + turned({x, y}, picture.angle), {side, side}, picture.angle};
      tiles.push_back({window, {topLeft, bottomRight}});
    }
}

std::vector<Tile> tilesOf(cv::Size2f size, int depth, int angles) {
  constexpr float kSmallestTile = kInputSide / 2;  // in smaller tiles, faces have too few pixels for a mesh
  const float longSide = std::max(size.width, size.height);
  std::vector<Tile> tiles;
  for (int i = 0; i < angles; i++) {
    const float angle = kFullTurn * i / angles;
    const Window picture = Window::around({{0, 0}, {size.width, 0}, {0, size.height}, size}, angle);
    // The network only detects a face that fills the whole image if there is a margin around it.
    addTiles(picture, 2 * longSide, tiles);
    addTiles(picture, picture.squared().size.width, tiles);
    float side = longSide / 2;
    for (int level = 1; level <= depth && side >= kSmallestTile; level++, side /= 2) addTiles(picture, side, tiles);
  }
  return tiles;
}

std::vector<Sighting> sightingsIn(const Pyramid& picture, const Tile& tile) {
  static const Network& network = Network::builtIn("sightline-faces.onnx");
  const auto outputs = network.run({planarInput(picture.cut(tile.window, kInputSide), -1, 1)});
  const Cell* cells = outputs[0].ptr<Cell>();
  const float* logits = outputs[1].ptr<float>();

  std::vector<Sighting> found;
  for (int i = 0; i < kCells * kCells; i++) {
    if (!(logits[i] > 0)) continue;
    const Cell& cell = cells[i];
    const cv::Point2f center = cv::Point2f(i % kCells + 0.5f, i / kCells + 0.5f) / kCells + cell.center / kInputSide;
    const float half = std::max(cell.size.width, cell.size.height) / kInputSide / 2;
    const cv::Point2f corner(half, half);
    if (half < 1.f / kInputSide || !tile.whole.contains(center - corner) || !tile.whole.contains(center + corner))
      continue;
    const Window face{tile.window.at(center), tile.window.size * (2 * half),
                      tile.window.angle + directionOf(cell.rightEye - cell.leftEye)};
    found.push_back({face, sigmoid(logits[i]), tile.window.angle});
  }
  return found;
}

bool areAlike(const Sighting& a, const Sighting& b) {
  const auto boxOf = [](const Window& w) { return cv::Rect2f(w.center - cv::Point2f(w.size) / 2, w.size); };
  const cv::Rect2f boxA = boxOf(a.face), boxB = boxOf(b.face);
  const float shared = (boxA & boxB).area();
  return a.searchAngle == b.searchAngle && shared > 0.3f * (boxA.area() + boxB.area() - shared);
}

// Non-maximum suppression: each face is detected by many cells and several tiles. Their average is more stable
// than the best one.
std::vector<Sighting> merged(std::vector<Sighting> rest) {
  std::ranges::sort(rest, std::greater(), &Sighting::score);
  std::vector<Sighting> result;
  while (!rest.empty()) {
    const Sighting best = rest.front();
    cv::Point2f center, direction;
    float side = 0, weight = 0;
    for (const Sighting& s : rest) {
      if (!areAlike(s, best)) continue;
      center += s.face.center * s.score;
      direction += turned({s.score, 0}, s.face.angle);
      side += s.face.size.width * s.score;
      weight += s.score;
    }
    std::erase_if(rest, [&](const Sighting& s) { return areAlike(s, best); });
    const Window mean{center / weight, {side / weight, side / weight}, directionOf(direction)};
    result.push_back({mean, best.score, best.searchAngle});
  }
  return result;
}

}  // namespace

bool showsFace(const Pyramid& picture, const Window& window) {
  const cv::Rect2f middle(0.2f, 0.2f, 0.6f, 0.6f);
  return !sightingsIn(picture, {window.squared().scaled(3), middle}).empty();
}

std::vector<Sighting> sightFaces(const Pyramid& picture, int depth, int angles) {
  const std::vector<Tile> tiles = tilesOf(picture.size(), depth, angles);
  std::vector<std::vector<Sighting>> byTile(tiles.size());
  inParallel(tiles.size(), [&](size_t i) { byTile[i] = sightingsIn(picture, tiles[i]); });
  std::vector<Sighting> all;
  for (const auto& some : byTile) all.insert(all.end(), some.begin(), some.end());
  return merged(std::move(all));
}

}  // namespace vision
