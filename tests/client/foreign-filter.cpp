// The code of a third-party filter bundle or plug-in: one filter, named FILTER, and a principal class.
#include <Velorin/Velorin.h>

#define NAMED(Self) VL_FILTER(Self, VLFilter, .categories = {Stylize}, .about = "Fills the plane.")

namespace {

class FILTER final : public VLFilter {
  NAMED(FILTER)
  VL_INPUT(VLColor, inputColor, .def = {1, 0, 0, 1});
  Ref<VLImage> output() override { return VLImage::imageWithColor(inputColor); }
};

#ifdef PLUG_IN
class ForeignLoader final : public VLPlugInRegistration {
  BW_CLASS(ForeignLoader)
};
BW_CLASS_IMPLEMENT(ForeignLoader, VLPlugInRegistration)
#endif

}  // namespace
