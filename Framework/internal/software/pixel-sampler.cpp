#include "software/pixel-sampler.h"

#include <bit>
#include <cstdlib>
#include <cstring>

#include "core/log.h"
#include "software/kernel-math.h"
#include "software/processor.h"

namespace VL {
namespace {

// From coordinates to pixels.
struct Placement {
  float scaleX, scaleY;  // 1, or the size for coordinates from 0 to 1
  float lastX, lastY;
  float centre;  // of a pixel; 0 when the nearest is read

  // Clamped before it becomes a whole number, because kernels ask for points far outside and for some that are no
  // numbers.
  VL_INLINE static float inside(float at, float last) { return at > 0.0f ? (at < last ? at : last) : 0.0f; }

  VL_INLINE Footprint operator()(float x, float y) const {
    const float px = inside(x * scaleX - centre, lastX), py = inside(y * scaleY - centre, lastY);
    const float wholeX = vlk::scalar::floor(px), wholeY = vlk::scalar::floor(py);
    return {static_cast<int32_t>(wholeX), static_cast<int32_t>(wholeY), centre != 0.0f ? px - wholeX : 0.0f,
            centre != 0.0f ? py - wholeY : 0.0f};
  }
};

Placement placementOf(const PixelRows& rows, bool nearest, bool normalised) {
  return {normalised ? static_cast<float>(rows.width) : 1.0f, normalised ? static_cast<float>(rows.height) : 1.0f,
          static_cast<float>(rows.width - 1), static_cast<float>(rows.height - 1), nearest ? 0.0f : 0.5f};
}

// What the points of a run have in common.
struct RunShape {
  bool sideBySide;  // in one row, one pixel after the other, with the same way to the next row
  bool between;     // some lie between two columns
};

VL_INLINE RunShape placeRun(const Placement& place, const float* x, const float* y, Footprints& at, int count) {
  VL_ROW_LOOP
  for (int i = 0; i < count; i++) {
    const Footprint p = place(x[i], y[i]);
    at.x[i] = p.x, at.y[i] = p.y, at.fx[i] = p.fx, at.fy[i] = p.fy;
  }
  const int32_t x0 = at.x[0], y0 = at.y[0];
  const uint32_t fy0 = std::bit_cast<uint32_t>(at.fy[0]);
  uint32_t different = 0, between = 0;
  for (int i = 0; i < count; i++) {
    different |= static_cast<uint32_t>((at.x[i] - x0 - i) | (at.y[i] - y0)) | (std::bit_cast<uint32_t>(at.fy[i]) ^ fy0);
    between |= std::bit_cast<uint32_t>(at.fx[i]);
  }
  return {!different, between != 0};
}

// One plane, from two rows of one pixel more.
VL_INLINE void blendRun(const Footprints& at, float fy, const float* row0, const float* row1, float* to, int count) {
  VL_ROW_LOOP
  for (int i = 0; i < count; i++) to[i] = blended(at.fx[i], fy, row0[i], row0[i + 1], row1[i], row1[i + 1]);
}

struct DecodedRow {
  float planes[4][kRowLength + 8];
  RowPlanes all() { return {{planes[0], planes[1], planes[2], planes[3]}}; }
};

}  // namespace

PixelSampler::PixelSampler(void* pixels, uint64_t width, uint64_t height, uint64_t rowBytes, PixelFormat format,
                           bool nearest, bool normalised)
    : reader_(&reader_for_format(format)),
      writer_(writer_for_format(format)),
      nearest_(nearest),
      normalised_(normalised) {
  if (pixels && width && height && format_bits_per_pixel(format))
    rows_ = {static_cast<uint8_t*>(pixels), static_cast<int64_t>(width), static_cast<int64_t>(height),
             static_cast<int64_t>(rowBytes)};
}

vec4 PixelSampler::read(vec2 p) const {
  if (!rows_.pixels) return {};
  const Footprint at = placementOf(rows_, nearest_, normalised_)(p.x, p.y);
  return reader_->between(rows_, at);
}

vec4 PixelSampler::read(const void* row, uint64_t x) const {
  return reader_->pixel(static_cast<const uint8_t*>(row), static_cast<int64_t>(x));
}

vec4 PixelSampler::bilinear_read(const void* row0, const void* row1, uint64_t x, float fx, float fy) const {
  const vec4 p00 = read(row0, x), p01 = read(row0, x + 1), p10 = read(row1, x), p11 = read(row1, x + 1);
  return {blended(fx, fy, p00.x, p01.x, p10.x, p11.x), blended(fx, fy, p00.y, p01.y, p10.y, p11.y),
          blended(fx, fy, p00.z, p01.z, p10.z, p11.z), blended(fx, fy, p00.w, p01.w, p10.w, p11.w)};
}

void PixelSampler::read(const float* x, const float* y, const RowPlanes& to, int count) const {
  if (!rows_.pixels) {
    for (float* plane : to.component) std::memset(plane, 0, sizeof *plane * static_cast<size_t>(count));
    return;
  }
  Footprints at;
  const Placement place = placementOf(rows_, nearest_, normalised_);
  const RunShape shape = in_best_form<placeRun>(place, x, y, at, count);
  if (!shape.sideBySide) return reader_->scattered(rows_, at, to, count);

  const uint8_t* row = rows_.row(at.y[0]);
  const float fy = at.fy[0];
  if (!shape.between && fy == 0) return reader_->run(row, at.x[0], to, count);
  // The last point of the row has no next column, and no use for one.
  const int columns = at.x[0] + count < rows_.width ? count + 1 : count;
  DecodedRow first, second;
  first.planes[0][count] = first.planes[1][count] = first.planes[2][count] = first.planes[3][count] = 0;
  reader_->run(row, at.x[0], first.all(), columns);
  if (fy != 0) {
    for (auto& plane : second.planes) plane[count] = 0;
    reader_->run(row + rows_.rowBytes, at.x[0], second.all(), columns);
  }
  DecodedRow& below = fy != 0 ? second : first;
  for (int c = 0; c < 4; c++) in_best_form<blendRun>(at, fy, first.planes[c], below.planes[c], to.component[c], count);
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
