/*
 * Encodes the work that smooths a disparity over a bilateral grid on the GPU. The grid's tables
 * are copied into buffers; then the scales are balanced in rounds, a conjugate gradient solver
 * improves one value per vertex, and the values are written back to pixels. The functions share
 * the buffers by their indices, so each phase relies on what the one before left bound.
 */
#include <cstring>

#include "depth/bilateral/solver.h"
#include "depth/compute-pass.h"

namespace {

// The parameters as device-solver.qrn declares them, and the indices of its buffers.
struct Parameters {
  float lambda;
  uint32_t dimensions, spaceSigma, lumaSigma;
};
// The indices up to kQ keep their meaning throughout. Those from kFurther (9) on are bound anew by
// each phase.
enum Place : uint64_t { kParameters, kVertices, kBlurTable, kScales, kDiagonal, kX, kR, kD, kQ, kFurther };
// Vertices are copied as raw bytes, so their size has to match the device's declaration: a key of
// 8 bytes and four numbers of 4.
static_assert(sizeof(VLBilateralGridHash::Vertex) == 24);

// Makes buffers, and remembers whether one was refused.
struct Buffers {
  bool complete = true;

  Ref<QRNBuffer> zeroes(size_t bytes) {
    // A table can be empty, such as blurTable if no vertex has a neighbour. It still gets a buffer
    // of one byte to bind.
    const auto buffer = QRNCreateSystemDefaultDevice()->newBufferWithLength(std::max<size_t>(bytes, 1));
    complete = complete && buffer;
    return buffer;
  }
  Ref<QRNBuffer> copyOf(const auto& table) {
    const auto bytes = std::as_bytes(std::span(table.data(), table.size()));
    const auto buffer = zeroes(bytes.size());
    if (buffer && !bytes.empty()) std::memcpy(buffer->contents(), bytes.data(), bytes.size());
    return buffer;
  }
};

}  // namespace

bool VLBilateralSolverGPU::encodeSolve(const Ref<QRNCommandBuffer>& commands, const VLBilateralGridHash& grid,
                                       const Textures& textures, Ref<BWError>* error) const {
  const size_t count = grid.countVertices();
  if (!count) return false;
  const auto& tables = grid.tables();
  const auto rounds = static_cast<size_t>(std::max(maxIterations, 0));

  ComputePass pass(commands, error);
  Buffers buffers;
  pass.bytes(Parameters{lambda, static_cast<uint32_t>(grid.countDims()), grid.sigmas().space, grid.sigmas().luma},
             kParameters);
  pass.buffer(buffers.copyOf(tables.vertices), kVertices).buffer(buffers.copyOf(tables.blurTable), kBlurTable);
  for (const Place vector : {kDiagonal, kX, kR, kD, kQ}) pass.buffer(buffers.zeroes(count * sizeof(float)), vector);
  auto scales = buffers.zeroes(count * sizeof(float)), nextScales = buffers.zeroes(count * sizeof(float));
  const auto sums = buffers.zeroes((2 * rounds + 1) * sizeof(float));
  const auto coordIndices = buffers.copyOf(tables.coordIndices), coordTable = buffers.copyOf(tables.coordTable),
             vertexOfPixel = buffers.copyOf(tables.vertexOfPixel), interpIndices = buffers.copyOf(tables.interpIndices),
             interpTable = buffers.copyOf(tables.interpTable), interpPad = buffers.copyOf(tables.interpPad);
  if (!buffers.complete) return false;
  const auto forVertices = [&](const char* function) { pass.function(function).cover({count, 1}); };

  pass.buffer(scales, kScales);
  forVertices("fbs_bistochastize_init");
  // Starts at 1 because the init function counts as the first round.
  for (int round = 1; round < kBistochasticRounds; ++round) {
    pass.buffer(nextScales, kFurther);
    forVertices("fbs_bistochastize_iter");
    // The swap only exchanges the two variables. Binding scales again makes the newest result the
    // input of the next round, and of the solver.
    std::swap(scales, nextScales);
    pass.buffer(scales, kScales);
  }
  pass.buffer(coordIndices, kFurther).buffer(coordTable, kFurther + 1);
  pass.textures({textures.disparity, textures.confidence});
  forVertices("fbs_bistochastize_final");

  pass.buffer(sums, kFurther);
  forVertices("fbs_pcg_init");
  for (size_t round = 0; round < rounds; ++round) {
    // Each round's window starts two floats further and shares one with the last. With 3 rounds
    // there are 7 floats, and the last window starts at index 4.
    pass.buffer(sums, kFurther, 2 * round * sizeof(float));
    for (const char* part : {"fbs_pcg_iter1", "fbs_pcg_iter2", "fbs_pcg_iter3"}) forVertices(part);
  }

  pass.textures({textures.output, textures.reference}).buffer(vertexOfPixel, kFurther);
  pass.buffer(interpIndices, kFurther + 1).buffer(interpTable, kFurther + 2).buffer(interpPad, kFurther + 3);
  // The trilinear function runs once per block of two by two pixels, rounded up: a width of 5
  // needs 3 runs.
  if (useTrilinearInterpolation)
    pass.function("fbs_slice_trilinear").cover({(grid.width() + 1) / 2, (grid.height() + 1) / 2});
  else
    pass.function("fbs_slice").cover(textures.output);
  return pass.end();
}
