// Stores filters in an image's metadata, so that the adjustments of a photo travel with it.
#include <algorithm>
#include <map>

#include "Velorin/VLFilter.h"
#include "Velorin/filter/filter-lines.h"
#include "Velorin/filter/photo-crop.h"
#include "core/log.h"
#include "core/metadata-property.h"

static constexpr MetadataName kFilters{kAdjustmentSpace, kAdjustmentPrefix, "Filters"};
// The property that lists filters which crop or turn the image, or repair eyes at positions in it. As its name begins
// with "Crop", the property is left out when a cropped image is saved, like the photo's own crop.
static constexpr MetadataName kPlacing{kAdjustmentSpace, kAdjustmentPrefix, "CropFilters"};
// A photo is turned before it is cropped, unless this is set.
static constexpr MetadataName kCropFirst{kAdjustmentSpace, kAdjustmentPrefix, "CropFirst"};
// The names of the filters, if they aren't applied in the order in which they are read.
static constexpr MetadataName kOrder{kAdjustmentSpace, kAdjustmentPrefix, "Order"};

// Joins two filters into one with the same effect. Nil if there is none.
static Ref<VLFilter> bothInOne(const VLFilter& first, const VLFilter& next) {
  constexpr const char *kRepairs = "inputCorrectionInfo", *kModel = "inputCameraModel";
  if (!first.isEnabled() || !next.isEnabled()) return nullptr;
  const auto areBoth = [&](const char* name) { return isFilter(first, name) && isFilter(next, name); };
  if (areBoth("VLCrop")) {
    const LXRect both = LXRectIntersection(keptBy(first), keptBy(next));
    return VLFilter::filterWithName("VLCrop", {{"inputRectangle", LXRectIsNull(both) ? LXRectZero : both}});
  }
  if (!areBoth("VLRedEyeCorrections")) return nullptr;
  const auto model = first.valueForKey(kModel);
  if (!bwEqual(model.get(), next.valueForKey(kModel).get())) return nullptr;
  const auto repairs = make<BWArray>();
  for (const VLFilter* f : {&first, &next})
    for (const auto& repair : *as<BWArray>(f->valueForKey(kRepairs))) repairs->push_back(repair);
  return VLFilter::filterWithName("VLRedEyeCorrections", {{kModel, model}, {kRepairs, repairs}});
}

// A photo has one crop and one list of repaired eyes, so those that follow one another become one.
static std::vector<Ref<VLFilter>> withNeighborsJoined(const std::vector<Ref<VLFilter>>& filters) {
  std::vector<Ref<VLFilter>> joined;
  for (const auto& f : filters) {
    if (const auto both = joined.empty() ? nullptr : bothInOne(*joined.back(), *f))
      joined.back() = both;
    else
      joined.push_back(f);
  }
  return joined;
}

// Appends all of the properties, or none if one exists already, as XMP has each only once. Only flags in the namespace
// of other programs can be shared by several filters.
static bool appendOnce(BWArray& properties, const BWArray& more) {
  std::vector<Ref<BWObject>> fresh;
  for (const auto& p : more) {
    const auto tag = as<LXImageMetadataTag>(p);
    const bool there = std::any_of(properties.begin(), properties.end(), [&](const auto& other) {
      return as<LXImageMetadataTag>(other)->name() == tag->name() &&
             as<LXImageMetadataTag>(other)->space() == tag->space();
    });
    if (there && tag->space() != kCameraRawSpace) return false;
    if (!there) fresh.push_back(p);
  }
  for (const auto& p : fresh) properties.push_back(p);
  return true;
}

// The filter's name in the stored order. Disabled filters are marked, because they are read apart from others of their
// name.
static std::string nameInOrder(const VLFilter& f, bool isOff) {
  return isOff ? std::string(f.isa().name) + " off" : f.isa().name;
}

static void appendOrder(BWArray& properties, const std::vector<std::string>& names, bool cropFirst, bool repeated) {
  const auto place = [&](std::string_view name) {
    const auto at = 2 * (std::ranges::find(kReadFirst, name) - kReadFirst);
    return cropFirst && name == "VLCrop" ? at - 3 : at;  // puts the crop before the rotation
  };
  if (!repeated && std::ranges::is_sorted(names, {}, place)) return;
  auto order = make<BWArray>();
  for (const auto& name : names) order->push_back(BWString::box(name));
  properties.push_back(metadataPropertyWithArray(kOrder, order));
}

// Puts filters into the order of the names; those that aren't named come last. A file may have any number of both.
static void putInOrder(std::vector<Ref<VLFilter>>& filters, const BWArray& names) {
  std::map<std::string, std::vector<size_t>, std::less<>> places;  // the positions of each name, the last one first
  for (size_t i = filters.size(); i-- > 0;) {
    places[nameInOrder(*filters[i], !filters[i]->isEnabled())].push_back(i);
    if (filters[i]->name() != filters[i]->isa().name) places[filters[i]->name()].push_back(i);
  }
  std::vector<Ref<VLFilter>> ordered;
  for (const auto& name : names) {
    const auto found = places.find(name->description());
    if (found == places.end()) continue;
    auto& left = found->second;
    while (!left.empty() && !filters[left.back()]) left.pop_back();
    if (!left.empty()) ordered.push_back(std::move(filters[left.back()]));
  }
  for (auto& f : filters)
    if (f) ordered.push_back(std::move(f));
  filters = std::move(ordered);
}

