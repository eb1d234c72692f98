// The names of swizzles, their masks in the kernel language, and what they do to alpha, by number.
#include "graph/nodes/swizzle-node.h"

namespace VL {

// From here on names do not follow the identifier.
static constexpr uint32_t kFirstPacked = 50;
// The position decides the number: entry 0 belongs to swizzle 50, entry 3, "combine_420", to 53,
// and the last one to 88. A name put in the middle would shift all that follow.
static constexpr const char* packedNames[] = {"swizzle_to_rgb10_wide_as_rgba8",
                                              "swizzle_to_rgb10_wide_linear_as_rgba8",
                                              "swizzle_to_argb10_wide_as_rgba16",
                                              "combine_420",
                                              "combine_422",
                                              "combine_444",
                                              "writeSIMD_420",
                                              "writeSIMD_422",
                                              "writeTG_420",
                                              "writeTG_422",
                                              "swizzle_to_4XX_biplanar",
                                              "swizzle_ycc_to_rgb",
                                              "swizzle_to_laaa",
                                              "swizzle_rgba8_to_rgb10",
                                              "swizzle_rgba8_to_a2rgb10",
                                              "swizzle_rgba8_to_a2bgr10",
                                              "swizzle_rgba8_to_rgb10_wide",
                                              "swizzle_rgb10_wide",
                                              "swizzle_bgr10_wide",
                                              "swizzle_to_rgb10_wide",
                                              "swizzle_to_bgr10_wide",
                                              "swizzle_rgba8_to_rgb10_wide_linear",
                                              "swizzle_rgb10_wide_linear",
                                              "swizzle_bgr10_wide_linear",
                                              "swizzle_to_rgb10_wide_linear",
                                              "swizzle_to_bgr10_wide_linear",
                                              "swizzle_to_abgr10_wide",
                                              "swizzle_10of16",
                                              "swizzle_l10",
                                              "swizzle_to_10_of_16",
                                              "swizzle_to_l10_as_r16",
                                              "swizzle_to_rg_as_rgba",
                                              "combine_r_as_rgba",
                                              "combine_l_as_rgba",
                                              "combine_a_as_rgba",
                                              "swizzle_to_r16_as_rgba",
                                              "swizzle_to_l16_as_rgba",
                                              "swizzle_to_a16_as_rgba",
                                              "swizzle_to_la_as_rgba"};

// SwizzleNode adds this name to its kernel hash, so two swizzles with the same name would hash
// alike there.
const char* SwizzlerName(SwizzleType t) {
  // Identity is number 0 and stands outside the list. The macro ignores the number it is given, so
  // the list has to be in the order of the numbers for each name to land at its own index.
  static constexpr const char* names[] = {"swizzle_identity",
#define VL_SWIZZLE(number, name, kernel) "swizzle_" #name,
                                          VL_SWIZZLES(VL_SWIZZLE)
#undef VL_SWIZZLE
  };
  // Has to come first, because neither table is checked when it is indexed.
  if (t >= kSwizzleCount) return "unknown-swizzle";
  // Swizzle 49 still reads the first table; 50 reads entry 0 of the second, and 88 its entry 38.
  return t < kFirstPacked ? names[t] : packedNames[t - kFirstPacked];
}

// "_vl_constants" is a vector whose x is 1 and whose y is 0.
const char* SwizzlerMask(SwizzleType t) {
  // Also indexed by number. The factor keeps or clears each channel, and the sum puts a one where
  // it is wanted: ".rgba * xxxy + yyyx" takes (0.2, 0.4, 0.6, 0.5) times (1, 1, 1, 0) plus (0, 0,
  // 0, 1), which is (0.2, 0.4, 0.6, 1). In the same way ".rrrr * xyyy + yyyx" leaves (r, 0, 0, 1).
  static constexpr const char* masks[] = {nullptr,
                                          ".bgra",
                                          ".abgr",
                                          ".argb",
                                          ".gbra",
                                          ".grab",
                                          ".gbar",
                                          ".aaaa",
                                          ".rrrr",
                                          ".rrrg",
                                          ".rgba * _vl_constants.xxxy + _vl_constants.yyyx",
                                          ".bgra * _vl_constants.xxxy + _vl_constants.yyyx",
                                          ".argb * _vl_constants.xxxy + _vl_constants.yyyx",
                                          ".grab * _vl_constants.xxxy + _vl_constants.yyyx",
                                          ".gbar * _vl_constants.xxxy + _vl_constants.yyyx",
                                          ".abgr * _vl_constants.xxxy + _vl_constants.yyyx",
                                          ".abgr * _vl_constants.yxxx + _vl_constants.xyyy",
                                          ".argb * _vl_constants.yxxx + _vl_constants.xyyy",
                                          ".gbar * _vl_constants.xxyx + _vl_constants.yyxy",
                                          ".grab * _vl_constants.xxyx + _vl_constants.yyxy",
                                          ".rrrr * _vl_constants.yyyx",
                                          ".rrrr * _vl_constants.xxxy + _vl_constants.yyyx",
                                          ".rrrr * _vl_constants.xyyy + _vl_constants.yyyx",
                                          ".aaaa * _vl_constants.xyyy + _vl_constants.yyyx",
                                          ".raaa * _vl_constants.xxyy + _vl_constants.yyyx",
                                          ".rggg * _vl_constants.xxyy + _vl_constants.yyyx",
                                          ".aaaa * _vl_constants.xxxy + _vl_constants.yyyx"};
  // The masks end at 26. Identity gives null as well, so null alone doesn't tell a caller that a
  // kernel is needed.
  return t < std::size(masks) ? masks[t] : nullptr;
}

// The letters agree with the masks: 1 is ".bgra" and keeps alpha, so the answer is Unknown and the
// input decides; 11 adds a one to it, which gives Yes; 2 is ".abgr", whose last channel is red,
// which gives No. No holds even for an opaque input, as the other channel can have any value.
Trilean swizzle_alpha_one(SwizzleType t) {
  // One letter for each swizzle: 1 forces alpha to one, a keeps it, - takes it from another channel.
  static constexpr char alpha[] =
      "aa--a--a--"  // swizzles 0 to 9
      "111111----"  // swizzles 10 to 19
      "-11111111-"  // swizzles 20 to 29
      "-11--1-11-"  // swizzles 30 to 39
      "11111111aa"  // swizzles 40 to 49
      "11a1111111"  // swizzles 50 to 59
      "1aa1aa1111"  // swizzles 60 to 69
      "111111aaaa"  // swizzles 70 to 79
      "a111-11aa";  // swizzles 80 to 88
  // The string has 89 letters for swizzles 0 to 88, and the one more is its closing zero. A
  // swizzle added without a letter stops the build, but a letter in the wrong place doesn't.
  static_assert(sizeof alpha == kSwizzleCount + 1);
  // A number out of range counts as one that keeps alpha, so the answer is left to the input.
  const char c = t < kSwizzleCount ? alpha[t] : 'a';
  return c == '1' ? Trilean::Yes : c == 'a' ? Trilean::Unknown : Trilean::No;
}

}  // namespace VL
