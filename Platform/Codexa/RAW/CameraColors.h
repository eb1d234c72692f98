// How a camera sees colours: measured under one light or two, and taken to change evenly between them.
#pragma once
#include <functional>
#include <optional>
#include <vector>

#include "Basework/Array.h"
#include "Lattix/Matrix3.h"

inline constexpr LXChromaticity kLXDaylight{0.3127, 0.3290};

class LXCameraColors {
 public:
  LXCameraColors();  // sees as linear sRGB does
  // From XYZ to the camera. Nothing for matrices without an inverse.
  static std::optional<LXCameraColors> withMatrix(const LXMatrix3&);
  // From "ColorMatrix1" and its kin, asked for by their numbers and names in DNG files.
  using Lookup = std::function<std::vector<double>(uint16_t tag, const char* name)>;
  static std::optional<LXCameraColors> withDNGValues(const Lookup&);
  static std::optional<LXCameraColors> withArray(const Ref<BWArray>&);
  Ref<BWArray> array() const;

  // What the camera measures of a white, with 1 in its strongest channel; nothing for what is no colour to it.
  std::optional<LXTriple> neutralOf(LXChromaticity white) const;
  std::optional<LXChromaticity> whiteOf(const LXTriple& neutral) const;
  // From the camera's colours, divided by their neutral, to XYZ under D50.
  std::optional<LXMatrix3> balancedToXYZ(LXChromaticity white) const;

 private:
  LXMatrix3 matrixUnder(LXChromaticity white) const;
  std::array<LXMatrix3, 2> matrices_;
  std::array<double, 2> mireds_{};  // a million over each light's temperature
};

// One number, or those of an array.
std::vector<double> LXNumbersOf(const Ref<BWObject>&);
template <class Numbers>
Ref<BWArray> LXArrayOfNumbers(const Numbers& numbers) {
  auto array = make<BWArray>();
  for (const double number : numbers) array->push_back(number);
  return array;
}
