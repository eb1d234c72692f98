/*
 * Passes the image on with nearest sampling and has no kernel of its own; the setting matters once
 * a later step reads between pixels.
 */
#include "filters/filter-kit.h"

namespace {

class VLSampleNearest final : public VLFilter {
  VL_FILTER(VLSampleNearest, VLFilter, "12", "10.14", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
            "Makes what follows read the nearest pixel instead of a mix, so that enlarged pixels are squares.")
  VL_INPUT(VLImage, inputImage);
  Ref<VLImage> output() override { return inputImage->imageBySamplingNearest(); }
};

}  // namespace
