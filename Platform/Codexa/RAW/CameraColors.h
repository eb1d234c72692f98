// A camera's colour matrices, measured under one or two lights and interpolated between them.
#pragma once
#include <functional>
#include <optional>
#include <vector>

#include "Basework/Array.h"
#include "Lattix/Color/Matrix3.h"

inline constexpr LXChromaticity kLXDaylight{0.3127, 0.3290};

class LXCameraColors {
 public:
  LXCameraColors();  // a camera whose colours are linear sRGB
  // With a matrix from XYZ to the camera's colours. Nullopt if it has no inverse.
  static std::optional<LXCameraColors> withMatrix(const LXMatrix3&);
  // With "ColorMatrix1" and the related values of DNG. `Lookup` finds them by their tags or by their names.
  using Lookup = std::function<std::vector<double>(uint16_t tag, const char* name)>;
  static std::optional<LXCameraColors> withDNGValues(const Lookup&);
  static std::optional<LXCameraColors> withArray(const Ref<BWArray>&);
  Ref<BWArray> array() const;

  // The camera's values for this white, with 1 in the strongest channel. Nullopt if the camera can't see such a colour.
  std::optional<LXTriple> neutralOf(LXChromaticity white) const;
  std::optional<LXChromaticity> whiteOf(const LXTriple& neutral) const;
  // The matrix to XYZ under D50 from the camera's colours after white balance, which divides them by their neutral.
  std::optional<LXMatrix3> balancedToXYZ(LXChromaticity white) const;

 private:
  LXMatrix3 matrixUnder(LXChromaticity white) const;
  std::array<LXMatrix3, 2> matrices_;
  std::array<double, 2> mireds_{};  // 1,000,000 / colour temperature, of each light
};

// Returns the value of a number, or those of an array.
std::vector<double> LXNumbersOf(const Ref<BWObject>&);
template <class Numbers>
Ref<BWArray> LXArrayOfNumbers(const Numbers& numbers) {
  auto array = make<BWArray>();
  for (const double number : numbers) array->push_back(number);
  return array;
}
