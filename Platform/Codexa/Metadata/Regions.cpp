#include "Codexa/Metadata/Regions.h"

#include <cmath>

#include "Codexa/ImageProperties.h"

namespace {

Ref<BWDictionary> regionOf(const Ref<LXImageMetadataTag>& element) {
  const auto fields = make<LXImageMetadata>(element->children());
  const auto region = make<BWDictionary>();
  for (const auto& [key, path] :
       {std::pair{"X", "Area.x"}, {"Y", "Area.y"}, {"Width", "Area.w"}, {"Height", "Area.h"}}) {
    const auto tag = LXImageMetadataCopyTagWithPath(fields, path);
    const double value = BWString::box(tag->text())->doubleValue();
    if (!tag || !std::isfinite(value)) return nullptr;
    region->set(key, value);
  }
  if (const auto type = LXImageMetadataCopyTagWithPath(fields, "Type"))
    region->set(kLXImagePropertyExifAuxROIRegionType, type->text());
  return region;
}

}  // namespace

Ref<BWDictionary> LXRegionsOfMetadata(const Ref<LXImageMetadata>& metadata) {
  const auto elements = LXImageMetadataCopyTagWithPath(metadata, "mwg-rs:Regions.RegionList");
  const auto list = make<BWArray>();
  for (const auto& element : elements->children())
    if (const auto region = regionOf(element)) list->push_back(region);
  return list->count() ? BWDictionary::of({{kLXImagePropertyExifAuxROIRegionList, list}}) : nullptr;
}
