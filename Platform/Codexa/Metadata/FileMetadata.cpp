#include "Codexa/Metadata/FileMetadata.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <ranges>
#include <set>

#include "Basework/Log.h"
#include "Codexa/Metadata/ExifProperties.h"
#include "Codexa/Metadata/FileRecord.h"
#include "Codexa/Metadata/GainMapXMP.h"
#include "Codexa/Metadata/KeywordPaths.h"
#include "Codexa/Metadata/Notes.h"
#include "Codexa/Metadata/PhotoResources.h"
#include "Codexa/Metadata/PicturesInNotes.h"
#include "Codexa/Metadata/PlaceOnMap.h"
#include "Codexa/Metadata/PressProperties.h"
#include "Codexa/Metadata/Regions.h"
#include "Codexa/Metadata/SharedTexts.h"
#include "Lattix/ColorInSRGB.h"

LXWrittenPicture LXPictureOf(const LXImageDestination& d) {
  return {d.properties, d.image->width(), d.image->height(), d.image->colorSpace()};
}

static Ref<LXFileRecord> recordOf(const LXWrittenPicture& p) {
  return as<LXFileRecord>((*p.properties)[kLXImagePropertyFileRecord]);
}
static bool hasItsFirstSize(const LXWrittenPicture& p) {
  const auto record = recordOf(p);
  return record && record->width == p.width && record->height == p.height;
}

// How it was turned since it lay as in its file, as an orientation: the one that it had there, if it has none now.
static int turnOf(const LXWrittenPicture& p) {
  const auto told = (*p.properties)[kLXImagePropertyTurn]->integerValue();
  if (told >= 1 && told <= 8) return static_cast<int>(told);
  constexpr uint16_t kOrientation = 0x0112;
  const auto record = recordOf(p);
  if (!record || !record->tags.main.contains(kOrientation)) return 1;
  const int old = static_cast<int>(record->tags.main.at(kOrientation).number());
  if (old < 2 || old > 8 || LXOrientationOf(*p.properties) > 1) return 1;
  const bool liesAsBefore = (p.width > p.height) == (record->width > record->height);
  return old < 5 || !liesAsBefore || p.width == p.height ? old : 1;
}

Ref<BWDictionary> LXPropertiesAsItLies(const LXWrittenPicture& p) {
  const auto record = recordOf(p);
  if (!record || record->dotsPerInchX == record->dotsPerInchY || !record->hasResolutionOf(*p.properties) ||
      turnOf(p) < 5)
    return p.properties;
  auto properties = make<BWDictionary>();
  properties->addEntriesFrom(*p.properties);
  properties->set(kLXImagePropertyDPIWidth, record->dotsPerInchY);
  properties->set(kLXImagePropertyDPIHeight, record->dotsPerInchX);
  return properties;
}

static bool isCropped(const LXWrittenPicture& p) {
  if ((*p.properties)[kLXImagePropertyIsCropped]->boolValue()) return true;
  const auto record = recordOf(p);
  if (!record || !record->width || !record->height) return false;
  const auto [low, high] = std::minmax(p.width, p.height);
  const auto [oldLow, oldHigh] = std::minmax(record->width, record->height);
  const double expected = static_cast<double>(high) * static_cast<double>(oldLow) / static_cast<double>(oldHigh);
  return std::fabs(static_cast<double>(low) - expected) > 1;
}
// What was cropped may have been enlarged again.
static bool isWholeAndUnturned(const LXWrittenPicture& p) { return turnOf(p) == 1 && !isCropped(p); }
static bool liesAsInItsFile(const LXWrittenPicture& p) { return hasItsFirstSize(p) && isWholeAndUnturned(p); }

