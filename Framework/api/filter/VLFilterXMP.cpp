// Filters as metadata of an image: the adjustments of a photo travel with it.
#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>

#include "Basework/PropertyList.h"
#include "Basework/XML.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLTypedFilter.h"
#include "Velorin/VLVector.h"
#include "Velorin/filter/filter-attributes.h"
#include "Velorin/filter/system-filters.h"
#include "core/log.h"
#include "core/metadata-property.h"

static constexpr MetadataName kFilters{kAdjustmentSpace, kAdjustmentPrefix, "Filters"};
// Those among them that place the picture, or repair eyes in their places. By the first word of this name they stay
// behind with the photo's crop when the picture itself is cropped.
static constexpr MetadataName kPlacing{kAdjustmentSpace, kAdjustmentPrefix, "CropFilters"};
// A photo is turned before it is cropped, unless this says otherwise.
static constexpr MetadataName kCropFirst{kAdjustmentSpace, kAdjustmentPrefix, "CropFirst"};
// The names of the filters, where they aren't applied in the order in which they are read.
static constexpr MetadataName kOrder{kAdjustmentSpace, kAdjustmentPrefix, "Order"};
// The size of the picture that the crop and the turn were made for.
static constexpr MetadataName kWidth{kAdjustmentSpace, kAdjustmentPrefix, "ImageWidth"};
static constexpr MetadataName kHeight{kAdjustmentSpace, kAdjustmentPrefix, "ImageHeight"};
static MetadataName crop(std::string_view name) { return {kCameraRawSpace, kCameraRawPrefix, name}; }

// A photo is described by its crop and turn, in fractions of the picture that they were applied to, the top one first.

static bool isNear(double a, double b, double tolerance) { return std::fabs(a - b) < tolerance; }

static bool isStraight(const LXAffineTransform& t) {
  return (isNear(t.b, 0, 1e-4) && isNear(t.c, 0, 1e-4)) || (isNear(t.a, 0, 1e-4) && isNear(t.d, 0, 1e-4));
}

// Without a rectangle a crop keeps everything.
static LXRect keptBy(const VLFilter& crop) {
  const auto kept = as<VLVector>(crop.valueForKey("inputRectangle"));
  return kept ? kept->LXRectValue() : LXRectInfinite;
}

static Ref<BWArray> cropProperties(const VLFilter* affine, const VLFilter* cropper, bool cropFirst,
                                   const LXRect& extent) {
  LXAffineTransform t = affine ? VLTransformFromObject(affine->valueForKey(kVLInputTransformKey)) : LXAffineTransform{};
  const LXRect kept = cropper ? keptBy(*cropper) : LXRectInfinite;
  const bool describable = isStraight(t) && isNear(std::fabs(t.a * t.d - t.b * t.c), 1, 0.01);
  if ((!cropper || cropFirst) && !describable) return nullptr;
  LXRect r = cropFirst ? LXRectApplyAffineTransform(LXRectIntersection(extent, kept), t)
                       : LXRectIntersection(LXRectApplyAffineTransform(extent, t), kept);
  t.tx -= r.x;
  t.ty -= r.y;
  const LXAffineTransform back = LXAffineTransformInvert(t);

  constexpr double kPi = std::numbers::pi;
  const double phi = std::atan2(t.d - t.c, t.b - t.a) - 0.75 * kPi;
  double angle = (phi < -kPi ? -2 * kPi - phi : -phi) * 180 / kPi;
  if (std::fabs(angle) < 0.01) angle = 0;

  const double w = extent.width, h = extent.height;
  const LXPoint topLeft = LXPointApplyAffineTransform({0, r.height}, back);
  const LXPoint bottomRight = LXPointApplyAffineTransform({r.width, 0}, back);
  const double off = 1 + 1e-6 * (w + h);  // crops have whole pixels, which lie askew in a turned picture
  const auto inside = [&](LXPoint p) { return p.x >= -off && p.x <= w + off && p.y >= -off && p.y <= h + off; };
  if (!inside(topLeft) || !inside(bottomRight))
    vl_logger_api().log(BWLog::Error,
                        "%{public}s warning: affine+crop region falls outside of image area, results may be wrong",
                        "-[VLFilter _propertyArrayFromFilters:inputImageExtent:]");
  const auto fraction = [](double f) { return f >= 0 ? std::min(f, 1.0) : f < 0 ? 0.0 : 1.0; };
  return BWArray::of(metadataPropertyWithDouble(crop("CropAngle"), angle),
                     metadataPropertyWithDouble(crop("CropTop"), fraction((h - topLeft.y) / h)),
                     metadataPropertyWithDouble(crop("CropBottom"), fraction((h - bottomRight.y) / h)),
                     metadataPropertyWithDouble(crop("CropLeft"), fraction(topLeft.x / w)),
                     metadataPropertyWithDouble(crop("CropRight"), fraction(bottomRight.x / w)),
                     metadataPropertyWithBool(crop("HasCrop"), true),
                     metadataPropertyWithBool(crop("AlreadyApplied"), false));
}

