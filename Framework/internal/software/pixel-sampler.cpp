#include "software/pixel-sampler.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>

#include "core/log.h"
#include "software/processor.h"

namespace VL {
namespace {

// Maps coordinates of one axis to pixels.
struct Axis {
  float scale;   // 1, or the size for coordinates from 0 to 1
  float centre;  // the position of a pixel's centre; 0 for nearest sampling
  float last;

  // Returns the pixel before the point, which may be outside. The position is limited before it is converted to an
  // integer, since kernels may ask for points far away, or NaN.
  VL_INLINE float before(float at, float& position) const {
    constexpr float kFar = 2097152, kWhole = 12582912;
    const float p = at * scale - centre;
    position = p > -kFar ? p : -kFar;
    position = position < kFar ? position : kFar;
    const float nearest = (position + kWhole) - kWhole;  // adding a large number drops the fraction
    return nearest > position ? nearest - 1.0f : nearest;
  }
  VL_INLINE int32_t inside(float whole) const {
    return static_cast<int32_t>(whole > 0.0f ? (whole < last ? whole : last) : 0.0f);
  }
  // The distance to the next pixel. 0 at the last pixel and for nearest sampling.
  VL_INLINE float fraction(float whole, float position) const {
    return centre != 0.0f && whole >= 0.0f && whole < last ? position - whole : 0.0f;
  }
  VL_INLINE void place(float at, int32_t& pixel, float& way) const {
    float position;
    const float whole = before(at, position);
    pixel = inside(whole), way = fraction(whole, position);
  }
};
struct Placement {
  Axis x, y;
  Placement(const PixelRows& rows, Sampling how)
      : x{how.normalised ? static_cast<float>(rows.width) : 1.0f, how.nearest ? 0.0f : 0.5f,
          static_cast<float>(rows.width - 1)},
        y{how.normalised ? static_cast<float>(rows.height) : 1.0f, how.nearest ? 0.0f : 0.5f,
          static_cast<float>(rows.height - 1)} {}
};

// A run whose points lie in one row, exactly one pixel apart.
struct Run {
  int32_t first;  // column of the first point, perhaps outside
  int32_t y;
  float fy;
  bool between;  // some points lie between two columns
  float fx[kRowLength];
};

// Returns false if the points don't lie in one row, exactly one pixel apart.
VL_INLINE bool placeRun(const Placement& place, const float* x, const float* y, Run& run, int count) {
  const Axis axis = place.x;
  const uint32_t y0 = std::bit_cast<uint32_t>(y[0]);
  float position;
  const float first = axis.before(x[0], position);
  uint32_t different = 0, between = 0;
  float* fx = run.fx;
  VL_ROW_LOOP
  for (int i = 0; i < count; i++) {
    float at;
    const float whole = axis.before(x[i], at);
    fx[i] = axis.fraction(whole, at);
    different |= (std::bit_cast<uint32_t>(y[i]) ^ y0) | (whole - first != static_cast<float>(i) ? 1u : 0u);
    between |= std::bit_cast<uint32_t>(fx[i]);
  }
  run.first = static_cast<int32_t>(first);
  run.between = between != 0;
  place.y.place(y[0], run.y, run.fy);
  return !different;
}
VL_INLINE void placeScattered(const Placement& place, const float* x, const float* y, Footprints& at, int count) {
  VL_ROW_LOOP
  for (int i = 0; i < count; i++) place.x.place(x[i], at.x[i], at.fx[i]), place.y.place(y[i], at.y[i], at.fy[i]);
}

// The columns that a run of points covers, if all lie in one row, as they do for a scaled image.
struct Stretch {
  static constexpr int32_t kLongest = 4 * kRowLength;
  bool inOneRow;
  int32_t first, last;
};
VL_INLINE Stretch stretchOf(const Footprints& at, int count) {
  const uint32_t y0 = static_cast<uint32_t>(at.y[0]), fy0 = std::bit_cast<uint32_t>(at.fy[0]);
  uint32_t different = 0;
  int32_t first = at.x[0], last = at.x[0];
  for (int i = 0; i < count; i++) {
    different |= (static_cast<uint32_t>(at.y[i]) ^ y0) | (std::bit_cast<uint32_t>(at.fy[i]) ^ fy0);
    first = std::min(first, at.x[i]), last = std::max(last, at.x[i]);
  }
  return {!different && last - first < Stretch::kLongest, first, last};
}
// The stretch as floats, with one more pixel, which the last point may read with the weight 0.
struct DecodedStretch {
  float planes[4][Stretch::kLongest + 8];

