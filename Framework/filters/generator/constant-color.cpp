/*
 * Makes an endless image of one colour, red unless another is set, directly with VLImage and
 * without a kernel.
 */
#include "filters/filter-kit.h"

namespace {

class VLConstantColorGenerator final : public VLFilter {
  VL_FILTER(VLConstantColorGenerator, VLFilter, "5", "10.4", {Generator, Video, StillImage, HighDynamicRange, BuiltIn},
            "Fills the plane with one colour.")
  VL_INPUT(VLColor, inputColor, .type = Color, .def = {1, 0, 0});

  Ref<VLImage> output() override { return VLImage::imageWithColor(inputColor); }
};

}  // namespace
