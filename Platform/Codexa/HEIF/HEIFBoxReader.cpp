#include <cstring>

#include "Codexa/HEIF/HEIFBoxViews.h"
#include "Codexa/HEIF/HEIFBoxes.h"

using namespace heif::views;

namespace {

// Whether a picture is turned before it is cropped, so that its turn can't be left to the client.
bool cropsWhatIsTurned(Bytes meta, const std::vector<Box>& properties) {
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

// None in a property of another kind.
Bytes profileIn(const Box& property) {
  constexpr uint32_t kRestricted = 0x72494343, kAny = 0x70726f66;  // "rICC", "prof"
  const uint32_t kind = property.type == "colr" ? BWBigNumber(property.content, 0, 4) : 0;
  return kind == kRestricted || kind == kAny ? property.content.subspan(4) : Bytes();
}

LXLightLevel lightIn(const Box& property) {
  if (property.type != "clli") return {};
  return {double(BWBigNumber(property.content, 0, 2)), double(BWBigNumber(property.content, 2, 2))};
}

bool isGray(const Box& property) {
  if (property.type == "hvcC") return (BWBigNumber(property.content, 16, 1) & 3) == 0;
  return property.type == "av1C" && BWBigNumber(property.content, 2, 1) >> 4 & 1;
}

}  // namespace

LXHEIFItem LXDescribeHEIFItem(Bytes file, uint32_t item) {
  const Bytes meta = metaOf(file), primary = find(meta, "pitm");
  if (item == 0) item = BWBigNumber(primary, 4, BWBigNumber(primary, 0, 1) ? 4 : 2);
  const std::vector<Box> properties = propertiesOf(meta);
  LXHEIFItem result;
  uint32_t turns = 0;     // quarters to the right, before
  bool mirrored = false;  // left and right changed places
  bool told = false;
  forEachProperty(meta, item, [&](uint32_t index) {
    if (index == 0 || index > properties.size()) return;
    const auto& [type, content] = properties[index - 1];
    if (const Bytes profile = profileIn(properties[index - 1]); !profile.empty()) result.profile = profile;
    if (type == "clli") result.light = lightIn(properties[index - 1]);
    told |= type == "irot" || type == "imir";
    if (type == "irot") {
      const uint32_t right = 4 - (BWBigNumber(content, 0, 1) & 3);
      turns += mirrored ? 4 - right : right;
    } else if (type == "imir") {
      // The other way, top and bottom change places: that and half a turn.
      if (!(BWBigNumber(content, 0, 1) & 1)) turns += 2;
      mirrored = !mirrored;
    } else if (type == "colr" && BWBigNumber(content, 0, 4) == 0x6e636c78) {  // "nclx"
      const auto code = [&](size_t at) { return static_cast<uint16_t>(BWBigNumber(content, at, 2)); };
      result.color = {code(4), code(6), code(8)};
      result.fullRange = BWBigNumber(content, 10, 1) >> 7;
    }
  });
  const auto tiles = tilesOf(meta, item);
  forEachProperty(meta, tiles.empty() ? item : tiles[0], [&](uint32_t index) {
    if (index == 0 || index > properties.size()) return;
    const Box& property = properties[index - 1];
    result.gray |= isGray(property);
    if (result.profile.empty()) result.profile = profileIn(property);
    if (result.light.brightest == 0) result.light = lightIn(property);
    constexpr uint32_t kMain = 1, kMainStill = 3;
    const uint32_t profile = BWBigNumber(property.content, 1, 1) & 31;
    result.beyondMainProfile |= property.type == "hvcC" && profile != kMain && profile != kMainStill;
  });
  constexpr int orientations[2][4] = {{1, 6, 3, 8}, {2, 5, 4, 7}};
  if (told) result.orientation = cropsWhatIsTurned(meta, properties) ? 1 : orientations[mirrored][turns & 3];
  return result;
}

// A picture derived from two others, the main one and the map.
LXHEIFGainMap LXFindHEIFGainMap(Bytes file) {
  const Bytes meta = metaOf(file), primary = find(meta, "pitm"), references = find(meta, "iref");
  const uint32_t main = BWBigNumber(primary, 4, BWBigNumber(primary, 0, 1) ? 4 : 2);
  const size_t size = BWBigNumber(references, 0, 1) ? 4 : 2;
  LXHEIFGainMap result;
  forEachType(meta, [&](uint32_t id, std::string_view type) {
    if (type != "tmap" || result.item) return;
    Bytes rest = references.subspan(std::min<size_t>(references.size(), 4));
    for (Box box; !result.item && take(rest, box);)
      if (box.type == "dimg" && BWBigNumber(box.content, 0, size) == id && BWBigNumber(box.content, size, 2) == 2 &&
          BWBigNumber(box.content, size + 2, size) == main) {
        const Bytes numbers = contentOf(file, meta, id);
        result = {BWBigNumber(box.content, 2 * size + 2, size), {numbers.begin(), numbers.end()}};
      }
  });
  return result;
}

bool LXRemoveHEIFOrientations(std::vector<uint8_t>& file) {
  bool changed = false;
  const auto properties = propertiesOf(metaOf(file));
  if (cropsWhatIsTurned(metaOf(file), properties)) return false;
  for (const auto& [type, content] : properties) {
    uint8_t* at = file.data() + (content.data() - file.data());
    if (type == "irot" && !content.empty() && *at & 3) {
      *at = 0;
      changed = true;
    } else if (type == "imir") {
      std::memcpy(file.data() + (reinterpret_cast<const uint8_t*>(type.data()) - file.data()), "free", 4);
      changed = true;
    }
  }
  return changed;
}
