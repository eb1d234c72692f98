#include <algorithm>
#include <cstring>
#include <set>
#include <string_view>
#include <utility>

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

// Calls f with each item, the count of its properties, and a function that gives the number, from 1, of each of them.
template <class F>
void forEachItem(Bytes meta, F f) {
  const Bytes table = find(find(meta, "iprp"), "ipma");
  const size_t itemSize = number(table, 0, 1) ? 4 : 2, indexSize = number(table, 3, 1) & 1 ? 2 : 1;
  size_t at = 8;
  for (uint32_t entries = number(table, 4, 4); entries > 0 && at + itemSize < table.size(); entries--) {
    const uint32_t item = number(table, at, itemSize);
    const size_t count = table[at + itemSize], first = at + itemSize + 1;
    f(item, count,
      [&](size_t i) { return number(table, first + i * indexSize, indexSize) & (indexSize == 2 ? 0x7fff : 0x7f); });
    at = first + count * indexSize;
  }
}

template <class F>
void forEachProperty(Bytes meta, uint32_t item, F f) {
  forEachItem(meta, [&](uint32_t found, size_t count, auto property) {
    for (size_t i = 0; found == item && i < count; i++) f(property(i));
  });
}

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

// The tiles or layers that the item is made of.
std::vector<uint32_t> tilesOf(Bytes meta, uint32_t item) {
  Bytes references = find(meta, "iref");
  const size_t size = number(references, 0, 1) ? 4 : 2;
  std::vector<uint32_t> tiles;
  references = references.subspan(std::min<size_t>(references.size(), 4));
  for (Box box; take(references, box) && tiles.empty();)
    for (size_t i = 0; box.type == "dimg" && number(box.content, 0, size) == item && i < number(box.content, size, 2);
         i++)
      tiles.push_back(number(box.content, size + 2 + i * size, size));
  return tiles;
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
      result.fullRange = number(content, 10, 1) >> 7;
    }
  });
  const auto tiles = tilesOf(meta, item);
  forEachProperty(meta, tiles.empty() ? item : tiles[0], [&](uint32_t index) {
    if (index == 0 || index > properties.size()) return;
    const Box& property = properties[index - 1];
    result.gray |= isGray(property);
    constexpr uint32_t kMain = 1, kMainStill = 3;
    const uint32_t profile = number(property.content, 1, 1) & 31;
    result.beyondMainProfile |= property.type == "hvcC" && profile != kMain && profile != kMainStill;
  });
  constexpr int orientations[2][4] = {{1, 6, 3, 8}, {2, 5, 4, 7}};
  if (told) result.orientation = cropsWhatIsTurned(meta, properties) ? 1 : orientations[mirrored][turns & 3];
  return result;
}

// Calls f with each piece of each item: the item, how many pieces it has, whether they lie in "idat", the place and the
// length.
template <class F>
static void forEachPiece(Bytes meta, F f) {
  const Bytes places = find(meta, "iloc");
  const uint32_t version = number(places, 0, 1), sizes = number(places, 4, 2);
  const size_t idSize = version == 2 ? 4 : 2, offsetSize = sizes >> 12 & 15, lengthSize = sizes >> 8 & 15,
               baseSize = sizes >> 4 & 15, indexSize = version ? sizes & 15 : 0;
  const auto longNumber = [&](size_t at, size_t size) {
    return size < 8 ? number(places, at, size) : uint64_t{number(places, at, 4)} << 32 | number(places, at + 4, 4);
  };
  size_t at = 6 + idSize;
  for (uint32_t entries = number(places, 6, idSize); entries > 0 && at < places.size(); entries--) {
    const uint32_t item = number(places, at, idSize);
    at += idSize;
    const bool inside = version && number(places, at, 2) & 15;
    at += (version ? 2 : 0) + 2;
    const uint64_t base = longNumber(at, baseSize);
    at += baseSize;
    const uint32_t pieces = number(places, at, 2);
    at += 2;
    for (uint32_t i = 0; i < pieces && at < places.size(); i++) {
      f(item, pieces, inside, base + longNumber(at + indexSize, offsetSize),
        longNumber(at + indexSize + offsetSize, lengthSize));
      at += indexSize + offsetSize + lengthSize;
    }
  }
}

