/*
 * Adapts the regions in XMP, such as faces, after a picture was turned, scaled or edited, and
 * reads them into dictionaries. Tags are never changed in place: the functions walk the tree,
 * rebuild it with withContent and return the copy. All turning ends in madeUpright, which expects
 * shares from 0 to 1, so regions in pixels have to go through LXRegionsInShares first.
 * LXRegionsWithOldOnes finds the regions that were there before by their areas and leaves their
 * conversion to the caller's function.
 */
#include "Codexa/Metadata/Regions.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "Codexa/ImageProperties.h"
#include "Codexa/Metadata/NumbersInText.h"

namespace {

using Tag = LXImageMetadataTag;

// Returns a copy with another text and other children. Namespace, prefix, name, kind and language
// stay.
Ref<Tag> withContent(const Tag& t, std::string text, Tag::Children children) {
  const auto& c = t.content();
  return make<Tag>(Tag::Content{c.space, c.prefix, c.name, c.kind, std::move(text), std::move(children), c.language});
}

struct Area {
  double x, y, width, height;  // from 0 to 1, from the top left
};

// Orientations from 5 swap the axes. This has to come first, because the mirroring below works on
// the new axes. With 6, {0.1, 0.2, 0.3, 0.4} is swapped to {0.2, 0.1, 0.4, 0.3}, and x becomes 1 -
// 0.2 - 0.4, which gives {0.4, 0.1, 0.4, 0.3}.
Area madeUpright(Area a, int orientation) {
  if (orientation >= 5) a = {a.y, a.x, a.height, a.width};
  if (orientation == 2 || orientation == 3 || orientation == 6 || orientation == 7) a.x = 1 - a.x - a.width;
  if (orientation == 3 || orientation == 4 || orientation == 7 || orientation == 8) a.y = 1 - a.y - a.height;
  return a;
}

// The names of an area's fields in each standard. Some standards give its centre, others its corner.
constexpr struct Fields {
  std::string_view x, y, width, height;
  bool ofCorner;
} kOfCameras{"x", "y", "w", "h", false}, kOfThePress{"rbX", "rbY", "rbW", "rbH", true};

// Goes by the name without its namespace. A missing field counts as 0.
double numberAt(const Tag& tag, std::string_view name) {
  const auto found = std::ranges::find_if(tag.children(), [&](auto& c) { return c->name() == name; });
  return found == tag.children().end() ? 0 : BWString::box((*found)->text())->doubleValue();
}

Ref<Tag> withFieldsTurned(const Tag& tag, const Fields& names, int orientation, double aspect = 1) {
  const double width = numberAt(tag, names.width), height = numberAt(tag, names.height);
  // A centre is turned as an area without size, because its mirror image is simply 1 - x: 0.3
  // becomes 0.7, however wide the region is. A corner needs the size, as the opposite corner
  // becomes the new origin.
  const Area place = madeUpright(
      {numberAt(tag, names.x), numberAt(tag, names.y), names.ofCorner ? width : 0, names.ofCorner ? height : 0},
      orientation);
  // The radius is a share of the width. After a quarter turn the old height is the new width, so
  // the share grows by the aspect: in 4000 x 3000 pixels, 0.1 is 400 pixels, and then 400 / 3000,
  // or 0.133.
  const std::pair<std::string_view, double> numbers[] = {
      {names.x, place.x},
      {names.y, place.y},
      {names.width, orientation >= 5 ? height : width},
      {names.height, orientation >= 5 ? width : height},
      {"rbRx", numberAt(tag, "rbRx") * (orientation >= 5 ? aspect : 1)}};
  Tag::Children fields;
  for (const auto& f : tag.children()) {
    // Only fields that the tag has are rewritten. Those that counted as 0 above aren't added, so a
    // corner point doesn't get a width.
    const auto* changed = std::ranges::find(numbers, f->name(), &std::pair<std::string_view, double>::first);
    fields.push_back(changed == std::end(numbers) ? f : withContent(*f, bwFormat("%.7g", changed->second), {}));
  }
  return withContent(tag, tag.text(), std::move(fields));
}

// Divides the coordinates of a region's boundary, and of its corners, by the image's size.
Ref<Tag> inShares(const Ref<Tag>& tag, size_t width, size_t height) {
  Tag::Children children;
  for (const auto& child : tag->children()) children.push_back(inShares(child, width, height));
  const std::string_view name = tag->name();
  // The radius is divided by the width too, as withFieldsTurned expects. In an image 4000 pixels
  // wide, an rbX of 1000 becomes 0.25.
  const bool across = name == "rbX" || name == "rbW" || name == "rbRx", down = name == "rbY" || name == "rbH";
  // The unit has to change along with the numbers, or LXRegionsInShares would divide them again
  // the next time.
  std::string text = name == "rbUnit" ? "relative" : tag->text();
  if (across || down)
    text = bwFormat("%.7g", BWString::box(text)->doubleValue() / static_cast<double>(across ? width : height));
  return withContent(*tag, std::move(text), std::move(children));
}

std::string rectangleTurned(const std::string& text, int orientation) {
  const auto n = LXNumbersInText(text);
  // A text without exactly four numbers is returned as it is. With orientation 3, 0.1, 0.2, 0.3,
  // 0.4 becomes 0.6, 0.4, 0.3, 0.4.
  if (n.size() != 4) return text;
  const Area a = madeUpright({n[0], n[1], n[2], n[3]}, orientation);
  return bwFormat("%.7g, %.7g, %.7g, %.7g", a.x, a.y, a.width, a.height);
}

using Places = std::set<std::string>;
// Collects the descriptions of all areas, in the form of any of the three standards, and doesn't
// look inside an area once it is found. As only areas are collected, a region that was merely
// renamed still has its old place.
void addPlaces(const Tag::Children& tags, Places& to) {
  for (const auto& t : tags)
    if (t->name() == "Area" || t->name() == "Rectangle" || t->name() == "RegionBoundary")
      to.insert(t->description());
    else
      addPlaces(t->children(), to);
}

using Change = std::function<Ref<Tag>(const Ref<Tag>&)>;
Ref<Tag> withOldOnes(const Ref<Tag>& tag, const Places& old, const Change& change) {
  // One known area is enough to make an entry old. An entry without any area is never old.
  const auto isOld = [&](const Ref<Tag>& region) {
    Places places;
    addPlaces({region}, places);
    return std::ranges::any_of(places, [&](auto& place) { return old.contains(place); });
  };
  Tag::Children children;
  for (const auto& child : tag->children()) {
    // Goes down through structures to the lists and decides there for each entry as a whole. Other
    // entries are kept as they are, and an old one disappears if `change` returns null.
    const auto now = !tag->isArray() ? withOldOnes(child, old, change) : isOld(child) ? change(child) : child;
    if (now) children.push_back(now);
  }
  return withContent(*tag, tag->text(), std::move(children));
}

// Wraps the element's fields in metadata of their own, so that paths such as Area.x can start at
// the element. X and Y are passed on as the area's centre, not its corner. The type may be
// missing.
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

Ref<LXImageMetadataTag> LXRegionsMadeUpright(const Ref<LXImageMetadataTag>& tag, int orientation, double aspect) {
  // The tag's name tells the standard. These two hold the whole area, so the walk ends at them;
  // boundaries of the press are known by their rbX field instead.
  if (tag->name() == "Area") return withFieldsTurned(*tag, kOfCameras, orientation);
  if (tag->name() == "Rectangle") return withContent(*tag, rectangleTurned(tag->text(), orientation), {});
  Tag::Children children;
  // The children are turned first and the tag's own fields afterwards. A polygon has its
  // coordinates in its corner points, each with an rbX and no width, so each is mirrored as a
  // point.
  for (const auto& child : tag->children()) children.push_back(LXRegionsMadeUpright(child, orientation, aspect));
  const auto whole = withContent(*tag, tag->text(), std::move(children));
  const bool isPlace = std::ranges::any_of(tag->children(), [](auto& c) { return c->name() == kOfThePress.x; });
  return isPlace ? withFieldsTurned(*whole, kOfThePress, orientation, aspect) : whole;
}

Ref<LXImageMetadataTag> LXRegionsInShares(const Ref<LXImageMetadataTag>& tag, size_t width, size_t height) {
  const auto& parts = tag->children();
  // The unit stands beside the coordinates, so it has to be looked for in the parent. From there
  // on, inShares converts everything below, including the corner points.
  const bool inPixels =
      std::ranges::any_of(parts, [](auto& c) { return c->name() == "rbUnit" && c->text() == "pixel"; });
  Tag::Children children;
  for (const auto& child : parts)
    children.push_back(inPixels ? inShares(child, width, height) : LXRegionsInShares(child, width, height));
  return withContent(*tag, tag->text(), std::move(children));
}

Ref<LXImageMetadataTag> LXRegionsOfPicture(const Ref<LXImageMetadataTag>& tag, const Ref<LXImageMetadataTag>& before,
                                           int orientation, double across, double down) {
  const auto isOldSize = [&](const Ref<Tag>& field) {
    return field->name() == "AppliedToDimensions" && std::ranges::any_of(before->children(), [&](const auto& old) {
             return old->description() == field->description();
           });
  };
  Tag::Children fields;
  for (const auto& field : tag->children()) {
    if (!isOldSize(field)) {
      fields.push_back(field);
      continue;
    }
    Tag::Children sides;
    // The image was turned before it was scaled, so the sides are swapped first and `across`
    // applies to the new width. With orientation 6 and a scale of 0.5, 4000 x 3000 becomes 3000 x
    // 4000 and then 1500 x 2000.
    const auto turned = withFieldsTurned(*field, kOfCameras, orientation);
    for (const auto& side : turned->children()) {
      const bool isWidth = side->name() == kOfCameras.width, isHeight = side->name() == kOfCameras.height;
      const double length = std::round(BWString::box(side->text())->doubleValue() * (isWidth ? across : down));
      sides.push_back(isWidth || isHeight ? withContent(*side, bwFormat("%.0f", length), {}) : side);
    }
    fields.push_back(withContent(*field, "", std::move(sides)));
  }
  return withContent(*tag, tag->text(), std::move(fields));
}

Ref<LXImageMetadataTag> LXRegionsWithOldOnes(const Ref<LXImageMetadataTag>& tag, const Ref<LXImageMetadataTag>& before,
                                             const std::function<Ref<Tag>(const Ref<Tag>&)>& change) {
  // Regions that were added or moved since have no area in this set, so they pass through without
  // a call of `change`.
  Places old;
  addPlaces({before}, old);
  return withOldOnes(tag, old, change);
}
