#include "Codexa/Metadata/Regions.h"

#include <algorithm>
#include <cmath>

#include "Codexa/ImageProperties.h"

namespace {

using Tag = LXImageMetadataTag;

Ref<Tag> withContent(const Tag& t, std::string text, Tag::Children children) {
  return make<Tag>(
      Tag::Content{t.space(), t.prefix(), t.name(), t.kind(), std::move(text), std::move(children), t.language()});
}

// Sizes, and the middle of an area, from 0 to 1.
Ref<Tag> withFieldsTurned(const Tag& tag, int orientation) {
  const bool swapped = orientation >= 5;
  const auto field = [&](std::string_view name) {
    const auto found = std::ranges::find_if(tag.children(), [&](auto& c) { return c->name() == name; });
    return found == tag.children().end() ? std::string() : (*found)->text();
  };
  const auto backwards = [](const std::string& text) {
    return text.empty() ? text : bwFormat("%.7g", 1 - BWString::box(text)->doubleValue());
  };
  const bool fromRight = orientation == 2 || orientation == 3 || orientation == 6 || orientation == 7;
  const bool fromBottom = orientation == 3 || orientation == 4 || orientation == 7 || orientation == 8;
  Tag::Children fields;
  for (const auto& f : tag.children()) {
    std::string text = f->text();
    if (f->name() == "w") text = field(swapped ? "h" : "w");
    if (f->name() == "h") text = field(swapped ? "w" : "h");
    if (f->name() == "x") text = field(swapped ? "y" : "x"), text = fromRight ? backwards(text) : text;
    if (f->name() == "y") text = field(swapped ? "x" : "y"), text = fromBottom ? backwards(text) : text;
    fields.push_back(withContent(*f, std::move(text), f->children()));
  }
  return withContent(tag, tag.text(), std::move(fields));
}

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

Ref<LXImageMetadataTag> LXRegionsMadeUpright(const Ref<LXImageMetadataTag>& tag, int orientation) {
  if (tag->name() == "Area" || tag->name() == "AppliedToDimensions") return withFieldsTurned(*tag, orientation);
  Tag::Children children;
  for (const auto& child : tag->children()) children.push_back(LXRegionsMadeUpright(child, orientation));
  return withContent(*tag, tag->text(), std::move(children));
}
