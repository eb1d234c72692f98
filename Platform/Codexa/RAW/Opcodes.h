// The opcode lists of DNG files: corrections that the pixels need. They are big-endian in every file.
#pragma once
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

namespace codexa {

enum OpcodeID : uint32_t {
  kWarpRectilinear = 1,
  kWarpFisheye = 2,
  kFixVignetteRadial = 3,
  kFixBadPixelsConstant = 4,
  kFixBadPixelsList = 5,
  kMapTable = 7,
  kMapPolynomial,
  kGainMap,
  kDeltaPerRow,
  kDeltaPerColumn,
  kScalePerRow,
  kScalePerColumn
};

// Reads big-endian numbers. After the end it returns zeroes, and `sound` becomes false.
struct Fields {
  std::span<const uint8_t> rest;
  bool sound = true;

  std::span<const uint8_t> take(size_t count) {
    sound &= count <= rest.size();
    const auto taken = rest.first(sound ? count : 0);
    rest = rest.subspan(taken.size());
    return taken;
  }
  uint64_t bits(size_t count) {
    uint64_t v = 0;
    for (const uint8_t byte : take(count)) v = v << 8 | byte;
    return v;
  }
  uint32_t whole() { return static_cast<uint32_t>(bits(4)); }
  float single() { return checked(std::bit_cast<float>(whole())); }
  double real() { return checked(std::bit_cast<double>(bits(8))); }
  template <class T>
  T checked(T v) {
    sound &= std::fabs(v) < 1e6;
    return sound ? v : 0;
  }
};

struct Opcode {
  uint32_t id;
  bool isOptional;
  Fields parameters;
};

inline std::vector<Opcode> opcodes(std::span<const uint8_t> list) {
  // Limits the time, because each may go through all pixels. Cameras have up to eight, a curve and a gain for each of
  // the four pixels in a Bayer mosaic, and a few others such as lists of bad pixels.
  constexpr size_t kMostOpcodes = 16;
  std::vector<Opcode> found;
  Fields fields{list};
  for (size_t left = std::min<size_t>(fields.whole(), kMostOpcodes); left > 0; left--) {
    const uint32_t id = fields.whole();
    fields.take(4);  // version
    const bool isOptional = fields.whole() & 1;
    const auto parameters = fields.take(fields.whole());
    if (fields.sound) found.push_back({id, isOptional, {parameters}});
  }
  return found;
}

// Returns the parameters of each opcode with the ID `wanted`.
inline std::vector<Fields> opcodes(std::span<const uint8_t> list, OpcodeID wanted) {
  std::vector<Fields> found;
  for (const auto& opcode : opcodes(list))
    if (opcode.id == wanted) found.push_back(opcode.parameters);
  return found;
}

}  // namespace codexa
