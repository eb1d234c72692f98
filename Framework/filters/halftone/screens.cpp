// Tones as a press prints them: patterns of full ink and bare paper.
#include <numbers>

#include "filters/color/known-headroom.h"
#include "filters/filter-kit.h"
#include "filters/halftone/screens.vlkl.h"

namespace {

using std::numbers::pi;

// Gives the steepness of the edge between ink and paper: 1 for a sharpness of 0, about 3.3 for
// 0.7. The limit just below 1 keeps the divisor above zero, so the result ends at about 100000.
double contrastOf(double sharpness) { return 1 / (1 - within(sharpness, 0, 0.99999)); }

// Holds the inputs and packs them for the kernel. A subclass has no more to do than to pass its
// pattern to screened(), so a change to the packing here must suit the kernels of all of them.
class _VLScreenFilter : public VLFilter {
  VL_FILTER(_VLScreenFilter, VLFilter, "6", "10.4", {HalftoneEffect, Video, StillImage, BuiltIn},
            "What the screens on a square grid have in common.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter,
           .about =
               "The point about which the pattern turns. Where it moves, keep it whole: half a pixel shifts the "
               "pattern by half its width.");
  VL_INPUT(BWNumber, inputAngle);
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 6, .min = 1, .sliderMin = 2, .sliderMax = 50,
           .about = "The distance at which the pattern repeats.");
  VL_INPUT(BWNumber, inputSharpness, .type = Scalar, .def = 0.7, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1);

 protected:
  // The first vector carries the centre and the contrast. The second carries the turned axes,
  // scaled by the reciprocal of the width, so that one unit along an axis is one repeat of the
  // pattern: at a width of 6, a pixel is a sixth of a unit. The result keeps the extent of the
  // picture.
  Ref<VLImage> screened(const VL::ColorKernel& pattern) const {
    if (!inputImage) return nullptr;
    return kernelImage(pattern, inputImage->extent(),
                       {inputImage, vec(inputCenter->X(), inputCenter->Y(), contrastOf(inputSharpness->doubleValue())),
                        turnedAxes(inputAngle->doubleValue(), reciprocal(inputWidth->doubleValue()))},
                       upToWhite());
  }
};

class VLDotScreen final : public _VLScreenFilter {
  VL_FILTER(VLDotScreen, _VLScreenFilter, .about = "Prints a picture in black and white as a grid of dots.")
  Ref<VLImage> output() override { return screened(VL::_dotscreen); }
};

class VLLineScreen final : public _VLScreenFilter {
  VL_FILTER(VLLineScreen, _VLScreenFilter,
            .about = "Prints a picture in black and white as parallel lines. Soft ones show on black, too.")
  Ref<VLImage> output() override { return screened(VL::_linescreen); }
};

class VLHatchedScreen final : public _VLScreenFilter {
  VL_FILTER(VLHatchedScreen, _VLScreenFilter,
            .about = "Prints a picture in black and white as lines that cross. Soft ones show on black, too.")
  Ref<VLImage> output() override { return screened(VL::_hatchedscreen); }
};

// Stands apart from the screens on a grid because rings look the same however they are turned: it
// has no angle, and needs a single number where those need two axes.
class VLCircularScreen final : public VLFilter {
  VL_FILTER(VLCircularScreen, VLFilter, "6", "10.4", {HalftoneEffect, Video, StillImage, BuiltIn},
            "Prints a picture in black and white as rings around a point. Soft ones show on black, too.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 6, .min = 1, .sliderMin = 2, .sliderMax = 50,
           .about = "The distance from one ring to the next.");
  VL_INPUT(BWNumber, inputSharpness, .type = Scalar, .def = 0.7, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1);

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    // Rings per pixel. A width below 1 counts as 1, which also rules out a division by zero: 6
    // gives a sixth, and 0.5 gives 1.
    const double rings = 1 / std::max(1.0, inputWidth->doubleValue());
    return kernelImage(
        VL::_circularscreen, inputImage->extent(),
        {inputImage, vec(inputCenter->X(), inputCenter->Y(), rings, contrastOf(inputSharpness->doubleValue()))},
        upToWhite());
  }
};

// Splits the picture into amounts of ink once, then prints the four inks one after the other on a
// white sheet. Each ink has its own kernel and its own angle, while width, contrast and centre are
// shared.
class VLCMYKHalftone final : public VLFilter {
  VL_FILTER(VLCMYKHalftone, VLFilter, "9", "10.4", {HalftoneEffect, Video, StillImage, BuiltIn},
            "Prints a picture as dots of cyan, magenta, yellow and black ink on white paper.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter,
           .about =
               "The point about which the screens turn. Where it moves, keep it whole: half a pixel shifts them by "
               "half their width.");
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 6, .min = -2, .sliderMin = 2, .sliderMax = 100, .identity = 6,
           .ui = Basic, .about = "The distance from one dot to the next.");
  VL_INPUT(BWNumber, inputAngle);
  VL_INPUT(BWNumber, inputSharpness, .type = Distance, .def = 0.7, .min = 0, .sliderMin = 0, .sliderMax = 1,
           .ui = Basic);
  VL_INPUT(BWNumber, inputGCR, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0, .sliderMax = 1, .identity = 1,
           .ui = Intermediate, .about = "Gray component replacement: how much of a colour's gray is printed in black.");
  VL_INPUT(BWNumber, inputUCR, .type = Scalar, .def = 0.5, .min = 0, .sliderMin = 0, .sliderMax = 1, .identity = 0.5,
           .ui = Intermediate, .about = "Under colour removal: how much of the other inks is left out under black.");

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    // The usual angles for printing, which cause the least moiré between the screens.
    const struct {
      // A reference, so the table points to the kernels and doesn't copy them.
      const VL::ColorKernel& kernel;
      double degrees;
    } inks[] = {{VL::_cmyk_cyan, 75}, {VL::_cmyk_magenta, 15}, {VL::_cmyk_yellow, 0}, {VL::_cmyk_black, 45}};

    const LXRect extent = inputImage->extent();
    // The floor is on the divisor, so the contrast ends at 10000, also for a sharpness above 1.
    // The default of 0.7 gives about 3.3.
    const double contrast = 1 / std::max(0.0001, 1.0 - inputSharpness->floatValue());
    const double cells = reciprocal(inputWidth->floatValue());
    // The vector has the under colour removal first and the gray component replacement second, the
    // reverse of the order in which the inputs are declared. The result is made once and read by
    // all four inks.
    const auto amounts =
        kernelImage(VL::_cmyk_convert, extent, {inputImage, vec(inputUCR->floatValue(), inputGCR->floatValue())});
    auto paper = kernelImage(VL::_white, extent, {inputImage});
    for (const auto& ink : inks) {
      // The input is in radians and the table in degrees. Adding the same angle to each ink turns
      // the screens together and keeps the differences between them, such as the 30 degrees from
      // magenta to black and from black to cyan.
      const auto axes = turnedAxes(inputAngle->floatValue() + ink.degrees * pi / 180, cells);
      // The sheet is both argument and result: each ink is printed over those before it. Leaving
      // out the assignment would lose the earlier inks.
      paper = kernelImage(ink.kernel, extent, {paper, amounts, inputCenter, axes, contrast}, upToWhite());
      // Without a sheet the next ink has nothing to print on, so the loop ends and the caller gets
      // null.
      if (!paper) break;
    }
    return paper;
  }
};

}  // namespace
