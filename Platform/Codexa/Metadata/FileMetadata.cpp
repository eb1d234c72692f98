#include "Codexa/Metadata/FileMetadata.h"

#include <algorithm>
#include <cmath>

#include "Codexa/Metadata/ExifProperties.h"
#include "Codexa/Metadata/GainMapXMP.h"

LXWrittenPicture LXPictureOf(const LXImageDestination& d) {
  return {d.properties, d.image->width(), d.image->height(), d.image->colorSpace()};
}

LXTagBlock LXTagsForFile(const LXWrittenPicture& p) {
  LXTagBlock block = LXTagsWithProperties(p.properties);
  if (block.exif.empty()) return block;
  block.exif[0xA002] = LXTagWithNumber(LXTagType::Long, static_cast<double>(p.width));
  block.exif[0xA003] = LXTagWithNumber(LXTagType::Long, static_cast<double>(p.height));
  block.exif[0xA001] =
      LXTagWithNumber(LXTagType::Short, LXColorSpaceGetName(p.colorSpace) == kLXColorSpaceSRGB ? 1 : 65535);
  return block;
}

Ref<BWData> LXXMPForFile(const LXWrittenPicture& p, LXImageMetadataTag::Children tags) {
  const auto metadata = as<LXImageMetadata>((*p.properties)[kLXImagePropertyMetadata]);
  // Copies of camera tags may no longer hold, such as the orientation; nor does what stood behind the picture follow
  // it.
  constexpr std::string_view kOfTheOldFile[] = {"http://ns.adobe.com/tiff/1.0/", "http://ns.adobe.com/exif/1.0/",
                                                kLXGainMapSpace, kLXContainerSpace};
  for (auto& tag : metadata->tags())
    if (!std::ranges::count(kOfTheOldFile, tag->space())) tags.push_back(tag);
  return tags.empty() ? nullptr : LXImageMetadataCreateXMPData(make<LXImageMetadata>(std::move(tags)));
}

int LXQualityForFile(const LXWrittenPicture& p, int fallback) {
  const auto quality = (*p.properties)[kLXImageDestinationLossyCompressionQuality];
  return quality ? static_cast<int>(std::lround(100 * std::clamp(quality->doubleValue(), 0.0, 1.0))) : fallback;
}
