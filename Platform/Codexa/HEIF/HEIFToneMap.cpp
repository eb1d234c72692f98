/*
 * Adds a derived image item to the boxes of a HEIF file. The first call registers the item in
 * "iinf", "iloc" and "ipma", links it to its two sources in "iref" and groups it with the primary
 * image in a "grpl" box. The offset of its data stays zero until the second call fills it in. That
 * call finds the field by its distance from the end of "iloc", so no entry may be added to "iloc"
 * between the two.
 */
#include "Codexa/HEIF/HEIFToneMap.h"

using namespace heif;

namespace {

// The new item gets the number after the largest one in use: 1, 2 and 5 give 6. The numbers are
// read as the two bytes that follow the version and flags of each "infe" box.
uint32_t addItem(Boxes& meta) {
  Bytes& items = *meta.find("iinf");
  // Version 0 of "iinf" counts its entries in two bytes, later versions in four.
  const size_t countSize = items[0] == 0 ? 2 : 4;
  Boxes list(items, 4 + countSize);
  uint32_t item = 0;
  for (const Box& box : list.all) item = std::max(item, BWBigNumber(box.content, 4, 2));
  item++;
  // Version 2, without flags. The item's number, no protection, its type and the end of an empty
  // name follow.
  Bytes description{2, 0, 0, 0};
  put(description, item, 2);
  put(description, 0, 2);
  put(description, "tmap");
  description.push_back(0);
  list.all.push_back({"infe", std::move(description)});
  set(list.prefix, 4, BWBigNumber(list.prefix, 4, countSize) + 1, countSize);
  items = list.joined();
  return item;
}

// Adds an extent to "iloc", with 4 bytes for the offset and 4 for the length, as libheif writes
// them. The offset is set later.
void addPlace(Bytes& places, uint32_t item, size_t size) {
  // Both sizes share a byte: 0x40 means 4 bytes of base offset and no index. Only version 1 is
  // taken to have an index here.
  const size_t baseSize = places[5] >> 4, indexSize = places[0] == 1 ? places[5] & 15 : 0;
  set(places, 6, BWBigNumber(places, 6, 2) + 1, 2);
  put(places, item, 2);
  put(places, 0, places[0] == 1 ? 4 : 2);  // construction method and data reference: an offset in this file
  put(places, 0, baseSize);
  put(places, 1, 2);
  // Zeros for the extent's index, if there is one, and for the offset that is set later.
  put(places, 0, indexSize + 4);
  put(places, static_cast<uint32_t>(size), 4);
}

void addProperties(Boxes& properties, const LXHEIFMain& main, uint32_t item) {
  Bytes& table = *properties.find("ipma");
  set(table, 4, BWBigNumber(table, 4, 4) + 1, 4);
  put(table, item, 2);
  table.push_back(0);
  // Orientations from 5 swap the sides: 4000 × 3000 with orientation 6 is described as 3000 ×
  // 4000.
  const bool turned = main.orientation >= 5;
  Bytes size(4), depth{0, 0, 0, 0, 3, 10, 10, 10}, color;
  put(size, static_cast<uint32_t>(turned ? main.height : main.width), 4);
  put(size, static_cast<uint32_t>(turned ? main.width : main.height), 4);
  constexpr uint16_t kITU709 = 1, kPQ = 16;
  put(color, "nclx");
  put(color, main.color.primaries == codexa::ColorCode().primaries ? kITU709 : main.color.primaries, 2);
  put(color, kPQ, 2);
  put(color, 0, 2);
  put(color, 0x80, 1);  // full_range_flag
  addProperty(properties, item, {"ispe", size});
  addProperty(properties, item, {"pixi", depth});
  addProperty(properties, item, {"colr", color});
}

}  // namespace

void LXAddHEIFToneMap(Boxes& meta, Boxes& properties, const LXHEIFMain& main, uint32_t gainMap, size_t numbersSize) {
  const uint32_t item = addItem(meta);
  addPlace(*meta.find("iloc"), item, numbersSize);
  addProperties(properties, main, item);
  // Four zero bytes are version 0, whose item numbers have two bytes, as written below.
  if (!meta.find("iref")) meta.all.push_back({"iref", Bytes(4)});
  Bytes madeOf;
  // The order matters: the image to start from comes first, then its gain map.
  for (const uint32_t number : {item, 2u, main.item, gainMap}) put(madeOf, number, 2);
  Boxes references(*meta.find("iref"), 4);
  references.all.push_back({"dimg", madeOf});
  *meta.find("iref") = references.joined();
  // Programs that support tone mapping show the new image in place of the primary one.
  Bytes either(4);
  // The group's number is above every item's, so it can't be mistaken for one. The members stand
  // in order of preference.
  for (const uint32_t number : {item + 1, 2u, item, main.item}) put(either, number, 4);
  Boxes groups(Bytes(), 0);
  groups.all.push_back({"altr", either});
  meta.all.push_back({"grpl", groups.joined()});
}

void LXPlaceHEIFToneMap(Boxes& meta, size_t place) {
  Bytes& places = *meta.find("iloc");
  set(places, places.size() - 8, static_cast<uint32_t>(place), 4);
}
