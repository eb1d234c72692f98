// What a context reads or writes instead of a format that it doesn't support. The first row with a supported
// substitute is used.
#pragma once

// clang-format off
// Format, substitute, swizzle after reading, conversion before reading.
#define VL_INPUT_SUBSTITUTES(X) \
  X(A8, R8, 000r, identity) \
  X(A8, L8, 000r, identity) \
  X(I8, R8, rrrr, identity) \
  X(I8, L8, rrrr, identity) \
  X(L8, R8, rrr1, identity) \
  X(L8, A8, aaa1, identity) \
  X(L8, I8, rrr1, identity) \
  X(LA8, RG8, rrrg, identity) \
  X(R8, L8, r001, identity) \
  X(R8, A8, a001, identity) \
  X(R8, I8, r001, identity) \
  X(RG8, LA8, ra01, identity) \
  X(RGB8, RGBA8, identity, rgb8_to_rgba8) \
  X(RGBA8, BGRA8, bgra, identity) \
  X(ARGB8, BGRA8, grab, identity) \
  X(ARGB8, RGBA8, gbar, identity) \
  X(BGRA8, RGBA8, bgra, identity) \
  X(ABGR8, BGRA8, argb, identity) \
  X(ABGR8, RGBA8, abgr, identity) \
  X(RGBX8, RGBA8, rgb1, identity) \
  X(RGBX8, BGRA8, bgr1, identity) \
  X(XRGB8, ARGB8, rgb1, identity) \
  X(XRGB8, BGRA8, gra1, identity) \
  X(XRGB8, RGBA8, gba1, identity) \
  X(BGRX8, BGRA8, rgb1, identity) \
  X(BGRX8, RGBA8, bgr1, identity) \
  X(XBGR8, ABGR8, rgb1, identity) \
  X(XBGR8, BGRA8, arg1, identity) \
  X(XBGR8, RGBA8, abg1, identity) \
  X(CbYCrY8f, RGBA8, identity, CYCY_to_YCC1) \
  X(YCbYCr8f, RGBA8, identity, YCYC_to_YCC1) \
  X(CbYCrY8, RGBA8, identity, CYCY_to_YCC1) \
  X(YCbYCr8, RGBA8, identity, YCYC_to_YCC1) \
  X(AYCbCr8, ARGB8, identity, identity) \
  X(AYCbCr8, BGRA8, grab, identity) \
  X(AYCbCr8, RGBA8, gbar, identity) \
  X(L10, R10, rrr1, identity) \
  X(L10, R16, l10, identity) \
  X(L10, RG8, rg_to_ll1, identity) \
  X(R10, R16, 10of16, identity) \
  X(R10, RG8, rg_to_rr1, identity) \
  X(RG10, RG16, 10of16, identity) \
  X(RG10, RGBA8, rgba_to_rrgg1, identity) \
  X(RGB10, A2RGB10, rgb1, identity) \
  X(RGB10, A2BGR10, bgr1, identity) \
  X(RGB10, RGBA8, swizzle_rgba8_to_rgb10, identity) \
  X(A2RGB10, A2BGR10, bgra, identity) \
  X(A2RGB10, RGBA8, swizzle_rgba8_to_a2rgb10, identity) \
  X(A2BGR10, A2RGB10, bgra, identity) \
  X(A2BGR10, RGBA8, swizzle_rgba8_to_a2bgr10, identity) \
  X(R10p, Rh, identity, r10p_to_rh) \
  X(RG10p, RGh, identity, rg10p_to_rgh) \
  X(A16, R16, 000r, identity) \
  X(A16, L16, 000r, identity) \
  X(A16, RG8, rg_to_a, identity) \
  X(A16, LA8, la_to_a, identity) \
  X(I16, R16, rrrr, identity) \
  X(I16, L16, rrrr, identity) \
  X(I16, RG8, rg_to_i, identity) \
  X(I16, LA8, la_to_i, identity) \
  X(L16, R16, rrr1, identity) \
  X(L16, A16, aaa1, identity) \
  X(L16, I16, rrr1, identity) \
  X(L16, RG8, rg_to_ll1, identity) \
  X(L16, LA8, la_to_ll1, identity) \
  X(LA16, RG16, rrrg, identity) \
  X(LA16, RGBA8, rgba_to_llaa, identity) \
  X(R16, L16, r001, identity) \
  X(R16, A16, a001, identity) \
  X(R16, I16, r001, identity) \
  X(R16, RG8, rg_to_rr1, identity) \
  X(R16, LA8, la_to_rr1, identity) \
  X(RG16, LA16, ra01, identity) \
  X(RG16, RGBA8, rgba_to_rrgg1, identity) \
  X(RGB16, RGBA16, identity, rgb16_to_rgba16) \
  X(RGB16, RGBAh, identity, rgb16_to_rgbah) \
  X(RGBA16, RGBAh, identity, rgba16_to_rgbah) \
  X(ARGB16, RGBA16, gbar, identity) \
  X(ARGB16, RGBAh, gbar, rgba16_to_rgbah) \
  X(RGBX16, RGBA16, rgb1, identity) \
  X(RGBX16, RGBAh, rgb1, rgba16_to_rgbah) \
  X(Ah, Rh, 000r, identity) \
  X(Ah, Lh, 000r, identity) \
  X(Ah, Ih, 000r, identity) \
  X(Ih, Rh, rrrr, identity) \
  X(Ih, Lh, rrrr, identity) \
  X(Lh, Rh, rrr1, identity) \
  X(Lh, Ah, aaa1, identity) \
  X(Lh, Ih, rrr1, identity) \
  X(LAh, RGh, rrrg, identity) \
  X(LAh, RGf, rrrg, rgh_to_rgf) \
  X(Rh, Lh, r001, identity) \
  X(Rh, Ah, a001, identity) \
  X(Rh, Ih, r001, identity) \
  X(RGh, LAh, ra01, identity) \
  X(RGh, RGf, identity, rgh_to_rgf) \
  X(RGBh, RGBAh, identity, rgbh_to_rgbah) \
  X(RGBXh, RGBAh, rgb1, identity) \
  X(Af, Rf, 000r, identity) \
  X(Af, Lf, 000r, identity) \
  X(If, Rf, rrrr, identity) \
  X(If, Lf, rrrr, identity) \
  X(Lf, Rf, rrr1, identity) \
  X(Lf, Af, aaa1, identity) \
  X(Lf, If, rrr1, identity) \
  X(LAf, RGf, rrrg, identity) \
  X(Rf, Lf, r001, identity) \
  X(Rf, Af, a001, identity) \
  X(Rf, If, r001, identity) \
  X(RGf, LAf, ra01, identity) \
  X(RGBf, RGBAf, identity, rgbf_to_rgbaf) \
  X(RGBf, RGBAh, rgb1, rgbf_to_rgbah) \
  X(RGBAf, RGBAh, identity, rgbaf_to_rgbah) \
  X(ARGBf, RGBAf, gbar, identity) \
  X(ARGBf, RGBAh, gbar, rgbaf_to_rgbah) \
  X(RGBXf, RGBAf, rgb1, identity) \
  X(RGBXf, RGBAh, rgb1, rgbaf_to_rgbah) \
  X(RGB10WideGamut, A2BGR10, bgr10wide, identity) \
  X(RGB10WideGamut, A2RGB10, rgb10wide, identity) \
  X(RGB10WideGamut, RGBA8, swizzle_rgba8_to_rgb10_wide, identity) \
  X(ARGB10WideGamut, RGBA16, argb10wide, identity) \
  X(ARGB10WideGamut, RGBAh, argb10wide, rgba16_to_rgbah) \
  X(RGB10WideLinear, A2BGR10, bgr10widelinear, identity) \
  X(RGB10WideLinear, A2RGB10, rgb10widelinear, identity) \
  X(RGB10WideLinear, RGBA8, swizzle_rgba8_to_rgb10widelinear, identity) \
  X(L12, R12, rrr1, identity) \
  X(L12, R16, rrr1, identity) \
  X(L12, RG8, rg_to_ll1, identity) \
  X(R12, R16, identity, identity) \
  X(R12, RG8, rg_to_rr1, identity) \
  X(RG12, RG16, identity, identity) \
  X(RG12, RGBA8, rgba_to_rrgg1, identity)

