// Computes each component by a polynomial: one of itself, the inverse of such a one, or one of all three colours.
#include <cmath>

#include "core/log.h"
#include "filters/color/polynomial.vlkl.h"
#include "filters/filter-kit.h"

namespace {

constexpr double kNone = 0.00001;  // smaller coefficients count as missing

bool isNone(double coefficient) { return std::fabs(coefficient) < kNone; }

// Also the base of the inverse filter, which keeps the way the arguments are built and replaces
// only the kernels and the reading of coefficients.
class VLColorPolynomial : public VLFilter {
  VL_FILTER(VLColorPolynomial, VLFilter, "7", "10.9",
            {ColorAdjustment, Video, Interlaced, NonSquarePixels, StillImage, HighDynamicRange, BuiltIn},
            "Sends each channel through a cubic polynomial.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputRedCoefficients, .def = {0, 1, 0, 0}, .identity = {0, 1, 0, 0},
           .about = "Red's coefficients, the constant first.");
  VL_INPUT(VLVector, inputGreenCoefficients, .def = {0, 1, 0, 0}, .identity = {0, 1, 0, 0},
           .about = "Green's coefficients, the constant first.");
  VL_INPUT(VLVector, inputBlueCoefficients, .def = {0, 1, 0, 0}, .identity = {0, 1, 0, 0},
           .about = "Blue's coefficients, the constant first.");
  VL_INPUT(VLVector, inputAlphaCoefficients, .def = {0, 1, 0, 0}, .identity = {0, 1, 0, 0},
           .about = "Alpha's coefficients, the constant first.");

  // Compares with 0, 1, 0, 0 within the tolerance of isNone. For alpha alone, the answer also
  // decides which of the two kernels runs.
  static bool changesNothing(const VLVector& c) {
    return isNone(c.X()) && isNone(1 - c.Y()) && isNone(c.Z()) && isNone(c.W());
  }
  bool isIdentity() override {
    return changesNothing(*inputRedCoefficients) && changesNothing(*inputGreenCoefficients) &&
           changesNothing(*inputBlueCoefficients) && changesNothing(*inputAlphaCoefficients);
  }
  // The kernel works on colours without their alpha, because a polynomial of a premultiplied value
  // is a different one. Squaring 0.5 at alpha 0.5 should give 0.25, stored as 0.125, but squaring
  // the stored 0.25 would give 0.0625.
  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    const VLVector& alpha = *inputAlphaCoefficients;
    Arguments arguments{inputImage->imageByUnpremultiplyingAlpha()};
    // Turns the coefficients from one vector per channel into one per power. The first vector
    // holds the four constants, the last the four cubic terms, each in the order red, green, blue,
    // alpha, so that the kernel can treat all channels at once.
    for (size_t power = 0; power < 4; ++power)
      arguments.push_back(vec(coefficient(*inputRedCoefficients, power), coefficient(*inputGreenCoefficients, power),
                              coefficient(*inputBlueCoefficients, power), coefficient(alpha, power)));
    // With a constant term, alpha is above 0 outside the image too, so the extent is infinite.
    return kernelImage(changesNothing(alpha) ? kernelRGB() : kernel(),
                       alpha.X() == 0 ? inputImage->extent() : LXRectInfinite, arguments)
        ->imageByPremultiplyingAlpha();
  }
  // Every coefficient passes through here on its way to the kernel, so an override can alter it
  // without touching output().
  virtual double coefficient(const VLVector& v, size_t power) const { return v.valueAtIndex(power); }
  virtual const VL::ColorKernel& kernel() const { return VL::_colorPolynomial; }
  virtual const VL::ColorKernel& kernelRGB() const { return VL::_colorPolynomialRGB; }
};

class VLColorPolynomialInverse final : public VLColorPolynomial {
  VL_FILTER(VLColorPolynomialInverse, VLColorPolynomial, "14", "11.0",
            {ColorAdjustment, Video, Interlaced, NonSquarePixels, StillImage, HighDynamicRange, BuiltIn, TavrinPrivate},
            "Undoes a cubic polynomial in each channel.")

