// DNG files of known scenes, and the images developed from them. Here pixels are counted from the top left.
#pragma once
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <map>

#include "Lattix/Color/Matrix3.h"
#include "Velorin/Velorin.h"

using Color = LXTriple;  // linear sRGB
using Scene = std::function<Color(double x, double y)>;
inline Color gray(double v) { return {v, v, v}; }

enum Type { Byte = 1, Text = 2, Short = 3, Long = 4, Rational = 5, Undefined = 7, SignedRational = 10, Double = 12 };
struct Tag {
  Type type;
  std::vector<double> numbers;
  std::vector<uint8_t> bytes() const;
};
using Tags = std::map<uint16_t, Tag>;
// Writes two directories at fixed offsets, each with its values, and then the pixels.
constexpr size_t kBeside = 1 << 15, kPixels = kBeside + 2048;
Ref<BWData> tiffFile(const Tags& main, const Tags& beside, const std::vector<uint8_t>& pixels);

struct Shot {
  Scene scene;
  int width = 96, height = 64;
  int redSite = 0;        // red's position in the first 2 × 2, row by row; below 0 each pixel has all colours
  bool sixBySix = false;  // a mosaic that repeats after six pixels
  int orientation = 1, margin = 0, sensitivity = 100;
  LXChromaticity light{0.3127, 0.3290};
  bool knowsLight = true;  // otherwise the camera is set to daylight
  double noise = 0;        // in the square root of the sensor's values
  double darkNoise = 0;    // as a part of white, below black as well as above
  std::vector<uint8_t> storedOpcodes, linearOpcodes, demosaicedOpcodes;
  double pixelHeight = 1;  // in units of the pixels' width
  int covered = 0;         // masked pixels to the left of the active area and above it
  bool coversRowsAlone = false;
  // Added to black: one value for all, or one for each of the first 2 × 2 pixels. If pixels have all colours, one for
  // each colour, or one for each colour of each of the 2 × 2.
  std::vector<double> siteBlacks;
  int tileSide = 0;  // the size of the tiles in which the file stores its values; 0 for rows
  std::function<double(double value, int x, int y)>
      stored;                  // changes a stored value by its position, counted from the file's first pixel
  Tags others;                 // further tags, or replacements; a tag without numbers is left out
  std::vector<double> whites;  // white levels of the three colours, if each pixel has them all
  std::vector<double> columnBlacks, rowBlacks;  // added to the sensor's values; empty, or one for each

  static constexpr int kBlack = 512, kWhite = 16383;
  static constexpr LXMatrix3 kXYZToCamera{0.6722, -0.0635, -0.0963, -0.4287, 1.2460, 0.2028, -0.0908, 0.2162, 0.5668};
  LXTriple neutral() const;
  int colorOfSite(int x, int y) const;
  int coveredColumns() const { return coversRowsAlone ? 0 : covered; }
  std::vector<uint16_t> sensor() const;
  Ref<BWData> dng() const;
  Ref<VLRAWFilter> filter() const { return VLRAWFilter::filterWithImageData(dng()); }
  Ref<VLRAWFilter> plainFilter() const;  // without boost, noise reduction and sharpening
};
void makePlain(VLFilter&);

// A list of one opcode, whose parameters are in the order of the arguments.
std::vector<uint8_t> opcode(uint32_t id, const std::vector<uint32_t>& wholes, const std::vector<double>& reals,
                            const std::vector<uint32_t>& moreWholes = {}, const std::vector<float>& singles = {});
std::vector<uint8_t> listOf(std::vector<uint8_t> first, const std::vector<uint8_t>& second);

struct Developed {
  explicit Developed(const Ref<VLImage>&, const Ref<BWDictionary>& contextOptions = nullptr);
  explicit Developed(const Ref<VLRAWFilter>& filter) : Developed(filter->outputImage()) {}
  Color at(int x, int y) const;
  double green(int x, int y) const { return at(x, y)[1]; }
  // A value of a pixel, whose average or standard deviation is taken over a rectangle.
  using Measure = std::function<double(const Color&)>;
  double mean(const LXRect&, const Measure&) const;
  double deviation(const LXRect&, const Measure&) const;
  double largestDifference(const Developed&) const;

  int width, height;
  std::vector<std::array<float, 4>> pixels;
};

inline double luminance(const Color& c) { return 0.2126 * c[0] + 0.7152 * c[1] + 0.0722 * c[2]; }
inline double colorfulness(const Color& c) { return std::ranges::max(c) - std::ranges::min(c); }
inline double encoded(double v) {
  return v < 0.0031308 ? 12.92 * std::max(v, 0.0) : 1.055 * std::pow(std::min(v, 1.0), 1 / 2.4) - 0.055;
}
