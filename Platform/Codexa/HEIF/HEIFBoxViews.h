// Reads the boxes of a HEIF file in place, and the references between its items. Damaged parts read as zeroes or as
// empty. Internal to Codexa.
#pragma once
#include <algorithm>
#include <cstdint>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "Basework/Formats/BigEndian.h"

namespace heif::views {

using Bytes = std::span<const uint8_t>;

struct Box {
  std::string_view type;
  Bytes content;
};

// Removes the first box from `rest`. Returns false at the end, and if the bytes are no box.
inline bool take(Bytes& rest, Box& box) {
  if (rest.size() < 8) return false;
  size_t size = BWBigNumber(rest, 0, 4), header = 8;
  if (size == 0) size = rest.size();
  if (size == 1 && rest.size() >= 16) {
    size = uint64_t{BWBigNumber(rest, 8, 4)} << 32 | BWBigNumber(rest, 12, 4);
    header = 16;
  }
  if (size < header || size > rest.size()) return false;
  box = {{reinterpret_cast<const char*>(rest.data()) + 4, 4}, rest.subspan(header, size - header)};
  rest = rest.subspan(size);
  return true;
}

inline Bytes find(Bytes among, std::string_view type) {
  for (Box box; take(among, box);)
    if (box.type == type) return box.content;
  return {};
}

// The boxes inside `meta`, which has a version and flags of its own before them.
inline Bytes metaOf(Bytes file) {
  const Bytes meta = find(file, "meta");
  return meta.size() < 4 ? Bytes() : meta.subspan(4);
}

inline std::vector<Box> propertiesOf(Bytes meta) {
  std::vector<Box> all;
  Bytes rest = find(find(meta, "iprp"), "ipco");
  for (Box box; take(rest, box);) all.push_back(box);
  return all;
}

inline uint32_t mainItemOf(Bytes meta) {
  const Bytes primary = find(meta, "pitm");
  return BWBigNumber(primary, 4, BWBigNumber(primary, 0, 1) ? 4 : 2);
}

// Calls f with each item and its type.
template <class F>
void forEachType(Bytes meta, F f) {
  Bytes items = find(meta, "iinf");
  const size_t countSize = BWBigNumber(items, 0, 1) ? 4 : 2;
  uint32_t left = BWBigNumber(items, 4, countSize);
  items = items.subspan(std::min(items.size(), 4 + countSize));
  for (Box item; left > 0 && take(items, item); left--) {
    const uint32_t version = BWBigNumber(item.content, 0, 1);
    const size_t idSize = version > 2 ? 4 : 2, type = 6 + idSize;
    if (item.type != "infe" || version < 2 || item.content.size() < type + 4) continue;
    const std::string_view told(reinterpret_cast<const char*>(&item.content[type]), item.content.size() - type);
    f(BWBigNumber(item.content, 4, idSize), told.substr(0, 4), told.substr(4));
  }
}

// Calls f with the type of each reference, the item that refers, the number of items that it refers to, and a
// function that returns each of these.
template <class F>
void forEachReference(Bytes meta, F f) {
  Bytes references = find(meta, "iref");
  const size_t size = BWBigNumber(references, 0, 1) ? 4 : 2, first = size + 2;
  references = references.subspan(std::min<size_t>(references.size(), 4));
  for (Box box; take(references, box);) {
    const size_t most = (std::max(box.content.size(), first) - first) / size;
    f(box.type, BWBigNumber(box.content, 0, size), std::min<size_t>(BWBigNumber(box.content, size, 2), most),
      [&](size_t i) { return BWBigNumber(box.content, first + i * size, size); });
  }
}

// Whether libheif can decode an item of this type as an image.
inline bool isPicture(std::string_view type) {
  constexpr std::string_view all[] = {"hvc1", "av01", "vvc1", "grid", "iden", "iovl"};
  return std::ranges::find(all, type) != std::end(all);
}

// Returns the index of an item's i-th property in "ipco", counted from 1.
struct PropertyNumbers {
  Bytes table;
  size_t first, size;
  uint32_t operator()(size_t i) const {
    const uint32_t essential = size == 2 ? 0x8000 : 0x80;  // a flag in the topmost bit
    return BWBigNumber(table, first + i * size, size) & (essential - 1);
  }
};

// Calls f with each item, the number of its properties, and their indices.
template <class F>
void forEachItem(Bytes meta, F f) {
  Bytes rest = find(meta, "iprp");
  for (Box box; take(rest, box);) {
    if (box.type != "ipma") continue;  // there may be several
    const Bytes table = box.content;
    const size_t itemSize = BWBigNumber(table, 0, 1) ? 4 : 2, indexSize = BWBigNumber(table, 3, 1) & 1 ? 2 : 1;
    size_t at = 8;
    for (uint32_t entries = BWBigNumber(table, 4, 4); entries > 0 && at + itemSize < table.size(); entries--) {
      const uint32_t item = BWBigNumber(table, at, itemSize);
      const size_t count = table[at + itemSize], first = at + itemSize + 1;
      f(item, count, PropertyNumbers{table, first, indexSize});
      at = first + count * indexSize;
    }
  }
}

// Calls f with each extent of each item: the item, how many extents it has, whether they are in
// "idat", the offset and the length.
template <class F>
void forEachPiece(Bytes meta, F f) {
  const Bytes places = find(meta, "iloc");
  const uint32_t version = BWBigNumber(places, 0, 1), sizes = BWBigNumber(places, 4, 2);
  const size_t idSize = version == 2 ? 4 : 2, offsetSize = sizes >> 12 & 15, lengthSize = sizes >> 8 & 15,
               baseSize = sizes >> 4 & 15, indexSize = version ? sizes & 15 : 0;
  const auto longNumber = [&](size_t at, size_t size) {
    return size < 8 ? BWBigNumber(places, at, size)
                    : uint64_t{BWBigNumber(places, at, 4)} << 32 | BWBigNumber(places, at + 4, 4);
  };
  size_t at = 6 + idSize;
  for (uint32_t entries = BWBigNumber(places, 6, idSize); entries > 0 && at < places.size(); entries--) {
    const uint32_t item = BWBigNumber(places, at, idSize);
    at += idSize;
    const bool inside = version && BWBigNumber(places, at, 2) & 15;
    at += (version ? 2 : 0) + 2;
    const uint64_t base = longNumber(at, baseSize);
    at += baseSize;
    const size_t pieceSize = indexSize + offsetSize + lengthSize;
    // If extents take no bytes in the table, they are all the same, and one is enough.
    const uint32_t pieces = std::min(BWBigNumber(places, at, 2), pieceSize ? UINT32_MAX : 1);
    at += 2;
    for (uint32_t i = 0; i < pieces && at < places.size(); i++) {
      f(item, pieces, inside, base + longNumber(at + indexSize, offsetSize),
        longNumber(at + indexSize + offsetSize, lengthSize));
      at += pieceSize;
    }
  }
}

// The bytes of an item with a single extent, as descriptions and metadata have; otherwise empty.
inline Bytes contentOf(Bytes file, Bytes meta, uint32_t item) {
  const Bytes data = find(meta, "idat");
  Bytes content;
  bool isFirst = true;  // libheif uses the item's first entry
  forEachPiece(meta, [&](uint32_t found, uint32_t pieces, bool inside, uint64_t from, uint64_t length) {
    const Bytes in = inside ? data : file;
    if (found == item && std::exchange(isFirst, false) && pieces == 1 && from <= in.size() &&
        length <= in.size() - from)
      content = in.subspan(from, length);
  });
  return content;
}

// The tiles or layers that the item is made of.
inline std::vector<uint32_t> tilesOf(Bytes meta, uint32_t item) {
  std::vector<uint32_t> tiles;
  forEachReference(meta, [&](std::string_view type, uint32_t from, size_t count, auto target) {
    if (type != "dimg" || from != item || !tiles.empty()) return;
    for (size_t i = 0; i < count; i++) tiles.push_back(target(i));
  });
  return tiles;
}

}  // namespace heif::views