  // Whether the polynomial is monotonic. Of a quadratic, the monotonic half is used.
  static bool isInvertible(const VLVector& v) {
    // Without a cubic term, a quadratic or linear one must remain, since a constant sends all
    // values to one and can't be undone.
    if (isNone(v.W())) return !isNone(v.Z()) || !isNone(v.Y());
    // The slope y + 2z·t + 3w·t² keeps its sign if its discriminant isn't positive, which comes to
    // z² ≤ 3wy. With z = w = 1, y = 1 passes (1 ≤ 3), while y = 0.2 fails (1 > 0.6).
    return v.Z() * v.Z() <= 3 * v.W() * v.Y();
  }
  // One channel that can't be inverted, alpha included, rejects the whole filter: the result is
  // then an empty image and a message in the log, not the input.
  Ref<VLImage> output() override {
    if (isInvertible(*inputRedCoefficients) && isInvertible(*inputGreenCoefficients) &&
        isInvertible(*inputBlueCoefficients) && isInvertible(*inputAlphaCoefficients))
      return VLColorPolynomial::output();
    vl_logger_filter().log(BWLog::Error, "%{public}@: input coefficients are not inverable.",
                           BWString::box(isa().name));
    return VLImage::emptyImage();
  }
  // Tiny coefficients count as 0, because the kernel divides by the highest one that isn't 0.
  double coefficient(const VLVector& v, size_t power) const override {
    // Uses the same threshold as isInvertible, so a polynomial that was accepted there as a
    // quadratic reaches the kernel with a cubic coefficient of exactly 0.
    const double c = v.valueAtIndex(power);
    return isNone(c) ? 0 : c;
  }
  const VL::ColorKernel& kernel() const override { return VL::_colorPolynomialInverse; }
  const VL::ColorKernel& kernelRGB() const override { return VL::_colorPolynomialInverseRGB; }
};

class VLColorCrossPolynomial final : public VLFilter {
  VL_FILTER(VLColorCrossPolynomial, VLFilter, "7", "10.9",
            {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, HighDynamicRange, BuiltIn},
            "Computes each colour channel as a quadratic polynomial of all three.")
  // The coefficients are those of r, g, b, r², g², b², rg, gb, br and 1.
  static constexpr double kRed[10] = {1}, kGreen[10] = {0, 1}, kBlue[10] = {0, 0, 1};
  VL_INPUT(VLImage, inputImage);
  // The default arrays name only their first entries and the language sets the rest to 0, so by
  // default each colour takes just itself.
  VL_INPUT(VLVector, inputRedCoefficients, .def = kRed, .identity = kRed,
           .about = "What red takes of r, g, b, rr, gg, bb, rg, gb, br and 1.");
  VL_INPUT(VLVector, inputGreenCoefficients, .def = kGreen, .identity = kGreen,
           .about = "What green takes of the same ten terms.");
  VL_INPUT(VLVector, inputBlueCoefficients, .def = kBlue, .identity = kBlue,
           .about = "What blue takes of the same ten terms.");

  // Regroups the coefficients by term: each of the ten vectors holds what red, green and blue take
  // of one term, and the order must stay that of the list above. With 0.5 for r and 0.5 for r² in
  // the red coefficients, a red of 0.6 becomes 0.3 + 0.18 = 0.48.
  Ref<VLImage> output() override {
    Arguments terms;
    for (size_t i = 0; i < 10; ++i)
      terms.push_back(vec(inputRedCoefficients->valueAtIndex(i), inputGreenCoefficients->valueAtIndex(i),
                          inputBlueCoefficients->valueAtIndex(i)));
    return onStraightColor(inputImage, VL::_colorCrossPolynomial, terms);
  }
};

}  // namespace
