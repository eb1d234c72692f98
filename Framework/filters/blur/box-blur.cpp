// Box blur: the average over a square. Wide boxes are made of narrower ones, so that no pass takes more than seven
// samples.
#include "filters/blur/box-blur.h"

#include <climits>
#include <cmath>

#include "Quarn/KernelBank.h"
#include "filters/blur/axis.h"
#include "filters/blur/blur-processors.h"
#include "filters/blur/box-blur.vlkl.h"
#include "filters/blur/reach.h"

// Averages along one axis by calling itself for narrower boxes. Widths must be odd so that a box
// has a middle pixel; the parts below stay odd, as an odd width divided by 3, 5 or 7 is odd.
static Ref<VLImage> lineMean(const Ref<VLImage>& image, int width, Axis axis, const Ref<BWDictionary>& options) {
  if (width < 2) return image;
  // Applies a kernel that reads `reach` pixels to each side.
  const auto along = [&](const VL::GeneralKernel& kernel, const Ref<VLImage>& from, double reach, double step) {
    // The extent grows by the same reach as the region read, as pixels beyond the border still get
    // a share of the image.
    const auto [dx, dy] = asXY(axis, reach);
    return kernelImage(kernel, LXRectInset(from->extent(), -dx, -dy), grownBy(dx, dy), {from, asXY(axis, step)},
                       options);
  };
  static const VL::GeneralKernel* const kNarrow[] = {&VL::_boxBlur3, &VL::_boxBlur5,  &VL::_boxBlur7,
                                                     &VL::_boxBlur9, &VL::_boxBlur11, &VL::_boxBlur13};
  // Widths 3, 5 to 13 map to entries 0, 1 to 5.
  if (width <= 13) return along(*kNarrow[width / 2 - 1], image, width / 2, 1);

  static const struct {
    int least, boxes;
    const VL::GeneralKernel& kernel;
  } kRows[] = {{49, 7, VL::_boxCombine7}, {25, 5, VL::_boxCombine5}, {0, 3, VL::_boxCombine3}};
  // Tries the largest number of boxes first, to need fewer passes. Width 49 takes seven boxes of
  // 7, set 7 apart: the outer ones are 21 away and reach 3 further, which makes 24 to each side.
  // Width 35 is below 49 and takes five boxes of 7.
  for (const auto& row : kRows) {
    if (width < row.least || width % row.boxes) continue;
    const int part = width / row.boxes;
    return along(row.kernel, lineMean(image, part, axis, options), row.boxes / 2 * part, part);
  }

  // Combines two boxes side by side. They miss the pixel in the middle, or count it twice, which the weights correct.
  const int part = width / 2 | 1;
  // For 17, two boxes of 9 shifted by 4 both contain the middle pixel, and its extra weight is 1 -
  // 18/17 = -1/17. For 19, two boxes of 9 shifted by 5 leave it out, and it gets 1 - 18/19 = 1/19.
  const double shift = std::floor(width * 0.25 + 0.5), weight = static_cast<double>(part) / width;
  const auto box = lineMean(image, part, axis, options);
  const auto [dx, dy] = asXY(axis, shift);
  // Input 0 is the image, of which only the middle pixel is needed; input 1 is the box, read at
  // both shifted places.
  const Region region = [=](int input, const LXRect& r) { return input ? LXRectInset(r, -dx, -dy) : r; };
  return kernelImage(VL::_boxCombine2, LXRectInset(box->extent(), -dx, -dy), region,
                     {image, box, vec(dx, dy, weight, 1 - 2 * weight)}, options);
}

// Samples linearly because the narrow kernels cover up to 13 pixels with at most seven samples, so
// a sample must be able to average two neighbours.
Ref<VLImage> boxMean(const Ref<VLImage>& image, int width, const Ref<BWDictionary>& options) {
  const auto rows = lineMean(image->imageBySamplingLinear(), width, Axis::X, options);
  return lineMean(clampedLike(image, width / 2 + 1, 0, rows), width, Axis::Y, options);
}

