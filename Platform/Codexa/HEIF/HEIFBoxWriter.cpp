#include <algorithm>

#include "Codexa/HEIF/HEIFBoxes.h"

namespace {

using Bytes = std::vector<uint8_t>;

uint32_t number(const Bytes& b, size_t at, size_t size) {
  uint32_t v = 0;
  for (size_t i = 0; i < size && at + i < b.size(); i++) v = v << 8 | b[at + i];
  return v;
}
void set(Bytes& b, size_t at, uint32_t value, size_t size) {
  for (size_t i = 0; i < size && at + i < b.size(); i++) b[at + i] = static_cast<uint8_t>(value >> 8 * (size - 1 - i));
}
void put(Bytes& b, uint32_t value, size_t size) {
  b.resize(b.size() + size);
  set(b, b.size() - size, value, size);
}
void put(Bytes& b, std::string_view text) { b.insert(b.end(), text.begin(), text.end()); }

struct Box {
  std::string type;
  Bytes content;
};

// A box of boxes, after `prefix` bytes of its own.
struct Boxes {
  Bytes prefix;
  std::vector<Box> all;
  bool good = true;

  Boxes(const Bytes& b, size_t prefixSize) : prefix(b.begin(), b.begin() + std::min(prefixSize, b.size())) {
    size_t at = prefix.size();
    while (at + 8 <= b.size()) {
      const size_t size = number(b, at, 4);
      if (size < 8 || size > b.size() - at) break;
      all.push_back({{b.begin() + at + 4, b.begin() + at + 8}, {b.begin() + at + 8, b.begin() + at + size}});
      at += size;
    }
    good = at == b.size();
  }
  Bytes* find(std::string_view type) {
    const auto box = std::find_if(all.begin(), all.end(), [&](auto& b) { return b.type == type; });
    return box == all.end() ? nullptr : &box->content;
  }
  Bytes joined() const {
    Bytes out = prefix;
    for (auto& box : all) {
      put(out, static_cast<uint32_t>(box.content.size() + 8), 4);
      put(out, box.type);
      out.insert(out.end(), box.content.begin(), box.content.end());
    }
    return out;
  }
};

void addReference(Boxes& meta, const LXHEIFLink& link) {
  if (!meta.find("iref")) meta.all.push_back({"iref", Bytes(4)});
  Bytes& references = *meta.find("iref");
  put(references, 14, 4);
  put(references, "auxl");
  put(references, link.item, 2);
  put(references, 1, 2);
  put(references, link.master, 2);
}

// One more property, for one item.
void addProperty(Boxes& properties, uint32_t item, Box property) {
  Boxes list(*properties.find("ipco"), 0);
  list.all.push_back(std::move(property));
  *properties.find("ipco") = list.joined();

  Bytes& table = *properties.find("ipma");
  const size_t indexSize = number(table, 3, 1) & 1 ? 2 : 1;
  const auto index = static_cast<uint32_t>(list.all.size());
  size_t at = 8;
  for (uint32_t entries = number(table, 4, 4); entries > 0 && at + 3 <= table.size(); entries--) {
    const size_t end = at + 3 + table[at + 2] * indexSize;
    if (number(table, at, 2) == item && end <= table.size()) {
      Bytes essential;
      put(essential, index | (indexSize == 2 ? 0x8000 : 0x80), indexSize);
      table[at + 2]++;
      table.insert(table.begin() + static_cast<ptrdiff_t>(end), essential.begin(), essential.end());
      return;
    }
    at = end;
  }
}

Box auxiliaryType(std::string_view name) {
  Box box{"auxC", Bytes(4)};
  put(box.content, name);
  box.content.push_back(0);
  return box;
}

// Quarters of a turn to the left, then left and right change places.
void addOrientation(Boxes& properties, uint32_t item, int orientation) {
  constexpr uint8_t turns[] = {0, 0, 0, 2, 2, 3, 3, 1, 1};
  if (orientation < 2 || orientation > 8) return;
  if (turns[orientation]) addProperty(properties, item, {"irot", {turns[orientation]}});
  if (orientation == 2 || orientation == 4 || orientation == 5 || orientation == 7)
    addProperty(properties, item, {"imir", {1}});
}

// So that viewers don't show it as a picture of its own.
void hide(Bytes& items, uint32_t item) {
  Boxes list(items, items[0] == 0 ? 6 : 8);
  for (auto& [type, content] : list.all)
    if (content.size() > 6 && content[0] == 2 && number(content, 4, 2) == item) content[3] |= 1;
  items = list.joined();
}

// The library names its brands anew for each picture, which some programs then can't read, and always that of the main
// profile.
void nameBrands(Bytes& type, bool beyondMainProfile) {
  constexpr size_t kFirst = 8, kBrand = 4;
  for (size_t at = 0; beyondMainProfile && at + kBrand <= type.size(); at += kBrand)
    if (std::equal(type.begin() + at, type.begin() + at + kBrand, "heic")) type[at + 3] = 'x';
  for (size_t at = kFirst; at + kBrand <= type.size(); at += kBrand)
    for (size_t later = at + kBrand; later + kBrand <= type.size();)
      if (number(type, later, kBrand) == number(type, at, kBrand))
        type.erase(type.begin() + later, type.begin() + later + kBrand);
      else
        later += kBrand;
}

// The pictures' data have moved by so many bytes.
bool moveData(Bytes& places, uint32_t by) {
  const int version = places[0];
  const size_t offsetSize = places[4] >> 4, lengthSize = places[4] & 15, baseSize = places[5] >> 4;
  const size_t indexSize = version == 1 ? places[5] & 15 : 0;
  if (version > 1 || offsetSize != 4 || (baseSize != 0 && baseSize != 4)) return false;
  size_t at = 8;
  for (uint32_t items = number(places, 6, 2); items > 0; items--) {
    const uint32_t method = version == 1 ? number(places, at + 2, 2) & 15 : 0;
    at += version == 1 ? 6 : 4;
    const size_t base = at;
    at += baseSize;
    const bool hasBase = number(places, base, baseSize) != 0;
    if (method == 0 && hasBase) set(places, base, number(places, base, 4) + by, 4);
    const uint32_t parts = number(places, at, 2);
    at += 2;
    for (uint32_t i = 0; i < parts; i++) {
      at += indexSize;
      if (method == 0 && !hasBase) set(places, at, number(places, at, 4) + by, 4);
      at += offsetSize + lengthSize;
    }
  }
  return at <= places.size();
}

}  // namespace

