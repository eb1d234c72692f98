// Converts pixels of every layout that images and bitmap contexts support to and from rows of four floats. For this
// layer and for image files.
#pragma once
#include <optional>

#include "Lattix/Image.h"

class LXPixelLayout {
 public:
  static std::optional<LXPixelLayout> of(const LXImageDescription&);
  size_t bytes() const { return bytes_; }
  bool hasAlpha() const { return at_[3] >= 0; }
  bool isPremultiplied() const { return premultiplied_; }

  // Doesn't convert colours; integers become 0 to 1. Missing components are 0, or 1 for alpha.
  void read(const uint8_t* from, size_t count, float* rgba) const;
  // Rounds integers and clamps them to their range. Unused components are set to 1.
  void write(const float* rgba, size_t count, uint8_t* to) const;

 private:
  enum class Sample : uint8_t { Integer8, Integer16, Float16, Float32, Packed10 };
  Sample sample_ = Sample::Integer8;
  bool swapped_ = false;  // whether samples are big-endian
  bool premultiplied_ = false;
  uint8_t bytes_ = 0, sampleBytes_ = 1;
  int8_t at_[4] = {-1, -1, -1, -1};  // index in a pixel of red or gray, green, blue and alpha; -1 if missing
  int8_t unused_ = -1;
};
