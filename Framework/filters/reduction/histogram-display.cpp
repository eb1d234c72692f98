// Draws a histogram as a bar chart.
#include <cmath>

#include "filters/filter-kit.h"
#include "filters/reduction/histogram-display.vlkl.h"

namespace {

// A null or endless input gives no chart, since the width of the histogram sets both the chart's
// width and the scale of the limits.
class VLHistogramDisplayFilter final : public VLFilter {
  VL_FILTER(VLHistogramDisplayFilter, VLFilter, "8", "10.?", {Reduction, Video, StillImage, BuiltIn},
            "Draws a histogram as bars of red, green and blue on gray, a column for each bin.")
  VL_INPUT(VLImage, inputImage, .about = "The histogram: a row of pixels, in which 1 is the full height.");
  VL_INPUT(BWNumber, inputHeight, .type = Scalar, .def = 100, .min = 1, .max = 200, .sliderMin = 1, .sliderMax = 100,
           .about = "The height of the chart, in pixels.");
  VL_INPUT(BWNumber, inputLowLimit, .type = Scalar, .def = 0, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .about = "The chart is darker up to this part of its width.");
  VL_INPUT(BWNumber, inputHighLimit, .type = Scalar, .def = 1, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .about = "The chart is lighter from this part of its width on.");

  Ref<VLImage> output() override {
    if (!inputImage || isEndless(*this, inputImage)) return nullptr;
    const double width = inputImage->extent().width, height = within(inputHeight->floatValue(), 1, 200);
    // The limits come as parts of the width and go to the kernel in bins: with 256 bins, a low
    // limit of 0.25 becomes x = 64.
    const auto limits =
        vec(within(inputLowLimit->doubleValue(), 0, 1) * width, within(inputHighLimit->doubleValue(), 0, 1) * width);
    // Every row of the chart reads the histogram's only row, so the region asked for keeps its x
    // and width but is pinned to y = 0 and a height of 1.
    const Region bins = [](int, const LXRect& r) { return LXRect{r.x, 0, r.width, 1}; };
    // The crop is what bounds the endless result. A height of 50.5 gives 51 rows, while the kernel
    // still draws to 50.5.
    return kernelImage(VL::_histogram_display, LXRectInfinite, bins, {inputImage, height, limits})
        ->imageByCroppingToRect({0, 0, width, std::ceil(height)});
  }
};

}  // namespace