// Of that class, whatever its client calls it; or one that a client has made to stand for it.
static bool is(const VLFilter& f, std::string_view name) { return f.isa().name == name || f.name() == name; }

static constexpr double kLargestRadius = 1000;  // the sizes come from a file
static bool hasRadius(const VLFilter& f) {
  return is(f, "VLHighlightShadowAdjust") && f.valueForKey(kVLInputRadiusKey)->doubleValue() > 0;
}

// Edits are stored with a preview and applied to the whole photo: radii grow with it, and so do crop and turn, each in
// the picture that the one before it leaves. Another program's crop fits already.
static void fitToPhoto(const std::vector<Ref<VLFilter>>& filters, const Ref<BWArray>& properties, const LXRect& extent,
                       bool cropFits) {
  const double width = metadataPropertyArrayGetDouble(properties, kWidth.space, kWidth.name).value_or(0);
  const double height = metadataPropertyArrayGetDouble(properties, kHeight.space, kHeight.name).value_or(0);
  const bool sized = width > 0 && height > 0 && extent.width > 0 && extent.height > 0 && !LXRectIsInfinite(extent);
  if (!sized || (isNear(extent.width / width, 1, 1e-5) && isNear(extent.height / height, 1, 1e-5))) return;

  const double scale = std::sqrt(extent.width / width * (extent.height / height));
  LXRect from{extent.x / scale, extent.y / scale, width, height}, to = extent;
  double askew = 0;  // how far a crop of whole pixels may reach beyond a picture that was turned a little
  for (const auto& f : filters) {
    if (hasRadius(*f))
      f->setValue(std::min(scale * f->valueForKey(kVLInputRadiusKey)->doubleValue(), kLargestRadius),
                  kVLInputRadiusKey);
    if (cropFits) continue;
    const LXRect fromBefore = from, toBefore = to;
    if (is(*f, "VLAffineTransform")) {
      LXAffineTransform t = VLTransformFromObject(f->valueForKey(kVLInputTransformKey));
      if (!isStraight(t)) askew = 0.5;
      from = LXRectApplyAffineTransform(from, t);
      t.tx *= scale;
      t.ty *= scale;
      to = LXRectApplyAffineTransform(to, t);
      f->setValue(VLObjectFromTransform(t), kVLInputTransformKey);
    } else if (is(*f, "VLCrop")) {
      const LXRect kept = LXRectIntersection(from, keptBy(*f));
      const double x = to.width / from.width, y = to.height / from.height;
      const double left = std::ceil(to.x + (kept.x + askew - from.x) * x - 1e-3);
      const double bottom = std::ceil(to.y + (kept.y + askew - from.y) * y - 1e-3);
      const double right = std::floor(to.x + (LXRectGetMaxX(kept) - askew - from.x) * x + 1e-3);
      const double top = std::floor(to.y + (LXRectGetMaxY(kept) - askew - from.y) * y + 1e-3);
      const bool some = !LXRectIsEmpty(kept) && right > left && top > bottom;
      from = kept;
      to = some ? LXRect{left, bottom, right - left, top - bottom} : LXRectZero;
      f->setValue(VLVector::vectorWithLXRect(to), "inputRectangle");
    }
    if (!f->isEnabled()) {
      from = fromBefore;
      to = toBefore;
    }
  }
}