namespace {

// The filters that turn and crop the image. If there is at most one of each, they are also stored as the photo's own
// crop, which other programs read.
struct Framing {
  explicit Framing(const std::vector<Ref<VLFilter>>& filters) {
    for (const auto& f : filters) {
      if (!f->isEnabled() || !f->_outputProperties()) continue;
      if (isFilter(*f, "VLCrop")) crops.push_back(f.get());
      if (!isFilter(*f, "VLAffineTransform")) continue;
      cropFirst |= turns.empty() && !crops.empty();
      turns.push_back(f.get());
    }
  }
  Ref<BWArray> properties(const LXRect& extent) const {
    if (turns.size() > 1 || crops.size() > 1 || turns.size() + crops.size() == 0) return nullptr;
    return cropProperties(turns.empty() ? nullptr : turns[0], crops.empty() ? nullptr : crops[0], cropFirst, extent);
  }

  std::vector<const VLFilter*> turns, crops;
  bool cropFirst = false;
};

// The stored form of a list of filters. Each has properties of its own, a line of text, or both.
struct StoredFilters {
  void add(VLFilter&, Ref<BWString> line);  // `line` is nil unless the filter's class is stored as text

  const Ref<BWArray> properties = make<BWArray>(), lines = make<BWArray>(), placing = make<BWArray>();
  std::vector<std::string> names;
  bool areRepeated = false;  // a filter occurs twice, or is disabled, which properties can't express
};

void StoredFilters::add(VLFilter& f, Ref<BWString> line) {
  const auto own = f._outputProperties();
  const bool isOff = own && !f.isEnabled();
  const bool fits = !isOff && appendOnce(*properties, *own);
  if (!fits) line = lineOf(f);
  if (!fits && !line)
    vl_logger_api().log(BWLog::Error, "A photo can hold one %{public}s only; a further one is left out.", f.name());
  if (!line && !own && !isSerializable(f.isa()) && !f.isIdentity())
    vl_logger_api().log(BWLog::Error, "A photo can't hold a %{public}s; it is left out.", f.name());

  const bool places = isFilter(f, "VLAffineTransform") || isFilter(f, "VLCrop");
  if (line) (places || isFilter(f, "VLRedEyeCorrections") ? placing : lines)->push_back(line);
  if (line || (own && fits)) names.push_back(nameInOrder(f, line && !f.isEnabled()));
  areRepeated |= !fits;
}

}  // namespace

Ref<BWArray> VLFilter::_propertyArrayFromFilters(const std::vector<Ref<VLFilter>>& filters, const LXRect& extent) {
  const Framing framing(filters);
  StoredFilters stored;
  for (const auto& f : withNeighborsJoined(filters)) stored.add(*f, f->_serializedXMPString());

  const Ref<BWArray>& properties = stored.properties;
  if (framing.cropFirst) properties->push_back(metadataPropertyWithBool(kCropFirst, true));
  appendOnce(*properties, *framing.properties(extent));
  if (stored.lines->count()) properties->push_back(metadataPropertyWithArray(kFilters, stored.lines));
  if (stored.placing->count()) properties->push_back(metadataPropertyWithArray(kPlacing, stored.placing));
  appendOrder(*properties, stored.names, framing.cropFirst, stored.areRepeated);
  return properties;
}

std::vector<Ref<VLFilter>> VLFilter::_filterArrayFromProperties(const Ref<BWArray>& properties, const LXRect& extent) {
  std::vector<Ref<VLFilter>> filters;
  bool cropped = false;
  for (const std::string_view name : kReadFirst) {
    const BWClass* c = BWClass::named(name);
    if (!c || !c->isSubclassOf(class_) || !c->create) continue;
    auto filter = Ref<VLFilter>::adopt(static_cast<VLFilter*>(c->create()));
    if (!filter->_initFromProperties(properties)) continue;
    cropped |= name == "VLAffineTransform" || name == "VLCrop";
    filters.push_back(std::move(filter));
  }
  const auto cropFirst = metadataPropertyArrayGetBool(properties, kCropFirst.space, kCropFirst.name);
  if (!cropped) readCrop(properties, extent, filters);
  if (cropped && cropFirst.value_or(false) && filters.size() > 1)
    std::swap(filters[filters.size() - 2], filters.back());
  for (const auto& list : {kFilters, kPlacing}) {
    const auto lines = metadataPropertyArrayGetArrayOfStrings(properties, list.space, list.name);
    for (const auto& line : *lines)
      if (auto filter = filterWithString(line->description())) filters.push_back(std::move(filter));
  }
  putInOrder(filters, *metadataPropertyArrayGetArrayOfStrings(properties, kOrder.space, kOrder.name));
  return filters;
}

Ref<LXImageMetadata> VLFilter::_imageMetadataFromFilters(const std::vector<Ref<VLFilter>>& filters,
                                                         const LXRect& extent) {
  const auto properties = _propertyArrayFromFilters(filters, extent);
  LXImageMetadataTag::Children tags;
  for (const auto& p : *properties) tags.push_back(as<LXImageMetadataTag>(p));
  return make<LXImageMetadata>(std::move(tags));
}

std::vector<Ref<VLFilter>> VLFilter::_filterArrayFromImageMetadata(const Ref<LXImageMetadata>& metadata,
                                                                   const LXRect& extent) {
  if (metadata->tags().empty()) return {};
  auto properties = make<BWArray>();
  for (const auto& tag : metadata->tags()) properties->push_back(tag);
  return _filterArrayFromProperties(properties, extent);
}

Ref<BWData> VLFilter::serializedXMPFromFilters(const std::vector<Ref<VLFilter>>& filters, const LXRect& extent) {
  const auto metadata = _imageMetadataFromFilters(filters, extent);
  return metadata->tags().empty() ? nullptr : LXImageMetadataCreateXMPData(metadata);
}

std::vector<Ref<VLFilter>> VLFilter::filterArrayFromSerializedXMP(const Ref<BWData>& xmp, const LXRect& extent) {
  return _filterArrayFromImageMetadata(LXImageMetadataCreateFromXMPData(*xmp), extent);
}
