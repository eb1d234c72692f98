// Pixels of every layout that images and bitmap contexts have, as rows of four floats. For this layer and that of image
// files.
#pragma once
#include <optional>

#include "Lattix/Image.h"

class LXPixelLayout {
 public:
  static std::optional<LXPixelLayout> of(const LXImageDescription&);
  size_t bytes() const { return bytes_; }
  bool hasAlpha() const { return at_[3] >= 0; }
  bool isPremultiplied() const { return premultiplied_; }

  // Colours as they are stored, integers from 0 to 1; what the layout lacks is 0, alpha 1.
  void read(const uint8_t* from, size_t count, float* rgba) const;
  // Integers are rounded and held within their range; a component without a meaning is written as 1.
  void write(const float* rgba, size_t count, uint8_t* to) const;

 private:
  enum class Sample : uint8_t { Integer8, Integer16, Float16, Float32, Packed10 };
  Sample sample_ = Sample::Integer8;
  bool swapped_ = false;  // big-endian
  bool premultiplied_ = false;
  uint8_t bytes_ = 0, sampleBytes_ = 1;
  int8_t at_[4] = {-1, -1, -1, -1};  // where red or gray, green, blue and alpha are in a pixel; -1: nowhere
  int8_t unused_ = -1;
};
