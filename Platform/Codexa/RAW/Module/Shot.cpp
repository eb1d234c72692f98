/*
 * Turns what LibRaw has read from a file's header into one description of the shot. shotOf fills
 * it from top to bottom, and the helpers above it find the mosaic's red pixel, the crop and the
 * matrix from XYZ to the camera's colours. Where the header's values are missing or unusable, the
 * helpers fall back to no mosaic, the full image or the sRGB matrix instead of failing.
 */
#include "Shot.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr std::array<double, 9> kXYZToSRGB{3.2406, -1.5372, -0.4986, -0.9689, 1.8758, 0.0415, 0.0557, -0.2040, 1.0570};

std::optional<codexa::Site> redSite(Parser& raw) {
  const unsigned filters = raw.imgdata.idata.filters;
  // Each byte of `filters` describes two rows of two pixels, so four equal bytes, as in
  // 0x94949494, mean a pattern of 2 × 2. LibRaw uses small numbers for other layouts, such as 9
  // for X-Trans.
  const bool repeatsAfterTwo = filters > 1000 && filters == (filters & 0xff) * 0x01010101u;
  if (!repeatsAfterTwo || raw.imgdata.idata.colors != 3 || raw.isResampled() || !raw.hasPlainLevels()) return {};
  const auto color = [&](int column, int row) { return raw.imgdata.idata.cdesc[raw.COLOR(row, column) & 3]; };
  for (const int y : {0, 1})
    for (const int x : {0, 1})
      if (color(x, y) == 'R' && color(1 - x, 1 - y) == 'B' && color(1 - x, y) == 'G' && color(x, 1 - y) == 'G')
        return codexa::Site{x, y};
  return {};
}

// The crop by the maker's tags, which count from the corner of the whole sensor. Missing values are 65535, which
// doesn't fit; then nothing is cropped.
codexa::Area cropOf(const libraw_image_sizes_t& s) {
  const auto& inset = s.raw_inset_crop;
  // Makes the offset relative to the visible image: a tag of 100 with a margin of 84 gives 16.
  const int left = inset.cleft - s.left_margin, top = inset.ctop - s.top_margin;
  if (left < 0 || top < 0 || !inset.cwidth || !inset.cheight || left + inset.cwidth > s.width ||
      top + inset.cheight > s.height)
    return {0, 0, s.width, s.height};
  return {static_cast<size_t>(left), static_cast<size_t>(top), inset.cwidth, inset.cheight};
}

bool arePositive(const float* three) {
  return std::all_of(three, three + 3, [](float v) { return v > 0 && std::isfinite(v); });
}

std::array<double, 9> matrixOf(const libraw_colordata_t& color) {
  std::array<double, 9> m{};
  for (size_t i = 0; i < 9; i++) m[i] = color.cam_xyz[i / 3][i % 3];
  if (std::ranges::any_of(m, [](double v) { return v != 0; })) return m;

  // Many files only have the matrix from colours balanced for daylight to sRGB. Invert it.
  const auto at = [&](size_t row, size_t column) -> double { return color.rgb_cam[row % 3][column % 3]; };
  // Indices wrap around modulo 3, which gives each cofactor its sign without alternating plus and
  // minus.
  const auto cofactor = [&](size_t r, size_t c) {
    return at(r + 1, c + 1) * at(r + 2, c + 2) - at(r + 1, c + 2) * at(r + 2, c + 1);
  };
  const double determinant = at(0, 0) * cofactor(0, 0) + at(0, 1) * cofactor(0, 1) + at(0, 2) * cofactor(0, 2);
  // A determinant that is zero, subnormal, infinite or NaN gives no usable inverse.
  if (!std::isnormal(determinant)) return kXYZToSRGB;
  for (size_t i = 0; i < 9; i++) {
    const double daylight = arePositive(color.pre_mul) ? color.pre_mul[i / 3] : 1;
    // Multiplies the inverse, whose indices are swapped, by kXYZToSRGB. Dividing undoes the
    // daylight balance: a channel with the multiplier 2 gets half the value.
    for (size_t k = 0; k < 3; k++) m[i] += cofactor(k, i / 3) / determinant * kXYZToSRGB[3 * k + i % 3] / daylight;
  }
  return m;
}

}  // namespace

codexa::RAWShot shotOf(Parser& raw, codexa::File file) {
  const auto& data = raw.imgdata;
  codexa::RAWShot shot;
  shot.width = data.sizes.width;
  shot.height = data.sizes.height;
  shot.corner = {data.sizes.left_margin, data.sizes.top_margin};
  shot.unpacked = size_t{data.sizes.raw_width} * data.sizes.raw_height;
  shot.crop = cropOf(data.sizes);
  if (raw.isResampled()) {
    const auto measured = std::make_unique<Parser>();  // adjust_sizes_info_only() spoils a parser for reading pixels
    measured->imgdata.params.user_flip = 0;
    const bool known = measured->open(file) && measured->adjust_sizes_info_only() == LIBRAW_SUCCESS;
    // If measuring fails, the sides, and with them the crop, are 0.
    shot.width = known ? measured->imgdata.sizes.iwidth : 0;
    shot.height = known ? measured->imgdata.sizes.iheight : 0;
    shot.crop = {0, 0, shot.width, shot.height};
    // A width of 2000 that becomes 3000 gives 1.5.
    const auto share = [&](size_t now, int before) {
      return raw.is_fuji_rotated() || before <= 0 ? 0 : static_cast<double>(now) / before;
    };
    shot.wider = share(shot.width, data.sizes.width);
    shot.higher = share(shot.height, data.sizes.height);
  }
  shot.red = redSite(raw);
  // LibRaw's flip has bits for mirroring across (1), mirroring down (2) and swapping the axes (4).
  // So 3, a half turn, becomes Exif's 3, and 5 becomes 8.
  constexpr int kOrientationOfFlip[] = {1, 2, 4, 3, 5, 8, 6, 7};
  shot.orientation = kOrientationOfFlip[data.sizes.flip & 7];

  shot.hasOwnColors = data.idata.colors == 3;
  shot.xyzToCamera = shot.hasOwnColors ? matrixOf(data.color) : kXYZToSRGB;
  // White is the inverse of the multipliers that balance it: 2, 1, 1.6 give 0.5, 1, 0.625.
  // Otherwise `neutral` keeps its zeroes, which mean unknown.
  if (shot.hasOwnColors && arePositive(data.color.cam_mul))
    for (size_t c = 0; c < 3; c++) shot.neutral[c] = 1.0 / data.color.cam_mul[c];

  shot.make = data.idata.make;
  shot.model = data.idata.model;
  shot.sensitivity = data.other.iso_speed;
  shot.seconds = data.other.shutter;
  shot.aperture = data.other.aperture;
  shot.focalLength = data.other.focal_len;
  return shot;
}
