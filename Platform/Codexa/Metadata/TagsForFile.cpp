// Exif tags for an image that was rotated, cropped, scaled or converted since it was read.
#include <algorithm>
#include <cmath>

#include "Codexa/Metadata/ExifProperties.h"
#include "Codexa/Metadata/FileMetadata.h"
#include "Codexa/Metadata/PicturesInNotes.h"
#include "Codexa/Metadata/SharedTexts.h"
#include "Lattix/Color/ColorInSRGB.h"

// Updates the focal plane resolution: how many pixels an inch or centimetre of the sensor has. Catalogues calculate the
// sensor's size from it and from the image's size, and so the angle of view. It is scaled with the image. For a cropped
// image it would give a smaller sensor, so it is removed.
static void scaleFocalPlane(LXTagDirectory& exif, const LXWrittenPicture& p) {
  const auto record = p.record();
  if (!record || (p.hasItsFirstSize() && !p.isCropped()) || !record->width || !record->height) return;
  const double scale =
      static_cast<double>(std::max(p.width, p.height)) / static_cast<double>(std::max(record->width, record->height));
  constexpr uint16_t kResolutions[] = {0xA20E, 0xA20F};
  for (const uint16_t tag : kResolutions) {
    const auto old = record->tags.exif.find(tag), now = exif.find(tag);
    if (old == record->tags.exif.end() || now == exif.end() || now->second != old->second) continue;
    if (p.isCropped())
      exif.erase(now);
    else if (scale != 1)
      now->second = LXTagWithNumber(LXTagType::Rational, old->second.number() * scale);
  }
}

static constexpr uint16_t kColorSpace = 0xA001;

// Whether Exif's interoperability rule is "R03", which allows Adobe RGB.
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

// Compares colours, not names, because many programs have their own profiles for well-known colour spaces.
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

// Readers may refuse a directory that doesn't tell by which version of the standard it was written.
static void addVersions(LXTagBlock& block) {
  const auto add = [](LXTagDirectory& tags, uint16_t tag, const LXTag& version) {
    if (!tags.empty()) tags.try_emplace(tag, version);
  };
  add(block.exif, 0x9000, {LXTagType::Undefined, {'0', '2', '3', '2'}});
  add(block.exif, 0xA000, {LXTagType::Undefined, {'0', '1', '0', '0'}});
  add(block.gps, 0, {LXTagType::Byte, {2, 3, 0, 0}});
}

LXTagBlock LXTagsForFile(const LXWrittenPicture& p) {
  LXTagBlock block = LXTagsWithProperties(p.properties);
  for (const uint16_t tag : LXFindOldTexts(*p.properties, block).tags) block.main.erase(tag);
  constexpr uint16_t kPlaceOnMap[] = {33550, 33922, 34264};
  if (!p.liesAsInItsFile())
    for (const uint16_t tag : kPlaceOnMap) block.main.erase(tag);
  // The subject's position, in pixels.
  constexpr uint16_t kSubject[] = {0x9214, 0xA214};
  if (const auto record = p.record(); record && !p.liesAsInItsFile())
    for (const uint16_t tag : kSubject)
      if (const auto old = record->tags.exif.find(tag); old != record->tags.exif.end())
        std::erase_if(block.exif, [&](const auto& now) { return now == *old; });
  for (LXTagDirectory* tags : {&block.main, &block.exif, &block.maker})
    for (auto& [tag, value] : *tags) LXClearPicturesIn(value.bytes);
  scaleFocalPlane(block.exif, p);
  addVersions(block);
  if (block.exif.empty()) return block;
  block.exif[0xA002] = LXTagWithNumber(LXTagType::Long, static_cast<double>(p.width));
  block.exif[0xA003] = LXTagWithNumber(LXTagType::Long, static_cast<double>(p.height));
  block.exif[kColorSpace] = LXTagWithNumber(LXTagType::Short, hasColorsOf(kLXColorSpaceSRGB, p.colorSpace) ? 1 : 65535);
  if (followsAdobeRGBRule(block) && !hasColorsOf(kLXColorSpaceAdobeRGB1998, p.colorSpace))
    block.interoperability.clear();
  return block;
}
