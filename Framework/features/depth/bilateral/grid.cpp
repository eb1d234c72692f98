/*
 * Sorts the pixels of a reference image into cells by position, luma and, if there is room,
 * chroma, and carries values between pixels and the occupied cells, the vertices. The grid has to
 * be built first: the vertices are numbered, then the tables of neighbours, of pixels per vertex
 * and of corners are derived from them. After that, splatting sums pixels into vertices, blurring
 * mixes neighbours, and slicing reads vertices back into pixels. Rows of cells run in parallel
 * without locks, because a key contains its row and so no vertex belongs to two rows.
 */
#include "depth/bilateral/grid.h"

#include <array>
#include <atomic>

#include "core/log.h"
#include "filters/processor-pixels.h"

// A vertex has at least one pixel, so there can't be more of them than pixels. Members are
// initialised in the order of their declaration, so mostVertices_ must be declared before map_.
VLBilateralGridHash::VLBilateralGridHash(size_t width, size_t height, size_t mostVertices)
    : width_(width), height_(height), mostVertices_(std::min(mostVertices, width * height)), map_(mostVertices_) {}

template <class F>
void VLBilateralGridHash::forRowsOfCells(const F& f) const {
  onAllCores(countRowsOfCells(),
             [&](size_t i) { f(i, i * sigmas_.space, std::min((i + 1) * sigmas_.space, height_)); });
}

// Dropping chroma merges cells that differ only in colour, so the second attempt can fit where the
// first had too many vertices. False leaves the tables empty.
bool VLBilateralGridHash::createWithReference(const Reference& reference, Sigmas sigmas) {
  if (build(reference, sigmas)) return true;
  if (sigmas.chroma == kWithoutChroma) return false;
  vl_logger_performance().log(BWLog::Info, "%{public}s Using 3D bilateral grid hash instead of 5D.", __func__);
  return build(reference, {sigmas.space, sigmas.luma, kWithoutChroma});
}

bool VLBilateralGridHash::build(const Reference& reference, Sigmas sigmas) {
  sigmas_ = sigmas;
  map_.clear();
  tables_ = {};
  if (!computeBilateralSpace(reference)) {
    tables_ = {};
    return false;
  }
  computeBlurIndices();
  computeCoordIndices();
  computeInterpIndices();
  return true;
}

