// An application's module with a processor. There are two versions, which fill pixels with different values, like a
// plug-in that is built again.
#include <Velorin/Velorin.h>

namespace {

class Filled final : public VLImageProcessorKernel {
  VL_PROCESSOR(Filled)
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }
  bool processWithInputs(const Inputs&, const Ref<BWDictionary>&, const Ref<VLImageProcessorOutput>& output,
                         Ref<BWError>*) const override {
    std::fill_n(static_cast<float*>(output->baseAddress()), 4, FILLING);
    return true;
  }
};

}  // namespace

extern "C" BW_EXPORT void makePixel(Ref<VLImage>& image) { image = Filled::shared().applyWithExtent({0, 0, 1, 1}, {}); }