bool LXCompleteHEIFFile(std::vector<uint8_t>& file, uint32_t main, int orientation, std::span<const LXHEIFLink> links) {
  Boxes top(file, 0);
  Bytes* metaBytes = top.find("meta");
  Bytes* type = top.find("ftyp");
  if (!top.good || !metaBytes || !type) return false;
  const size_t before = type->size() + metaBytes->size();
  const bool beyondMainProfile = LXDescribeHEIFItem(file, main).beyondMainProfile;
  nameBrands(*type, beyondMainProfile);
  Boxes meta(*metaBytes, 4);
  if (!meta.good || !meta.find("iprp") || !meta.find("iinf") || !meta.find("iloc") || meta.find("iloc")->size() < 8)
    return false;
  if (const Bytes* references = meta.find("iref"); references && (references->empty() || (*references)[0]))
    return false;
  Boxes properties(*meta.find("iprp"), 0);
  const Bytes* table = properties.find("ipma");
  if (!properties.find("ipco") || !table || table->size() < 8 || (*table)[0]) return false;
  // Other programs turn each picture as its own properties say.
  addOrientation(properties, main, orientation);
  if (const Bytes* references = meta.find("iref"))
    for (const auto& [type, content] : Boxes(*references, 4).all)
      if (type == "thmb") addOrientation(properties, number(content, 0, 2), orientation);
  for (const LXHEIFLink& link : links) {
    addOrientation(properties, link.item, orientation);
    addReference(meta, link);
    addProperty(properties, link.item, auxiliaryType(link.type));
    hide(*meta.find("iinf"), link.item);
  }
  *meta.find("iprp") = properties.joined();
  if (!moveData(*meta.find("iloc"), static_cast<uint32_t>(type->size() + meta.joined().size() - before))) return false;
  *metaBytes = meta.joined();
  file = top.joined();
  return true;
}