// The bytes of an item in one piece, as those of descriptions are.
static Bytes contentOf(Bytes file, Bytes meta, uint32_t item) {
  Bytes content;
  forEachPiece(meta, [&](uint32_t found, uint32_t pieces, bool inside, uint64_t from, uint64_t length) {
    const Bytes in = inside ? find(meta, "idat") : file;
    if (found == item && pieces == 1 && from <= in.size() && length <= in.size() - from)
      content = in.subspan(from, length);
  });
  return content;
}

bool LXHEIFItemsFitTheFile(Bytes file) {
  constexpr uint64_t kAlways = 16 << 20, kMostTimes = 8;
  uint64_t all = 0;
  forEachPiece(metaOf(file), [&](uint32_t, uint32_t, bool, uint64_t, uint64_t length) {
    all += std::min<uint64_t>(length, file.size());
  });
  return all <= std::max(kAlways, kMostTimes * file.size());
}

LXHEIFTiles LXDescribeHEIFTiles(Bytes file, uint32_t item) {
  const Bytes meta = metaOf(file), grid = contentOf(file, meta, item);
  const std::vector<uint32_t> tiles = tilesOf(meta, item);
  const size_t rows = number(grid, 2, 1) + 1, columns = number(grid, 3, 1) + 1, size = number(grid, 1, 1) & 1 ? 4 : 2;
  LXHEIFTiles result;
  if (tiles.empty() || grid.size() != 4 + 2 * size || tiles.size() != rows * columns) return result;
  const std::set<uint32_t> distinct(tiles.begin(), tiles.end());
  result.repeated = tiles.size() - distinct.size();
  const auto properties = propertiesOf(meta);
  const auto sizeOf = [&](uint32_t tile) {
    std::pair<uint32_t, uint32_t> found;
    forEachProperty(meta, tile, [&](uint32_t index) {
      if (index > 0 && index <= properties.size() && properties[index - 1].type == "ispe")
        found = {number(properties[index - 1].content, 4, 4), number(properties[index - 1].content, 8, 4)};
    });
    return found;
  };
  const auto [width, height] = sizeOf(tiles[0]);
  const auto fits = [](uint64_t tile, size_t count, uint64_t whole) {
    return tile * (count - 1) < whole && whole <= tile * count;
  };
  result.areApart = fits(width, columns, number(grid, 4, size)) && fits(height, rows, number(grid, 4 + size, size)) &&
                    std::ranges::all_of(distinct, [&](uint32_t t) { return sizeOf(t) == std::pair(width, height); });
  return result;
}

// A picture derived from two others, the main one and the map.
LXHEIFGainMap LXFindHEIFGainMap(Bytes file) {
  const Bytes meta = metaOf(file), primary = find(meta, "pitm"), references = find(meta, "iref");
  const uint32_t main = number(primary, 4, number(primary, 0, 1) ? 4 : 2);
  const size_t size = number(references, 0, 1) ? 4 : 2;
  Bytes items = find(meta, "iinf");
  items = items.subspan(std::min<size_t>(items.size(), number(items, 0, 1) ? 8 : 6));
  for (Box item; take(items, item);) {
    const size_t idSize = number(item.content, 0, 1) == 3 ? 4 : 2;
    if (number(item.content, 6 + idSize, 4) != 0x746d6170) continue;  // "tmap"
    const uint32_t id = number(item.content, 4, idSize);
    Bytes rest = references.subspan(std::min<size_t>(references.size(), 4));
    for (Box box; take(rest, box);)
      if (box.type == "dimg" && number(box.content, 0, size) == id && number(box.content, size, 2) == 2 &&
          number(box.content, size + 2, size) == main) {
        const Bytes numbers = contentOf(file, meta, id);
        return {number(box.content, 2 * size + 2, size), {numbers.begin(), numbers.end()}};
      }
  }
  return {};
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