  void read(const PixelReader& reader, const PixelRows& rows, int64_t y, const Stretch& s) {
    const int count = static_cast<int>(std::min<int64_t>(s.last + 2, rows.width) - s.first);
    reader.run(rows.row(y), s.first, {{planes[0], planes[1], planes[2], planes[3]}}, count);
    for (float* plane : planes) plane[count] = 0;
  }
};
VL_INLINE void pickRun(const Footprints& at, int32_t first, const DecodedStretch& row0, const DecodedStretch& row1,
                       const RowPlanes& to, int count) {
  const float fy = at.fy[0];
  for (int c = 0; c < 4; c++) {
    const float *above = row0.planes[c], *below = row1.planes[c];
    float* out = to.component[c];
    VL_ROW_LOOP
    for (int i = 0; i < count; i++) {
      const int32_t x = at.x[i] - first;
      out[i] = blended(at.fx[i], fy, above[x], above[x + 1], below[x], below[x + 1]);
    }
  }
}

// A run of a row as floats, with one more pixel to interpolate the last one. The edge pixels are repeated
// outside the image.
struct DecodedRow {
  float planes[4][kRowLength + 8];

  void read(const PixelReader& reader, const PixelRows& rows, int64_t y, int64_t first, int count) {
    const int64_t from = std::clamp<int64_t>(first, 0, rows.width - 1);
    const int64_t to = std::clamp<int64_t>(first + count, 0, rows.width - 1);
    const int left = static_cast<int>(std::clamp<int64_t>(from - first, 0, count));
    const int inside = static_cast<int>(to - from) + 1;
    reader.run(rows.row(y), from, {{planes[0] + left, planes[1] + left, planes[2] + left, planes[3] + left}}, inside);
    if (inside == count + 1) return;
    for (float* plane : planes) {
      std::fill(plane, plane + left, plane[left]);
      std::fill(plane + left + inside, plane + count + 1, plane[left + inside - 1]);
    }
  }
};

// Interpolates all planes of a run from one or two rows. These are the sums of `blended` without the terms that
// are known to be 0.
template <bool Between, bool TwoRows>
VL_INLINE void blendPlanes(const Run& run, const DecodedRow& row0, const DecodedRow& row1, const RowPlanes& to,
                           int count) {
  const float fy = run.fy, gy = 1.0f - fy;
  for (int c = 0; c < 4; c++) {
    const float *above = row0.planes[c], *below = row1.planes[c], *way = run.fx;
    float* out = to.component[c];
    VL_ROW_LOOP
    for (int i = 0; i < count; i++) {
      const float fx = Between ? way[i] : 0.0f, gx = 1.0f - fx;
      float sum = (TwoRows ? gx * gy : gx) * above[i];
      sum = sum + (Between ? weighted(TwoRows ? fx * gy : fx, above[i + 1]) : 0.0f);
      if (TwoRows) sum = sum + gx * fy * below[i];
      out[i] = sum + (Between && TwoRows ? weighted(fx * fy, below[i + 1]) : 0.0f);
    }
  }
}
VL_INLINE void blendRun(const Run& run, const DecodedRow& row0, const DecodedRow& row1, const RowPlanes& to,
                        int count) {
  if (run.fy == 0)
    blendPlanes<true, false>(run, row0, row0, to, count);
  else if (run.between)
    blendPlanes<true, true>(run, row0, row1, to, count);
  else
    blendPlanes<false, true>(run, row0, row1, to, count);
}

}  // namespace

PixelSampler::PixelSampler(void* pixels, uint64_t width, uint64_t height, uint64_t rowBytes, PixelFormat format,
                           Sampling sampling)
    : reader_(&reader_for_format(format)), writer_(writer_for_format(format)), sampling_(sampling) {
  const bool rowsFit = height == 1 || rowBytes >= format_bytes_per_row(format, width);
  if (pixels && width && height && format_bits_per_pixel(format) && rowsFit)
    rows_ = {static_cast<uint8_t*>(pixels), static_cast<int64_t>(width), static_cast<int64_t>(height),
             static_cast<int64_t>(rowBytes)};
}

vec4 PixelSampler::read(vec2 p) const {
  if (!rows_.pixels) return {};
  const Placement place(rows_, sampling_);
  Footprint at;
  place.x.place(p.x, at.x, at.fx), place.y.place(p.y, at.y, at.fy);
  return reader_->between(rows_, at);
}

vec4 PixelSampler::read(const void* row, uint64_t x) const {
  return reader_->pixel(static_cast<const uint8_t*>(row), static_cast<int64_t>(x));
}

void PixelSampler::read(const float* x, const float* y, const RowPlanes& to, int count) const {
  if (!rows_.pixels) {
    for (float* plane : to.component) std::memset(plane, 0, sizeof *plane * static_cast<size_t>(count));
    return;
  }
  const Placement place(rows_, sampling_);
  Run run;
  if (!in_best_form<placeRun>(place, x, y, run, count)) {
    Footprints at;
    in_best_form<placeScattered>(place, x, y, at, count);
    const Stretch stretch = in_best_form<stretchOf>(at, count);
    if (!stretch.inOneRow) return reader_->scattered(rows_, at, to, count);
    DecodedStretch first, second;
    first.read(*reader_, rows_, at.y[0], stretch);
    if (at.fy[0] != 0) second.read(*reader_, rows_, at.y[0] + 1, stretch);
    return in_best_form<pickRun>(at, stretch.first, first, at.fy[0] != 0 ? second : first, to, count);
  }
  const bool inside = run.first >= 0 && run.first + int64_t{count} <= rows_.width;
  if (inside && !run.between && run.fy == 0) return reader_->run(rows_.row(run.y), run.first, to, count);
  DecodedRow first, second;
  first.read(*reader_, rows_, run.y, run.first, count);
  if (run.fy != 0) second.read(*reader_, rows_, run.y + 1, run.first, count);
  in_best_form<blendRun>(run, first, run.fy != 0 ? second : first, to, count);
}

void PixelSampler::read(Tap* taps, int tapCount, int count) const {
  for (Tap* tap = taps; tap != taps + tapCount; tap++)
    read(tap->x, tap->y, {{tap->color[0], tap->color[1], tap->color[2], tap->color[3]}}, count);
}

uint8_t* PixelSampler::rowForWriting(IPoint p, int count) const {
  if (!rows_.pixels) {
    vl_logger_render().log(BWLog::Fault, "Bitmap write error: Accessing corrupted bitmap size: (%zu,%zu)",
                           static_cast<size_t>(rows_.width), static_cast<size_t>(rows_.height));
    std::abort();
  }
  if (p.x < 0 || p.y < 0 || p.x + int64_t{count} > rows_.width || p.y >= rows_.height) {
    vl_logger_render().log(BWLog::Fault, "Bitmap write error: Writing to point (%d,%d) out of bounds (%zux%zu)", p.x,
                           p.y, static_cast<size_t>(rows_.width), static_cast<size_t>(rows_.height));
    std::abort();
  }
  return const_cast<uint8_t*>(rows_.row(p.y));
}

void PixelSampler::write(IPoint p, vec4 color) const {
  uint8_t* row = rowForWriting(p, 1);
  if (writer_) writer_->pixel(row, p.x, color);
}

void PixelSampler::write(IPoint p, const RowPlanes& from, int count) const {
  uint8_t* row = rowForWriting(p, count);
  if (writer_) writer_->run(row, p.x, from, count);
}

}  // namespace VL