// Catalogues work out the size of the sensor, and so the angle of view, from the picture's size and its pixels on a
// stretch of the sensor. A part of a photo would tell of a smaller sensor.
static void scaleFocalPlane(LXTagDirectory& exif, const LXWrittenPicture& p) {
  const auto record = recordOf(p);
  if (!record || (hasItsFirstSize(p) && !isCropped(p)) || !record->width || !record->height) return;
  const double scale =
      static_cast<double>(std::max(p.width, p.height)) / static_cast<double>(std::max(record->width, record->height));
  constexpr uint16_t kResolutions[] = {0xA20E, 0xA20F};
  for (const uint16_t tag : kResolutions) {
    const auto old = record->tags.exif.find(tag), now = exif.find(tag);
    if (old == record->tags.exif.end() || now == exif.end() || now->second != old->second) continue;
    if (isCropped(p))
      exif.erase(now);
    else if (scale != 1)
      now->second = LXTagWithNumber(LXTagType::Rational, old->second.number() * scale);
  }
}

static void placeOnMap(LXTagDirectory& main, const LXWrittenPicture& p) {
  if (liesAsInItsFile(p)) return;
  const auto record = recordOf(p);
  const auto first = as<BWArray>((*p.properties)[kLXImagePropertyFirstPixel]);
  if (!record || turnOf(p) != 1 || (isCropped(p) && !first)) return LXForgetPlaceOnMap(main);
  if (first) return LXMoveOnMap(main, {(*first)[0]->doubleValue(), (*first)[1]->doubleValue()}, {1, 1});
  LXMoveOnMap(main, {},
              {static_cast<double>(record->width) / static_cast<double>(p.width),
               static_cast<double>(record->height) / static_cast<double>(p.height)});
}

static LXOldTexts oldTextsOf(const LXWrittenPicture& p) {
  return LXFindOldTexts(*p.properties, LXTagsWithProperties(p.properties));
}

static constexpr uint16_t kColorSpace = 0xA001;

// Of the rules for a camera's files, those of which may be in Adobe RGB.
static bool followsAdobeRGBRule(const LXTagBlock& block) {
  constexpr uint16_t kRule = 1;
  constexpr std::string_view kName = "R03";
  const auto rule = block.interoperability.find(kRule);
  return rule != block.interoperability.end() && rule->second.bytes.size() >= kName.size() &&
         std::ranges::equal(kName, std::span(rule->second.bytes).first(kName.size()));
}

bool LXTagsTellAdobeRGB(const LXTagBlock& block) {
  constexpr double kAdobeRGB = 2, kOther = 65535;
  const auto space = block.exif.find(kColorSpace);
  const double told = space == block.exif.end() ? 0 : space->second.number();
  return told == kAdobeRGB || (told == kOther && followsAdobeRGBRule(block));
}

// Many programs have profiles of their own for the spaces that all know.
static bool hasColorsOf(const char* name, const Ref<LXColorSpace>& space) {
  if (LXColorSpaceGetName(space) == name) return true;
  if (LXColorSpaceGetModel(space) != kLXColorSpaceModelRGB) return false;
  const auto known = LXColorSpaceCreateWithName(name);
  constexpr double kColors[][4] = {{1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 1, 1}, {0.5, 0.5, 0.5, 1}, {0.1, 0.1, 0.1, 1}};
  return std::ranges::all_of(kColors, [&](const auto& color) {
    const auto here = LXColorCreateCopyInSRGB(LXColorCreate(space, color)),
               there = LXColorCreateCopyInSRGB(LXColorCreate(known, color));
    return here && std::ranges::equal(here->components(), there->components(),
                                      [](double a, double b) { return std::fabs(a - b) < 0.02; });
  });
}

