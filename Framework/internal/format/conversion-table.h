// One row for each pixel conversion that runs before a source is read: number, name, the format it takes, the format it
// makes, whether the result's alpha is one.
#pragma once

// clang-format off
#define VL_CONVERSIONS(X) \
  X(0, identity, Nil, Nil, false) \
  X(1, rgb8_to_rgba8, RGB8, RGBA8, true) \
  X(2, rgb16_to_rgba16, RGB16, RGBA16, true) \
  X(3, rgbh_to_rgbah, RGBh, RGBAh, true) \
  X(4, rgbf_to_rgbaf, RGBf, RGBAf, true) \
  X(5, rgbah_to_rgba16, RGBAh, RGBA16, false) \
  X(6, rgba16_to_rgbah, RGBA16, RGBAh, false) \
  X(7, rgbah_to_rgbaf, RGBAh, RGBAf, false) \
  X(8, rgbaf_to_rgbah, RGBAf, RGBAh, false) \
  X(9, rgb16_to_rgbah, RGB16, RGBAh, true) \
  X(10, rgbf_to_rgbah, RGBf, RGBAh, true) \
  X(11, r8_to_rh, R8, Rh, true) \
  X(12, rh_to_r8, Rh, R8, true) \
  X(13, r8_to_rf, R8, Rf, true) \
  X(14, rf_to_r8, Rf, R8, true) \
  X(15, rh_to_rf, Rh, Rf, true) \
  X(16, rf_to_rh, Rf, Rh, true) \
  X(17, r10p_to_rh, R10p, Rh, true) \
  X(18, rg10p_to_rgh, RG10p, RGh, true) \
  X(19, rg8_to_rgh, RG8, RGh, true) \
  X(20, rgh_to_rg8, RGh, RG8, true) \
  X(21, rg8_to_rgf, RG8, RGf, true) \
  X(22, rgf_to_rg8, RGf, RG8, true) \
  X(23, rgh_to_rgf, RGh, RGf, true) \
  X(24, rgf_to_rgh, RGf, RGh, true) \
  X(25, rgbah_to_rh, RGBAh, Rh, true) \
  X(26, rh_to_rgbah, Rh, RGBAh, true) \
  X(27, rgbaf_to_rf, RGBAf, Rf, true) \
  X(28, rf_to_rgbaf, Rf, RGBAf, true) \
  X(29, YCYC_to_YCC1, YCbYCr8, RGBA8, true) \
  X(30, CYCY_to_YCC1, CbYCrY8, RGBA8, true) \
  X(31, 420f10_to_YCC1fh, YCC420f10, RGBAh, true) \
  X(32, 420v10_to_YCC1vh, YCC420v10, RGBAh, true) \
  X(33, 422f10_to_YCC1fh, YCC422f10, RGBAh, true) \
  X(34, 422v10_to_YCC1vh, YCC422v10, RGBAh, true) \
  X(35, 444f10_to_YCC1fh, YCC444f10, RGBAh, true) \
  X(36, 444v10_to_YCC1vh, YCC444v10, RGBAh, true) \
  X(37, 420f12_to_YCC1fh, YCC420f12, RGBAh, true) \
  X(38, 420v12_to_YCC1vh, YCC420v12, RGBAh, true) \
  X(39, 422f12_to_YCC1fh, YCC422f12, RGBAh, true) \
  X(40, 422v12_to_YCC1vh, YCC422v12, RGBAh, true) \
  X(41, 444f12_to_YCC1fh, YCC444f12, RGBAh, true) \
  X(42, 444v12_to_YCC1vh, YCC444v12, RGBAh, true) \
  X(43, 420f16_to_YCC1fh, YCC420f16, RGBAh, true) \
  X(44, 420v16_to_YCC1vh, YCC420v16, RGBAh, true) \
  X(45, 422f16_to_YCC1fh, YCC422f16, RGBAh, true) \
  X(46, 422v16_to_YCC1vh, YCC422v16, RGBAh, true) \
  X(47, 444f16_to_YCC1fh, YCC444f16, RGBAh, true) \
  X(48, 444v16_to_YCC1vh, YCC444v16, RGBAh, true) \
  X(49, 420f10p_to_YCC1fh, YCC420f10Packed, RGBAh, true) \
  X(50, 420v10p_to_YCC1vh, YCC420v10Packed, RGBAh, true) \
  X(51, 422f10p_to_YCC1fh, YCC422f10Packed, RGBAh, true) \
  X(52, 422v10p_to_YCC1vh, YCC422v10Packed, RGBAh, true) \
  X(53, 444f10p_to_YCC1fh, YCC444f10Packed, RGBAh, true) \
  X(54, 444v10p_to_YCC1vh, YCC444v10Packed, RGBAh, true)
// clang-format on
