/*
 * Translates between an image's property dictionaries and the attributes of an OpenEXR header.
 * Both directions, and the test for names that are written, go through the same tables, so an
 * entry added there takes effect in all of them. Texts and most numbers pass almost unchanged,
 * while places, altitude, time zone and resolution change their units or the way they tell a sign.
 * Writing goes on after a failed attribute and reports it at the end; reading passes over
 * attributes that are absent or have another type.
 */
#include "Codexa/EXR/EXRAttributes.h"

#include <algorithm>
#include <cmath>
#include <sstream>

#include "Basework/Array.h"
#include "Codexa/ImageProperties.h"
#include "Codexa/Metadata/ExifProperties.h"
#include "Codexa/Metadata/FileRecord.h"
#include "Codexa/Metadata/FileTexts.h"
#include "Codexa/Metadata/PlaceOnEarth.h"
#include "Codexa/Metadata/SharedTexts.h"

namespace {

constexpr const char *kTIFF = kLXImagePropertyTIFFDictionary, *kExif = kLXImagePropertyExifDictionary,
                     *kGPS = kLXImagePropertyGPSDictionary;

// Ties an attribute to one key in one of the property dictionaries.
struct Attribute {
  const char *name, *dictionary, *key;
};
constexpr Attribute kTexts[] = {
    {"cameraMake", kTIFF, "Make"},   {"cameraModel", kTIFF, "Model"},   {"capDate", kExif, "DateTimeOriginal"},
    {"lensMake", kExif, "LensMake"}, {"lensModel", kExif, "LensModel"}, {"Software", kTIFF, "Software"},
};
// Texts that a file may have only in its XMP, as Dublin Core properties.
constexpr const char* kDublinCore = "http://purl.org/dc/elements/1.1/";
constexpr struct {
  // A null key means that no TIFF property is used. Keywords are therefore written from XMP alone,
  // and read by LXXMPOfEXR() instead of LXAddEXRProperties().
  const char *name, *key, *property;
} kSharedTexts[] = {{"owner", "Copyright", "rights"},
                    {"comments", "ImageDescription", "description"},
                    {"Artist", "Artist", "creator"},
                    {"Keywords", nullptr, "subject"}};
constexpr const char* kXMP = "xmp";  // the attribute that has the image's whole XMP
constexpr Attribute kNumbers[] = {
    {"expTime", kExif, "ExposureTime"},           {"aperture", kExif, "FNumber"},
    {"isoSpeed", kExif, "ISOSpeedRatings"},       {"focus", kExif, "SubjectDistance"},
    {"nominalFocalLength", kExif, "FocalLength"},
};
// OpenEXR has signed degrees. The properties have degrees, minutes, seconds and a hemisphere.
constexpr struct {
  const char *name, *key, *sideKey, *positive, *negative;
} kPlaces[] = {{"latitude", "Latitude", "LatitudeRef", "N", "S"}, {"longitude", "Longitude", "LongitudeRef", "E", "W"}};
// OpenEXR has a signed altitude. In the properties, AltitudeRef is 1 below sea level.
constexpr const char *kAltitude = "altitude", *kHeight = "Altitude", *kHeightSide = "AltitudeRef";
constexpr const char* kZone = "utcOffset";  // UTC less local time, in seconds
// "+05:30" is read as '+', 5 and 30.
constexpr const char *kZoneKey = "OffsetTimeOriginal", *kZoneForm = "%c%2d:%2d";
constexpr const char* kDensity = "xDensity";  // pixels per inch across; the pixels' aspect ratio gives those down
// OpenEXR has no attribute of its own for the orientation.
constexpr const char* kOrientation = "Orientation";

Ref<BWObject> valueOf(const BWDictionary& properties, const char* dictionary, const char* key) {
  return (*as<BWDictionary>(properties[dictionary]))[key];
}

// Returns the first number if a tag's value is a list.
Ref<BWNumber> numberIn(const Ref<BWObject>& value) {
  const auto list = as<BWArray>(value);
  return as<BWNumber>(list ? (*list)[0] : value);
}

void setValue(BWDictionary& properties, const char* dictionary, const char* key, const Any& value) {
  // The dictionary is made with its first value, so a file without such attributes doesn't get an
  // empty one.
  if (!properties[dictionary]) properties.set(dictionary, make<BWDictionary>());
  as<BWDictionary>(properties[dictionary])->set(key, value);
}

double degreesOf(const Ref<BWObject>& value) {
  const auto parts = as<BWArray>(value);
  // A list of three is degrees, minutes and seconds: 52, 30, 36 gives 52 + 0.5 + 0.01 = 52.51.
  // Anything else is read as a single number of degrees.
  if (parts->count() != 3) return value->doubleValue();
  return (*parts)[0]->doubleValue() + (*parts)[1]->doubleValue() / 60 + (*parts)[2]->doubleValue() / 3600;
}

}  // namespace