LXTagBlock LXTagsForFile(const LXWrittenPicture& p) {
  LXTagBlock block = LXTagsWithProperties(p.properties);
  for (const uint16_t tag : LXFindOldTexts(*p.properties, block).tags) block.main.erase(tag);
  placeOnMap(block.main, p);
  // In pixels.
  constexpr uint16_t kSubject[] = {0x9214, 0xA214};
  if (const auto record = recordOf(p); record && !liesAsInItsFile(p))
    for (const uint16_t tag : kSubject)
      if (const auto old = record->tags.exif.find(tag); old != record->tags.exif.end())
        std::erase_if(block.exif, [&](const auto& now) { return now == *old; });
  for (LXTagDirectory* tags : {&block.main, &block.exif, &block.maker})
    for (auto& [tag, value] : *tags) LXClearPicturesIn(value.bytes);
  scaleFocalPlane(block.exif, p);
  if (block.exif.empty()) return block;
  block.exif[0xA002] = LXTagWithNumber(LXTagType::Long, static_cast<double>(p.width));
  block.exif[0xA003] = LXTagWithNumber(LXTagType::Long, static_cast<double>(p.height));
  block.exif[kColorSpace] = LXTagWithNumber(LXTagType::Short, hasColorsOf(kLXColorSpaceSRGB, p.colorSpace) ? 1 : 65535);
  if (followsAdobeRGBRule(block) && !hasColorsOf(kLXColorSpaceAdobeRGB1998, p.colorSpace))
    block.interoperability.clear();
  return block;
}

// What stood behind the picture, and forms of it from before it was changed, which may show what was cut off since.
static bool isOfTheOldFile(const LXImageMetadataTag& tag) {
  constexpr std::string_view kSpaces[] = {kLXGainMapSpace, kLXContainerSpace, "http://ns.google.com/photos/1.0/image/"};
  constexpr std::string_view kBasic = "http://ns.adobe.com/xap/1.0/", kMedia = "http://ns.adobe.com/xap/1.0/mm/",
                             kCamera = "http://ns.google.com/photos/1.0/camera/";
  return std::ranges::count(kSpaces, tag.space()) ||
         (tag.space() == kBasic && (tag.name() == "Thumbnails" || tag.name() == "PageInfo")) ||
         (tag.space() == kMedia && tag.name() == "Pantry") ||
         (tag.space() == kCamera && (tag.name().starts_with("MotionPhoto") || tag.name().starts_with("MicroVideo")));
}

// How the colours are kept, which who converts a photo for the web or for print changes.
static bool tellsOfOtherColors(const LXImageMetadataTag& tag, const Ref<LXColorSpace>& space) {
  if (tag.space() != "http://ns.adobe.com/photoshop/1.0/") return false;
  constexpr std::string_view kGray = "1", kRGB = "3";
  if (tag.name() == "ColorMode")
    return tag.text() != (LXColorSpaceGetModel(space) == kLXColorSpaceModelMonochrome ? kGray : kRGB);
  return tag.name() == "ICCProfile" && tag.text() != LXColorSpaceCopyICCProfileDescription(space);
}

// Names of faces and the like.
static bool tellsOfRegions(const LXImageMetadataTag& tag) {
  constexpr std::string_view kNames[] = {"Regions", "RegionInfo", "ImageRegion"};
  return std::ranges::count(kNames, tag.name());
}
// Edits that are kept in a photo until it is shown or developed, and concern a part of it: its crop, and repairs.
static bool isEditInAPlace(const LXImageMetadataTag& tag) {
  constexpr std::string_view kSpaces[] = {"http://ns.adobe.com/camera-raw-settings/1.0/",
                                          "http://ns.velorin.org/camera-raw-settings/1.0/",
                                          "http://ns.velorin.org/adjustment-settings/1.0/"};
  constexpr std::string_view kNames[] = {"HasCrop", "ImageWidth", "ImageHeight"},
                             kStarts[] = {"Crop", "Affine", "RedEye", "Retouch"};
  return std::ranges::count(kSpaces, tag.space()) &&
         (std::ranges::count(kNames, tag.name()) || tag.name().ends_with("BasedCorrections") ||
          std::ranges::any_of(kStarts, [&](std::string_view start) { return tag.name().starts_with(start); }));
}
static bool liesOverThePicture(const LXImageMetadataTag& tag) {
  constexpr std::string_view kSpaces[] = {"http://ns.google.com/photos/1.0/depthmap/",
                                          "http://ns.google.com/photos/1.0/panorama/"};
  return tellsOfRegions(tag) || isEditInAPlace(tag) || std::ranges::count(kSpaces, tag.space());
}

