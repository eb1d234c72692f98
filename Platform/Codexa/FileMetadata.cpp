/*
 * Prepares an image's properties for a file writer: tags, XMP and quality. The three functions are
 * independent and read only the destination.
 */
#include "Codexa/FileMetadata.h"

#include <algorithm>
#include <cmath>

#include "Codexa/ExifProperties.h"

LXTagBlock LXTagsForFile(const LXImageDestination& d) {
  LXTagBlock block = LXTagsWithProperties(d.properties);
  // Without Exif tags none are made up. Otherwise size and colour space are taken from the image
  // to be written, since the properties may describe another one.
  if (block.exif.empty()) return block;
  block.exif[0xA002] = LXTagWithNumber(LXTagType::Long, static_cast<double>(d.image->width()));
  block.exif[0xA003] = LXTagWithNumber(LXTagType::Long, static_cast<double>(d.image->height()));
  block.exif[0xA001] =
      LXTagWithNumber(LXTagType::Short, LXColorSpaceGetName(d.image->colorSpace()) == kLXColorSpaceSRGB ? 1 : 65535);
  return block;
}

Ref<BWData> LXXMPForFile(const LXImageDestination& d) {
  const auto metadata = as<LXImageMetadata>((*d.properties)[kLXImagePropertyMetadata]);
  LXImageMetadataTag::Children tags;
  // Copies of camera tags may no longer hold, such as the orientation.
  for (auto& tag : metadata->tags())
    if (tag->space() != "http://ns.adobe.com/tiff/1.0/" && tag->space() != "http://ns.adobe.com/exif/1.0/")
      tags.push_back(tag);
  // Null tells the writer that no XMP remains.
  return tags.empty() ? nullptr : LXImageMetadataCreateXMPData(make<LXImageMetadata>(std::move(tags)));
}

// The quality in percent: 0.856 gives 86, and 1.7 is limited to 100.
int LXQualityForFile(const LXImageDestination& d, int fallback) {
  const auto quality = (*d.properties)[kLXImageDestinationLossyCompressionQuality];
  return quality ? static_cast<int>(std::lround(100 * std::clamp(quality->doubleValue(), 0.0, 1.0))) : fallback;
}
