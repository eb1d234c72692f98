#include "kernel/argument-bytes.h"

#include <algorithm>
#include <cstring>

namespace VL {

size_t copy_argument(const Vector& v, KernelArgumentType type, void* to) {
  const auto copy = [to](const auto* values, size_t count) {
    std::memcpy(to, values, count * sizeof *values);
    return count * sizeof *values;
  };
  // Limits the count to the numbers that the argument takes, because the next argument lies right behind it.
  const auto taken = [type](KernelArgumentType one, size_t given) {
    return type >= one && type < one + 4 ? std::min<size_t>(given, static_cast<size_t>(type - one) + 1) : given;
  };
  if (type >= kArgument_int && type <= kArgument_uint4)
    return copy(v.whole, static_cast<size_t>(type - kArgument_int) % 4 + 1);
  if (type >= kArgument_half && type <= kArgument_half4x4) {
    uint16_t halves[16];
    return copy(halves, taken(kArgument_half, v.copy_to(halves)));
  }
  float floats[16];
  return copy(floats, taken(kArgument_float, v.copy_to(floats)));
}

}  // namespace VL