// The file's own, by their names. Others were given to the picture as it is now.
class MarksOfTheFile {
 public:
  explicit MarksOfTheFile(const LXFileRecord* record) {
    if (record && record->xmp)
      for (const auto& tag : record->xmp->tags())
        if (liesOverThePicture(*tag)) marks_[{tag->space(), tag->name()}] = tag;
  }
  Ref<LXImageMetadataTag> before(const LXImageMetadataTag& tag) const {
    const auto found = marks_.find({tag.space(), tag.name()});
    return found == marks_.end() ? nullptr : found->second;
  }
  bool has(const LXImageMetadataTag& tag) const {
    const auto old = before(tag);
    return old && (old.get() == &tag || old->description() == tag.description());
  }

 private:
  std::map<std::pair<std::string, std::string>, Ref<LXImageMetadataTag>> marks_;
};

// XMP may repeat camera tags. A copy holds as long as nobody has changed the tag, also where there never was one.
static bool holds(const LXImageMetadataTag& tag, const LXWrittenPicture& p, const LXTagBlock& before,
                  const LXTagBlock& now) {
  if (isOfTheOldFile(tag) || tellsOfOtherColors(tag, p.colorSpace)) return false;
  if (tag.space() != kLXTIFFSpace && tag.space() != kLXExifSpace && tag.space() != kLXNewerExifSpace) return true;
  constexpr std::string_view kForm[] = {"BitsPerSample",
                                        "Compression",
                                        "PhotometricInterpretation",
                                        "SamplesPerPixel",
                                        "PlanarConfiguration",
                                        "YCbCrSubSampling",
                                        "YCbCrPositioning",
                                        "YCbCrCoefficients",
                                        "WhitePoint",
                                        "PrimaryChromaticities",
                                        "TransferFunction",
                                        "ReferenceBlackWhite",
                                        "ColorSpace",
                                        "CompressedBitsPerPixel",
                                        "NativeDigest"};
  if (std::ranges::count(kForm, tag.name())) return false;
  constexpr std::string_view kSizes[] = {"ImageWidth", "ImageLength", "PixelXDimension", "PixelYDimension"};
  if (std::ranges::count(kSizes, tag.name())) return hasItsFirstSize(p);
  // Some programs heed it where there is no such tag.
  if (tag.name() == "Orientation") {
    const LXTag* told = LXTagOfXMPProperty(now, tag.space(), tag.name());
    return tag.text() == std::to_string(told ? static_cast<int>(told->number()) : 1);
  }
  if (tag.name() == "XResolution" || tag.name() == "YResolution" || tag.name() == "ResolutionUnit")
    if (const auto record = recordOf(p); record && record->hasResolutionOf(*p.properties)) return true;
  if (tag.name().starts_with("GPS") && !before.gps.empty() && now.gps.empty()) return false;
  const auto isAsBefore = [&](const std::string& name) {
    const LXTag *old = LXTagOfXMPProperty(before, tag.space(), name),
                *other = LXTagOfXMPProperty(now, tag.space(), name);
    return old && other ? *old == *other : !old && !other;
  };
  // XMP has no "LatitudeRef": the text of its "GPSLatitude" ends with the side.
  return isAsBefore(tag.name()) && (!tag.name().starts_with("GPS") || isAsBefore(tag.name().substr(3) + "Ref"));
}

