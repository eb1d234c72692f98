// The saliency map: which parts of an image draw the eye.
#include "Sightline/ImageRequests.h"
#include "detectors/map-processor.h"
#include "detectors/working-image.h"
#include "filters/filter-kit.h"

namespace {

using Request = OQGenerateAttentionBasedSaliencyImageRequest;

// The result has a single float channel, hence the red of the map.
class VLSaliencyMapKernel final : public MapProcessor {
  VL_PROCESSOR(VLSaliencyMapKernel)
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRf; }

 private:
  const char* errorDomain() const override { return "VLSaliencyMapFilter"; }
  Ref<OQRequest> request(const BWDictionary&) const override { return make<Request>(); }
  // The map is taken as it comes; its absence is the one error, and then the result is what fail()
  // returns.
  bool accepts(const Ref<Plexa>& map, const LXRect&, Ref<BWError>* error) const override {
    return map || fail(error, errorDomain(), "Couldn't get the outputBuffer from saliency map");
  }
};

class VLSaliencyMapFilter final : public VLFilter {
  VL_FILTER(VLSaliencyMapFilter, VLFilter, "12", "10.14", {Video, StillImage, BuiltIn, Stylize},
            "Makes a map of 64 by 64 pixels that is red where a picture draws the eye.")
  VL_INPUT(VLImage, inputImage);

  Ref<VLImage> output() override {
    // Longer side of the searched image in pixels; the request sees no finer detail.
    constexpr double kWorkingSide = 512;
    if (!hasFiniteArea(inputImage)) return VLImage::emptyImage();
    const LXRect extent = inputImage->extent();
    // The picture keeps its shape on the way to the request, but the map is square: 4000 by 3000
    // pixels are searched as 512 by 384, and a pixel of the map then covers 62.5 by 46.9 pixels of
    // the original. Smaller pictures aren't enlarged.
    return VLSaliencyMapKernel::shared().mapOf(
        stretchedTo(inputImage, sizeWithin({extent.width, extent.height}, kWorkingSide)),
        {0, 0, Request::kMapSide, Request::kMapSide});
  }
};

}  // namespace