// Whether another program has cropped the photo.
static bool readCrop(const Ref<BWArray>& properties, const LXRect& extent, std::vector<Ref<VLFilter>>& filters) {
  if (!metadataPropertyArrayGetBool(properties, kCameraRawSpace, "HasCrop").value_or(false) ||
      metadataPropertyArrayGetBool(properties, kCameraRawSpace, "AlreadyApplied").value_or(true))
    return false;
  const auto affine = VLFilter::filterWithName("VLAffineTransform"), cropper = VLFilter::filterWithName("VLCrop");
  if (!affine || !cropper) return false;
  const auto number = [&](const char* name, double standard) {
    return metadataPropertyArrayGetDouble(properties, kCameraRawSpace, name).value_or(standard);
  };
  const double w = extent.width, h = extent.height;
  const LXPoint p0{number("CropLeft", 0) * w, h - number("CropTop", 0) * h};
  const LXPoint s{number("CropRight", 1) * w, h - number("CropBottom", 1) * h};
  const double theta = -number("CropAngle", 0) * std::numbers::pi / 180;

  // The upright rectangle with these two corners, in the turned picture: its lower left corner is where the edges meet.
  const double t1 = std::tan(theta - std::numbers::pi / 2), t2 = std::tan(theta + std::numbers::pi);
  const LXPoint v = theta > 0 ? LXPoint{1, t1} : LXPoint{-1, -t1};
  const LXPoint d = theta > 0 ? LXPoint{-t2, -1} : LXPoint{t2, 1};
  const double along = ((p0.y - s.y) * d.y - (p0.x - s.x) * d.x) / (v.x * d.x - v.y * d.y);
  LXAffineTransform m = LXAffineTransformInvert(LXAffineTransformMakeRotation(-theta));
  m.tx = p0.x + along * v.x;
  m.ty = p0.y + along * v.y;
  const LXAffineTransform toCrop = LXAffineTransformInvert(m);
  const LXPoint a = LXPointApplyAffineTransform(p0, toCrop), b = LXPointApplyAffineTransform(s, toCrop);

  affine->setValue(VLObjectFromTransform(toCrop), kVLInputTransformKey);
  cropper->setValue(VLVector::vectorWithX(0, 0, std::fabs(b.x - a.x), std::fabs(a.y - b.y)), "inputRectangle");
  filters.push_back(affine);
  filters.push_back(cropper);
  return true;
}

// Those with properties of their own come first, as photos have long been edited.
static constexpr std::string_view kReadFirst[] = {
    "VLRedEyeCorrections",     "VLFaceBalance",     "VLVibrance", "VLToneCurve",
    "VLHighlightShadowAdjust", "VLAffineTransform", "VLCrop"};

// Other filters are a line of text each: "VLExposureAdjust,EV=0.5". So are those whose own properties a photo has
// already, from one before them, and those that are switched off, as other programs would apply such properties.

static constexpr std::string_view kEnabled = "__enabled";

static bool isSerializable(const BWClass& c) {
  const auto categories = classCategoriesForClass(&c);
  return std::ranges::find(categories, kVLCategoryXMPSerializable) != categories.end();
}

// Texts stand between double quotes. Those that would be cut there stand between single ones, with these for what cuts.
static constexpr std::pair<char, std::string_view> kEscapes[] = {{'%', "%25"}, {',', "%2C"}, {'=', "%3D"}};

static std::string withEscapes(std::string_view text) {
  std::string escaped;
  for (const char c : text) {
    const auto found = std::ranges::find(kEscapes, c, &std::pair<char, std::string_view>::first);
    if (found == std::end(kEscapes))
      escaped += c;
    else
      escaped += found->second;
  }
  return escaped;
}

static std::string quoted(std::string_view text) {
  if (!text.empty() && text.find_first_of(",=") == text.npos) return "\"" + std::string(text) + "\"";
  return "'" + withEscapes(text) + "'";
}

static std::string withoutEscapes(std::string_view text) {
  std::string plain;
  while (!text.empty()) {
    const auto found = std::ranges::find_if(kEscapes, [&](const auto& e) { return text.starts_with(e.second); });
    const bool escaped = found != std::end(kEscapes);
    plain += escaped ? found->first : text.front();
    text.remove_prefix(escaped ? found->second.size() : 1);
  }
  return plain;
}