LXImageMetadataTag::Children LXXMPPropertiesForFile(const LXWrittenPicture& p) {
  const auto metadata = as<LXImageMetadata>((*p.properties)[kLXImagePropertyMetadata]);
  const auto record = metadata ? recordOf(p) : nullptr;
  const LXTagBlock before = record ? record->tags : LXTagBlock(), now = metadata ? LXTagsForFile(p) : LXTagBlock();
  const int turn = turnOf(p);
  const bool wasTurned = record && turn == 1 &&
                         ((p.width > p.height && record->width < record->height) ||
                          (p.width < p.height && record->width > record->height));  // to whichever side
  const LXOldTexts old = metadata ? oldTextsOf(p) : LXOldTexts();
  const LXRemovedKeywords removed(record ? record->xmp : nullptr, metadata);
  LXImageMetadataTag::Children tags;
  const bool liesTheSame = !record || (turn == 1 && hasItsFirstSize(p));
  const auto placed = [&](Ref<LXImageMetadataTag> tag) {
    if (!liesTheSame) tag = LXRegionsInShares(tag, record->width, record->height);
    return turn == 1 ? tag
                     : LXRegionsMadeUpright(tag, turn,
                                            static_cast<double>(record->width) / static_cast<double>(record->height));
  };
  const auto onThisPicture = [&](const Ref<LXImageMetadataTag>& tag, const Ref<LXImageMetadataTag>& before) {
    const auto size = std::pair(static_cast<double>(record->width), static_cast<double>(record->height));
    const auto [width, height] = turn < 5 ? size : std::pair(size.second, size.first);
    return LXRegionsOfPicture(tag, before, turn, static_cast<double>(p.width) / width,
                              static_cast<double>(p.height) / height);
  };
  const MarksOfTheFile marks(record.get());
  const bool areCutOff = wasTurned || isCropped(p),
             areMoved = (*p.properties)[kLXImagePropertyIsMovedSinceMetadata]->boolValue();
  for (Ref<LXImageMetadataTag> tag : metadata->tags()) {
    if (!holds(*tag, p, before, now) || old.has(*tag)) continue;
    tag = removed.leftOutOf(tag);
    if (!tag) continue;
    if (liesOverThePicture(*tag)) {
      const bool isRegion = tellsOfRegions(*tag);
      const auto first = marks.before(*tag);
      if (marks.has(*tag)) {
        if (areCutOff || (turn > 1 && !isRegion)) continue;
        if (isRegion) tag = placed(tag);
      } else {
        if (areMoved) continue;
        if (first && isRegion)
          tag = LXRegionsWithOldOnes(tag, first, [&](const auto& r) { return areCutOff ? nullptr : placed(r); });
      }
      if (first && isRegion && !liesTheSame) tag = onThisPicture(tag, first);
    }
    tags.push_back(tag);
  }
  if (LXImageMetadataCreateXMPData(make<LXImageMetadata>(tags))) return tags;
  std::erase_if(tags, [](const auto& tag) {  // one of them would cost the file all others
    if (LXImageMetadataCreateXMPData(make<LXImageMetadata>(LXImageMetadataTag::Children{tag}))) return false;
    BWLog("codexa", "xmp")
        .log(BWLog::Error, "\"%s\" has a name or a text that can't stand in XMP, and is left out.", tag->name());
    return true;
  });
  return tags;
}

void LXTellOfLostXMP() {
  BWLog("codexa", "xmp").log(BWLog::Error, "XMP that can't be read has no place in the new file, and is left out.");
}

Ref<BWData> LXUnreadXMPForFile(const LXWrittenPicture& p) {
  const auto record = recordOf(p);
  if (!record || record->unreadXMP.empty()) return nullptr;
  // It may tell of any tag and any place in the picture.
  const LXTagBlock now = LXTagsWithoutForm(LXTagsWithProperties(p.properties)), &before = record->tags;
  const bool isAsItWas = (*p.properties)[kLXImagePropertyMetadata] == record->xmp && liesAsInItsFile(p) &&
                         now.main == before.main && now.exif == before.exif && now.gps == before.gps;
  if (isAsItWas) return BWData::withBytes(record->unreadXMP.data(), record->unreadXMP.size());
  LXTellOfLostXMP();
  return nullptr;
}