bool VLBilateralGridHash::computeBilateralSpace(const Reference& reference) {
  // A key is the union of the keys of its coordinates. These come from tables, so that no pixel needs a division.
  std::array<uint64_t, 256> ofLuma, ofFirstChroma, ofSecondChroma;
  for (uint32_t i = 0; i < 256; ++i) {
    // In a 3D grid chroma is 0 for every pixel, so that it never separates two keys, and its sigma
    // is not used as a divisor.
    const uint32_t chroma = countDims() == 5 ? i / sigmas_.chroma : 0;
    ofLuma[i] = hash3(0, 0, i / sigmas_.luma);
    ofFirstChroma[i] = hash5(0, 0, 0, chroma, 0);
    ofSecondChroma[i] = hash5(0, 0, 0, 0, chroma);
  }
  std::vector<uint64_t> ofColumn(width_);
  for (size_t x = 0; x < width_; ++x) ofColumn[x] = hash3(x / sigmas_.space, 0, 0);

  // At first, each row of cells numbers its vertices by itself.
  const auto vertexOfPixel = tables_.vertexOfPixel = PerPixel<uint32_t>(width_ * height_);
  std::vector<std::vector<Vertex>> ofRow(countRowsOfCells());
  std::atomic<size_t> count = 0;
  forRowsOfCells([&](size_t row, size_t first, size_t end) {
    std::vector<Vertex> vertices;
    // This is a number of buckets and not a limit. The map chains its entries, so more vertices
    // than one per four pixels still fit.
    BGHashMapContext map(std::min(mostVertices_, width_ * (end - first) / 4));
    // The top byte of a pixel's key is 0, so the first pixel always differs from this and is
    // looked up.
    uint64_t previous = kNoGridKey;
    uint32_t vertex = 0;
    // Gives up once the limit is passed, which may leave pixels unnumbered. The total then stays
    // above the limit, so the check after the loop rejects the grid.
    for (size_t y = first; y < end && count + vertices.size() <= mostVertices_; ++y)
      for (size_t x = 0; x < width_; ++x) {
        const uint8_t* p = reference.at(x, y);
        const uint64_t key = ofColumn[x] | hash3(0, row, 0) | ofLuma[p[2]] | ofFirstChroma[p[1]] | ofSecondChroma[p[0]];
        // Neighbouring pixels often share a cell; a run of equal keys keeps the last vertex and
        // skips the lookup.
        if (key != std::exchange(previous, key)) {
          const auto found = map.find(key);
          // The vector and the map must grow together, since the number that add() returns is used
          // as the index into the vector.
          if (!found) vertices.push_back({key, 0, 0, 0, 0});
          vertex = found ? *found : map.add(key);
        }
        ++vertices[vertex].pixels;
        vertexOfPixel[y * width_ + x] = vertex;
      }
    count += vertices.size();
    ofRow[row] = std::move(vertices);
  });
  if (count > mostVertices_) return false;

  std::vector<uint32_t> before;
  for (const auto& vertices : ofRow) {
    // Rows with 5, 3 and 4 vertices start at 0, 5 and 8, so vertex 2 of the third row becomes 10.
    before.push_back(static_cast<uint32_t>(countVertices()));
    tables_.vertices.insert(tables_.vertices.end(), vertices.begin(), vertices.end());
  }
  for (const Vertex& v : tables_.vertices) map_.add(v.key);
  forRowsOfCells([&](size_t row, size_t first, size_t end) {
    for (uint32_t& vertex : vertexOfPixel.subspan(first * width_, (end - first) * width_)) vertex += before[row];
  });
  return true;
}

void VLBilateralGridHash::computeBlurIndices() {
  for (Vertex& v : tables_.vertices) {
    // The same sum as blur() makes, but of pixel counts. In 3D a vertex of 10 pixels with
    // neighbours of 4 and 6 gets 10 * 6 + 4 + 6 = 70.
    v.blurredPixels = v.pixels * 2 * static_cast<uint32_t>(countDims());
    for (int dimension = 0; dimension < countDims(); ++dimension)
      for (const int step : {-1, 1})
        if (const auto neighbor = map_.find(hash_shift(v.key, dimension, step))) {
          tables_.blurTable.push_back(*neighbor);
          v.blurredPixels += tables_.vertices[*neighbor].pixels;
          ++v.neighbors;
        }
    // A vertex's neighbours are the last `neighbors` entries before this end.
    v.neighborsEnd = static_cast<uint32_t>(tables_.blurTable.size());
  }
}

void VLBilateralGridHash::computeCoordIndices() {
  auto& starts = tables_.coordIndices;
  starts = {0};
  // Vertices of 2, 3 and 1 pixels give 0, 2, 5, 6: each one's pixels lie from its own start up to
  // the next.
  for (const Vertex& v : tables_.vertices) starts.push_back(starts.back() + v.pixels);
  std::vector<uint32_t> next = starts;
  tables_.coordTable = PerPixel<uint32_t>(width_ * height_);
  // Each pixel goes to its vertex's next free place; `next` is a copy, so the starts survive. A
  // place packs x into the low 16 bits and y above, so (3, 2) becomes 131075 and both must stay
  // below 65536.
  forRowsOfCells([&](size_t, size_t first, size_t end) {
    for (size_t y = first; y < end; ++y)
      for (size_t x = 0; x < width_; ++x)
        tables_.coordTable[next[tables_.vertexOfPixel[y * width_ + x]]++] = static_cast<uint32_t>(x | y << 16);
  });
}

