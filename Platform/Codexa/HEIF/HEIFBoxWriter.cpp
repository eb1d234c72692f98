/*
 * Completes a file that libheif has written, with orientations, auxiliary references and a
 * tone-mapped item. Boxes are copied out from the outside in (file, "meta", "iprp"), changed, and
 * joined again from the inside out. Since "ftyp" and "meta" change their lengths, the offsets of
 * the image data are moved by the difference. The metadata of a gain map goes into a new "mdat" at
 * the end, which moves nothing else. The file is replaced as the last step, so an earlier return
 * leaves it as it was.
 */
#include <algorithm>

#include "Codexa/HEIF/HEIFBoxList.h"
#include "Codexa/HEIF/HEIFBoxes.h"
#include "Codexa/HEIF/HEIFToneMap.h"

namespace {

using namespace heif;

void addReference(Boxes& meta, const LXHEIFLink& link) {
  if (!meta.find("iref")) meta.all.push_back({"iref", Bytes(4)});
  Bytes& references = *meta.find("iref");
  // The length: 8 bytes of header, then 2 each for the item that refers, the count and the target.
  put(references, 14, 4);
  put(references, "auxl");
  put(references, link.item, 2);
  put(references, 1, 2);
  put(references, link.master, 2);
}

Box auxiliaryType(const LXHEIFLink& link) {
  Box box{"auxC", Bytes(4)};
  put(box.content, link.type);
  // The type is text that ends with a zero; `more` begins after it.
  box.content.push_back(0);
  box.content.insert(box.content.end(), link.more.begin(), link.more.end());
  return box;
}

// Adds an Exif orientation: "irot" has quarter turns to the left, then "imir" exchanges left and right.
void addOrientation(Boxes& properties, uint32_t item, int orientation) {
  // By Exif number. 6 has to be turned once to the right, which is 3 to the left; 5 is the same
  // and then mirrored.
  constexpr uint8_t turns[] = {0, 0, 0, 2, 2, 3, 3, 1, 1};
  if (orientation < 2 || orientation > 8) return;
  // The turn must be added before the mirroring, since readers apply properties in the order of
  // the list.
  if (turns[orientation]) addProperty(properties, item, {"irot", {turns[orientation]}});
  if (orientation == 2 || orientation == 4 || orientation == 5 || orientation == 7)
    addProperty(properties, item, {"imir", {1}});
}

// Hides an item, so that viewers don't show it as an image of its own.
void hide(Bytes& items, uint32_t item) {
  // Before the entries are 4 bytes of version and flags, and a count of 2 bytes in version 0, else
  // of 4.
  Boxes list(items, items[0] == 0 ? 6 : 8);
  for (auto& [type, content] : list.all)
    if (content.size() > 6 && content[0] == 2 && BWBigNumber(content, 4, 2) == item) content[3] |= 1;
  items = list.joined();
}

// Corrects the brands. libheif repeats them for each image, which some programs can't read, and always
// writes that of the Main profile.
void nameBrands(Bytes& type, bool beyondMainProfile) {
  constexpr size_t kFirst = 8, kBrand = 4;
  for (size_t at = 0; beyondMainProfile && at + kBrand <= type.size(); at += kBrand)
    if (std::equal(type.begin() + at, type.begin() + at + kBrand, "heic")) type[at + 3] = 'x';
  // Starts after the main brand and the minor version. `later` stays where it is after an erasure,
  // because the next brand has moved there: "mif1", "heic", "mif1" becomes "mif1", "heic".
  // Renaming comes first, so that brands which it made equal are found too.
  for (size_t at = kFirst; at + kBrand <= type.size(); at += kBrand)
    for (size_t later = at + kBrand; later + kBrand <= type.size();)
      if (BWBigNumber(type, later, kBrand) == BWBigNumber(type, at, kBrand))
        type.erase(type.begin() + later, type.begin() + later + kBrand);
      else
        later += kBrand;
}

// Adds `by` to the offsets of the images' data, which have moved. Returns false if the box isn't as libheif writes it.
bool moveData(Bytes& places, uint32_t by) {
  const int version = places[0];
  const size_t offsetSize = places[4] >> 4, lengthSize = places[4] & 15, baseSize = places[5] >> 4;
  const size_t indexSize = version == 1 ? places[5] & 15 : 0;
  if (version > 1 || offsetSize != 4 || (baseSize != 0 && baseSize != 4)) return false;
  size_t at = 8;
  for (uint32_t items = BWBigNumber(places, 6, 2); items > 0; items--) {
    // Method 0 counts from the start of the file. Others, such as offsets into "idat", don't
    // change when the file's data moves.
    const uint32_t method = version == 1 ? BWBigNumber(places, at + 2, 2) & 15 : 0;
    at += version == 1 ? 6 : 4;
    const size_t base = at;
    at += baseSize;
    // Offsets of the parts are added to the base, so either the base or the parts are moved.
    // Changing both would move the data twice.
    const bool hasBase = BWBigNumber(places, base, baseSize) != 0;
    if (method == 0 && hasBase) set(places, base, BWBigNumber(places, base, 4) + by, 4);
    const uint32_t parts = BWBigNumber(places, at, 2);
    at += 2;
    for (uint32_t i = 0; i < parts; i++) {
      at += indexSize;
      if (method == 0 && !hasBase) set(places, at, BWBigNumber(places, at, 4) + by, 4);
      at += offsetSize + lengthSize;
    }
  }
  // A count that leads beyond the end shows here, as `set` writes nothing there.
  return at <= places.size();
}

}  // namespace

