#include "Codexa/HEIF/HEIFBoxList.h"

#include <cstddef>

namespace heif {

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

}  // namespace heif