Ref<BWData> LXXMPForFile(const LXWrittenPicture& p, const LXImageMetadataTag::Children& ofTheFile) {
  const auto nameOf = [](const auto& tag) {
    return std::pair<std::string_view, std::string_view>(tag->space(), tag->name());
  };
  std::set<std::pair<std::string_view, std::string_view>> names;
  LXImageMetadataTag::Children last;  // of each name, which takes the place of all others
  for (const auto& tag : std::views::reverse(ofTheFile))
    if (names.insert(nameOf(tag)).second) last.push_back(tag);
  auto tags = LXXMPPropertiesForFile(p);
  std::erase_if(tags, [&](const auto& tag) { return names.contains(nameOf(tag)); });
  tags.insert(tags.end(), last.rbegin(), last.rend());
  const auto unread = LXUnreadXMPForFile(p);
  if (tags.empty()) return unread;
  if (unread) LXTellOfLostXMP();
  return LXImageMetadataCreateXMPData(make<LXImageMetadata>(std::move(tags)));
}

std::vector<uint8_t> LXResourcesForFile(const LXWrittenPicture& p) {
  const auto record = recordOf(p);
  if (!record) return {};
  using enum LXDrawingsThatHold;
  auto resources = LXResourcesForFile(record->resources, !isWholeAndUnturned(p) ? None
                                                         : hasItsFirstSize(p)   ? All
                                                                                : InShares);
  const auto press = LXPressRecordOf(resources);
  auto old = oldTextsOf(p).pressFields;
  old.insert(old.end(), std::begin(kLXPressPreviewFields), std::end(kLXPressPreviewFields));
  const auto kept = LXPressRecordWithout(press, old);
  if (kept.size() == press.size()) return resources;
  auto changed = LXResourcesWithoutPressRecord(resources);
  if (const auto block = LXResourcesWithPressRecord(kept); !kept.empty())
    changed.insert(changed.end(), block.begin(), block.end());
  return changed;
}

LXFileTexts LXTextsForFile(const LXWrittenPicture& p) {
  const auto record = recordOf(p);
  if (!record) return {};
  LXFileTexts texts = record->texts;
  const auto old = oldTextsOf(p).keywords;
  std::erase_if(texts, [&](const LXFileText& t) { return std::ranges::count(old, t.keyword); });
  return texts;
}

LXImageMetadataTag::Children LXTextPropertiesForFile(const LXWrittenPicture& p,
                                                     const LXImageMetadataTag::Children& there, bool withComments) {
  constexpr uint16_t kNote = 0x9286, kDate = 0x9003;
  LXFileTexts texts = LXTextsForFile(p);
  if (texts.empty()) return {};
  // Programs take the note in XMP for a copy of the one in the tags, and some show it instead.
  const LXTagBlock tags = LXTagsForFile(p);
  const auto note = tags.exif.find(kNote);
  withComments &= note == tags.exif.end() || LXTextOfNote(note->second.bytes, tags.bigEndian) == "";
  std::erase_if(texts, [&](const LXFileText& t) {
    return (t.keyword == kLXCommentKeyword && !withComments) ||
           (t.keyword == kLXDateKeyword && tags.exif.contains(kDate));
  });
  return LXPropertiesOfTexts(texts, there);
}

LXTagsAndXMP LXTagsAndXMPForFile(const LXWrittenPicture& p) {
  LXTagsAndXMP all;
  if (const LXTagBlock tags = LXTagsForFile(p); !tags.isEmpty()) all.tags = LXWriteTags(tags);
  auto properties = LXXMPPropertiesForFile(p);
  std::ranges::move(LXPropertiesOfPressRecord(LXPressRecordOf(LXResourcesForFile(p)), properties),
                    std::back_inserter(properties));
  std::ranges::move(LXTextPropertiesForFile(p, properties), std::back_inserter(properties));
  all.xmp = LXXMPForFile(p, properties);
  return all;
}

int LXQualityForFile(const LXWrittenPicture& p, int fallback) {
  const auto given = (*p.properties)[kLXImageDestinationLossyCompressionQuality];
  if (!given) return fallback;
  const double quality = given->doubleValue();
  if (quality > 1)
    BWLog("codexa", "quality").log(BWLog::Error, "The quality of a file goes from 0 to 1; %g counts as 1.", quality);
  return static_cast<int>(std::lround(100 * std::clamp(quality, 0.0, 1.0)));
}
