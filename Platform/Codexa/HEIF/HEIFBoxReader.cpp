/*
 * Turns the property boxes of a HEIF file into one description per item, finds the gain map, and
 * neutralizes rotations in place. Views into the file's bytes are used throughout, so a profile in
 * a result is valid as long as these bytes are. Properties are applied in the order in which the
 * item lists them, because a crop before a rotation differs from one after it. Items made of tiles
 * then take what they lack from their first tile.
 */
#include <cstring>
#include <set>

#include "Codexa/HEIF/HEIFBoxViews.h"
#include "Codexa/HEIF/HEIFBoxes.h"

using namespace heif::views;

namespace {

// Whether an image is cropped after it was rotated or mirrored. Then its orientation can't be left to the application.
bool cropsWhatIsTurned(Bytes meta, const std::vector<Box>& properties) {
  // One such item decides for the whole file. The order "clap", "irot" is fine; "irot", "clap" is
  // not. `turned` starts anew for each item.
  bool crops = false;
  forEachItem(meta, [&](uint32_t, size_t count, auto property) {
    bool turned = false;
    for (size_t i = 0; i < count; i++) {
      const uint32_t index = property(i);
      const std::string_view type = index > 0 && index <= properties.size() ? properties[index - 1].type : "";
      turned |= type == "irot" || type == "imir";
      crops |= turned && type == "clap";
    }
  });
  return crops;
}

// The ICC profile in a "colr" property; empty for other properties.
Bytes profileIn(const Box& property) {
  constexpr uint32_t kRestricted = 0x72494343, kAny = 0x70726f66;  // "rICC", "prof"
  const uint32_t kind = property.type == "colr" ? BWBigNumber(property.content, 0, 4) : 0;
  // The profile follows the four bytes that tell its kind.
  return kind == kRestricted || kind == kAny ? property.content.subspan(4) : Bytes();
}

LXLightLevel lightIn(const Box& property) {
  if (property.type != "clli") return {};
  return {double(BWBigNumber(property.content, 0, 2)), double(BWBigNumber(property.content, 2, 2))};
}

bool isGray(const Box& property) {
  // The lowest two bits here are the chroma format, where 0 means that there is no colour. For
  // AV1, bit 4 of the third byte says the same: 0x1C gives 1.
  if (property.type == "hvcC") return (BWBigNumber(property.content, 16, 1) & 3) == 0;
  return property.type == "av1C" && BWBigNumber(property.content, 2, 1) >> 4 & 1;
}

codexa::HEIFCrop cropIn(Bytes content, double width, double height) {
  const auto fraction = [&](size_t at) {
    // A zero denominator gives 0, so a damaged width or height ends as no crop. Numerators are
    // signed because the middle may be moved to the left or upwards.
    const double below = BWBigNumber(content, at + 4);
    return below > 0 ? static_cast<int32_t>(BWBigNumber(content, at)) / below : 0;
  };
  codexa::HEIFCrop crop{.width = fraction(0), .height = fraction(8), .wholeWidth = width, .wholeHeight = height};
  // The file tells the distance between the middles. With a width of 4096, a crop of 4032 and a
  // distance of -32, left is -32 + 32 = 0.
  crop.left = fraction(16) + (width - crop.width) / 2;
  crop.top = fraction(24) + (height - crop.height) / 2;
  const bool isGood = crop.left >= 0 && crop.top >= 0 && crop.width > 0 && crop.height > 0;
  return isGood ? crop : codexa::HEIFCrop();
}

LXHEIFItem describe(std::span<const Box* const> properties, bool isCroppedTurned) {
  LXHEIFItem result;
  double width = 0, height = 0;
  uint32_t turns = 0;     // quarter turns to the right, before mirroring
  bool mirrored = false;  // left and right are exchanged
  bool told = false;
  for (const Box* property : properties) {
    const auto& [type, content] = *property;
    if (const Bytes profile = profileIn(*property); !profile.empty()) result.profile = profile;
    if (type == "clli") result.light = lightIn(*property);
    result.gray |= isGray(*property);
    told |= type == "irot" || type == "imir";
    if (type == "ispe") {
      width = BWBigNumber(content, 4), height = BWBigNumber(content, 8);
    } else if (type == "clap" && !told) {
      // Needs the size from an "ispe" listed before it; with a width and height of 0 the crop
      // would get a negative start, unless its offset makes up for that.
      result.crop = cropIn(content, width, height);
    } else if (type == "irot") {
      // "irot" counts to the left: 1 there is 3 to the right. 0 becomes 4, which the mask below
      // removes.
      const uint32_t right = 4 - (BWBigNumber(content, 0, 1) & 3);
      // `turns` are meant to come before the mirroring, and a turn moved ahead of a mirroring
      // changes its direction: one to the right counts as three.
      turns += mirrored ? 4 - right : right;
    } else if (type == "imir") {
      // "imir" along the other axis exchanges top and bottom. That equals half a turn, and exchanging left and right.
      if (!(BWBigNumber(content, 0, 1) & 1)) turns += 2;
      mirrored = !mirrored;
    } else if (type == "colr" && BWBigNumber(content, 0, 4) == 0x6e636c78) {  // "nclx"
      const auto code = [&](size_t at) { return static_cast<uint16_t>(BWBigNumber(content, at, 2)); };
      result.color = {code(4), code(6), code(8)};
      result.fullRange = BWBigNumber(content, 10, 1) >> 7;
    } else if (type == "hvcC") {
      constexpr uint32_t kMain = 1, kMainStill = 3;
      // The low five bits are the profile number; the bits above them are no part of it.
      const uint32_t profile = BWBigNumber(content, 1, 1) & 31;
      result.beyondMainProfile |= profile != kMain && profile != kMainStill;
    }
  }
  constexpr int orientations[2][4] = {{1, 6, 3, 8}, {2, 5, 4, 7}};
  // An "irot" of 3 is one turn to the right, so 6; mirrored after that, it is 5. An "irot" of 0
  // gives 1 and not 0, since a box did tell the orientation.
  if (told) result.orientation = isCroppedTurned ? 1 : orientations[mirrored][turns & 3];
  return result;
}

}  // namespace