static Ref<BWString> lineOf(const VLFilter& f) {
  std::string text = f.isa().name;
  for (const auto& key : f.inputKeys()) {
    if (key == kVLInputImageKey) continue;
    const auto value = f.valueForKey(key);
    const auto string = as<BWString>(value);
    const auto list = value && value->isKindOf<BWArray>() ? bwDataFromPropertyList(value) : nullptr;
    text += "," + std::string(shortInputKey(key)) + "=";
    if (!value) {
      text += "nil";
    } else if (value->isKindOf<BWNumber>() || value->isKindOf<VLVector>()) {
      text += value->description();
    } else if (BWAffineTransform::Struct m;
               key == kVLInputTransformKey && BWAffineTransform::fromObject(value.get(), m)) {
      text += VLVector::vectorWithValues({m.m11, m.m12, m.m21, m.m22, m.tX, m.tY})->description();
    } else if (std::string ignored; string && !bwAppendXMLText(ignored, string->str())) {
      vl_logger_api().log(
          BWLog::Error, "VLFilter %{public}@ cannot be serialized because %{public}@ holds a character that XML can't.",
          f.name(), key);
      return nullptr;
    } else if (string) {
      text += quoted(string->str());
    } else if (list) {
      text += withEscapes(list->text());
    } else {
      vl_logger_api().log(BWLog::Error,
                          "VLFilter %{public}@ cannot be serialized because %{public}@ value is a %{public}@. Only "
                          "BWString, BWNumber and VLVector is supported at this time.",
                          f.name(), key, value->isa().name);
      return nullptr;
    }
  }
  if (const auto version = as<BWNumber>(f.valueForUndefinedKey(kVLInputVersionKey)))
    text += "," + std::string(kVLInputVersionKey) + "=" + version->description();
  if (!f.isEnabled()) text += "," + std::string(kEnabled) + "=0";
  return BWString::box(text);
}

Ref<BWString> VLFilter::_serializedXMPString() const {
  return !isNil() && isSerializable(isa()) ? lineOf(*this) : nullptr;
}

static std::string_view upTo(std::string_view& text, char separator) {
  const auto part = text.substr(0, text.find(separator));
  text.remove_prefix(std::min(part.size() + 1, text.size()));
  return part;
}

static Ref<BWArray> listOf(const std::string& propertyList) {
  return as<BWArray>(
      bwPropertyListFromData({reinterpret_cast<const uint8_t*>(propertyList.data()), propertyList.size()}));
}

// The text comes from a file, so it makes only filters that are meant to be stored so.
Ref<VLFilter> VLFilter::filterWithString(std::string_view text) {
  const std::string_view name = upTo(text, ',');
  const BWClass* c = filterClassNamed(name);
  if (!c || (!isSerializable(*c) && std::ranges::find(kReadFirst, name) == std::end(kReadFirst))) return nullptr;
  auto filter = filterWithName(name);
  while (!text.empty()) {
    std::string_view value = upTo(text, ',');
    const auto& keys = filter->inputKeys();
    const std::string_view given = upTo(value, '=');
    if (const auto version = bwIntegerFromText(value); version && given == kVLInputVersionKey)
      filter->setValue(version, kVLInputVersionKey);
    if (given == kEnabled) filter->setEnabled(value != "0");
    const auto found = std::ranges::find(keys, given, shortInputKey);
    if (value.empty() || value.find('=') != value.npos || found == keys.end()) continue;
    const std::string& key = *found;
    if (value == "nil")
      filter->setValue(nullptr, key);
    else if (value.size() > 2 && value.front() == '[' && key == kVLInputTransformKey)
      filter->setValue(VLObjectFromTransform(VLVector::vectorWithString(value)->LXAffineTransformValue()), key);
    else if (value.size() > 2 && value.front() == '[')
      filter->setValue(VLVector::vectorWithString(value), key);
    else if (value.size() > 2 && value.front() == '"')
      filter->setValue(value.substr(1, value.size() - 2), key);
    else if (value.size() > 1 && value.front() == '\'')
      filter->setValue(withoutEscapes(value.substr(1, value.size() - 2)), key);
    else if (value.front() == '<')
      filter->setValue(listOf(withoutEscapes(value)), key);
    else if (const auto integer = bwIntegerFromText(value))
      filter->setValue(integer, key);
    else
      filter->setValue(bwDoubleFromText(value), key);
  }
  return filter;
}

// Everything together.

