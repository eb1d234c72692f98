#include "Codexa/FileInfo.h"

#include "Codexa/ExifProperties.h"
#include "Codexa/ImageProperties.h"
#include "Codexa/Metadata.h"

Ref<BWDictionary> LXPropertiesOf(const LXFileInfo& info) {
  const Ref<BWDictionary> properties = {
      {kLXImagePropertyPixelWidth, info.width},
      {kLXImagePropertyPixelHeight, info.height},
      {kLXImagePropertyDepth, info.depth},
      {kLXImagePropertyColorModel, info.kind.gray ? kLXImagePropertyColorModelGray : kLXImagePropertyColorModelRGB}};
  if (info.kind.alpha != LXAlpha::None) properties->set(kLXImagePropertyHasAlpha, true);
  if (info.kind.isFloat()) properties->set(kLXImagePropertyIsFloat, true);
  if (const auto name = LXColorSpaceCopyICCProfileDescription(info.colorSpace); !name.empty())
    properties->set(kLXImagePropertyProfileName, name);
  LXAddTagProperties(info.tags, *properties);
  if (info.dotsPerInchX > 0) {
    properties->set(kLXImagePropertyDPIWidth, info.dotsPerInchX);
    properties->set(kLXImagePropertyDPIHeight, info.dotsPerInchY);
  }
  if (!info.xmp.empty()) properties->set(kLXImagePropertyMetadata, LXImageMetadataCreateFromXMPData(info.xmp));
  return properties;
}
