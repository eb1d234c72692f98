// The mean over a square. Wide ones are boxes of boxes, so that no pass reads more than seven places.
#include "filters/blur/box-blur.h"

#include <climits>
#include <cmath>

#include "filters/blur/blur-processors.h"
#include "filters/blur/box-blur.vlkl.h"

// Along one axis.
static Ref<VLImage> lineMean(const Ref<VLImage>& image, int width, bool horizontal, const Ref<BWDictionary>& options) {
  if (width < 2) return image;
  // With a kernel that reads `reach` pixels to each side.
  const auto along = [&](const VL::GeneralKernel& kernel, const Ref<VLImage>& from, double reach,
                         const Ref<VLVector>& step) {
    const double dx = horizontal ? reach : 0, dy = horizontal ? 0 : reach;
    return kernelImage(kernel, LXRectInset(from->extent(), -dx, -dy), grownBy(dx, dy), {from, step}, options);
  };
  const auto step = [=](double k) { return horizontal ? vec(k, 0) : vec(0, k); };
  static const VL::GeneralKernel* const kNarrow[] = {&VL::_boxBlur3, &VL::_boxBlur5,  &VL::_boxBlur7,
                                                     &VL::_boxBlur9, &VL::_boxBlur11, &VL::_boxBlur13};
  if (width <= 13) return along(*kNarrow[width / 2 - 1], image, width / 2, step(1));

  static const struct {
    int least, boxes;
    const VL::GeneralKernel& kernel;
  } kRows[] = {{49, 7, VL::_boxCombine7}, {25, 5, VL::_boxCombine5}, {0, 3, VL::_boxCombine3}};
  for (const auto& row : kRows) {
    if (width < row.least || width % row.boxes) continue;
    const int part = width / row.boxes;
    return along(row.kernel, lineMean(image, part, horizontal, options), row.boxes / 2 * part, step(part));
  }

  // Two boxes that miss the pixel in the middle, or count it twice.
  const int part = width / 2 | 1;
  const double shift = std::floor(width * 0.25 + 0.5), weight = static_cast<double>(part) / width;
  const auto box = lineMean(image, part, horizontal, options);
  const double dx = horizontal ? shift : 0, dy = horizontal ? 0 : shift;
  const Region region = [=](int input, const LXRect& r) { return input ? LXRectInset(r, -dx, -dy) : r; };
  return kernelImage(VL::_boxCombine2, LXRectInset(box->extent(), -dx, -dy), region,
                     {image, box, vec(dx, dy, weight, 1 - 2 * weight)}, options);
}

Ref<VLImage> boxMean(const Ref<VLImage>& image, int width, const Ref<BWDictionary>& options) {
  return lineMean(lineMean(image->imageBySamplingLinear(), width, true, options), width, false, options);
}

namespace {

class VLBoxBlur final : public VLFilter {
  VL_FILTER(VLBoxBlur, VLFilter, "9", "10.5", {Blur, Video, StillImage, BuiltIn},
            "Blurs by taking the mean of a square around each pixel.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 10, .min = 1, .sliderMin = 1, .sliderMax = 100,
           .about = "The side of the square, in pixels; an even one counts as the odd one below.");

  Ref<VLImage> output() override {
    if (LXRectIsEmpty(inputImage->extent())) return VLImage::emptyImage();
    const double width = 2 * std::floor(inputRadius->doubleValue() * 0.5 - 0.25) + 1;
    if (!(width >= 2 && width < INT_MAX)) return inputImage;
    const int n = static_cast<int>(width);
    if (n == 3)
      return kernelImage(VL::_boxBlur3x3, LXRectInset(inputImage->extent(), -1, -1), grownBy(1),
                         {inputImage->imageBySamplingLinear()});
    return withBankForm(boxMean(inputImage, n), [&] { return bankBox(inputImage, n, n); });
  }
};

}  // namespace
