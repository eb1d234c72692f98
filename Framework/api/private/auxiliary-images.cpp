/*
 * Adds the pictures that the options ask for to an image destination, beside the main image. A
 * table ties each option to the type under which the picture is filed, the pixel format it is
 * rendered in and the function that describes it. addAuxiliaryImages walks this table in order,
 * renders each requested image into memory, attaches its metadata and hands the result to the
 * destination. A picture that can't be used is skipped, and the loop goes on with the next. The
 * order of the table matters, because a disparity picture that was added keeps the depth picture
 * out.
 */
#include "Velorin/private/auxiliary-images.h"

#include <cmath>

#include "Codexa/Metadata.h"
#include "Velorin/VLImageRepresentation.h"
#include "core/log.h"

namespace {

using Values = std::vector<std::pair<std::string, std::string>>;

// The namespaces of what files tell about these pictures.
Ref<LXImageMetadata> gainMapMetadata(const Values& v) {
  return LXImageMetadataCreateWithValues("http://ns.velorin.org/hdr-gain-map/1.0/", "HDRGainMap", v);
}
Ref<LXImageMetadata> toneMapMetadata(const Values& v) {
  return LXImageMetadataCreateWithValues("http://ns.velorin.org/hdr-tone-map/1.0/", "HDRToneMap", v);
}
Ref<LXImageMetadata> matteMetadata(const Values& v) {
  return LXImageMetadataCreateWithValues("PortraitEffectsMatteVersion", "portraitEffectsMatte", v);
}
// The %g format keeps six significant digits and drops trailing zeros, so 4.9261084 becomes
// "4.92611", 2.0 becomes "2" and 1e-5 becomes "1e-05".
std::string text(double v) { return bwFormat("%g", v); }

// Takes over the metadata that the image already carries in its properties. This serves the kinds
// without a describe function, and a gain map whose headroom isn't positive.
Ref<LXImageMetadata> ownMetadata(const VLImage& image) {
  return as<LXImageMetadata>((*image.properties())[kLXImageAuxiliaryDataInfoMetadata]);
}

Ref<LXImageMetadata> describeGainMap(const VLImage& map, const BWDictionary& options) {
  const auto given = as<BWNumber>(options[kVLImageRepresentationHDRGainMapHeadroom]);
  const double headroom = given->doubleValue();
  // Three cases follow. A headroom of 0 keeps the image's own metadata, 0.8 or 1 writes the
  // version alone, and 4 writes the other version together with "4". The negated comparison also
  // sends NaN here.
  if (!(headroom > 0)) return ownMetadata(map);
  constexpr const char *kWithoutHeadroom = "65536", *kWithHeadroom = "131072";
  if (!(headroom > 1)) return gainMapMetadata({{"HDRGainMapVersion", kWithoutHeadroom}});
  return gainMapMetadata({{"HDRGainMapVersion", kWithHeadroom}, {"HDRGainMapHeadroom", text(headroom)}});
}

// Without an alternate headroom there is no description, and the picture is then written without
// metadata, since the caller doesn't fall back to the image's own.
Ref<LXImageMetadata> describeToneMap(const VLImage&, const BWDictionary& options) {
  const auto alternate = as<BWNumber>(options[kVLImageRepresentationISOGainMapAlternateHeadroom]);
  if (!alternate) return nullptr;
  const auto number = [&](const char* key, double standard) {
    const auto n = as<BWNumber>(options[key]);
    return n ? n->doubleValue() : standard;
  };
  // The base headroom also serves as the default minimum, and the alternate one as the default
  // maximum. With just an alternate headroom of 2, the map gets base 0, minimum 0, maximum 2 and
  // both offsets "1e-05".
  const double base = number(kVLImageRepresentationISOGainMapBaseHeadroom, 0);
  const std::string offset = text(number(kVLImageRepresentationISOGainMapOffset, 1e-5));
  return toneMapMetadata(
      {{"Version", "1"},
       {"BaseHeadroom", text(base)},
       {"AlternateHeadroom", text(alternate->doubleValue())},
       {"BaseColorIsWorkingColor", "True"},
       {"ChannelMetadata[0].BaseOffset", offset},
       {"ChannelMetadata[0].AlternateOffset", offset},
       {"ChannelMetadata[0].GainMapMin", text(number(kVLImageRepresentationISOGainMapMin, base))},
       {"ChannelMetadata[0].GainMapMax", text(number(kVLImageRepresentationISOGainMapMax, alternate->doubleValue()))},
       {"ChannelMetadata[0].Gamma", "1"}});
}

Ref<LXImageMetadata> describeMatte(const VLImage&, const BWDictionary&) {
  return matteMetadata({{"PortraitEffectsMatteVersion", "65536"}});
}

// One row of the table below. A null describe means that the image's own metadata is used. The
// format and the code describe the same pixels, one for the renderer and one for the file, so they
// must change together.
struct Kind {
  const char *option, *type;
  Ref<LXImageMetadata> (*describe)(const VLImage&, const BWDictionary&);
  VLFormat format;
  uint32_t code;  // of the pixels in the file
};
// Disparity has to stay before depth, since the loop learns of a disparity picture only by having
// added it.
constexpr Kind kinds[] = {
#define MATTE(name)                                              \
  {kVLImageRepresentationSemanticSegmentation##name##MatteImage, \
   kLXImageAuxiliaryDataTypeSemanticSegmentation##name##Matte, nullptr, kVLFormatL8, 'L008'},
    MATTE(Skin) MATTE(Hair) MATTE(Teeth) MATTE(Glasses) MATTE(Sky)
#undef MATTE
        {kVLImageRepresentationHDRGainMapImage, kLXImageAuxiliaryDataTypeHDRGainMap, describeGainMap, kVLFormatL8,
         'L008'},
    {kVLImageRepresentationISOGainMapImage, kLXImageAuxiliaryDataTypeISOGainMap, describeToneMap, kVLFormatL8, 'L008'},
    {kVLImageRepresentationPortraitEffectsMatteImage, kLXImageAuxiliaryDataTypePortraitEffectsMatte, describeMatte,
     kVLFormatL8, 'L008'},
    {kVLImageRepresentationDisparityImage, kLXImageAuxiliaryDataTypeDisparity, nullptr, kVLFormatLh, 'hdis'},
    {kVLImageRepresentationDepthImage, kLXImageAuxiliaryDataTypeDepth, nullptr, kVLFormatLh, 'hdep'},
};

// The pixels of the extent, as values without a colour space.
Ref<BWDictionary> rendered(VLContext& context, const VLImage& image, const Kind& kind) {
  constexpr size_t kAlignment = 16;
  const LXRect extent = image.extent();
  const auto width = static_cast<size_t>(extent.width), height = static_cast<size_t>(extent.height);
  // Bytes per pixel. Formats not named here count as one byte, so a new format in the table may
  // need a case of its own.
  const size_t pixel = kind.format == kVLFormatRGBX8 ? 4 : kind.format == kVLFormatLh ? 2 : 1;
  // Rounds each row up to a multiple of 16 bytes. A row of 100 kVLFormatLh pixels takes 200 bytes
  // and becomes 208. The file learns of the padding through BytesPerRow.
  const size_t rowBytes = (width * pixel + kAlignment - 1) / kAlignment * kAlignment;
  uint8_t* bytes = nullptr;
  const auto data = BWData::withLength(rowBytes * height, &bytes);
  if (!data) return nullptr;
  context.render(const_cast<VLImage*>(&image), bytes, static_cast<ptrdiff_t>(rowBytes), extent, kind.format, nullptr);
  const Ref<BWDictionary> description = {
      {"Width", width}, {"Height", height}, {"BytesPerRow", rowBytes}, {"PixelFormat", kind.code}};
  Ref<BWDictionary> info = {{kLXImageAuxiliaryDataInfoData, Ref<BWObject>(data)},
                            {kLXImageAuxiliaryDataInfoDataDescription, Ref<BWObject>(description)}};
  return info;
}

}  // namespace

void addAuxiliaryImages(VLContext& context, const Ref<LXImageDestination>& destination, const BWDictionary& options) {
  bool hasDisparity = false;
  // The row is copied, because an RGB gain map changes its format and code further down.
  for (Kind kind : kinds) {
    const auto value = options[kind.option];
    if (!value || (hasDisparity && kind.option == std::string_view(kVLImageRepresentationDepthImage))) continue;
    const auto image = as<VLImage>(value);
    const LXRect extent = image->extent();
    if (!image || LXRectIsEmpty(extent) || LXRectIsInfinite(extent)) {
      vl_logger_api().log(BWLog::Error,
                          image ? "Saving %{public}@ option requires an image with a finite non-empty extent."
                                : "Saving %{public}@ option requires a VLImage object.",
                          kind.option);
      continue;
    }
    // The describe function tells which row is the ISO gain map. The switch must come before the
    // rendering, which derives the pixel size and the description from these two fields.
    if (kind.describe == describeToneMap && options[kVLImageRepresentationHDRGainMapAsRGB]->boolValue()) {
      kind.format = kVLFormatRGBX8;
      kind.code = 'RGBA';
    }
    const auto info = rendered(context, *image, kind);
    if (!info) continue;
    if (const auto metadata = kind.describe ? kind.describe(*image, options) : ownMetadata(*image))
      info->set(kLXImageAuxiliaryDataInfoMetadata, Ref<BWObject>(metadata));
    LXImageDestinationAddAuxiliaryDataInfo(destination, kind.type, info);
    // Set only once the picture has been added, so a disparity image that was skipped above
    // doesn't suppress the depth image.
    hasDisparity |= kind.code == 'hdis';
  }
}
