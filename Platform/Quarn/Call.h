// Calls a pipeline's function directly: on the calling thread, without a command queue.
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
// Runs a single row of threads. Texture i is read with sampler i. Returns false for more than kQRNCallThreads threads,
// for more than 32 textures or buffers, and for functions with barriers or threadgroup memory.
bool QRNCall(const QRNComputePipelineState&, std::span<const QRNCallTexture>, std::span<void* const> buffers,
             uint32_t threads);