std::map<uint32_t, LXHEIFItem> LXDescribeHEIFItems(Bytes file) {
  const Bytes meta = metaOf(file);
  const std::vector<Box> properties = propertiesOf(meta);
  const bool isCroppedTurned = cropsWhatIsTurned(meta, properties);
  std::map<uint32_t, LXHEIFItem> items;
  forEachItem(meta, [&](uint32_t item, size_t count, auto property) {
    const auto [place, isNew] = items.try_emplace(item);
    if (!isNew) return;  // like libheif, uses the item's first entry
    std::vector<const Box*> own;
    for (size_t i = 0; i < count; i++)
      if (const uint32_t index = property(i); index > 0 && index <= properties.size())
        own.push_back(&properties[index - 1]);
    place->second = describe(own, isCroppedTurned);
  });
  std::set<uint32_t> whole;
  forEachReference(meta, [&](std::string_view type, uint32_t from, size_t count, auto target) {
    // An item's first reference with targets counts; later ones are skipped.
    if (type != "dimg" || count == 0 || !whole.insert(from).second) return;
    const auto tile = items.find(target(0));
    if (tile == items.end()) return;
    // May add an entry, for an item without properties. `tile` stays valid, as inserting into a
    // map moves no elements.
    LXHEIFItem& item = items[from];
    item.gray |= tile->second.gray;
    item.beyondMainProfile |= tile->second.beyondMainProfile;
    if (item.profile.empty()) item.profile = tile->second.profile;
    if (item.light.brightest == 0) item.light = tile->second.light;
  });
  return items;
}

LXHEIFItem LXDescribeHEIFItem(Bytes file, uint32_t item) {
  // An unknown item gets a new entry with the default values.
  return LXDescribeHEIFItems(file)[item ? item : mainItemOf(metaOf(file))];
}

// Finds the "tmap" item that is derived from the primary image and a gain map.
LXHEIFGainMap LXFindHEIFGainMap(Bytes file) {
  const Bytes meta = metaOf(file);
  const uint32_t main = mainItemOf(meta);
  std::set<uint32_t> toneMapped;
  forEachType(meta, [&](uint32_t item, std::string_view type, auto) {
    if (type == "tmap") toneMapped.insert(item);
  });
  LXHEIFGainMap result;
  forEachReference(meta, [&](std::string_view type, uint32_t from, size_t count, auto target) {
    // The order of the two targets matters: first the primary image, then its gain map. The first
    // match is kept.
    if (result.item || type != "dimg" || count != 2 || target(0) != main || !toneMapped.contains(from)) return;
    const Bytes numbers = contentOf(file, meta, from);
    // The numbers are copied, so they outlive the file's bytes. They are empty if contentOf can't
    // find them in one piece, though the item is still told.
    result = {target(1), {numbers.begin(), numbers.end()}};
  });
  return result;
}

bool LXRemoveHEIFOrientations(std::vector<uint8_t>& file) {
  bool changed = false;
  const auto properties = propertiesOf(metaOf(file));
  // Has to come before the first write, so that a refusal leaves the file as it was.
  if (cropsWhatIsTurned(metaOf(file), properties)) return false;
  for (const auto& [type, content] : properties) {
    // The views are read-only, so their distance from the start leads to the same byte in the
    // vector. They stay valid because its size doesn't change.
    uint8_t* at = file.data() + (content.data() - file.data());
    if (type == "irot" && !content.empty() && *at & 3) {
      *at = 0;
      changed = true;
    } else if (type == "imir") {
      // "imir" has no value for no mirroring, so the box gets another type. It keeps its place and
      // length, and with them the numbers of the properties after it.
      std::memcpy(file.data() + (reinterpret_cast<const uint8_t*>(type.data()) - file.data()), "free", 4);
      changed = true;
    }
  }
  return changed;
}
