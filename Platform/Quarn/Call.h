// A pipeline's function called like any other: on the calling thread, without a queue.
#pragma once
#include <span>

#include "Quarn/Pipeline.h"

// Memory of the caller as a texture. It is read with coordinates in pixels, clamped to the edge.
struct QRNCallTexture {
  const void* pixels = nullptr;
  uint64_t width = 0, height = 0, bytesPerRow = 0;
  uint32_t pixelFormat = 0;
  bool linear = false;
};

inline constexpr uint32_t kQRNCallThreads = 128;
// Runs the first threads of a row, at most that many. Texture i has sampler i; there are up to 32 of each kind. False
// when there is no memory, or for functions whose threads wait for one another.
bool QRNCall(const QRNComputePipelineState&, std::span<const QRNCallTexture>, std::span<void* const> buffers,
             uint32_t threads);
