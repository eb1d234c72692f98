/*
 * Determines the processor level once, on the first call, and chooses between two tables of
 * texture functions by that level.
 */
#include <cstdlib>

#include "Quarn/TextureFunctions.h"

int quarnProcessorLevel() {
  static const int level = [] {
    if (__builtin_cpu_supports("x86-64-v4") && !std::getenv("QRN_NARROW_VECTORS")) return 4;
    return __builtin_cpu_supports("x86-64-v3") ? 3 : 0;
  }();
  return level;
}

const QuarnTextureFunctions& quarnTextureFunctions() {
  return quarnProcessorLevel() == 4 ? kQuarnTextureFunctionsV4 : kQuarnTextureFunctionsV3;
}