// Format, substitute, swizzle before writing, how many pixels one written pixel holds, compute feature that is needed.
#define VL_OUTPUT_SUBSTITUTES(X) \
  X(A8, R8, aaaa, 1, 0) \
  X(A8, L8, aaa1, 1, 0) \
  X(A8, I8, aaaa, 1, 0) \
  X(A8, RGBA8, combine_a, 4, 0) \
  X(L8, R8, swizzle_to_laaa, 1, 0) \
  X(L8, I8, swizzle_to_laaa, 1, 0) \
  X(L8, RGBA8, combine_gray, 4, 0) \
  X(LA8, RG8, swizzle_to_laaa, 1, 0) \
  X(LA8, RGBA8, combine_la, 2, 0) \
  X(R8, L8, rrr1, 1, 0) \
  X(R8, I8, rrrr, 1, 0) \
  X(R8, RGBA8, combine_r, 4, 0) \
  X(RG8, RGBA8, combine_rg, 2, 0) \
  X(RGB8, R8, to_rgb_as_r, 1, 1) \
  X(RGBA8, BGRA8, bgra, 1, 0) \
  X(ARGB8, RGBA8, argb, 1, 0) \
  X(ARGB8, BGRA8, grab, 1, 0) \
  X(BGRA8, RGBA8, bgra, 1, 0) \
  X(ABGR8, RGBA8, abgr, 1, 0) \
  X(ABGR8, BGRA8, gbar, 1, 0) \
  X(RGBX8, RGBA8, rgb1, 1, 0) \
  X(RGBX8, BGRA8, bgr1, 1, 0) \
  X(XRGB8, ARGB8, rgb1, 1, 0) \
  X(XRGB8, RGBA8, 1rgb, 1, 0) \
  X(XRGB8, BGRA8, gr1b, 1, 0) \
  X(BGRX8, BGRA8, rgb1, 1, 0) \
  X(BGRX8, RGBA8, bgr1, 1, 0) \
  X(XBGR8, ABGR8, rgb1, 1, 0) \
  X(XBGR8, RGBA8, 1bgr, 1, 0) \
  X(XBGR8, BGRA8, gb1r, 1, 0) \
  X(AYCbCr8, ARGB8, identity, 1, 0) \
  X(AYCbCr8, RGBA8, argb, 1, 0) \
  X(AYCbCr8, BGRA8, grab, 1, 0) \
  X(L10, R10, swizzle_to_laaa, 1, 0) \
  X(L10, R16, to_l10_as_r16, 1, 0) \
  X(L10, RG8, to_l16_as_rg8, 1, 0) \
  X(L10, RGBA8, combine_l16, 2, 0) \
  X(R10, R16, to_10of16, 1, 0) \
  X(R10, RG8, to_r16_as_rg8, 1, 0) \
  X(R10, RGBA8, combine_r16, 2, 0) \
  X(RG10, RG16, to_10of16, 1, 0) \
  X(RG10, RGBA8, to_rg16_as_rgba8, 1, 0) \
  X(RG10, BGRA8, to_rg16_as_bgra8, 1, 0) \
  X(RG10, RGBA16, combine_rg, 2, 0) \
  X(RGB10, A2RGB10, rgb1, 1, 0) \
  X(RGB10, A2BGR10, bgr1, 1, 0) \
  X(RGB10, RGBA8, to_rgb10_as_rgba8, 1, 2) \
  X(A2RGB10, A2BGR10, bgra, 1, 0) \
  X(A2RGB10, RGBA8, to_a2rgb10_as_rgba8, 1, 2) \
  X(A2BGR10, A2RGB10, bgra, 1, 0) \
  X(A2BGR10, RGBA8, to_a2bgr10_as_rgba8, 1, 2) \
  X(A16, R16, aaaa, 1, 0) \
  X(A16, L16, aaa1, 1, 0) \
  X(A16, I16, aaaa, 1, 0) \
  X(A16, RG8, to_a16_as_rg8, 1, 0) \
  X(A16, RGBA8, combine_a16, 2, 0) \
  X(L16, R16, swizzle_to_laaa, 1, 0) \
  X(L16, I16, swizzle_to_laaa, 1, 0) \
  X(L16, RG8, to_l16_as_rg8, 1, 0) \
  X(L16, RGBA8, combine_l16, 2, 0) \
  X(LA16, RG16, swizzle_to_laaa, 1, 0) \
  X(LA16, RGBA8, to_la16_as_rgba8, 1, 0) \
  X(LA16, BGRA8, to_la16_as_bgra8, 1, 0) \
  X(LA16, RGBA16, combine_la, 2, 0) \
  X(R16, L16, rrr1, 1, 0) \
  X(R16, I16, rrrr, 1, 0) \
  X(R16, RG8, to_r16_as_rg8, 1, 0) \
  X(R16, RGBA8, combine_r16, 2, 0) \
  X(RG16, RGBA8, to_rg16_as_rgba8, 1, 0) \
  X(RG16, BGRA8, to_rg16_as_bgra8, 1, 0) \
  X(RG16, RGBA16, combine_rg, 2, 0) \
  X(RGB16, R16, to_rgb_as_r, 1, 1) \
  X(ARGB16, RGBA16, argb, 1, 0) \
  X(RGBX16, RGBA16, rgb1, 1, 0) \
  X(Ah, Rh, aaaa, 1, 0) \
  X(Ah, Lh, aaa1, 1, 0) \
  X(Ah, Ih, aaaa, 1, 0) \
  X(Ah, RGBAh, combine_a, 4, 0) \
  X(Lh, Rh, swizzle_to_laaa, 1, 0) \
  X(Lh, Ih, swizzle_to_laaa, 1, 0) \
  X(Lh, RGBAh, combine_gray, 4, 0) \
  X(LAh, RGh, swizzle_to_laaa, 1, 0) \
  X(LAh, RGBAh, combine_la, 2, 0) \
  X(Rh, Lh, rrr1, 1, 0) \
  X(Rh, Ih, rrrr, 1, 0) \
  X(Rh, RGBAh, combine_r, 4, 0) \
  X(RGh, RGBAh, combine_rg, 2, 0) \
  X(RGBh, Rh, to_rgb_as_r, 1, 1) \
  X(RGBXh, RGBAh, rgb1, 1, 0) \
  X(Af, Rf, aaaa, 1, 0) \
  X(Af, Lf, aaa1, 1, 0) \
  X(Af, If, aaaa, 1, 0) \
  X(Af, RGBAf, combine_a, 4, 0) \
  X(Lf, Rf, swizzle_to_laaa, 1, 0) \
  X(Lf, If, swizzle_to_laaa, 1, 0) \
  X(Lf, RGBAf, combine_gray, 4, 0) \
  X(LAf, RGf, swizzle_to_laaa, 1, 0) \
  X(LAf, RGBAf, combine_la, 2, 0) \
  X(Rf, Lf, rrr1, 1, 0) \
  X(Rf, If, rrrr, 1, 0) \
  X(Rf, RGBAf, combine_r, 4, 0) \
  X(RGf, RGBAf, combine_rg, 2, 0) \
  X(RGBf, Rf, to_rgb_as_r, 1, 1) \
  X(ARGBf, RGBAf, argb, 1, 0) \
  X(RGBXf, RGBAf, rgb1, 1, 0) \
  X(RGB10WideGamut, A2RGB10, to_rgb10wide, 1, 0) \
  X(RGB10WideGamut, A2BGR10, to_bgr10wide, 1, 0) \
  X(RGB10WideGamut, RGBA8, to_rgb10wide_as_rgba8, 1, 2) \
  X(ARGB10WideGamut, RGBA16, to_argb10wide_as_rgba16, 1, 0) \
  X(RGB10WideLinear, A2RGB10, to_rgb10widelinear, 1, 0) \
  X(RGB10WideLinear, A2BGR10, to_bgr10widelinear, 1, 0) \
  X(RGB10WideLinear, RGBA8, to_rgb10widelinear_as_rgba8, 1, 2) \
  X(L12, R12, swizzle_to_laaa, 1, 0) \
  X(L12, R16, swizzle_to_laaa, 1, 0) \
  X(L12, RG8, to_l16_as_rg8, 1, 0) \
  X(L12, RGBA8, combine_l16, 2, 0) \
  X(R12, R16, identity, 1, 0) \
  X(R12, RG8, to_r16_as_rg8, 1, 0) \
  X(R12, RGBA8, combine_r16, 2, 0) \
  X(RG12, RG16, identity, 1, 0) \
  X(RG12, RGBA8, to_rg16_as_rgba8, 1, 0) \
  X(RG12, BGRA8, to_rg16_as_bgra8, 1, 0) \
  X(RG12, RGBA16, combine_rg, 2, 0)
// clang-format on
