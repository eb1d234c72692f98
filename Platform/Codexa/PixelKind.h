// The pixels that decoders write and encoders take. Plain data, shared with the modules.
#pragma once
#include <cstddef>
#include <cstdint>

enum class LXSample : uint8_t { Integer8, Integer16, Float16, Float32 };  // 16 and 32 bits are little-endian
enum class LXAlpha : uint8_t { None, Straight, Premultiplied };

// One component for gray, two with alpha; four for colour, the last without a meaning where there is no alpha.
struct LXPixelKind {
  LXSample sample = LXSample::Integer8;
  bool gray = false;
  LXAlpha alpha = LXAlpha::None;

  size_t components() const { return !gray ? 4 : alpha == LXAlpha::None ? 1 : 2; }
  size_t sampleBytes() const { return sample == LXSample::Integer8 ? 1 : sample == LXSample::Float32 ? 4 : 2; }
  size_t bytes() const { return components() * sampleBytes(); }
  // The bytes that a pixel takes in a file, where no component is unused.
  size_t packedBytes() const { return ((gray ? 1 : 3) + (alpha != LXAlpha::None)) * sampleBytes(); }
  bool isFloat() const { return sample >= LXSample::Float16; }
  bool operator==(const LXPixelKind&) const = default;
};
