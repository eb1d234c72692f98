#include <cstring>
#include <string_view>

#include "Codexa/HEIF/HEIFBoxes.h"

namespace {

using Bytes = std::span<const uint8_t>;

uint32_t number(Bytes b, size_t at, size_t size) {
  uint32_t v = 0;
  if (at > b.size() || size > b.size() - at) return 0;
  for (size_t i = 0; i < size; i++) v = v << 8 | b[at + i];
  return v;
}

struct Box {
  std::string_view type;
  Bytes content;
};

// Takes the first box off the bytes. False at their end, and where they are no boxes.
bool take(Bytes& rest, Box& box) {
  if (rest.size() < 8) return false;
  size_t size = number(rest, 0, 4), header = 8;
  if (size == 0) size = rest.size();
  if (size == 1 && rest.size() >= 16) {
    size = uint64_t{number(rest, 8, 4)} << 32 | number(rest, 12, 4);
    header = 16;
  }
  if (size < header || size > rest.size()) return false;
  box = {{reinterpret_cast<const char*>(rest.data()) + 4, 4}, rest.subspan(header, size - header)};
  rest = rest.subspan(size);
  return true;
}

Bytes find(Bytes among, std::string_view type) {
  for (Box box; take(among, box);)
    if (box.type == type) return box.content;
  return {};
}

// The boxes inside `meta`, which has a version and flags of its own before them.
Bytes metaOf(Bytes file) {
  const Bytes meta = find(file, "meta");
  return meta.size() < 4 ? Bytes() : meta.subspan(4);
}

std::vector<Box> propertiesOf(Bytes meta) {
  std::vector<Box> all;
  Bytes rest = find(find(meta, "iprp"), "ipco");
  for (Box box; take(rest, box);) all.push_back(box);
  return all;
}

// Calls f with the number, from 1, of each property of the item, in their order.
template <class F>
void forEachProperty(Bytes meta, uint32_t item, F f) {
  const Bytes table = find(find(meta, "iprp"), "ipma");
  const size_t itemSize = number(table, 0, 1) ? 4 : 2, indexSize = number(table, 3, 1) & 1 ? 2 : 1;
  size_t at = 8;
  for (uint32_t entries = number(table, 4, 4); entries > 0 && at + itemSize < table.size(); entries--) {
    const bool found = number(table, at, itemSize) == item;
    const size_t count = table[at + itemSize];
    at += itemSize + 1;
    for (size_t i = 0; found && i < count; i++)
      f(number(table, at + i * indexSize, indexSize) & (indexSize == 2 ? 0x7fff : 0x7f));
    at += count * indexSize;
  }
}

// The first of the tiles that the item is made of; the item itself when there are none.
uint32_t tileOf(Bytes meta, uint32_t item) {
  Bytes references = find(meta, "iref");
  const size_t size = number(references, 0, 1) ? 4 : 2;
  if (references.size() < 4) return item;
  references = references.subspan(4);
  for (Box box; take(references, box);)
    if (box.type == "dimg" && number(box.content, 0, size) == item) return number(box.content, size + 2, size);
  return item;
}

bool isGray(const Box& property) {
  if (property.type == "hvcC") return (number(property.content, 16, 1) & 3) == 0;
  return property.type == "av1C" && number(property.content, 2, 1) >> 4 & 1;
}

}  // namespace

LXHEIFItem LXDescribeHEIFItem(Bytes file, uint32_t item) {
  const Bytes meta = metaOf(file), primary = find(meta, "pitm");
  if (item == 0) item = number(primary, 4, number(primary, 0, 1) ? 4 : 2);
  const std::vector<Box> properties = propertiesOf(meta);
  LXHEIFItem result;
  uint32_t turns = 0;     // quarters to the right, before
  bool mirrored = false;  // left and right changed places
  bool told = false;
  forEachProperty(meta, item, [&](uint32_t index) {
    if (index == 0 || index > properties.size()) return;
    const auto& [type, content] = properties[index - 1];
    told |= type == "irot" || type == "imir";
    if (type == "irot") {
      const uint32_t right = 4 - (number(content, 0, 1) & 3);
      turns += mirrored ? 4 - right : right;
    } else if (type == "imir") {
      // The other way, top and bottom change places: that and half a turn.
      if (!(number(content, 0, 1) & 1)) turns += 2;
      mirrored = !mirrored;
    } else if (type == "colr" && number(content, 0, 4) == 0x6e636c78) {  // "nclx"
      const auto code = [&](size_t at) { return static_cast<uint16_t>(number(content, at, 2)); };
      result.color = {code(4), code(6), code(8)};
    }
  });
  forEachProperty(meta, tileOf(meta, item), [&](uint32_t index) {
    if (index == 0 || index > properties.size()) return;
    const Box& property = properties[index - 1];
    result.gray |= isGray(property);
    constexpr uint32_t kMain = 1, kMainStill = 3;
    const uint32_t profile = number(property.content, 1, 1) & 31;
    result.beyondMainProfile |= property.type == "hvcC" && profile != kMain && profile != kMainStill;
  });
  constexpr int orientations[2][4] = {{1, 6, 3, 8}, {2, 5, 4, 7}};
  if (told) result.orientation = orientations[mirrored][turns & 3];
  return result;
}

bool LXRemoveHEIFOrientations(std::vector<uint8_t>& file) {
  bool changed = false;
  for (const auto& [type, content] : propertiesOf(metaOf(file))) {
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
