#pragma once
#include <libraw/libraw.h>

#include <array>
#include <vector>

// Highlights in mosaics of 6 × 6. One colour of the sensor is full first. The others still rise, which would tint
// dark parts beside the highlight in demosaicing. While an object exists, the mosaic lacks this excess, and
// `addTo` puts it back into the image.
class BeyondWhite {
 public:
  // `neutral` is the sensor's colour of white. The size is that of the final image, which is larger than the
  // sensor if its pixels aren't square.
  BeyondWhite(libraw_rawdata_t&, const std::array<double, 3>& neutral, size_t width, size_t height);
  ~BeyondWhite();
  BeyondWhite(const BeyondWhite&) = delete;
  BeyondWhite& operator=(const BeyondWhite&) = delete;

  // Adds the excess to the linear values of a pixel, which are 1 where the sensor is full.
  void addTo(std::array<float, 3>& light, size_t x, size_t y) const;

 private:
  struct Site {
    size_t color;
    float more;
  };
  Site at(size_t x, size_t y) const;
  uint16_t& value(size_t x, size_t y) const;

  libraw_rawdata_t& data_;
  const size_t width_, height_;
  std::array<float, 3> range_{}, end_{};
  std::vector<uint16_t> more_;  // the excess of each pixel; empty if no pixel has any
};
