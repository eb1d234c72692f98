/*
 * Cuts the values of a 6 × 6 mosaic where the colours stop being comparable, and keeps what was
 * cut. The constructor cuts and the destructor adds it back, so the mosaic must keep its place and
 * values in between. Meanwhile `addTo` spreads the excess over the finished image's pixels. If the
 * constructor finds nothing to do, `more_` stays empty and the rest has no effect.
 */
#include "BeyondWhite.h"

#include <algorithm>

BeyondWhite::BeyondWhite(libraw_rawdata_t& data, const std::array<double, 3>& neutral, size_t width, size_t height)
    : data_(data), width_(width), height_(height) {
  const auto& sizes = data.sizes;
  const double strongest = std::ranges::max(neutral);
  if (data.iparams.filters != LIBRAW_XTRANS || !data.raw_image || !(std::ranges::min(neutral) > 0) ||
      sizes.left_margin + sizes.width > sizes.raw_width || sizes.top_margin + sizes.height > sizes.raw_height)
    return;
  std::array<uint16_t, 3> most;
  for (size_t c = 0; c < 3; c++) {
    const auto black = static_cast<float>(data.color.black + data.color.cblack[c]);
    range_[c] = std::max(static_cast<float>(data.color.maximum) - black, 1.0f);
    end_[c] = static_cast<float>(neutral[c] / strongest);
    // The value at which this colour is as full as white light makes it when the strongest colour
    // reaches the maximum. With black 1000, maximum 5000 and a neutral of 0.5 against 1, it is
    // 1000 + 4000 * 0.5 = 3000.
    most[c] = static_cast<uint16_t>(std::min(black + range_[c] * end_[c], 65535.0f));
  }
  more_.resize(size_t{sizes.width} * sizes.height);
  bool any = false;
  for (size_t y = 0; y < sizes.height; y++)
    for (size_t x = 0; x < sizes.width; x++) {
      uint16_t& v = value(x, y);
      const uint16_t kept = std::min(v, most[at(x, y).color]);
      more_[y * sizes.width + x] = static_cast<uint16_t>(v - kept);
      any |= v != kept;
      v = kept;
    }
  if (!any) more_.clear();
}

BeyondWhite::~BeyondWhite() {
  if (!data_.raw_image) return;  // LibRaw has released the mosaic
  for (size_t i = 0; i < more_.size(); i++) {
    uint16_t& v = value(i % data_.sizes.width, i / data_.sizes.width);
    v = static_cast<uint16_t>(v + more_[i]);
  }
}

uint16_t& BeyondWhite::value(size_t x, size_t y) const {
  const auto& sizes = data_.sizes;
  return data_.raw_image[(y + sizes.top_margin) * (sizes.raw_pitch / 2) + x + sizes.left_margin];
}

BeyondWhite::Site BeyondWhite::at(size_t x, size_t y) const {
  // The limit keeps unexpected colour numbers within the arrays of three.
  const auto color = std::min<size_t>(static_cast<size_t>(data_.iparams.xtrans[y % 6][x % 6]), 2);
  return {color, static_cast<float>(more_[y * data_.sizes.width + x]) / range_[color]};
}

// Each colour gets the average excess of the neighbours that have this colour, as far as the pixel itself is bright.
void BeyondWhite::addTo(std::array<float, 3>& light, size_t x, size_t y) const {
  if (more_.empty()) return;
  // From the final image's coordinates to the sensor's: with widths of 1200 and 1000, 600 becomes
  // 500.
  x = x * data_.sizes.width / width_;
  y = y * data_.sizes.height / height_;
  std::array<float, 3> sum{}, full{};
  const size_t left = std::max<size_t>(x, 1) - 1, right = std::min<size_t>(x + 2, data_.sizes.width);
  const size_t top = std::max<size_t>(y, 1) - 1, bottom = std::min<size_t>(y + 2, data_.sizes.height);
  for (size_t v = top; v < bottom; v++)
    for (size_t u = left; u < right; u++) {
      const auto [color, more] = at(u, v);
      sum[color] += more;
      full[color] += more > 0;
    }
  const auto own = at(x, y);
  for (size_t c = 0; c < 3; c++) {
    if (!(full[c] > 0)) continue;
    constexpr float kNear = 0.7f;
    const float bright = std::clamp((light[c] / end_[c] - kNear) / (1 - kNear), 0.0f, 1.0f);
    // The pixel's own colour was measured, so it gets exactly its excess. Others are weighted by a
    // smooth step from 70 % to 100 % of their end: at 85 %, `bright` is 0.5 and so is the weight.
    light[c] += c == own.color ? own.more : sum[c] / full[c] * bright * bright * (3 - 2 * bright);
  }
}
