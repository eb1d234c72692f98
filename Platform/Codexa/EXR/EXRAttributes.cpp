#include "Codexa/EXR/EXRAttributes.h"

#include <algorithm>
#include <cmath>

#include "Basework/Array.h"
#include "Codexa/ImageProperties.h"
#include "Codexa/Metadata/FileRecord.h"
#include "Codexa/Metadata/FileTexts.h"
#include "Codexa/Metadata/PlaceOnEarth.h"
#include "Codexa/Metadata/PressProperties.h"

namespace {

constexpr const char *kTIFF = kLXImagePropertyTIFFDictionary, *kExif = kLXImagePropertyExifDictionary,
                     *kGPS = kLXImagePropertyGPSDictionary;

struct Attribute {
  const char *name, *dictionary, *key;
};
constexpr Attribute kTexts[] = {
    {"owner", kTIFF, "Copyright"},     {"comments", kTIFF, "ImageDescription"}, {"cameraMake", kTIFF, "Make"},
    {"cameraModel", kTIFF, "Model"},   {"capDate", kExif, "DateTimeOriginal"},  {"lensMake", kExif, "LensMake"},
    {"lensModel", kExif, "LensModel"},
};
constexpr Attribute kNumbers[] = {
    {"expTime", kExif, "ExposureTime"},           {"aperture", kExif, "FNumber"},
    {"isoSpeed", kExif, "ISOSpeedRatings"},       {"focus", kExif, "SubjectDistance"},
    {"nominalFocalLength", kExif, "FocalLength"},
};
// Signed degrees here; degrees, minutes, seconds and a side among the properties.
constexpr struct {
  const char *name, *key, *sideKey, *positive, *negative;
} kPlaces[] = {{"latitude", "Latitude", "LatitudeRef", "N", "S"}, {"longitude", "Longitude", "LongitudeRef", "E", "W"}};
// Above the sea here; among the properties the side is 1 below it.
constexpr const char *kAltitude = "altitude", *kHeight = "Altitude", *kHeightSide = "AltitudeRef";
constexpr const char* kDensity = "xDensity";  // dots per inch across; the shape of the pixels tells how many down
// The format has no attribute of its own for it.
constexpr const char* kOrientation = "Orientation";

Ref<BWObject> valueOf(const BWDictionary& properties, const char* dictionary, const char* key) {
  return (*as<BWDictionary>(properties[dictionary]))[key];
}

// Tags that may hold several have a list.
Ref<BWNumber> numberIn(const Ref<BWObject>& value) {
  const auto list = as<BWArray>(value);
  return as<BWNumber>(list ? (*list)[0] : value);
}

void setValue(BWDictionary& properties, const char* dictionary, const char* key, const Any& value) {
  if (!properties[dictionary]) properties.set(dictionary, make<BWDictionary>());
  as<BWDictionary>(properties[dictionary])->set(key, value);
}

double degreesOf(const Ref<BWObject>& value) {
  const auto parts = as<BWArray>(value);
  if (parts->count() != 3) return value->doubleValue();
  return (*parts)[0]->doubleValue() + (*parts)[1]->doubleValue() / 60 + (*parts)[2]->doubleValue() / 3600;
}

}  // namespace

bool LXWriteEXRAttributes(exr_context_t file, const BWDictionary& properties) {
  bool good = true;
  const auto check = [&](exr_result_t result) { good &= result == EXR_ERR_SUCCESS; };
  for (const auto& [name, dictionary, key] : kTexts)
    if (const auto text = LXTextOfProperty(valueOf(properties, dictionary, key)); text && !text->empty())
      check(exr_attr_set_string(file, 0, name, text->c_str()));
  for (const auto& [name, dictionary, key] : kNumbers)
    if (const auto number = numberIn(valueOf(properties, dictionary, key)))
      check(exr_attr_set_float(file, 0, name, number->floatValue()));
  const auto sided = LXPlaceWithSides(as<BWDictionary>(properties[kGPS]));
  for (const auto& place : kPlaces)
    if (const auto value = (*sided)[place.key]) {
      const bool negative = as<BWString>((*sided)[place.sideKey])->str() == place.negative;
      check(exr_attr_set_float(file, 0, place.name, static_cast<float>((negative ? -1 : 1) * degreesOf(value))));
    }
  if (const auto height = numberIn((*sided)[kHeight])) {
    const bool below = (*sided)[kHeightSide]->intValue() == 1;
    check(exr_attr_set_float(file, 0, kAltitude, (below ? -1 : 1) * height->floatValue()));
  }
  float aspect = 1;
  check(exr_get_pixel_aspect_ratio(file, 0, &aspect));
  if (const auto [across, down] = LXResolutionOf(properties); across > 0 && std::abs(down / across / aspect - 1) < 0.01)
    check(exr_attr_set_float(file, 0, kDensity, static_cast<float>(across)));
  if (const int orientation = LXOrientationOf(properties); orientation > 1)
    check(exr_attr_set_int(file, 0, kOrientation, orientation));
  return good;
}

bool LXIsEXRProperty(std::string_view attribute) {
  const auto isNamed = [&](auto& a) { return a.name == attribute; };
  return attribute == kOrientation || attribute == kAltitude || attribute == kDensity ||
         std::ranges::any_of(kTexts, isNamed) || std::ranges::any_of(kNumbers, isNamed) ||
         std::ranges::any_of(kPlaces, isNamed);
}

LXResolution LXResolutionOfEXR(exr_const_context_t file, int part) {
  float across = 0, aspect = 1;
  if (exr_attr_get_float(file, part, kDensity, &across) != EXR_ERR_SUCCESS || !(across > 0) || !std::isfinite(across) ||
      exr_get_pixel_aspect_ratio(file, part, &aspect) != EXR_ERR_SUCCESS || !(aspect > 0) || !std::isfinite(aspect))
    return {};
  return {across, double{across} * aspect};
}

void LXAddEXRProperties(exr_const_context_t file, int part, BWDictionary& properties) {
  for (const auto& [name, dictionary, key] : kTexts) {
    int32_t length = 0;
    const char* text = nullptr;
    if (exr_attr_get_string(file, part, name, &length, &text) == EXR_ERR_SUCCESS && length > 0)
      setValue(properties, dictionary, key, LXTextInUTF8({text, static_cast<size_t>(length)}));
  }
  float number = 0;
  for (const auto& [name, dictionary, key] : kNumbers)
    if (exr_attr_get_float(file, part, name, &number) == EXR_ERR_SUCCESS) setValue(properties, dictionary, key, number);
  for (const auto& place : kPlaces)
    if (exr_attr_get_float(file, part, place.name, &number) == EXR_ERR_SUCCESS) {
      const double degrees = std::fabs(number), minutes = std::fmod(degrees, 1) * 60;
      setValue(properties, kGPS, place.key,
               BWArray::of(std::floor(degrees), std::floor(minutes), std::fmod(minutes, 1) * 60));
      setValue(properties, kGPS, place.sideKey, number < 0 ? place.negative : place.positive);
    }
  if (exr_attr_get_float(file, part, kAltitude, &number) == EXR_ERR_SUCCESS) {
    setValue(properties, kGPS, kHeight, std::fabs(number));
    setValue(properties, kGPS, kHeightSide, number < 0 ? 1 : 0);
  }
  int32_t orientation = 0;
  if (exr_attr_get_int(file, part, kOrientation, &orientation) == EXR_ERR_SUCCESS && orientation >= 1 &&
      orientation <= 8)
    properties.set(kLXImagePropertyOrientation, orientation);
}
