// Boxes taken apart, to be changed and joined again. Internal to Codexa.
#pragma once
#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "Basework/Formats/BigEndian.h"

namespace heif {

using Bytes = std::vector<uint8_t>;

inline void set(Bytes& b, size_t at, uint32_t value, size_t size) {
  for (size_t i = 0; i < size && at + i < b.size(); i++) b[at + i] = static_cast<uint8_t>(value >> 8 * (size - 1 - i));
}
inline void put(Bytes& b, uint32_t value, size_t size) {
  b.resize(b.size() + size);
  set(b, b.size() - size, value, size);
}
inline void put(Bytes& b, std::string_view text) { b.insert(b.end(), text.begin(), text.end()); }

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
      const size_t size = BWBigNumber(b, at, 4);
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

// Adds a property for one item. `properties` are the boxes inside "iprp".
void addProperty(Boxes& properties, uint32_t item, Box property);
// Gives the item `to` the properties of this type that the item `from` has, in place of its own.
void shareProperties(Boxes& properties, uint32_t from, uint32_t to, std::string_view type);

}  // namespace heif
