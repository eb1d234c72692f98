/*
 * Edits which properties HEIF items have, in parsed copies of the boxes inside "iprp". "ipco"
 * holds the properties, and "ipma" lists for each item their positions there, counted from 1. Both
 * functions find an item's list with numbersOf and swap it with replace. Callers must make sure
 * that both boxes exist and that item IDs in the table have 2 bytes.
 */
#include "Codexa/HEIF/HEIFBoxList.h"

#include <cstddef>

namespace heif {

// Where the "ipma" box has the indices of an item's properties; `end` is 0 if the item has none.
struct Numbers {
  size_t begin = 0, end = 0, size = 1;
};

static Numbers numbersOf(const Bytes& table, uint32_t item) {
  const size_t size = BWBigNumber(table, 3, 1) & 1 ? 2 : 1;
  // Entries follow 4 bytes of version and flags and 4 of count. An entry at 8 with three 1-byte
  // indices has them from 11 up to 14.
  size_t at = 8;
  for (uint32_t entries = BWBigNumber(table, 4, 4); entries > 0 && at + 3 <= table.size(); entries--) {
    const size_t begin = at + 3, end = begin + table[at + 2] * size;
    if (BWBigNumber(table, at, 2) == item && end <= table.size()) return {begin, end, size};
    at = end;
  }
  return {};
}

static void replace(Bytes& table, const Numbers& old, const Bytes& now) {
  // The number of indices is the byte just before them.
  table[old.begin - 1] = static_cast<uint8_t>(now.size() / old.size);
  const auto begin = table.begin();
  const auto at = table.erase(begin + static_cast<ptrdiff_t>(old.begin), begin + static_cast<ptrdiff_t>(old.end));
  table.insert(at, now.begin(), now.end());
}

void addProperty(Boxes& properties, uint32_t item, Box property) {
  Boxes list(*properties.find("ipco"), 0);
  list.all.push_back(std::move(property));
  *properties.find("ipco") = list.joined();

  Bytes& table = *properties.find("ipma");
  const Numbers old = numbersOf(table, item);
  if (!old.end) return;
  Bytes now(table.begin() + static_cast<ptrdiff_t>(old.begin), table.begin() + static_cast<ptrdiff_t>(old.end));
  // The new property's number is the length of the list: the fifth becomes 0x8005, or 0x85 in one
  // byte.
  put(now, static_cast<uint32_t>(list.all.size()) | (old.size == 2 ? 0x8000 : 0x80), old.size);  // marked as essential
  replace(table, old, now);
}

void shareProperties(Boxes& properties, uint32_t from, uint32_t to, std::string_view type) {
  const Boxes list(*properties.find("ipco"), 0);
  Bytes& table = *properties.find("ipma");
  const Numbers shared = numbersOf(table, from), old = numbersOf(table, to);
  if (!shared.end || !old.end) return;
  Bytes now;
  const auto take = [&](const Numbers& numbers, bool ofType) {
    for (size_t at = numbers.begin; at < numbers.end; at += numbers.size) {
      const uint32_t value = BWBigNumber(table, at, numbers.size), index = value & (numbers.size == 2 ? 0x7FFF : 0x7F);
      // Index 0 and indices beyond the list count as another type, so `to` keeps its own and gets
      // none from `from`.
      if ((index > 0 && index <= list.all.size() && list.all[index - 1].type == type) == ofType)
        put(now, value, numbers.size);
    }
  };
  take(old, false);
  take(shared, true);
  replace(table, old, now);
}

}  // namespace heif
