// The mask of the people in a picture.
#include "Sightline/ImageRequests.h"
#include "core/log.h"
#include "detectors/map-processor.h"
#include "detectors/working-image.h"
#include "filters/filter-kit.h"

namespace {

// Width and height of the mask, indexed by quality level. The first two are 4:3 and the last is
// 3:4, so a picture may be stretched out of shape before the search, and "pixelAspect" has to tell
// the request by how much.
constexpr LXSize kSizeOfQuality[] = {{2016, 1512}, {512, 384}, {192, 256}};

class VLPersonSegmentationKernel final : public MapProcessor {
  VL_PROCESSOR(VLPersonSegmentationKernel)
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatR8; }

 private:
  const char* errorDomain() const override { return "VLPersonSegmentationFilter"; }

  Ref<OQRequest> request(const BWDictionary& arguments) const override {
    const auto request = make<OQGeneratePersonSegmentationRequest>();
    // The level goes to the enum by its number, so the order of kSizeOfQuality has to match the
    // enum's values. By then output() has replaced numbers beyond the table.
    request->qualityLevel = static_cast<OQGeneratePersonSegmentationRequest::QualityLevel>(arguments["q"]->intValue());
    request->pixelAspect = arguments["pixelAspect"]->floatValue();
    return request;
  }

  // The mask must match the expected size to the pixel. Its absence is tested first because the
  // other tests read from it.
  bool accepts(const Ref<Plexa>& mask, const LXRect& picture, Ref<BWError>* error) const override {
    const auto refuse = [&](const char* why) { return fail(error, class_.name, why); };
    if (!mask) return refuse("Couldn't get the output pixelBuffer from Sightline request result");
    if (PlexaGetWidth(mask) != picture.width)
      return refuse("The output pixelBuffer from Sightline is not the expected width.");
    if (PlexaGetHeight(mask) != picture.height)
      return refuse("The output pixelBuffer from Sightline is not the expected height.");
    if (PlexaGetPixelFormat(mask) != 'L008')
      return refuse("The output pixelBuffer from Sightline is not the expected format.");
    return true;
  }
};

class VLPersonSegmentation final : public VLFilter {
  VL_FILTER(VLPersonSegmentation, VLFilter, "15", "12.0", {Video, StillImage, BuiltIn, Stylize},
            "Makes a mask of the people in a picture: it lies in the red channel, at the origin, in a size of its own.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputQualityLevel, .type = Integer, .def = 0, .min = 0, .max = 2, .sliderMin = 0, .sliderMax = 2,
           .about =
               "The size of the mask: 0 for 2016 by 1512, 1 for 512 by 384, and 2, which may lack people of a group, "
               "for 192 by 256.");

  Ref<VLImage> output() override {
    if (!inputImage || LXRectIsInfinite(inputImage->extent()))
      vl_logger_filter().log(BWLog::Error, "%{public}s: requires an inputImage with a finite extent.", isa().name);
    if (!hasFiniteArea(inputImage)) return VLImage::emptyImage();
    // As an unsigned number a negative level becomes huge, so one comparison catches both ends: -1
    // and 3 both give quality 0.
    const auto asked = static_cast<uint64_t>(inputQualityLevel->integerValue());
    const uint64_t quality = asked < std::size(kSizeOfQuality) ? asked : 0;
    const LXSize size = kSizeOfQuality[quality];
    const LXRect original = inputImage->extent();
    // The aspect is the width of a stretched pixel, measured in the original, divided by its
    // height. A picture of 4000 by 3000 gives 4000 / 192 * 256 / 3000 = 1.78 at quality 2, and 1
    // at quality 0, which has its shape.
    return VLPersonSegmentationKernel::shared().mapOf(
        stretchedTo(inputImage, size), {0, 0, size.width, size.height},
        {{"q", quality}, {"pixelAspect", original.width / size.width * size.height / original.height}});
  }
};

}  // namespace
