#include "Codexa/Metadata/ExifProperties.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

#include "Basework/Array.h"
#include "Basework/Data.h"
#include "Codexa/ImageProperties.h"

namespace {

struct Named {
  uint16_t tag;
  const char* name;
  LXTagType type;
};
constexpr auto Text = LXTagType::Text, Short = LXTagType::Short, Long = LXTagType::Long, Ratio = LXTagType::Rational,
               SignedRatio = LXTagType::SignedRational, Bytes = LXTagType::Undefined, Byte = LXTagType::Byte;

constexpr uint16_t kOrientation = 0x0112, kResolutionX = 0x011A, kResolutionY = 0x011B, kResolutionUnit = 0x0128;

constexpr Named kMain[] = {
    {0x010E, "ImageDescription", Text},
    {0x010F, "Make", Text},
    {0x0110, kLXImagePropertyTIFFModel, Text},
    {kOrientation, kLXImagePropertyOrientation, Short},
    {kResolutionX, "XResolution", Ratio},
    {kResolutionY, "YResolution", Ratio},
    {kResolutionUnit, "ResolutionUnit", Short},
    {0x0131, "Software", Text},
    {0x0132, "DateTime", Text},
    {0x013B, "Artist", Text},
    {0x013C, "HostComputer", Text},
    {0x8298, "Copyright", Text},
};
constexpr Named kExif[] = {
    {0x829A, "ExposureTime", Ratio},
    {0x829D, "FNumber", Ratio},
    {0x8822, "ExposureProgram", Short},
    {0x8827, "ISOSpeedRatings", Short},
    {0x8830, "SensitivityType", Short},
    {0x9000, "ExifVersion", Bytes},
    {0x9003, "DateTimeOriginal", Text},
    {0x9004, "DateTimeDigitized", Text},
    {0x9010, "OffsetTime", Text},
    {0x9011, "OffsetTimeOriginal", Text},
    {0x9012, "OffsetTimeDigitized", Text},
    {0x9201, "ShutterSpeedValue", SignedRatio},
    {0x9202, "ApertureValue", Ratio},
    {0x9203, "BrightnessValue", SignedRatio},
    {0x9204, "ExposureBiasValue", SignedRatio},
    {0x9205, "MaxApertureValue", Ratio},
    {0x9206, "SubjectDistance", Ratio},
    {0x9207, "MeteringMode", Short},
    {0x9208, "LightSource", Short},
    {0x9209, kLXImagePropertyExifFlash, Short},
    {0x920A, "FocalLength", Ratio},
    {0x9214, "SubjectArea", Short},
    {0x927C, "MakerNote", Bytes},
    {0x9286, "UserComment", Bytes},
    {0x9290, "SubsecTime", Text},
    {0x9291, "SubsecTimeOriginal", Text},
    {0x9292, "SubsecTimeDigitized", Text},
    {0xA002, "PixelXDimension", Long},
    {0xA003, "PixelYDimension", Long},
    {0xA217, "SensingMethod", Short},
    {0xA300, "FileSource", Bytes},
    {0xA301, "SceneType", Bytes},
    {0xA401, kLXImagePropertyExifCustomRendered, Short},
    {0xA402, "ExposureMode", Short},
    {0xA403, "WhiteBalance", Short},
    {0xA404, "DigitalZoomRatio", Ratio},
    {0xA405, "FocalLenIn35mmFilm", Short},
    {0xA406, "SceneCaptureType", Short},
    {0xA407, "GainControl", Short},
    {0xA408, "Contrast", Short},
    {0xA409, "Saturation", Short},
    {0xA40A, "Sharpness", Short},
    {0xA40C, "SubjectDistRange", Short},
    {0xA420, "ImageUniqueID", Text},
    {0xA430, "CameraOwnerName", Text},
    {0xA431, "BodySerialNumber", Text},
    {0xA432, "LensSpecification", Ratio},
    {0xA433, "LensMake", Text},
    {0xA434, "LensModel", Text},
    {0xA435, "LensSerialNumber", Text},
    {0xA460, "CompositeImage", Short},
    {0xA500, "Gamma", Ratio},
};
constexpr Named kGPS[] = {
    {0, "GPSVersion", Byte},          {1, "LatitudeRef", Text},
    {2, "Latitude", Ratio},           {3, "LongitudeRef", Text},
    {4, "Longitude", Ratio},          {5, "AltitudeRef", Byte},
    {6, "Altitude", Ratio},           {7, "TimeStamp", Ratio},
    {8, "Satellites", Text},          {9, "Status", Text},
    {10, "MeasureMode", Text},        {11, "DOP", Ratio},
    {12, "SpeedRef", Text},           {13, "Speed", Ratio},
    {14, "TrackRef", Text},           {15, "Track", Ratio},
    {16, "ImgDirectionRef", Text},    {17, "ImgDirection", Ratio},
    {18, "MapDatum", Text},           {23, "DestBearingRef", Text},
    {24, "DestBearing", Ratio},       {27, "ProcessingMethod", Bytes},
    {29, "DateStamp", Text},          {30, "Differental", Short},
    {31, "HPositioningError", Ratio},
};

Any objectOf(const LXTag& tag) {
  const char* bytes = reinterpret_cast<const char*>(tag.bytes.data());
  if (tag.type == Text) return std::string(bytes, strnlen(bytes, tag.bytes.size()));
  if (tag.type == Bytes) return BWData::withBytes(bytes, tag.bytes.size());
  const auto number = [&](size_t i) -> Any {
    const double v = tag.number(i);
    const bool whole = tag.type != Ratio && tag.type != SignedRatio && tag.type < LXTagType::Float;
    return whole ? Any(static_cast<int64_t>(v)) : Any(v);
  };
  if (tag.count() == 1) return number(0);
  const auto values = make<BWArray>();
  for (size_t i = 0; i < tag.count(); i++) values->push_back(number(i));
  return values;
}

// The simplest fraction that is as good as the number, by its continued fraction.
std::pair<int64_t, int64_t> fractionOf(double value) {
  constexpr double kLargest = INT32_MAX;
  const double size = std::min(std::abs(value), kLargest);
  int64_t a = 0, b = 1, nextA = 1, nextB = 0;
  for (double rest = size;; rest = 1 / (rest - std::floor(rest))) {
    const double whole = std::floor(rest);
    if (whole * static_cast<double>(nextA) + static_cast<double>(a) > kLargest ||
        whole * static_cast<double>(nextB) + static_cast<double>(b) > kLargest)
      break;
    a = std::exchange(nextA, static_cast<int64_t>(whole) * nextA + a);
    b = std::exchange(nextB, static_cast<int64_t>(whole) * nextB + b);
    if (std::abs(static_cast<double>(nextA) / static_cast<double>(nextB) - size) <= 1e-9 * size || rest == whole) break;
  }
  return {value < 0 ? -nextA : nextA, nextB};
}

void append(LXTag& tag, double value) {
  const auto put = [&](int64_t v, size_t size) {
    for (size_t i = 0; i < size; i++) tag.bytes.push_back(static_cast<uint8_t>(v >> 8 * i));
  };
  if (!std::isfinite(value)) value = 0;
  const auto whole = [&](double lowest, double highest) {
    return static_cast<int64_t>(std::round(std::clamp(value, lowest, highest)));
  };
  switch (tag.type) {
    case LXTagType::Short: return put(whole(0, UINT16_MAX), 2);
    case LXTagType::Long: return put(whole(0, UINT32_MAX), 4);
    case LXTagType::SignedLong: return put(whole(INT32_MIN, INT32_MAX), 4);
    case LXTagType::Rational: value = std::max(value, 0.0); [[fallthrough]];
    case LXTagType::SignedRational: {
      const auto [a, b] = fractionOf(value);
      put(a, 4);
      return put(b, 4);
    }
    default: return put(whole(0, UINT8_MAX), 1);
  }
}

// Empty when the object can't be such a tag.
LXTag tagOf(const Ref<BWObject>& object, LXTagType type) {
  LXTag tag{type, {}};
  if (type == Text) {
    const std::string text = object->isKindOf<BWNumber>() ? object->description() : as<BWString>(object)->str();
    if (object) tag.bytes.assign(text.c_str(), text.c_str() + text.size() + 1);
  } else if (const auto data = as<BWData>(object)) {
    if (type == Bytes) tag.bytes.assign(data->bytes(), data->bytes() + data->length());
  } else if (const auto array = as<BWArray>(object)) {
    for (auto& value : *array) append(tag, value->doubleValue());
  } else if (object->isKindOf<BWNumber>() || object->isKindOf<BWString>()) {
    append(tag, object->doubleValue());
  }
  return tag;
}

void read(const LXTagDirectory& tags, std::span<const Named> names, const char* key, BWDictionary& properties) {
  const auto values = make<BWDictionary>();
  for (auto& [tag, name, type] : names)
    if (const auto found = tags.find(tag); found != tags.end()) values->set(name, objectOf(found->second));
  if (values->count()) properties.set(key, values);
}

LXTagDirectory write(std::span<const Named> names, const char* key, const Ref<BWDictionary>& properties) {
  LXTagDirectory tags;
  const auto values = as<BWDictionary>((*properties)[key]);
  for (auto& [tag, name, type] : names)
    if (const auto value = (*values)[name])
      if (LXTag made = tagOf(value, type); !made.bytes.empty()) tags[tag] = std::move(made);
  return tags;
}

}  // namespace