// Needs the required attributes to be set already, because the pixel aspect ratio is read back
// from the file further down.
bool LXWriteEXRAttributes(exr_context_t file, const LXWrittenPicture& picture) {
  const BWDictionary& properties = *picture.properties;
  bool good = true;
  // A failure is remembered, but the attributes after it are still tried.
  const auto check = [&](exr_result_t result) { good &= result == EXR_ERR_SUCCESS; };
  const auto setText = [&](const char* name, const std::string& text) {
    if (!text.empty()) check(exr_attr_set_string(file, 0, name, text.c_str()));
  };
  // The texts of the Exif tags, adapted to the new file.
  const auto texts = make<BWDictionary>();
  const LXFileMetadata metadataForFile = LXMetadataForFile(picture);
  LXAddTagProperties(metadataForFile.tags, *texts);
  for (const auto& [name, dictionary, key] : kTexts) setText(name, valueOf(*texts, dictionary, key)->description());
  const auto xmp = metadataForFile.xmp();
  setText(kXMP, std::string(xmp->text()));
  const auto metadata = LXImageMetadataCreateFromXMPData(*xmp);
  // A tag wins over the XMP property of the same meaning, which is asked only if the tag is
  // absent.
  for (const auto& [name, key, property] : kSharedTexts) {
    const auto inTags = key ? valueOf(*texts, kTIFF, key) : nullptr;
    setText(name, inTags ? inTags->description() : LXTextOfXMP(metadata, kDublinCore, property));
  }
  char sign = 0;
  int hours = 0, minutes = 0;
  const std::string zone = valueOf(*texts, kExif, kZoneKey)->description();
  // All three parts must match, so an absent or malformed zone writes nothing. The sign turns
  // around because the attribute is UTC less local time: "+05:30" gives -60 * 330 = -19800.
  if (std::sscanf(zone.c_str(), kZoneForm, &sign, &hours, &minutes) == 3)
    check(exr_attr_set_float(file, 0, kZone, static_cast<float>((sign == '-' ? 60 : -60) * (60 * hours + minutes))));
  for (const auto& [name, dictionary, key] : kNumbers)
    if (const auto number = numberIn(valueOf(properties, dictionary, key)))
      check(exr_attr_set_float(file, 0, name, number->floatValue()));
  const auto sided = LXPlaceWithSides(as<BWDictionary>(properties[kGPS]));
  for (const auto& place : kPlaces)
    if (const auto value = (*sided)[place.key]) {
      // South and west become negative: 33° 30′ with "S" is written as -33.5.
      const bool negative = as<BWString>((*sided)[place.sideKey])->str() == place.negative;
      check(exr_attr_set_float(file, 0, place.name, static_cast<float>((negative ? -1 : 1) * degreesOf(value))));
    }
  if (const auto height = numberIn((*sided)[kHeight])) {
    const bool below = (*sided)[kHeightSide]->intValue() == 1;
    check(exr_attr_set_float(file, 0, kAltitude, (below ? -1 : 1) * height->floatValue()));
  }
  float aspect = 1;
  check(exr_get_pixel_aspect_ratio(file, 0, &aspect));
  // Only the density across is stored, and readers multiply it by the aspect ratio to get the one
  // down. It is left out if that would be off by 1% or more: 300 by 300 fits an aspect of 1, but
  // 300 by 600 gives |2 - 1| = 1.
  if (const auto [across, down] = LXResolutionOf(properties); across > 0 && std::abs(down / across / aspect - 1) < 0.01)
    check(exr_attr_set_float(file, 0, kDensity, static_cast<float>(across)));
  // 1 is the upright orientation, which needs no attribute.
  if (const int orientation = LXOrientationOf(properties); orientation > 1)
    check(exr_attr_set_int(file, 0, kOrientation, orientation));
  return good;
}

bool LXIsEXRProperty(std::string_view attribute) {
  const auto isNamed = [&](auto& a) { return a.name == attribute; };
  // These are the attributes that the writer sets outside the tables. One that is added there must
  // be added here too.
  constexpr std::string_view kOthers[] = {kOrientation, kAltitude, kDensity, kZone, kXMP};
  return std::ranges::count(kOthers, attribute) || std::ranges::any_of(kTexts, isNamed) ||
         std::ranges::any_of(kSharedTexts, isNamed) || std::ranges::any_of(kNumbers, isNamed) ||
         std::ranges::any_of(kPlaces, isNamed);
}

