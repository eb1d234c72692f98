#include "Codexa/Metadata/FileRecord.h"

#include <algorithm>
#include <cmath>

#include "Codexa/ImageProperties.h"

BW_CLASS_IMPLEMENT(LXFileRecord, BWObject)

namespace {

struct Range {
  uint16_t first, last;
};
constexpr Range kForm[] = {
    {0x00FE, 0x010A}, {0x0111, 0x0111}, {0x0115, 0x0119},
    {0x011C, 0x011C}, {0x0120, 0x0125},  // size, samples, strips
    {0x0129, 0x0129}, {0x012C, 0x012D}, {0x013D, 0x015F},
    {0x0190, 0x01B5}, {0x0200, 0x0214},  // tiles, coding, colours
    {0x80E3, 0x80E6},                    // older tags for alpha, the sample format and the depth of 3-D images
    {0x02BC, 0x02BC}, {0x83BB, 0x83BB}, {0x8649, 0x8649},
    {0x8773, 0x8773}, {0x935C, 0x935C},  // XMP, IPTC, image resources, the ICC profile, an image editor's layers
    {0x828D, 0x828E}, {0x8290, 0x8290}, {0x888A, 0x888A},
    {0xC612, 0xC6D1}, {0xC6D4, 0xCDFF},  // DNG's tags; those in between are cameras' names for persons in the photo
    {0xFE00, 0xFE00},                    // the offset of another IFD
};

constexpr double kUsualUnit = 2;  // the default of the tag ResolutionUnit: inches

}  // namespace

bool LXFileRecord::hasResolutionOf(const BWDictionary& properties) const {
  return LXResolutionOf(properties) == LXResolution{dotsPerInchX, dotsPerInchY};
}

static LXResolution forBothSides(double across, double down) {
  const double either = std::fmax(std::fmax(across, down), 0);
  return {across > 0 ? across : either, down > 0 ? down : either};
}
static LXResolution inInches(double unit, double across, double down) {
  constexpr double kNone = 1, kCentimetres = 3;  // all others mean inches, even invalid ones
  const double factor = unit == kNone ? 0 : unit == kCentimetres ? 2.54 : 1;
  return forBothSides(factor * across, factor * down);
}

LXResolution LXResolutionOfTags(const LXTagDirectory& tags) {
  constexpr uint16_t kAcross = 0x011A, kDown = 0x011B, kUnit = 0x0128;
  const auto number = [&](uint16_t tag, double otherwise) {
    const auto found = tags.find(tag);
    return found == tags.end() ? otherwise : found->second.number();
  };
  return inInches(number(kUnit, kUsualUnit), number(kAcross, 0), number(kDown, 0));
}

LXResolution LXResolutionOf(const BWDictionary& properties) {
  const LXResolution told = forBothSides(properties[kLXImagePropertyDPIWidth]->doubleValue(),
                                         properties[kLXImagePropertyDPIHeight]->doubleValue());
  const auto record = as<LXFileRecord>(properties[kLXImagePropertyFileRecord]);
  if (told != (record ? LXResolution{record->dotsPerInchX, record->dotsPerInchY} : LXResolution())) return told;
  const auto tags = as<BWDictionary>(properties[kLXImagePropertyTIFFDictionary]);
  const auto across = (*tags)["XResolution"], down = (*tags)["YResolution"], unit = (*tags)["ResolutionUnit"];
  if (!across && !down) return told;
  const auto again = inInches(unit ? unit->doubleValue() : kUsualUnit, across->doubleValue(), down->doubleValue());
  return again == (record ? LXResolutionOfTags(record->tags.main) : LXResolution()) ? told : again;
}

int LXOrientationOf(const BWDictionary& properties) {
  constexpr uint16_t kTag = 0x0112;
  const auto valid = [](double o) { return o >= 1 && o <= 8 ? static_cast<int>(o) : 0; };
  const auto toldIn = [&](const BWDictionary& d) { return valid(d[kLXImagePropertyOrientation]->doubleValue()); };
  const int told = toldIn(properties), again = toldIn(*as<BWDictionary>(properties[kLXImagePropertyTIFFDictionary]));
  const auto record = as<LXFileRecord>(properties[kLXImagePropertyFileRecord]);
  const bool isOfTheFile =
      told && record && record->tags.main.contains(kTag) && valid(record->tags.main.at(kTag).number()) == told;
  return isOfTheFile && again ? again : told;
}

// Map programs repeat Exif tags, even the location, in a list of their own. Such copies would stay after
// the tags were changed or removed.
static void eraseRepeatedTags(std::vector<uint8_t>& list) {
  constexpr std::string_view kStart = "<Item name=\"EXIF_", kEnd = "</Item>";
  const std::string text(list.begin(), list.end());
  list.clear();
  for (size_t at = 0; at < text.size();) {
    const size_t start = std::min(text.find(kStart, at), text.size()), end = text.find(kEnd, start);
    list.insert(list.end(), &text[at], &text[start]);
    at = end == text.npos ? text.size() : end + kEnd.size();
  }
}

LXTagBlock LXTagsWithoutForm(const LXTagBlock& all) {
  constexpr uint16_t kCompressedBitsPerPixel = 0x9102, kListOfMapPrograms = 0xA480;
  LXTagBlock block = all;
  std::erase_if(block.main, [](const auto& tag) {
    return std::ranges::any_of(kForm, [&](Range r) { return tag.first >= r.first && tag.first <= r.last; });
  });
  block.exif.erase(kCompressedBitsPerPixel);
  if (const auto list = block.main.find(kListOfMapPrograms); list != block.main.end())
    eraseRepeatedTags(list->second.bytes);
  block.thumbnail = {};
  block.lost.clear();
  return block;
}
