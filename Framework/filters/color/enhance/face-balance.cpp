#include "core/metadata-property.h"
#include "filters/color/enhance/skin-colors.h"
#include "filters/color/toning.vlkl.h"
#include "filters/geometry/number-properties.h"

namespace {

class VLFaceBalance final : public VLFilter {
  VL_FILTER(VLFaceBalance, VLFilter,
            .categories = {ColorAdjustment, Video, StillImage, HighDynamicRange, Interlaced, NonSquarePixels, BuiltIn,
                           TavrinPrivate},
            .about = "Removes a colour cast, given the colour that faces have in it.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputOrigI, .type = Scalar, .def = 0.103905, .min = -0.5, .max = 0.5, .sliderMin = -0.5,
           .sliderMax = 0.5, .about = "The colour of the faces, from blue to orange: the I of YIQ.");
  VL_INPUT(BWNumber, inputOrigQ, .type = Scalar, .def = 0.0176465, .min = -0.5, .max = 0.5, .sliderMin = -0.5,
           .sliderMax = 0.5, .about = "The colour of the faces, from green to purple: the Q of YIQ.");
  VL_INPUT(BWNumber, inputStrength, .type = Scalar, .def = 0.5, .min = 0, .max = 2, .sliderMin = 0, .sliderMax = 2,
           .identity = 0, .about = "How much of the cast is removed.");
  VL_INPUT(BWNumber, inputWarmth, .type = Scalar, .def = 0.5, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .about = "What skin should look like: 0 as indoors, 1 as outdoors.");

  LXPoint shift() const {
    const LXPoint original{inputOrigI->doubleValue(), inputOrigQ->doubleValue()};
    return (skinOfWarmth(inputWarmth->doubleValue()) - original) * inputStrength->doubleValue();
  }
  static bool isSlight(LXPoint shift) { return std::fabs(shift.x) < 0.001 && std::fabs(shift.y) < 0.001; }
  bool isIdentity() override { return isSlight(shift()); }
  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    // The gamma of 4 undoes the 0.25 above, so the kernel works on fourth roots of the colour
    // values.
    return onStraightColor(inputImage->_imageByApplyingGamma(0.25), VL::_facebalance, {vec(shift())})
        ->_imageByApplyingGamma(4);
  }

  static constexpr const char* kProperties[] = {"FaceBalanceOrigI", "FaceBalanceOrigQ", "FaceBalanceStrength",
                                                "FaceBalanceWarmth"};
  // Adds the white balance that comes nearest to this filter, for other programs.
  Ref<BWArray> _outputProperties() const override {
    const LXPoint delta = shift();
    // Uses the same test as isIdentity(), so a filter that changes nothing leaves no properties.
    if (isSlight(delta)) return nullptr;
    const auto properties = numberProperties(kProperties, {inputOrigI->doubleValue(), inputOrigQ->doubleValue(),
                                                           inputStrength->doubleValue(), inputWarmth->doubleValue()});
    const auto raw = [](const char* name) { return MetadataName{kCameraRawSpace, kCameraRawPrefix, name}; };
    const double temperature = (delta.x - 0.2 * delta.y) * 222.43, tint = (delta.x + 5 * delta.y) * 127.955;
    properties->push_back(metadataPropertyWithDouble(raw("IncrementalTemperature"), temperature));
    properties->push_back(metadataPropertyWithDouble(raw("IncrementalTint"), tint));
    properties->push_back(metadataPropertyWithBool(raw("HasSettings"), true));
    properties->push_back(metadataPropertyWithBool(raw("AlreadyApplied"), false));
    // Shadows are written only for a temperature above 10: 25 gives (25 - 10) / 1.5 = 10.
    if (temperature > 10) properties->push_back(metadataPropertyWithDouble(raw("Shadows"), (temperature - 10) / 1.5));
    return properties;
  }
  bool _initFromProperties(const Ref<BWArray>& properties) override {
    const auto numbers = numbersOf(properties, kProperties);
    if (!numbers) return false;
    const auto all = attributes();
    // The keys must stay in the order of kProperties, since numbers and inputs are matched by
    // position.
    for (size_t i = 0; const char* key : {"inputOrigI", "inputOrigQ", "inputStrength", "inputWarmth"}) {
      const auto limits = as<BWDictionary>((*all)[key]);  // limits the numbers, since the file may contain any
      const double least = (*limits)[kVLAttributeMin]->doubleValue(), most = (*limits)[kVLAttributeMax]->doubleValue();
      // fmax() prefers a number to NaN, so NaN becomes the least value allowed; a stored strength
      // of 7 becomes 2.
      setValue(std::fmin(std::fmax((*numbers)[i++], least), most), key);
    }
    return true;
  }
};

}  // namespace
