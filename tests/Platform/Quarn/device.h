// Helpers for the device's tests. They compile pipelines, and copy values to and from buffers and textures.
#pragma once
#include <gtest/gtest.h>

#include <cstring>

#include "Basework/Error.h"
#include "Quarn/Quarn.h"

// Tests go from source to results through these helpers: library() and pipeline() compile a
// kernel, buffer(), texture() and fill() set up its data, run() executes it, and values() and
// texels() copy the results out. A failed compilation or dispatch is recorded as a test failure,
// but the helper still returns, so the caller goes on with whatever it got.
inline const Ref<QRNDevice>& device() { return QRNCreateSystemDefaultDevice(); }

inline Ref<QRNLibrary> library(std::string_view source) {
  Ref<BWError> error;
  auto made = device()->newLibraryWithSource("using namespace quarn;\n" + std::string(source), {}, &error);
  EXPECT_TRUE(made) << error->localizedDescription();
  return made;
}
inline Ref<QRNComputePipelineState> pipeline(const Ref<QRNFunction>& f) {
  Ref<BWError> error;
  auto made = device()->newComputePipelineStateWithFunction(f, &error);
  EXPECT_TRUE(made) << error->localizedDescription();
  return made;
}
inline Ref<QRNComputePipelineState> pipeline(std::string_view source, std::string_view name) {
  return pipeline(library(source)->newFunctionWithName(name));
}

template <class T>
Ref<QRNBuffer> buffer(const std::vector<T>& values) {
  auto b = device()->newBufferWithLength(values.size() * sizeof(T));
  std::memcpy(b->contents(), values.data(), values.size() * sizeof(T));
  return b;
}
template <class T>
std::vector<T> values(const Ref<QRNBuffer>& b) {
  std::vector<T> v(b->length() / sizeof(T));
  std::memcpy(v.data(), b->contents(), v.size() * sizeof(T));
  return v;
}

inline Ref<QRNTexture> texture(uint32_t format, uint64_t width, uint64_t height, uint64_t slices = 1) {
  QRNTextureDescriptor d;
  d.textureType = slices > 1 ? QRNTextureType2DArray : QRNTextureType2D;
  d.pixelFormat = format, d.width = width, d.height = height, d.arrayLength = slices;
  d.usage = QRNTextureUsageShaderRead | QRNTextureUsageShaderWrite;
  return device()->newTextureWithDescriptor(d);
}
template <class T>
void fill(const Ref<QRNTexture>& t, const std::vector<T>& texels, uint64_t slice = 0) {
  // Bytes per row are all bytes divided by the height: 150 * 30 texels of 4 bytes give 18000 / 30
  // = 600. So `texels` must hold full rows for the whole slice.
  t->replaceRegion({{}, {t->width(), t->height(), 1}}, texels.data(), texels.size() * sizeof(T) / t->height(), slice);
}
template <class T>
std::vector<T> texels(const Ref<QRNTexture>& t, uint64_t componentsPerTexel, uint64_t slice = 0) {
  // T is one component. With T = char, componentsPerTexel is the number of bytes in a texel.
  std::vector<T> v(t->width() * t->height() * componentsPerTexel);
  t->getBytes(v.data(), t->width() * componentsPerTexel * sizeof(T), {{}, {t->width(), t->height(), 1}}, slice);
  return v;
}

// Encodes one dispatch, runs it and waits.
template <class Encode>
void run(Encode encode) {
  auto commands = device()->newCommandQueue()->commandBuffer();
  auto encoder = commands->computeCommandEncoder();
  encode(*encoder);
  encoder->endEncoding();
  commands->commit();
  commands->waitUntilCompleted();
  EXPECT_EQ(commands->status(), QRNCommandBufferStatusCompleted) << commands->error()->localizedDescription();
}