LXTag LXTagWithNumber(LXTagType type, double value) {
  LXTag tag{type, {}};
  append(tag, value);
  return tag;
}

void LXAddTagProperties(const LXTagBlock& block, BWDictionary& properties) {
  read(block.main, kMain, kLXImagePropertyTIFFDictionary, properties);
  read(block.exif, kExif, kLXImagePropertyExifDictionary, properties);
  read(block.gps, kGPS, kLXImagePropertyGPSDictionary, properties);
  if (const auto found = block.main.find(kOrientation); found != block.main.end())
    if (const double o = found->second.number(); o >= 1 && o <= 8)
      properties.set(kLXImagePropertyOrientation, static_cast<int>(o));
  if (block.maker.empty()) return;
  const auto maker = make<BWDictionary>();
  for (auto& [tag, value] : block.maker) maker->set(bwFormat("%d", tag), objectOf(value));
  properties.set(kLXImagePropertyMakerTavrinDictionary, maker);
  as<BWDictionary>(properties[kLXImagePropertyExifDictionary])->set("MakerNote", nullptr);
}

LXTagBlock LXTagsWithProperties(const Ref<BWDictionary>& properties) {
  LXTagBlock block;
  block.main = write(kMain, kLXImagePropertyTIFFDictionary, properties);
  block.exif = write(kExif, kLXImagePropertyExifDictionary, properties);
  block.gps = write(kGPS, kLXImagePropertyGPSDictionary, properties);
  // The orientation may have been applied since the file was read; then only the top entry is gone.
  block.main.erase(kOrientation);
  const int64_t orientation = (*properties)[kLXImagePropertyOrientation]->integerValue();
  if (orientation >= 1 && orientation <= 8)
    block.main[kOrientation] = LXTagWithNumber(Short, static_cast<double>(orientation));
  if (const double dots = (*properties)[kLXImagePropertyDPIWidth]->doubleValue(); dots > 0) {
    const double down = (*properties)[kLXImagePropertyDPIHeight]->doubleValue();
    block.main[kResolutionX] = LXTagWithNumber(Ratio, dots);
    block.main[kResolutionY] = LXTagWithNumber(Ratio, down > 0 ? down : dots);
    block.main[kResolutionUnit] = LXTagWithNumber(Short, 2);
  }
  const auto maker = as<BWDictionary>((*properties)[kLXImagePropertyMakerTavrinDictionary]);
  for (auto& [key, value] : *maker) {
    uint16_t tag = 0;
    if (std::from_chars(key.data(), key.data() + key.size(), tag).ptr != key.data() + key.size()) continue;
    const bool isText = value->isKindOf<BWString>(), isData = value->isKindOf<BWData>();
    LXTag made = tagOf(value, isText ? Text : isData ? Bytes : SignedRatio);
    if (!made.bytes.empty()) block.maker[tag] = std::move(made);
  }
  return block;
}