LXResolution LXResolutionOfEXR(exr_const_context_t file, int part) {
  float across = 0, aspect = 1;
  // The negated comparisons also turn away NaN, for which every comparison is false. A density of
  // 300 with an aspect of 2 gives 300 across and 600 down.
  if (exr_attr_get_float(file, part, kDensity, &across) != EXR_ERR_SUCCESS || !(across > 0) || !std::isfinite(across) ||
      exr_get_pixel_aspect_ratio(file, part, &aspect) != EXR_ERR_SUCCESS || !(aspect > 0) || !std::isfinite(aspect))
    return {};
  return {across, double{across} * aspect};
}

static std::string textOf(exr_const_context_t file, int part, const char* name) {
  int32_t length = 0;
  const char* text = nullptr;
  // Absent, empty and differently typed attributes all come out as an empty string, so callers
  // need just one test.
  const bool isThere = exr_attr_get_string(file, part, name, &length, &text) == EXR_ERR_SUCCESS && length > 0;
  return isThere ? std::string(text, static_cast<size_t>(length)) : "";
}

Ref<BWData> LXXMPOfEXR(exr_const_context_t file, int part) {
  using Tag = LXImageMetadataTag;
  // XMP stored whole takes precedence; the keywords are then not looked at, since the writer took
  // them from the same XMP.
  if (const std::string xmp = textOf(file, part, kXMP); !xmp.empty()) return BWData::withBytes(xmp.data(), xmp.size());
  Tag::Content keywords{kDublinCore, "dc", "subject", Tag::Kind::Bag};
  // Words are parted by semicolons, and the space before each is skipped: "sea; sky" gives "sea"
  // and "sky". Space at the end of a word stays.
  std::istringstream list(LXTextInUTF8(textOf(file, part, "Keywords")));
  constexpr size_t kMost = 10'000;  // more keywords than any real file has
  for (std::string word; keywords.children.size() < kMost && std::getline(list >> std::ws, word, ';');)
    keywords.children.push_back(make<Tag>(Tag::Content{kDublinCore, "dc", "subject", Tag::Kind::Text, word}));
  if (keywords.children.empty()) return nullptr;
  return LXImageMetadataCreateXMPData(make<LXImageMetadata>(Tag::Children{make<Tag>(std::move(keywords))}));
}

void LXAddEXRProperties(exr_const_context_t file, int part, BWDictionary& properties) {
  const auto addText = [&](const char* name, const char* dictionary, const char* key) {
    if (const std::string text = textOf(file, part, name); !text.empty())
      setValue(properties, dictionary, key, LXTextInUTF8(text));
  };
  for (const auto& [name, dictionary, key] : kTexts) addText(name, dictionary, key);
  for (const auto& [name, key, property] : kSharedTexts)
    if (key) addText(name, kTIFF, key);
  float number = 0;
  for (const auto& [name, dictionary, key] : kNumbers)
    if (exr_attr_get_float(file, part, name, &number) == EXR_ERR_SUCCESS) setValue(properties, dictionary, key, number);
  // The limit of a day also keeps out NaN and infinity, which have no whole number of minutes.
  // -19800 becomes 330 minutes and then "+05:30".
  if (exr_attr_get_float(file, part, kZone, &number) == EXR_ERR_SUCCESS && std::fabs(number) < 24 * 60 * 60) {
    const int minutes = static_cast<int>(std::lround(std::fabs(number) / 60));
    setValue(properties, kExif, kZoneKey, bwFormat("%c%02d:%02d", number > 0 ? '-' : '+', minutes / 60, minutes % 60));
  }
  for (const auto& place : kPlaces)
    if (exr_attr_get_float(file, part, place.name, &number) == EXR_ERR_SUCCESS) {
      // Splits the size of the number and leaves its sign to the hemisphere: -33.5 gives 33, 30, 0
      // and "S".
      const double degrees = std::fabs(number), minutes = std::fmod(degrees, 1) * 60;
      setValue(properties, kGPS, place.key,
               BWArray::of(std::floor(degrees), std::floor(minutes), std::fmod(minutes, 1) * 60));
      setValue(properties, kGPS, place.sideKey, number < 0 ? place.negative : place.positive);
    }
  if (exr_attr_get_float(file, part, kAltitude, &number) == EXR_ERR_SUCCESS) {
    // The height loses its sign here, so the reference has to be set along with it.
    setValue(properties, kGPS, kHeight, std::fabs(number));
    setValue(properties, kGPS, kHeightSide, number < 0 ? 1 : 0);
  }
  int32_t orientation = 0;
  // The attribute may hold any integer, but orientations only go from 1 to 8.
  if (exr_attr_get_int(file, part, kOrientation, &orientation) == EXR_ERR_SUCCESS && orientation >= 1 &&
      orientation <= 8)
    properties.set(kLXImagePropertyOrientation, orientation);
}
