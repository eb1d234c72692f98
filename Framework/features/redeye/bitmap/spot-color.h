// The mean colour of a spot in an eye.
#pragma once
#include <algorithm>
#include <cmath>

namespace VL::RedEye {

struct MeanColor {
  double red = 0, green = 0, blue = 0;  // 0 to 255
};

class ColorSum {
 public:
  void add(double red, double green, double blue, double weight = 1) {
    sum_ = {sum_.red + weight * red, sum_.green + weight * green, sum_.blue + weight * blue};
    weight_ += weight;
  }
  double weight() const { return weight_; }
  MeanColor mean() const {  // black without any weight
    return weight_ ? MeanColor{sum_.red / weight_, sum_.green / weight_, sum_.blue / weight_} : MeanColor{};
  }

 private:
  MeanColor sum_;
  double weight_ = 0;
};

inline double lumaOf(double r, double g, double b) { return 0.299 * r + 0.587 * g + 0.114 * b; }

// Logarithmic, so that differences stand for ratios. The offset suppresses the noise of dark pixels.
inline double levelOf(double sample) { return std::log(sample + 10); }
// How much green a colour has beside its red, however bright it is.
inline double tintOf(double red, double green) { return levelOf(green) - levelOf(red); }

// The saturation isn't the usual one, but the one to which all thresholds were fitted: chroma over the room that is
// left to white, so low for dark colours. Blue has a hue of 0, red 1/3 and green 2/3.
struct SpotColor {
  double hue = 0, saturation = 0, lightness = 0;  // 0 to 1
  double luminance = 0;                           // 0 to 255

  SpotColor() = default;
  explicit SpotColor(const MeanColor&);
};

}  // namespace VL::RedEye
