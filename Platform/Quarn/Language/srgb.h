// The sRGB curve between 0 and `end`. Files that include this must have the functions fma(), bits_of() and entries(),
// which reads a table at the lowest four bits of each index. The shading language and the kernel bank do.
#pragma once

namespace quarn {

// From sRGB to linear values: 16 cubic polynomials, four for each doubling of the value. The first two are the linear
// part of the curve. The error is at most 2e-6, and 1 stays 1.
struct srgb_pieces {
  static constexpr float end = 1.2f;
  static constexpr float c0[16] = {
      0.f, 0.f, 0.000841913978f, 0.000858749961f, 0.000909142138f, 0.00104611856f,
      0.00127960136f, 0.00162656268f, 0.00236963714f, 0.00390066253f, 0.0060951761f, 0.00902132224f,
      0.0147729153f, 0.0256801564f, 0.0403859615f, 0.0593381226f};
  static constexpr float c1[16] = {
      0.0773993805f, 0.0773993805f, 0.0356953777f, 0.0348648429f, 0.0330889784f, 0.0297029447f,
      0.0253721345f, 0.0202233251f, 0.0113344677f, -0.00287655927f, -0.0191669855f, -0.037264321f,
      -0.066896677f, -0.111901514f, -0.161536679f, -0.215650082f};
  static constexpr float c2[16] = {
      0.f, 0.f, 0.485728234f, 0.499449164f, 0.520402551f, 0.548434734f,
      0.575282216f, 0.600793898f, 0.63631171f, 0.680396676f, 0.720773697f, 0.758125961f,
      0.809094369f, 0.871121824f, 0.927042007f, 0.978596389f};
  static constexpr float c3[16] = {
      0.f, 0.f, 0.759500265f, 0.683588088f, 0.600771725f, 0.523053646f,
      0.467431068f, 0.42522487f, 0.37781179f, 0.332106322f, 0.298691452f, 0.272963703f,
      0.243692935f, 0.215137884f, 0.194108725f, 0.177720204f};
  template <class F>
  static QRN_INLINE F at(F s) {
    const auto i = bits_of(fma(s, 1 / 0.04045f, 2.f)) >> 21;
    return fma(fma(fma(entries(c3, i), s, entries(c2, i)), s, entries(c1, i)), s, entries(c0, i));
  }
};

// From linear values to sRGB: 16 polynomials of the fourth degree, two for each doubling of the value. The error is at
// most 2e-6, and 1 stays 1.
struct linear_pieces {
  static constexpr float end = 1.5f;
  static constexpr float c0[16] = {
      -0.00240379455f, 0.0109940739f, 0.0249223337f, 0.0402650982f, 0.0573352166f, 0.0765779838f, 0.0985152423f,
      0.123476915f, 0.152237236f, 0.18510212f, 0.223157018f, 0.26673159f, 0.317309052f, 0.375279963f, 0.f,
      -0.0155973667f};
  static constexpr float c1[16] = {
      16.7748718f, 12.2452068f, 9.35729313f, 7.32774115f, 5.81287432f, 4.66325045f, 3.75480747f, 3.04339719f,
      2.46707892f, 2.0092411f, 1.63399148f, 1.3338331f, 1.08642447f, 0.887858868f, 12.9200001f, 25.1339092f};
  static constexpr float c2[16] = {
      -1019.31335f, -437.214996f, -210.175812f, -108.635406f, -57.8082352f, -31.8706398f, -17.6620884f, -10.0098667f,
      -5.64997292f, -3.24343681f, -1.84679472f, -1.06676292f, -0.610006154f, -0.353431761f, 0.f, -3054.48877f};
  static constexpr float c3[16] = {
      45126.9492f, 11483.4717f, 3462.40674f, 1186.61121f, 422.3815f, 160.567444f, 61.080265f, 24.2749443f,
      9.51571274f, 3.86085033f, 1.53524983f, 0.629157722f, 0.251935661f, 0.1037535f, 0.f, 270456.094f};
  static constexpr float c4[16] = {
      -868875.625f, -132372.844f, -24962.0195f, -5697.22754f, -1352.85449f, -355.76828f, -92.655159f, -25.8955536f,
      -7.03185034f, -2.0218122f, -0.560055435f, -0.163249597f, -0.0456630401f, -0.0134001933f, 0.f, -10414740.f};
  template <class F>
  static QRN_INLINE F at(F l) {
    const auto i = bits_of(fma(l, 159.703583f, 1.f)) >> 22;
    return fma(fma(fma(fma(entries(c4, i), l, entries(c3, i)), l, entries(c2, i)), l, entries(c1, i)), l, entries(c0, i));
  }
};

}  // namespace quarn