bool LXCompleteHEIFFile(std::vector<uint8_t>& file, const LXHEIFMain& main, std::span<const LXHEIFLink> links) {
  Boxes top(file, 0);
  // These pointers hold until a box is added to `top`, which is why "mdat" is added after their
  // last use.
  Bytes* metaBytes = top.find("meta");
  Bytes* type = top.find("ftyp");
  if (!top.good || !metaBytes || !type) return false;
  const size_t before = type->size() + metaBytes->size();
  const bool beyondMainProfile = LXDescribeHEIFItem(file, main.item).beyondMainProfile;
  nameBrands(*type, beyondMainProfile);
  Boxes meta(*metaBytes, 4);
  if (!meta.good || !meta.find("iprp")) return false;
  // `hide` and `moveData` read the first bytes without asking for the size.
  for (const char* table : {"iinf", "iloc"})
    if (!meta.find(table) || meta.find(table)->size() < 8) return false;
  // Version 0 has IDs of 2 bytes, as `addReference` writes them. The same goes for "ipma" below.
  if (const Bytes* references = meta.find("iref"); references && (references->empty() || (*references)[0]))
    return false;
  Boxes properties(*meta.find("iprp"), 0);
  const Bytes* table = properties.find("ipma");
  if (!properties.find("ipco") || !table || table->size() < 8 || (*table)[0]) return false;
  // Thumbnails and auxiliary images get the orientation too, because other programs apply each image's own.
  addOrientation(properties, main.item, main.orientation);
  if (const Bytes* references = meta.find("iref"))
    for (const auto& [type, content] : Boxes(*references, 4).all)
      if (type == "thmb") {
        const uint32_t small = BWBigNumber(content, 0, 2);
        addOrientation(properties, small, main.orientation);
        shareProperties(properties, main.item, small, "colr");  // libheif writes no colours for thumbnails
      }
  Bytes numbers;
  for (const LXHEIFLink& link : links) {
    addOrientation(properties, link.item, main.orientation);
    addReference(meta, link);
    addProperty(properties, link.item, auxiliaryType(link));
    hide(*meta.find("iinf"), link.item);
    // The first gain map with metadata gets the tone-mapped item; further ones are just auxiliary
    // images.
    if (link.gainMap.empty() || !numbers.empty()) continue;
    numbers = link.gainMap;
    LXAddHEIFToneMap(meta, properties, main, link.item, numbers.size());
    put(*type, "tmap");
  }
  *meta.find("iprp") = properties.joined();
  // Comes after the changes that alter a length. The difference may be negative: 8 bytes less are
  // 0xFFFFFFF8, and adding that wraps around to the right offset.
  if (!moveData(*meta.find("iloc"), static_cast<uint32_t>(type->size() + meta.joined().size() - before))) return false;
  *metaBytes = meta.joined();
  if (!numbers.empty()) {
    // Starts with the header of the new "mdat". If the other boxes have 10524 bytes with their
    // headers, the metadata begins at 10532, which is what LXPlaceHEIFToneMap gets.
    size_t end = 8 + numbers.size();
    for (const Box& box : top.all) end += 8 + box.content.size();
    LXPlaceHEIFToneMap(meta, end - numbers.size());
    *metaBytes = meta.joined();
    top.all.push_back({"mdat", numbers});
  }
  file = top.joined();
  return true;
}
