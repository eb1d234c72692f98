#include "Codexa/Metadata/FileMetadata.h"

#include <algorithm>
#include <cmath>

#include "Codexa/Metadata/ExifProperties.h"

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

Ref<BWData> LXXMPForFile(const LXWrittenPicture& p) {
  const auto metadata = as<LXImageMetadata>((*p.properties)[kLXImagePropertyMetadata]);
  LXImageMetadataTag::Children tags;
  // Copies of camera tags may no longer hold, such as the orientation.
  for (auto& tag : metadata->tags())
    if (tag->space() != "http://ns.adobe.com/tiff/1.0/" && tag->space() != "http://ns.adobe.com/exif/1.0/")
      tags.push_back(tag);
  return tags.empty() ? nullptr : LXImageMetadataCreateXMPData(make<LXImageMetadata>(std::move(tags)));
}

int LXQualityForFile(const LXWrittenPicture& p, int fallback) {
  const auto quality = (*p.properties)[kLXImageDestinationLossyCompressionQuality];
  return quality ? static_cast<int>(std::lround(100 * std::clamp(quality->doubleValue(), 0.0, 1.0))) : fallback;
}
