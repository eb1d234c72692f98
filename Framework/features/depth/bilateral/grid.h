#pragma once
#include <span>

#include "depth/bilateral/grid-keys.h"
#include "depth/bilateral/per-pixel.h"

// The bilateral grid of an image, as a sparse list of vertices: each stands for the pixels that share a cell of
// position, luma and chroma. Only cells that have pixels exist. Values of pixels are rows without gaps, in the order of
// the reference's rows.
class VLBilateralGridHash {
 public:
  // Four bytes a pixel: the second chroma, the first, luma, and one that isn't read.
  struct Reference {
    const uint8_t* pixels;
    size_t bytesPerRow;
    const uint8_t* at(size_t x, size_t y) const { return pixels + y * bytesPerRow + 4 * x; }
  };
  // The sizes of a cell in pixels and levels. They are at least 1.
  struct Sigmas {
    uint32_t space, luma, chroma;
  };
  static constexpr uint32_t kWithoutChroma = 255;  // as Sigmas::chroma: the grid's dimensions are only x, y and luma

  struct Vertex {
    uint64_t key;
    uint32_t pixels;
    uint32_t blurredPixels;            // blur() applied to the vertices' numbers of pixels
    uint32_t neighbors, neighborsEnd;  // number of neighbours in blurTable, and the index after the last one
  };
  // Lists with entries for each vertex, one vertex after the other. An array of indices says where the entries of each
  // vertex begin; its last element is where they end.
  struct Tables {
    std::vector<Vertex> vertices;
    PerPixel<uint32_t> vertexOfPixel;
    std::vector<uint32_t> blurTable;     // the vertices one cell away
    std::vector<uint32_t> coordIndices;  // where each vertex's pixels begin in coordTable, as x | y << 16
    PerPixel<uint32_t> coordTable;
    std::vector<uint32_t> interpIndices, interpTable;  // the other corners of the vertex's cube in x, y and luma
    std::vector<uint8_t> interpPad;                    // the corner of each entry, with a bit for each dimension
  };

  VLBilateralGridHash(size_t width, size_t height, size_t mostVertices);  // sides may be up to 65536

  // Leaves out chroma if the grid would have too many vertices. If it still has too many, returns false, and the grid
  // is empty.
  bool createWithReference(const Reference&, Sigmas);

  size_t width() const { return width_; }
  size_t height() const { return height_; }
  size_t countVertices() const { return tables_.vertices.size(); }
  int countDims() const { return sigmas_.chroma == kWithoutChroma ? 3 : 5; }
  const Sigmas& sigmas() const { return sigmas_; }
  const Tables& tables() const { return tables_; }
  std::span<const uint32_t> blur_indices(size_t vertex) const {
    const Vertex& v = tables_.vertices[vertex];
    return std::span(tables_.blurTable).subspan(v.neighborsEnd - v.neighbors, v.neighbors);
  }

  // From pixels to vertices: each vertex gets the sum over its pixels.
  std::vector<float> splat(std::span<const float> pixels) const;
  std::vector<float> splat_w_mul_x(std::span<const float> weights, std::span<const float> pixels) const;
  // Returns the vertex's value times twice the number of dimensions, plus the values of its neighbours.
  float blur(std::span<const float> values, size_t vertex) const;
  // From vertices to pixels: each pixel gets the value of its vertex, or a trilinear mix of the corners of its cube.
  void slice(std::span<const float> values, std::span<float> pixels) const;
  void slice_trilinear(const Reference&, std::span<const float> values, std::span<float> pixels) const;

 private:
  // Calls f(number, first row of pixels, end of the rows) for each row of cells, on all cores. Rows share no vertices.
  template <class F>
  void forRowsOfCells(const F& f) const;
  size_t countRowsOfCells() const { return (height_ + sigmas_.space - 1) / sigmas_.space; }

  bool build(const Reference&, Sigmas);
  bool computeBilateralSpace(const Reference&);
  void computeBlurIndices();
  void computeCoordIndices();
  void computeInterpIndices();

  size_t width_, height_, mostVertices_;
  Sigmas sigmas_{};
  BGHashMapContext map_;
  Tables tables_;
};
