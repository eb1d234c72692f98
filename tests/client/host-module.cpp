// A module that an application opens and closes.
#include <Velorin/Velorin.h>

namespace {

class FilterOfAModule final : public VLFilter {
  VL_FILTER(FilterOfAModule, VLFilter, .about = "Hands its input on.")
  VL_INPUT(VLImage, inputImage);
  Ref<VLImage> output() override { return inputImage; }
};

}  // namespace
