#pragma once
#include <libraw/libraw.h>

#include <array>
#include <vector>

// White fills one colour of a sensor first. What the others see beyond it would tint whatever is dark beside, were it
// demosaiced with the rest: a six by six mosaic is without it as long as this lives, and its picture gets it back.
class BeyondWhite {
 public:
  // `neutral` is the sensor's colour of white. The picture is as wide and high as it will be: larger than the sensor
  // where that has no square pixels.
  BeyondWhite(libraw_rawdata_t&, const std::array<double, 3>& neutral, size_t width, size_t height);
  ~BeyondWhite();
  BeyondWhite(const BeyondWhite&) = delete;
  BeyondWhite& operator=(const BeyondWhite&) = delete;

  // To the light of the picture's pixel, which is 1 where the sensor is full.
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
  std::vector<uint16_t> more_;  // empty where there is none
};
