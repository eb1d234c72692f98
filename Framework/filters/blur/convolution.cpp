// Convolutions with 3 × 3, 5 × 5 and 7 × 7 weights, and with 9 in a row or a column. Depending on the weights, they use
// the fastest method that gives the same result: bilinear samples, or a pass for each direction.
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "filters/blur/axis.h"
#include "filters/blur/blur-processors.h"
#include "filters/blur/convolution.vlkl.h"
#include "filters/blur/own-edge.h"

namespace {

// The two kernels for a matrix of one size: one for all channels, and one that keeps the alpha.
struct KernelPair {
  const VL::GeneralKernel &all, &rgb;
  const VL::GeneralKernel& operator()(bool keepsAlpha) const { return keepsAlpha ? rgb : all; }
};

// Applies a kernel that sums weighted pixels. Without a bias, nothing is visible beyond its reach around the image.
Ref<VLImage> sumOver(const VL::GeneralKernel& kernel, const LXRect& extent, double reachX, double reachY, double bias,
                     const Arguments& arguments) {
  const LXRect shown = std::fabs(bias) < 1e-10 ? LXRectInset(extent, -reachX, -reachY) : LXRectInfinite;
  return kernelImage(kernel, shown, grownBy(reachX, reachY), arguments);
}

// Convolves with nine weights along one axis. The outer weights may be 0. They count from the left and from the top.
Ref<VLImage> convolveLine(const Ref<VLImage>& image, std::array<double, 9> w, double bias, Axis axis, bool keepsAlpha) {
  static constexpr KernelPair kKernels[] = {{VL::_convolution3, VL::_convolutionrgb3},
                                            {VL::_convolution5, VL::_convolutionrgb5},
                                            {VL::_convolution7, VL::_convolutionrgb7},
                                            {VL::_convolution9, VL::_convolutionrgb9}};
  if (axis == Axis::Y) std::reverse(w.begin(), w.end());
  int reach = 4;
  while (reach > 1 && std::fabs(w[4 - reach]) < 1e-10 && std::fabs(w[4 + reach]) < 1e-10) --reach;
  const auto [dx, dy] = asXY(axis, 1);
  Arguments arguments{image};
  if (reach > 2) {
    arguments.insert(arguments.end(),
                     {vec(w[0], w[1], w[2], w[3]), vec(w[4], w[5], w[6], w[7]), vec(w[8], bias, dx, dy)});
  } else {
    arguments.insert(arguments.end(), {vec(w[2], w[3], w[4], w[5]), vec(w[6], bias, dx, dy)});
  }
  return sumOver(kKernels[reach - 1](keepsAlpha), image->extent(), reach * dx, reach * dy, bias, arguments);
}

// A square matrix of weights, row by row from the top.
class Matrix {
 public:
  Matrix(const VLVector& v, int size) : weights_(v._values()), size_(size) {}
  double at(int row, int column) const { return weights_[row * size_ + column]; }

  // As vectors for the kernels: from the bottom row, with the bias and the step at the end.
  Arguments arguments(const Ref<VLImage>& image, double bias) const {
    std::vector<double> values;
    for (int row = size_; row-- > 0;) values.insert(values.end(), &weights_[row * size_], &weights_[(row + 1) * size_]);
    values.insert(values.end(), {bias, 1, 1});
    Arguments a{image};
    for (size_t i = 0; i < values.size(); i += 4) a.push_back(VLVector::vectorWithValues(&values[i], 4));
    return a;
  }

  // The factors of a separable matrix whose largest weight is positive: nine across, and nine down.
  struct Factors {
    std::array<double, 9> across{}, down{};
  };
  std::optional<Factors> factors() const {
    int row = 0, column = 0;
    double largest = 0;
    for (int i = 0; i < size_; ++i)
      for (int j = 0; j < size_; ++j)
        if (std::fabs(at(i, j)) > largest) largest = std::fabs(at(row = i, column = j));
    if (largest == 0) return std::nullopt;
    for (int i = 0; i < size_; ++i)
      for (int j = 0; j < size_; ++j)
        if (!(std::fabs(at(i, j) - at(i, column) * at(row, j) / largest) <= 1e-6)) return std::nullopt;
    Factors f;
    const double root = std::sqrt(largest);
    for (int k = 0; k < size_; ++k) {
      f.across[4 - size_ / 2 + k] = at(row, k) / largest * root;
      f.down[4 - size_ / 2 + k] = at(k, column) / root;
    }
    return f;
  }

 private:
  const double* const weights_;
  const int size_;
};

// Returns the positions, the weight and the bias of four bilinear samples that replace the nine weights. Nil if no such
// samples exist.
Ref<VLVector> symmetric(const Matrix& m, double bias) {
  const double c = m.at(0, 0), e = m.at(0, 1), middle = m.at(1, 1);
  const auto sign = [](double v) { return (static_cast<float>(v) > 0) - (static_cast<float>(v) < 0); };
  const bool equal = m.at(0, 2) == c && m.at(2, 0) == c && m.at(2, 2) == c && m.at(1, 0) == e && m.at(1, 2) == e &&
                     m.at(2, 1) == e && sign(c) == sign(e) && sign(e) == sign(middle);
  const double s = 4 * e + (4 * c + middle), d = e * e - middle * c;
  if (!equal || !(std::fabs(s) > 1e-5) || !(d >= 0 || -d < 1e-6 * s * s)) return nullptr;
  const double root = std::sqrt(std::max(d, 0.0));
  return vec(2 * (2 * c + e + root) / s, 2 * (2 * c + e - root) / s, s / 4, bias);
}

// Weights that change nothing: 1 in the middle, and 0 elsewhere.
template <size_t N>
struct Identity {
  double values[N] = {};
  constexpr Identity() { values[N / 2] = 1; }
};
template <size_t N>
constexpr Identity<N> kIdentity;

template <size_t N>
class Convolution : public VLFilter {
 public:
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputWeights, .def = kIdentity<N>.values, .identity = kIdentity<N>.values);
  VL_INPUT(BWNumber, inputBias, .type = Scalar, .def = 0, .identity = 0);