// Nil where two filters don't say together what one of them can.
static Ref<VLFilter> bothInOne(const VLFilter& first, const VLFilter& next) {
  constexpr const char *kRepairs = "inputCorrectionInfo", *kModel = "inputCameraModel";
  if (!first.isEnabled() || !next.isEnabled()) return nullptr;
  const auto areBoth = [&](const char* name) { return is(first, name) && is(next, name); };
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

// XMP has each property once. Filters may share a flag of the outside namespace; nothing is added of one whose own
// properties are there already.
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

// Filters of one name are read in another order if only some of them are switched off.
static std::string nameInOrder(const VLFilter& f, bool isOff) {
  return isOff ? std::string(f.isa().name) + " off" : f.isa().name;
}

static void appendOrder(BWArray& properties, const std::vector<std::string>& names, bool cropFirst, bool repeated) {
  const auto place = [&](std::string_view name) {
    const auto at = 2 * (std::ranges::find(kReadFirst, name) - kReadFirst);
    return cropFirst && name == "VLCrop" ? at - 3 : at;  // before the turn
  };
  if (!repeated && std::ranges::is_sorted(names, {}, place)) return;
  auto order = make<BWArray>();
  for (const auto& name : names) order->push_back(BWString::box(name));
  properties.push_back(metadataPropertyWithArray(kOrder, order));
}

// Those that the names don't tell of come last. A file may have any number of both.
static void putInOrder(std::vector<Ref<VLFilter>>& filters, const BWArray& names) {
  std::map<std::string, std::vector<size_t>, std::less<>> places;  // the last one first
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

Ref<BWArray> VLFilter::_propertyArrayFromFilters(const std::vector<Ref<VLFilter>>& filters, const LXRect& extent) {
  auto properties = make<BWArray>(), lines = make<BWArray>(), placing = make<BWArray>();
  std::vector<const VLFilter*> affine, cropper;
  bool cropFirst = false;
  for (const auto& f : filters) {
    if (!f->isEnabled()) continue;
    if (is(*f, "VLAffineTransform") && f->_outputProperties()) {
      cropFirst |= affine.empty() && !cropper.empty();
      affine.push_back(f.get());
    }
    if (is(*f, "VLCrop") && f->_outputProperties()) cropper.push_back(f.get());
  }
  std::vector<std::string> stored;
  bool placed = false, repeated = false;
  for (const auto& f : withNeighborsJoined(filters)) {
    const auto own = f->_outputProperties();
    const bool isOff = own && !f->isEnabled();
    const bool fits = !isOff && appendOnce(*properties, *own);
    const auto line = fits ? f->_serializedXMPString() : lineOf(*f);
    if (!fits && !line)
      vl_logger_api().log(BWLog::Error, "A photo can hold one %{public}s only; a further one is left out.", f->name());
    repeated |= !fits;
    const bool places = is(*f, "VLAffineTransform") || is(*f, "VLCrop");
    if (line) (places || is(*f, "VLRedEyeCorrections") ? placing : lines)->push_back(line);
    if (line || (own && fits)) stored.push_back(nameInOrder(*f, line && !f->isEnabled()));
    placed |= own->count() && (places || hasRadius(*f));
    if (!line && !own && !isSerializable(f->isa()) && !f->isIdentity())
      vl_logger_api().log(BWLog::Error, "A photo can't hold a %{public}s; it is left out.", f->name());
  }
  if (cropFirst) properties->push_back(metadataPropertyWithBool(kCropFirst, true));
  if (placed && !LXRectIsEmpty(extent) && !LXRectIsInfinite(extent)) {
    properties->push_back(metadataPropertyWithDouble(kWidth, extent.width));
    properties->push_back(metadataPropertyWithDouble(kHeight, extent.height));
  }
  if (affine.size() <= 1 && cropper.size() <= 1 && affine.size() + cropper.size() > 0)
    appendOnce(*properties, *cropProperties(affine.empty() ? nullptr : affine[0],
                                            cropper.empty() ? nullptr : cropper[0], cropFirst, extent));
  if (lines->count()) properties->push_back(metadataPropertyWithArray(kFilters, lines));
  if (placing->count()) properties->push_back(metadataPropertyWithArray(kPlacing, placing));
  appendOrder(*properties, stored, cropFirst, repeated);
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
  const bool cropFits = !cropped && readCrop(properties, extent, filters);
  if (cropped && cropFirst.value_or(false) && filters.size() > 1)
    std::swap(filters[filters.size() - 2], filters.back());
  for (const auto& list : {kFilters, kPlacing}) {
    const auto lines = metadataPropertyArrayGetArrayOfStrings(properties, list.space, list.name);
    for (const auto& line : *lines)
      if (auto filter = filterWithString(line->description())) filters.push_back(std::move(filter));
  }
  putInOrder(filters, *metadataPropertyArrayGetArrayOfStrings(properties, kOrder.space, kOrder.name));
  fitToPhoto(filters, properties, extent, cropFits);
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