namespace {

// Averages over a line that may be much wider than the image. That costs no more than a box that covers the image,
// since beyond it there is nothing, or its repeated edge.
Ref<VLImage> wideLineMean(const Ref<VLImage>& image, int width, Axis axis) {
  const bool isX = axis == Axis::X;
  const auto [x, y] = asXY(axis, 1);
  const LXRect all = image->extent();
  // An endless image is measured by the part that repeats, so its length is finite.
  const LXRect picture = LXRectIsInfinite(all) ? image->_extentThatRepeats() : LXRectIntegral(all);
  const double start = isX ? picture.x : picture.y, length = isX ? picture.width : picture.height;
  // For a length of 100 and a width of 5001 this gives 104 | 1 = 105. It stays odd and never
  // exceeds an odd width.
  const int covering = static_cast<int>(std::min<double>(width, length + 4)) | 1;
  const auto box = withBankForm(lineMean(image, covering, axis, nullptr),
                                [&] { return bankBox(image, isX ? covering : 1, isX ? 1 : covering); });
  if (covering == width) return box;

  // Both widths are odd, so the halving is exact: (5001 - 105) / 2 = 2448. The middle is the
  // centre of a pixel, here 50.5, from where the narrower box spans -2 to 103 and so the whole
  // image.
  const double more = (width - covering) / 2, middle = std::floor(start + length / 2) + 0.5;
  const auto along = [=](const LXRect& r, double from, double to) {
    return isX ? LXRect{from, r.y, to - from, r.height} : LXRect{r.x, from, r.width, to - from};
  };
  // Inputs 1 and 2 supply the one pixel just before and just after the picture, which stands for
  // everything beyond that end.
  const Region region = [=](int input, const LXRect& r) {
    if (input == 1) return along(r, start - 1, start);
    if (input == 2) return along(r, start + length, start + length + 1);
    // Within `more` of the middle all places read the box at the middle; farther out they read it
    // moved inwards by `more`, so 3000 becomes 552. The function never decreases, so the ends of a
    // range are enough to find the region.
    const auto inBox = [=](double place) { return place - std::clamp(place - middle, -more, more); };
    const double from = isX ? r.x : r.y, to = from + (isX ? r.width : r.height);
    return along(r, std::floor(inBox(from)) - 1, std::ceil(inBox(to)) + 1);
  };
  return kernelImage(VL::_boxWidened, LXRectInset(box->extent(), -more * x, -more * y), region,
                     {box, image, image, vec(middle, more, static_cast<double>(covering) / width, 1.0 / width),
                      vec(x, y, start - 0.5 - middle, start + length + 0.5 - middle)});
}

Ref<VLImage> wideBoxMean(const Ref<VLImage>& image, int width) {
  const auto rows = wideLineMean(image->imageBySamplingLinear(), width, Axis::X);
  return wideLineMean(clampedLike(image, width / 2 + 1, 0, rows), width, Axis::Y);
}

class VLBoxBlur final : public VLFilter {
  VL_FILTER(VLBoxBlur, VLFilter, "9", "10.5", {Blur, Video, StillImage, BuiltIn},
            "Blurs by taking the mean of a square around each pixel.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 10, .min = 1, .sliderMin = 1, .sliderMax = 100,
           .about = "The side of the square, in pixels; an even one counts as the odd one below.");

  Ref<VLImage> output() override {
    if (LXRectIsEmpty(inputImage->extent())) return VLImage::emptyImage();
    const double width = 2 * std::floor(inputRadius->doubleValue() * 0.5 - 0.25) + 1;
    // Small radii and NaN return the input, and the upper limit keeps the cast to int valid. A
    // radius of 10 gives 2 * floor(4.75) + 1 = 9.
    if (!(width >= 2 && width < INT_MAX)) return inputImage;
    const int n = static_cast<int>(width);
    return clampedLike(inputImage, n / 2 + 1, n / 2 + 1, blurred(n));
  }

 private:
  // Width 3 needs just one pass over 3 × 3 pixels. Above the bank's largest box the wide form
  // takes over, whose cost is bounded by the image and not by n; the sizes between can run either
  // as kernels or in the bank.
  Ref<VLImage> blurred(int n) const {
    if (n == 3)
      return kernelImage(VL::_boxBlur3x3, LXRectInset(inputImage->extent(), -1, -1), grownBy(1),
                         {inputImage->imageBySamplingLinear()});
    if (n > QKBImageBox::kMostSize) return wideBoxMean(inputImage, n);
    return withBankForm(boxMean(inputImage, n), [&] { return bankBox(inputImage, n, n); });
  }
};

}  // namespace
