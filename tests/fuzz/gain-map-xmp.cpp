// The XMP of a gain map has two forms. Either can be converted to the other, and applied.
#include "Codexa/AuxiliaryData.h"
#include "Codexa/Metadata/GainMapXMP.h"
#include "fuzz/search.h"

// Builds starting inputs from both forms, then parses each input as XMP, converts it in both
// directions, and gives it to a gray image that serves as its own gain map. No results are
// compared, so a finding is a crash or a broken rule of memory inside the library.
std::vector<Ref<BWData>> samples() {
  const auto common = LXImageMetadataCreateWithValues(kLXGainMapSpace, "hdrgm",
                                                      {{"Version", "1.0"},
                                                       {"GainMapMax", "2"},
                                                       {"Gamma[0]", "1"},
                                                       {"Gamma[1]", "2"},
                                                       {"Gamma[2]", "1"},
                                                       {"HDRCapacityMax", "2"}});
  const auto simple = LXImageMetadataCreateWithValues("http://ns.velorin.org/hdr-gain-map/1.0/", "HDRGainMap",
                                                      {{"HDRGainMapVersion", "131072"}, {"HDRGainMapHeadroom", "4"}});
  return {LXImageMetadataCreateXMPData(common), LXImageMetadataCreateXMPData(LXGainMapFromCommonForm(common)),
          LXImageMetadataCreateXMPData(simple)};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const auto read = LXImageMetadataCreateFromXMPData({data, size});
  if (!read) return 0;
  LXImageMetadataCreateXMPData(LXGainMapInCommonForm(read));
  const auto own = LXGainMapFromCommonForm(read);

  constexpr LXRect kAll{0, 0, 4, 4};
  const auto gray = VLImage::grayImage()->imageByCroppingToRect(kAll);
  // Input that gives nothing when converted from the common form is used as it was read, so the
  // renderer still gets metadata to work on.
  const auto map =
      gray->imageBySettingProperties(BWDictionary::of({{kLXImageAuxiliaryDataInfoMetadata, own ? own : read}}));
  // Applying the map only describes an image. Each headroom needs its own render for the pixels to
  // be computed.
  for (const float headroom : {0.f, 2.f}) renderSmall(gray->imageByApplyingGainMap(map, headroom), kAll);
  return 0;
}