  bool isIdentity() override {
    if (inputBias->floatValue() != 0 || inputWeights->count() < N) return false;
    return std::equal(inputWeights->_values(), inputWeights->_values() + N, kIdentity<N>.values);
  }
  Ref<VLImage> output() override {
    if (!inputImage || !inputWeights) return nullptr;
    if (inputWeights->count() != N) return wrongCount();
    if (isIdentity()) return inputImage;
    if (!keepsAlpha()) return convolved(inputImage->imageBySamplingLinear());
    // Clamped: where alpha is kept, sums that lack the pixels beyond an edge would draw a frame.
    const auto sums = convolved(inputImage->imageByClampingToExtent()->imageBySamplingLinear());
    return endingLike(inputImage, kernelImage(VL::_clearWithoutColor, LXRectInfinite, {sums}));
  }

 protected:
  virtual bool keepsAlpha() const { return false; }
  virtual Ref<VLImage> wrongCount() const { return nullptr; }
  virtual Ref<VLImage> convolved(const Ref<VLImage>&) const = 0;
  double bias() const { return inputBias->doubleValue(); }
  // Adds the kernel bank's form of the result, unless alpha is kept: the bank treats all four channels alike.
  Ref<VLImage> orByBank(const Ref<VLImage>& result, int width, int height) const {
    if (keepsAlpha()) return result;
    return withBankForm(result, [&] { return bankConvolution(inputImage, width, height, bias(), inputWeights); });
  }
};

template <int Size>
class SquareConvolution : public Convolution<Size * Size> {
 protected:
  Ref<VLImage> wrongCount() const override {
    throw BWException(
        "VLConvolutionWeights",
        bwFormat("VLConvolution%dX%d expects inputWeights to be a length-%d VLVector", Size, Size, Size * Size));
  }
  Ref<VLImage> convolved(const Ref<VLImage>& image) const override {
    static constexpr KernelPair kKernels[] = {{VL::_conv3x3, VL::_convrgb3x3},
                                              {VL::_convolution5x5, VL::_convolutionrgb5x5},
                                              {VL::_convolution7x7, VL::_convolutionrgb7x7}};
    static constexpr KernelPair kSymmetric{VL::_conv3x3sym, VL::_convrgb3x3sym};
    const Matrix matrix(*this->inputWeights, Size);
    const double bias = this->bias();
    const bool keepsAlpha = this->keepsAlpha();
    // Where alpha is kept, each pixel is weighted by its own alpha. That is lost when pixels are mixed.
    const bool mixes = !keepsAlpha || image->isOpaque();
    if constexpr (Size == 3) {
      if (const auto places = mixes ? symmetric(matrix, bias) : nullptr)
        return this->orByBank(sumOver(kSymmetric(keepsAlpha), image->extent(), 1, 1, bias, {image, places}), 3, 3);
    } else if (const auto f = mixes ? matrix.factors() : std::nullopt) {
      const auto across = convolveLine(image, f->across, 0, Axis::X, keepsAlpha);
      return this->orByBank(convolveLine(across, f->down, bias, Axis::Y, keepsAlpha), Size, Size);
    }
    const auto result = sumOver(kKernels[Size / 2 - 1](keepsAlpha), image->extent(), Size / 2, Size / 2, bias,
                                matrix.arguments(image, bias));
    return this->orByBank(result, Size, Size);
  }
};

template <Axis axis>
class LineConvolution : public Convolution<9> {
 protected:
  Ref<VLImage> convolved(const Ref<VLImage>& image) const override {
    std::array<double, 9> weights;
    std::copy_n(inputWeights->_values(), 9, weights.begin());
    return orByBank(convolveLine(image, weights, bias(), axis, keepsAlpha()), axis == Axis::X ? 9 : 1,
                    axis == Axis::X ? 1 : 9);
  }
};

#define VL_CONVOLUTION(Self, RGB, Base, pell, area)                                                  \
  class Self : public Base {                                                                         \
    VL_FILTER(Self, VLFilter, pell, "10.9", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn}, \
              "Makes each pixel a weighted sum of " area ".")                                        \
  };                                                                                                 \
  class RGB final : public Self {                                                                    \
    VL_FILTER(RGB, Self, "15", "12.0", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},      \
              "Makes each colour a weighted sum of " area "; alpha stays.")                          \
    bool keepsAlpha() const override { return true; }                                                \
  };
VL_CONVOLUTION(VLConvolution3X3, VLConvolutionRGB3X3, SquareConvolution<3>, "7", "the 3 × 3 around it")
VL_CONVOLUTION(VLConvolution5X5, VLConvolutionRGB5X5, SquareConvolution<5>, "7", "the 5 × 5 around it")
VL_CONVOLUTION(VLConvolution7X7, VLConvolutionRGB7X7, SquareConvolution<7>, "9", "the 7 × 7 around it")
VL_CONVOLUTION(VLConvolution9Horizontal, VLConvolutionRGB9Horizontal, LineConvolution<Axis::X>, "7", "nine in its row")
VL_CONVOLUTION(VLConvolution9Vertical, VLConvolutionRGB9Vertical, LineConvolution<Axis::Y>, "7", "nine in its column")

}  // namespace
