/*
 * Translates Exif tags to dictionaries of properties and back, by tables that pair a tag's number
 * with its name and the type to write. For reading, objectOf makes an object of each tag that has
 * a name. For writing, the old tags are read in the same way and compared with the properties, and
 * tagOf builds new bytes just where they differ, so an unchanged tag keeps its original bytes.
 * LXTagsWithProperties starts from the tags in the file record, if there is one, and settles
 * MakerNote, orientation and resolution after the tables were applied, because these steps
 * override their results.
 */
#include "Codexa/Metadata/ExifProperties.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "Basework/Array.h"
#include "Basework/Data.h"
#include "Codexa/ImageProperties.h"
#include "Codexa/Metadata/FileRecord.h"
#include "Codexa/Metadata/FileTexts.h"
#include "Codexa/Metadata/Notes.h"
#include "Codexa/Metadata/NumbersInText.h"
#include "Codexa/Metadata/PlaceOnEarth.h"
#include "Codexa/Metadata/PressProperties.h"

namespace {

// The type here is for writing. When reading, objectOf goes by the type that the file gives.
struct Named {
  uint16_t tag;
  const char* name;
  LXTagType type;
  const char* inXMP = nullptr;  // if XMP has another name for it
};
constexpr auto Text = LXTagType::Text, Short = LXTagType::Short, Long = LXTagType::Long, Ratio = LXTagType::Rational,
               SignedRatio = LXTagType::SignedRational, Bytes = LXTagType::Undefined, Byte = LXTagType::Byte;

constexpr uint16_t kDescription = 0x010E, kOrientation = 0x0112, kResolutionX = 0x011A, kResolutionY = 0x011B,
                   kResolutionUnit = 0x0128, kFileSource = 0xA300, kSceneType = 0xA301;
constexpr int kNoUnit = 1, kInch = 2, kCentimetre = 3;  // values of the tag ResolutionUnit

constexpr Named kMain[] = {
    {kDescription, "ImageDescription", Text},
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
    {0x8824, "SpectralSensitivity", Text},
    {0x8827, "ISOSpeedRatings", Short},
    {0x8830, "SensitivityType", Short},
    {0x8831, "StandardOutputSensitivity", Long},
    {0x8832, "RecommendedExposureIndex", Long},
    {0x8833, "ISOSpeed", Long},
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
    {kLXMakerNoteTag, "MakerNote", Bytes},
    {0x9286, "UserComment", Bytes},
    {0x9290, "SubsecTime", Text, "SubSecTime"},
    {0x9291, "SubsecTimeOriginal", Text, "SubSecTimeOriginal"},
    {0x9292, "SubsecTimeDigitized", Text, "SubSecTimeDigitized"},
    {0xA002, "PixelXDimension", Long},
    {0xA003, "PixelYDimension", Long},
    {0xA20B, "FlashEnergy", Ratio},
    {0xA20E, "FocalPlaneXResolution", Ratio},
    {0xA20F, "FocalPlaneYResolution", Ratio},
    {0xA210, "FocalPlaneResolutionUnit", Short},
    {0xA214, "SubjectLocation", Short},
    {0xA215, "ExposureIndex", Ratio},
    {0xA217, "SensingMethod", Short},
    {kFileSource, "FileSource", Bytes},
    {kSceneType, "SceneType", Bytes},
    {0xA401, kLXImagePropertyExifCustomRendered, Short},
    {0xA402, "ExposureMode", Short},
    {0xA403, "WhiteBalance", Short},
    {0xA404, "DigitalZoomRatio", Ratio},
    {0xA405, "FocalLenIn35mmFilm", Short, "FocalLengthIn35mmFilm"},
    {0xA406, "SceneCaptureType", Short},
    {0xA407, "GainControl", Short},
    {0xA408, "Contrast", Short},
    {0xA409, "Saturation", Short},
    {0xA40A, "Sharpness", Short},
    {0xA40C, "SubjectDistRange", Short, "SubjectDistanceRange"},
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
// These numbers also occur in other directories with another meaning, so a tag must be looked up
// in the table of its own directory. XMP's names mostly add a prefix, because there these tags
// share a namespace with those of kExif.
constexpr Named kGPS[] = {
    {0, "GPSVersion", Byte, "GPSVersionID"},
    {1, "LatitudeRef", Text},
    {2, "Latitude", Ratio, "GPSLatitude"},
    {3, "LongitudeRef", Text},
    {4, "Longitude", Ratio, "GPSLongitude"},
    {5, "AltitudeRef", Byte, "GPSAltitudeRef"},
    {6, "Altitude", Ratio, "GPSAltitude"},
    {7, "TimeStamp", Ratio, "GPSTimeStamp"},
    {8, "Satellites", Text, "GPSSatellites"},
    {9, "Status", Text, "GPSStatus"},
    {10, "MeasureMode", Text, "GPSMeasureMode"},
    {11, "DOP", Ratio, "GPSDOP"},
    {12, "SpeedRef", Text, "GPSSpeedRef"},
    {13, "Speed", Ratio, "GPSSpeed"},
    {14, "TrackRef", Text, "GPSTrackRef"},
    {15, "Track", Ratio, "GPSTrack"},
    {16, "ImgDirectionRef", Text, "GPSImgDirectionRef"},
    {17, "ImgDirection", Ratio, "GPSImgDirection"},
    {18, "MapDatum", Text, "GPSMapDatum"},
    {19, "DestLatitudeRef", Text},
    {20, "DestLatitude", Ratio, "GPSDestLatitude"},
    {21, "DestLongitudeRef", Text},
    {22, "DestLongitude", Ratio, "GPSDestLongitude"},
    {23, "DestBearingRef", Text, "GPSDestBearingRef"},
    {24, "DestBearing", Ratio, "GPSDestBearing"},
    {25, "DestDistanceRef", Text, "GPSDestDistanceRef"},
    {26, "DestDistance", Ratio, "GPSDestDistance"},
    {27, "ProcessingMethod", Bytes, "GPSProcessingMethod"},
    {28, "AreaInformation", Bytes, "GPSAreaInformation"},
    {29, "DateStamp", Text},
    {30, "Differental", Short, "GPSDifferential"},
    {31, "HPositioningError", Ratio, "GPSHPositioningError"},
};

// No tag of the standard has more numbers. An object for each byte of a damaged one would take thirty times its size.
constexpr size_t kMostNumbers = 256;

// Text ends at its first null byte, or at the end of the bytes if there is none. Integer types
// give whole numbers, while fractions and floats give real ones. A single number stands alone and
// several become an array, so a latitude of three fractions is an array of three.
Any objectOf(const LXTag& tag) {
  const char* bytes = reinterpret_cast<const char*>(tag.bytes.data());
  if (tag.type == Text)
    return LXTextInUTF8(std::string_view(bytes, std::ranges::find(tag.bytes, 0) - tag.bytes.begin()));
  if (tag.type == Bytes || tag.count() > kMostNumbers) return BWData::withBytes(bytes, tag.bytes.size());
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
  // a/b and nextA/nextB are the last two approximations, and each step takes the whole part of the
  // rest and inverts what remains. For 0.4 the rests are 0.4, 2.5 and 2, which give 0/1, 1/2 and
  // 2/5. The limit is that of signed numbers, so that the result fits both types of fractions.
  constexpr double kLargest = INT32_MAX;
  const double size = std::min(std::abs(value), kLargest);
  int64_t a = 0, b = 1, nextA = 1, nextB = 0;
  for (double rest = size;; rest = 1 / (rest - std::floor(rest))) {
    const double whole = std::floor(rest);
    // Tested before the step is taken, so the last approximation that fits is returned. The first
    // step always fits and makes nextB 1, hence the denominator is never 0.
    if (whole * static_cast<double>(nextA) + static_cast<double>(a) > kLargest ||
        whole * static_cast<double>(nextB) + static_cast<double>(b) > kLargest)
      break;
    // The new value is computed from the old a before a is overwritten.
    a = std::exchange(nextA, static_cast<int64_t>(whole) * nextA + a);
    b = std::exchange(nextB, static_cast<int64_t>(whole) * nextB + b);
    // A rest without a fractional part must end the loop, since the next step would divide by
    // zero.
    if (std::abs(static_cast<double>(nextA) / static_cast<double>(nextB) - size) <= 1e-9 * size || rest == whole) break;
  }
  return {value < 0 ? -nextA : nextA, nextB};
}

void append(LXTag& tag, double value) {
  const auto put = [&](int64_t v, size_t size) {
    // Lowest byte first, as LXTag keeps its numbers. A negative number comes out in two's
    // complement: -1 in 4 bytes is FF FF FF FF.
    for (size_t i = 0; i < size; i++) tag.bytes.push_back(static_cast<uint8_t>(v >> 8 * i));
  };
  // NaN would pass through the clamp below, and its conversion to an integer is undefined.
  if (!std::isfinite(value)) value = 0;
  const auto whole = [&](double lowest, double highest) {
    // Numbers out of range take the nearest limit, so 70000 becomes 65535 in a Short.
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

// Tags of type Undefined that hold text for people: UserComment, and two of GPS. Their conversion
// needs the block's byte order. MakerNote is not among them and stays data.
bool isNote(const Named& named) {
  return named.type == Bytes && (named.tag == 0x9286 || std::string_view(named.name) == "ProcessingMethod" ||
                                 std::string_view(named.name) == "AreaInformation");
}

// FileSource and SceneType have the type Undefined with a single byte, which is a number.
bool isNumberInByte(const Named& named) { return named.tag == kFileSource || named.tag == kSceneType; }

// Converts an object to a tag; empty if it can't have this type.
LXTag tagOf(const Ref<BWObject>& object, LXTagType type) {
  // An empty tag tells the callers that the object doesn't suit the type, and they then write no
  // tag. The object must not be null.
  LXTag tag{type, {}};
  if (type == Text) {
    // The added 1 copies the terminating null byte, which Exif counts as part of a text.
    if (const auto text = LXTextOfProperty(object)) tag.bytes.assign(text->c_str(), text->c_str() + text->size() + 1);
  } else if (const auto data = as<BWData>(object)) {
    if (type == Bytes) tag.bytes.assign(data->bytes(), data->bytes() + data->length());
  } else if (const auto array = as<BWArray>(object)) {
    for (auto& value : *array) append(tag, value->doubleValue());
  } else if (const auto text = as<BWString>(object); text && type == Bytes) {
    // Characters are stored as they are, without a null byte, as in an ExifVersion of "0232".
    tag.bytes.assign(text->str().begin(), text->str().end());
  } else if (text) {
    for (const double number : LXNumbersInText(*text, type == Byte)) append(tag, number);
  } else if (object->isKindOf<BWNumber>()) {
    append(tag, object->doubleValue());
  }
  return tag;
}

// Tags without a name in the table are passed over. A note whose text can't be read is returned as
// data by objectOf. The result is null, not an empty dictionary, if nothing was found, and `write`
// relies on that.
Ref<BWDictionary> read(const LXTagDirectory& tags, std::span<const Named> names, bool bigEndian) {
  const auto values = make<BWDictionary>();
  for (auto& n : names) {
    const auto found = tags.find(n.tag);
    if (found == tags.end()) continue;
    const auto text = isNote(n) ? LXTextOfNote(found->second.bytes, bigEndian) : std::nullopt;
    values->set(n.name, text ? Any(*text) : objectOf(found->second));
  }
  return values->count() ? values : nullptr;
}

// The maker's tags have no names here, so their decimal numbers serve as keys, which writeMaker
// parses again.
Ref<BWDictionary> readMaker(const LXTagDirectory& tags) {
  const auto values = make<BWDictionary>();
  for (auto& [tag, value] : tags) values->set(bwFormat("%d", tag), objectOf(value));
  return values->count() ? values : nullptr;
}

// Returns the file's tags. Those whose property was changed since have the new value.
LXTagDirectory write(LXTagDirectory tags, std::span<const Named> names, const Ref<BWDictionary>& now, bool bigEndian) {
  const auto before = read(tags, names, bigEndian);
  // The file had such properties and the caller removed the whole dictionary, so the tags without
  // a name go too.
  if (!now && before) return {};
  for (auto& n : names) {
    const auto value = (*now)[n.name], old = (*before)[n.name];
    // Keeps the file's own type and bytes, for example a PixelXDimension stored as Short, though
    // the table would write Long.
    if (value && old && value->isEqual(*old)) continue;
    // Erased before the new value is made: if that turns out empty, the outdated value must not
    // remain.
    tags.erase(n.tag);
    if (!value) continue;
    const auto text = as<BWString>(value);
    // A FileSource given as the text "3" must become the byte 3. With its own type, Undefined,
    // tagOf would store the character instead, whose code is 51. So it is converted as Byte, and
    // the type is corrected afterwards.
    LXTag made = text && isNote(n)           ? LXTag{Bytes, LXNoteWithText(text->str(), bigEndian)}
                 : text && isNumberInByte(n) ? tagOf(value, Byte)
                                             : tagOf(value, n.type);
    made.type = n.type;
    if (!made.bytes.empty()) tags[n.tag] = std::move(made);
  }
  return tags;
}

// Callers may also use the standard's spelling of some names. Returns a dictionary with the names used here.
Ref<BWDictionary> byNamesOfHere(const Ref<BWDictionary>& exif) {
  // The dictionary is copied at the first name that has to change, so the caller's own is left as
  // it was. If both spellings are present, the standard's wins: FocalLengthIn35mmFilm replaces
  // FocalLenIn35mmFilm.
  Ref<BWDictionary> all = exif;
  for (auto& n : kExif) {
    const auto value = n.inXMP ? (*exif)[n.inXMP] : nullptr;
    if (!value) continue;
    if (all == exif) all = as<BWDictionary>(exif->copy());
    all->set(n.name, value);
  }
  return all;
}

LXTagDirectory writeMaker(const Ref<BWDictionary>& maker) {
  LXTagDirectory tags;
  for (auto& [key, value] : *maker) {
    uint16_t tag = 0;
    // Skips keys that don't consist of digits to their end, such as "12a".
    if (std::from_chars(key.data(), key.data() + key.size(), tag).ptr != key.data() + key.size()) continue;
    const bool isText = value->isKindOf<BWString>(), isData = value->isKindOf<BWData>();
    // The dictionary doesn't tell the original type of a number. A signed fraction can hold
    // negative and broken ones, and 5 becomes 5/1.
    LXTag made = tagOf(value, isText ? Text : isData ? Bytes : SignedRatio);
    if (!made.bytes.empty()) tags[tag] = std::move(made);
  }
  return tags;
}

}  // namespace

LXTag LXTagWithNumber(LXTagType type, double value) {
  LXTag tag{type, {}};
  append(tag, value);
  return tag;
}

void LXMakeLittleEndian(LXTagBlock& block) {
  // Nothing to do if the block was little-endian already; otherwise the flag is changed in the
  // same step.
  if (!std::exchange(block.bigEndian, false)) return;
  // No block can place the note at this offset, so LXWriteTags treats it as one that can't keep
  // its place. A 0 would just mean that the offset isn't known.
  block.notePlace = SIZE_MAX;
  const auto turn = [](LXTagDirectory& tags, std::span<const Named> names) {
    // Other numbers are little-endian in memory in either case, but the text within a note may
    // depend on the byte order.
    for (auto& n : names)
      if (const auto found = isNote(n) ? tags.find(n.tag) : tags.end(); found != tags.end())
        LXTurnNote(found->second.bytes);
  };
  turn(block.exif, kExif);
  turn(block.gps, kGPS);
}

void LXAddTagProperties(const LXTagBlock& block, BWDictionary& properties) {
  properties.set(kLXImagePropertyTIFFDictionary, read(block.main, kMain, block.bigEndian));
  properties.set(kLXImagePropertyExifDictionary, read(block.exif, kExif, block.bigEndian));
  properties.set(kLXImagePropertyGPSDictionary, read(block.gps, kGPS, block.bigEndian));
  // The orientation is also set beside the dictionaries, but just for the valid values 1 to 8.
  if (const auto found = block.main.find(kOrientation); found != block.main.end())
    if (const double o = found->second.number(); o >= 1 && o <= 8)
      properties.set(kLXImagePropertyOrientation, static_cast<int>(o));
  if (block.maker.empty()) return;
  properties.set(kLXImagePropertyMakerTavrinDictionary, readMaker(block.maker));
  // The maker's tags replace the raw note, so that the same data isn't offered twice. This relies
  // on the Exif dictionary being there, as the maker's tags were read from one of its tags.
  as<BWDictionary>(properties[kLXImagePropertyExifDictionary])->set("MakerNote", nullptr);
}

// Scientific programs describe the file's pages and samples in this tag, and trust that more than the other tags. So it
// can't be copied to another file.
static bool describesItsFile(const LXTag& description) {
  // The XML of OME may have a declaration or a comment in front, so its element is searched for in
  // the whole text, the other two marks just at the start.
  const std::string_view text(reinterpret_cast<const char*>(description.bytes.data()), description.bytes.size());
  return text.starts_with("{\"shape\"") || text.starts_with("ImageJ=") || text.find("<OME ") != text.npos;
}

LXTagBlock LXTagsWithProperties(const Ref<BWDictionary>& properties) {
  const auto record = as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
  LXTagBlock block = record ? record->tags : LXTagBlock();
  const auto dictionary = [&](const char* key) { return as<BWDictionary>((*properties)[key]); };
  const auto exif = byNamesOfHere(dictionary(kLXImagePropertyExifDictionary)),
             maker = dictionary(kLXImagePropertyMakerTavrinDictionary);
  // A copy, because the directories of the block are moved out and rewritten below, while the
  // steps for MakerNote still need the original ones.
  const LXTagBlock before = block;
  block.main = write(std::move(block.main), kMain, dictionary(kLXImagePropertyTIFFDictionary), block.bigEndian);
  if (const auto found = block.main.find(kDescription); found != block.main.end() && describesItsFile(found->second))
    block.main.erase(found);
  block.exif = write(std::move(block.exif), kExif, exif, block.bigEndian);
  // Must come before the next statement, which moves the old GPS tags out of the block.
  const auto place =
      LXPlaceWithSides(dictionary(kLXImagePropertyGPSDictionary), read(block.gps, kGPS, block.bigEndian));
  block.gps = write(std::move(block.gps), kGPS, place, block.bigEndian);
  // The interoperability directory hangs on the Exif directory and goes with it.
  if (!exif) block.interoperability.clear();
  // If MakerNote was split into its tags, the properties have no "MakerNote". The original one
  // is kept if no tag was changed.
  const auto note = before.exif.find(kLXMakerNoteTag);
  const auto makerBefore = readMaker(before.maker);
  block.maker.clear();
  // As the properties lack "MakerNote", `write` has just erased the tag. It is put back byte for
  // byte if the maker's dictionary equals the one read from the file; otherwise the note is
  // rebuilt from the single tags.
  if (maker && makerBefore && maker->isEqual(*makerBefore) && note != before.exif.end())
    block.exif[kLXMakerNoteTag] = note->second;
  else
    block.maker = writeMaker(maker);
  // The old offset holds just for the old bytes. The lookup by [] creates an empty tag if there is
  // none, which the next line removes again.
  if (note == before.exif.end() || block.exif[kLXMakerNoteTag] != note->second) block.notePlace = 0;
  if (block.exif[kLXMakerNoteTag].bytes.empty()) block.exif.erase(kLXMakerNoteTag);

  const int orientation = LXOrientationOf(*properties);
  // A missing tag is created empty by [] and reads as 0, so it differs from the wanted orientation
  // and gets written. An equal one keeps its type.
  if (!orientation)
    block.main.erase(kOrientation);
  else if (block.main[kOrientation].number() != orientation)
    block.main[kOrientation] = LXTagWithNumber(Short, orientation);
  // A file may have one resolution in its tags and another elsewhere. A changed resolution replaces both.
  const LXResolution resolution = LXResolutionOf(*properties);
  const bool unchanged = record && record->hasResolutionOf(*properties);
  // If a file has 72 in its tags and 300 elsewhere, and the caller changed neither, the tags keep
  // 72. If the caller sets 150, the tags get 150. Tags without a resolution receive one even when
  // nothing was changed. The unit is written along with it, since the old one may have been
  // centimetres.
  if (resolution.across > 0 && resolution != LXResolutionOfTags(block.main) &&
      !(unchanged && block.main.contains(kResolutionX))) {
    block.main[kResolutionX] = LXTagWithNumber(Ratio, resolution.across);
    block.main[kResolutionY] = LXTagWithNumber(Ratio, resolution.down);
    block.main[kResolutionUnit] = LXTagWithNumber(Short, kInch);
  }
  // Some programs write an invalid ResolutionUnit, and mean inches.
  if (const auto unit = block.main.find(kResolutionUnit); unit != block.main.end())
    if (const double code = unit->second.number(); code < kNoUnit || code > kCentimetre)
      unit->second = LXTagWithNumber(Short, kInch);
  return block;
}

const LXTag* LXTagOfXMPProperty(const LXTagBlock& block, std::string_view space, std::string_view name) {
  // Compares with XMP's own name where the table has one, so "SubSecTime" is found but
  // "SubsecTime" isn't. The pointer leads into the block and is valid as long as the tag stays
  // there.
  const auto among = [&](const LXTagDirectory& tags, std::span<const Named> names) -> const LXTag* {
    const auto named =
        std::ranges::find_if(names, [&](const Named& n) { return name == (n.inXMP ? n.inXMP : n.name); });
    const auto found = named == names.end() ? tags.end() : tags.find(named->tag);
    return found == tags.end() ? nullptr : &found->second;
  };
  if (space == kLXTIFFSpace) return among(block.main, kMain);
  // Both Exif namespaces search the same tables, so a name is found whichever of the two it came
  // with.
  if (space != kLXExifSpace && space != kLXNewerExifSpace) return nullptr;
  if (name == "PhotographicSensitivity") name = "ISOSpeedRatings";  // its name before Exif 2.3
  const LXTag* tag = among(block.exif, kExif);
  return tag ? tag : among(block.gps, kGPS);
}
