/*
 * Builds the table of names at compile time. Values that the list skips, such as 26, keep the
 * "Unknown" filled in first.
 */
#include "core/type.h"

#include <array>

namespace VL {

static constexpr auto names = [] {
  std::array<const char*, kTypeCount> table;
  table.fill("Unknown");
#define VL_TYPE(value, identifier, name, role) table[value] = name;
  VL_TYPES(VL_TYPE)
#undef VL_TYPE
  return table;
}();

const char* name_for_type(Type t) {
  const auto value = static_cast<uint32_t>(t);
  return names[value < kTypeCount ? value : static_cast<uint32_t>(Type::Unknown)];
}

}  // namespace VL
