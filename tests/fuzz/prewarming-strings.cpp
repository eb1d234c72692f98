// Reading a prewarming string gives a filter or nil. It contains compressed bytes, and these contain an archive. The
// input is tried as each of the three, because the checksum refuses most changes to the outer two.
#include <lzma.h>

#include "Basework/Formats/Base64.h"
#include "Basework/Formats/Compression.h"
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

// Compresses at the lowest level. The library's own function takes longer to start than everything else here.
static std::vector<uint8_t> compressed(const uint8_t* data, size_t size) {
  std::vector<uint8_t> out(lzma_stream_buffer_bound(size));
  size_t length = 0;
  if (lzma_easy_buffer_encode(0, LZMA_CHECK_CRC32, nullptr, data, size, out.data(), &length, out.size())) std::abort();
  out.resize(length);
  return out;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  prewarmedFilterFromString({reinterpret_cast<const char*>(data), size});
  prewarmedFilterFromString(bwBase64({data, size}));
  prewarmedFilterFromString(bwBase64(compressed(data, size)))->outputImage();
  return 0;
}
