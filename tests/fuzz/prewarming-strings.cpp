// Prewarming strings give a filter or nil. The input is tried as the text, as its compressed bytes, and as the archive
// within them, since no change of the outer two would get past the checksum.
#include "Basework/Base64.h"
#include "Basework/Compression.h"
#include "Velorin/VLDepthBlurEffect.h"
#include "fuzz/search.h"

std::vector<Ref<BWData>> samples() {
  const auto image = VLImage::grayImage()->imageByCroppingToRect({0, 0, 64, 48});
  const auto metadata = LXImageMetadataCreateWithValues(kVLDepthBlurEffectNamespace, kVLDepthBlurEffectPrefix,
                                                        {{"SimulatedAperture", "2.8"}});
  const Ref<VLFilter> filters[] = {VLFilter::filterWithName("VLDepthBlurEffect", {{"inputImage", image},
                                                                                  {"inputDisparityImage", image},
                                                                                  {"inputAuxDataMetadata", metadata}}),
                                   VLFilter::filterWithName("VLAffineTransform", {{"inputImage", image}}),
                                   VLFilter::filterWithName("VLFalseColor", {{"inputImage", image}})};
  std::vector<Ref<BWData>> archives;
  for (const auto& filter : filters) archives.push_back(bwDecompressed(*bwDataFromBase64(prewarmingString(filter))));
  return archives;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  prewarmedFilterFromString({reinterpret_cast<const char*>(data), size});
  prewarmedFilterFromString(bwBase64({data, size}));
  prewarmedFilterFromString(bwBase64(*bwCompressed({data, size})))->outputImage();
  return 0;
}