void VLBilateralGridHash::computeInterpIndices() {
  tables_.interpIndices = {0};
  for (const Vertex& v : tables_.vertices) {
    for (uint8_t corner = 1; corner < 8; ++corner) {
      uint64_t key = v.key;
      // The bits of a corner say which of x, y and luma move one cell on: 5 moves x and luma. Past
      // the grid's edge the key becomes kNoGridKey and stays so, and is not found.
      for (int dimension = 0; dimension < 3; ++dimension) key = hash_shift(key, dimension, corner >> dimension & 1);
      if (const auto other = map_.find(key)) {
        tables_.interpTable.push_back(*other);
        tables_.interpPad.push_back(corner);
      }
    }
    tables_.interpIndices.push_back(static_cast<uint32_t>(tables_.interpTable.size()));
  }
}

std::vector<float> VLBilateralGridHash::splat(std::span<const float> pixels) const {
  std::vector<float> sums(countVertices());
  forRowsOfCells([&](size_t, size_t first, size_t end) {
    for (size_t i = first * width_; i < end * width_; ++i) sums[tables_.vertexOfPixel[i]] += pixels[i];
  });
  return sums;
}

std::vector<float> VLBilateralGridHash::splat_w_mul_x(std::span<const float> weights,
                                                      std::span<const float> pixels) const {
  std::vector<float> sums(countVertices());
  forRowsOfCells([&](size_t, size_t first, size_t end) {
    for (size_t i = first * width_; i < end * width_; ++i) sums[tables_.vertexOfPixel[i]] += weights[i] * pixels[i];
  });
  return sums;
}

// Not normalised: in 3D, a value of 1 everywhere gives 12 at a vertex with all six neighbours, and
// less where some are missing.
float VLBilateralGridHash::blur(std::span<const float> values, size_t vertex) const {
  float sum = static_cast<float>(2 * countDims()) * values[vertex];
  for (const uint32_t neighbor : blur_indices(vertex)) sum += values[neighbor];
  return sum;
}

void VLBilateralGridHash::slice(std::span<const float> values, std::span<float> pixels) const {
  for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = values[tables_.vertexOfPixel[i]];
}

void VLBilateralGridHash::slice_trilinear(const Reference& reference, std::span<const float> values,
                                          std::span<float> pixels) const {
  const auto withinCell = [](size_t coordinate, uint32_t sigma) {
    // For cells of 16, the coordinate 21 lies 5 / 16 = 0.3125 into its cell.
    return static_cast<float>(static_cast<uint32_t>(coordinate) % sigma) / static_cast<float>(sigma);
  };
  onAllCores(height_, [&](size_t y) {
    const float fy = withinCell(y, sigmas_.space);
    for (size_t x = 0; x < width_; ++x) {
      const float fx = withinCell(x, sigmas_.space), fl = withinCell(reference.at(x, y)[2], sigmas_.luma);
      const auto weightOf = [&](int corner) {
        return (corner & 1 ? fx : 1 - fx) * (corner & 2 ? fy : 1 - fy) * (corner & 4 ? fl : 1 - fl);
      };
      const uint32_t vertex = tables_.vertexOfPixel[y * width_ + x];
      // The fractions are below 1, so the own vertex always has a weight above 0 and the division
      // below is never by 0.
      float weights = weightOf(0), sum = weights * values[vertex];
      for (uint32_t i = tables_.interpIndices[vertex]; i < tables_.interpIndices[vertex + 1]; ++i) {
        const float weight = weightOf(tables_.interpPad[i]);
        weights += weight;
        sum += weight * values[tables_.interpTable[i]];
      }
      // Corners without a vertex are left out, and dividing by the weights found makes up for
      // them. If only a weight of 0.75 is found, the sum is divided by 0.75.
      pixels[y * width_ + x] = sum / weights;
    }
  });
}
