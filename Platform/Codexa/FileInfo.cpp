#include "Codexa/FileInfo.h"

#include <algorithm>
#include <cmath>

#include "Basework/Log.h"
#include "Codexa/DecodedPixels.h"
#include "Codexa/ImageProperties.h"
#include "Codexa/JPEG/LongXMP.h"
#include "Codexa/Metadata.h"
#include "Codexa/Metadata/ExifProperties.h"
#include "Codexa/Metadata/FileMetadata.h"
#include "Codexa/Metadata/FileRecord.h"
#include "Codexa/Metadata/Regions.h"

// As the file itself or its tags have it.
static LXResolution resolutionOf(const LXFileInfo& info) {
  const LXResolution told = LXResolutionOfTags(info.tags.main);
  // Beside its tags, a JPEG file has room for whole numbers only.
  const bool isRounded = std::round(told.across) == info.dotsPerInchX && std::round(told.down) == info.dotsPerInchY;
  return info.dotsPerInchX > 0 && !isRounded ? LXResolution{info.dotsPerInchX, info.dotsPerInchY} : told;
}

static const char* colorModel(const LXFileInfo& info) {
  if (info.colors != LXStoredColors::GrayOrRGB) return info.colors == LXStoredColors::Inks ? "CMYK" : "Lab";
  return info.kind.gray ? kLXImagePropertyColorModelGray : kLXImagePropertyColorModelRGB;
}

static Ref<LXImageMetadata> metadataOf(const LXFileInfo& info) {
  if (info.xmp.empty()) return nullptr;
  const auto metadata = LXImageMetadataCreateFromXMPData(info.xmp);
  if (!metadata) BWLog("codexa", "xmp").log(BWLog::Default, "The XMP is damaged, or too large, and is left out.");
  const auto more = metadata && !info.moreXMP.empty() ? LXImageMetadataCreateFromXMPData(info.moreXMP) : nullptr;
  return more ? LXMetadataWithContinuation(metadata, more) : metadata;
}

Ref<LXColorSpace> LXColorSpaceByTags(const LXTagBlock& tags, bool gray) {
  return !gray && LXTagsTellAdobeRGB(tags) ? LXColorSpaceCreateWithName(kLXColorSpaceAdobeRGB1998)
                                           : LXUntaggedColorSpace(gray);
}

Ref<BWDictionary> LXPropertiesOf(const LXFileInfo& info) {
  const Ref<BWDictionary> properties = {{kLXImagePropertyPixelWidth, info.width},
                                        {kLXImagePropertyPixelHeight, info.height},
                                        {kLXImagePropertyDepth, info.depth},
                                        {kLXImagePropertyColorModel, colorModel(info)}};
  if (info.kind.alpha != LXAlpha::None) properties->set(kLXImagePropertyHasAlpha, true);
  if (info.kind.isFloat()) properties->set(kLXImagePropertyIsFloat, true);
  if (const auto name = LXColorSpaceCopyICCProfileDescription(info.colorSpace); !name.empty())
    properties->set(kLXImagePropertyProfileName, name);
  LXAddTagProperties(info.tags, *properties);
  const auto [across, down] = resolutionOf(info);
  const auto xmp = metadataOf(info);
  if (across > 0) {
    properties->set(kLXImagePropertyDPIWidth, across);
    properties->set(kLXImagePropertyDPIHeight, down);
  }
  if (!info.tags.isEmpty() || !info.resources.empty() || !info.xmp.empty() || !info.texts.empty() ||
      !info.scene.empty()) {
    const auto record = make<LXFileRecord>();
    record->tags = LXTagsWithoutForm(info.tags);
    record->resources = info.resources;
    record->texts = info.texts;
    record->xmp = xmp;
    record->scene = info.scene;
    record->width = info.width;
    record->height = info.height;
    record->dotsPerInchX = across;
    record->dotsPerInchY = down;
    properties->set(kLXImagePropertyFileRecord, record);
  }
  if (xmp) {
    properties->set(kLXImagePropertyMetadata, xmp);
    if (const auto regions = LXRegionsOfMetadata(xmp))
      properties->set(kLXImagePropertyExifAuxDictionary, BWDictionary::of({{"Regions", regions}}));
  }
  return properties;
}

std::optional<LXPictureForm> LXFormOf(const LXFileInfo& info) {
  if (info.colors != LXStoredColors::GrayOrRGB) return {};
  return LXPictureForm{info.width, info.height, info.kind, info.colorSpace};
}

bool LXMayBeBeside(size_t picture, size_t beside) {
  constexpr size_t kAlways = 1 << 22, kMostTimes = 8;  // cameras have whole previews in files of a fifth of the pixels
  return beside <= std::max(kAlways, kMostTimes * picture);
}
