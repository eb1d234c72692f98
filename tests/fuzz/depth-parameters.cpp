// The rendering parameters in a portrait's metadata. Whatever their values, the portrait can be rendered.
#include <numeric>

#include "Velorin/VLDepthBlurEffect.h"
#include "depth/tuning/stored-parameters.h"
#include "depth/tuning/tuning.h"
#include "fuzz/search.h"

std::vector<Ref<BWData>> samples() {
  std::vector<Ref<BWData>> blobs;
  for (const int version : {1, 2, 3}) blobs.push_back(packedTuning(completedTuning({{"Version", version}})));
  return blobs;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const auto blob = BWData::withBytes(data, size);
  float least, most;
  int32_t version;
  getMinMaxSimulatedApertureFrom(blob, &least, &most, &version);
  const auto tuning = unpackedTuning(blob);
  if (!tuning) return 0;
  if (!unpackedTuning(packedTuning(tuning))) std::abort();

  constexpr LXRect kAll{0, 0, 24, 16};
  const auto noise = VLImage::noiseImage()->imageBySettingAlphaOneInExtent(kAll);
  const auto blurred = noise->imageByApplyingFilter("VLDepthBlurEffect",
                                                    {{"inputDisparityImage", noise},
                                                     {"inputMatteImage", noise},
                                                     {"inputAuxDataMetadata", withRenderingParameters(nullptr, blob)}});
  // Renders only some portraits, because a render takes as long as making hundreds of recipes.
  if (std::accumulate(data, data + size, 0u) % 128 == 0) renderSmall(blurred, kAll);
  return 0;
}
