/*
 * Encodes colours of four floats into bitmap memory, one pixel or a run at a time.
 * writer_for_format maps a format to a layout type, which orders the components and converts them,
 * and Writer wraps that layout in the functions of a PixelWriter. A run goes through runOf to the
 * layout's pixel(), once for each point. The writers are constants without state, and a format
 * that fits no layout gives null.
 */
#include <cstring>

#include "Pixway/Half.h"
#include "software/pixel-reader.h"
#include "software/processor.h"

namespace VL {
namespace {

// Scales to the integers from 0 to `last`, and rounds. NaN becomes 0.
VL_INLINE uint32_t steps(float value, float last) {
  // With last = 255, a value of 0.5 gives 127.5 + 0.5 = 128, and 1 gives 255.5, which is cut to
  // 255. Both limits come before the cast, since converting a float outside the integer's range is
  // undefined.
  float n = value * last + 0.5f;
  n = n > 0.0f ? n : 0.0f;
  return static_cast<uint32_t>(static_cast<int32_t>(n < last ? n : last));
}

template <class T>
VL_INLINE void store(uint8_t* row, int64_t index, T value) {
  std::memcpy(row + index * int64_t{sizeof value}, &value, sizeof value);
}

// Kinds of samples. sample() stores number n of a row.
struct Bytes {
  VL_INLINE static void sample(uint8_t* row, int64_t n, float v) { row[n] = static_cast<uint8_t>(steps(v, 255.0f)); }
};
struct Words {
  VL_INLINE static void sample(uint8_t* row, int64_t n, float v) {
    store(row, n, static_cast<uint16_t>(steps(v, 65535.0f)));
  }
};
struct Halves {
  VL_INLINE static void sample(uint8_t* row, int64_t n, float v) { store(row, n, PixwayHalfFromFloat(v)); }
};
struct Floats {
  VL_INLINE static void sample(uint8_t* row, int64_t n, float v) { store(row, n, v); }
};

// Stores the first `Stored` components of a pixel; `Swapped` exchanges red and blue.
template <class Sample, int Stored, bool Swapped = false>
struct Samples {
  VL_INLINE static void pixel(uint8_t* row, int64_t x, float r, float g, float b, float a) {
    // Pixel 5 with three stored components fills samples 15 to 17.
    const int64_t n = x * Stored;
    Sample::sample(row, n, Swapped ? b : r);
    if constexpr (Stored > 1) Sample::sample(row, n + 1, g);
    if constexpr (Stored > 2) Sample::sample(row, n + 2, Swapped ? r : b);
    if constexpr (Stored > 3) Sample::sample(row, n + 3, a);
  }
};
// A word with three components of ten bits and two bits of alpha.
template <bool Swapped>
struct InWord {
  VL_INLINE static void pixel(uint8_t* row, int64_t x, float r, float g, float b, float a) {
    // The first component takes the lowest ten bits and alpha the top two. An alpha of 0.5 becomes
    // 0.5 * 3 + 0.5 = 2.
    store(row, x,
          steps(Swapped ? b : r, 1023.0f) | steps(g, 1023.0f) << 10 | steps(Swapped ? r : b, 1023.0f) << 20 |
              steps(a, 3.0f) << 30);
  }
};

template <class L>
VL_INLINE void runOf(uint8_t* row, int64_t x, const RowPlanes& from, int count) {
  const float *r = from.component[0], *g = from.component[1], *b = from.component[2], *a = from.component[3];
  VL_ROW_LOOP
  for (int i = 0; i < count; i++) L::pixel(row, x + i, r[i], g[i], b[i], a[i]);
}
template <class L>
struct Writer {
  static void pixel(uint8_t* row, int64_t x, vec4 c) { L::pixel(row, x, c.x, c.y, c.z, c.w); }
  static void run(uint8_t* row, int64_t x, const RowPlanes& from, int count) { runOf<L>(row, x, from, count); }
  // runOf must be inlined here for its loop to be compiled with the wider instructions.
  VL_WIDE static void wideRun(uint8_t* row, int64_t x, const RowPlanes& from, int count) {
    runOf<L>(row, x, from, count);
  }
  static constexpr PixelWriter plain{pixel, run}, wide{pixel, wideRun};
};

template <class L>
const PixelWriter* writerOf() {
  return use_wide_rows() ? &Writer<L>::wide : &Writer<L>::plain;
}
template <class Sample>
const PixelWriter* writerOfSamples(int stored) {
  switch (stored) {
    case 1: return writerOf<Samples<Sample, 1>>();
    case 2: return writerOf<Samples<Sample, 2>>();
    case 3: return writerOf<Samples<Sample, 3>>();
    case 4: return writerOf<Samples<Sample, 4>>();
    default: return nullptr;
  }
}

}  // namespace

const PixelWriter* writer_for_format(PixelFormat format) {
  switch (format) {
    // Swapped and packed layouts must be matched before the rules below, which know only the size
    // of a sample and put red first.
    case kVLFormatBGRA8:
    case kVLFormatBGRX8: return writerOf<Samples<Bytes, 4, true>>();
    case kVLFormatA2BGR10: return writerOf<InWord<false>>();
    case kVLFormatRGB10:
    case kVLFormatA2RGB10:
    case kVLFormatRGB10WideGamut:
    case kVLFormatRGB10WideLinear: return writerOf<InWord<true>>();
    case kVLFormatARGB10WideGamut:
    case kVLFormatARGB10WideLinear: return writerOf<Samples<Words, 4>>();
    default: break;
  }
  const int bytes = format_bytes_per_pixel(format);
  // A half-float pixel of 8 bytes has 8 / 2 = 4 samples. Sizes that don't divide evenly, or that
  // give none or more than four, have no writer.
  if (format_is_half_float(format)) return bytes % 2 ? nullptr : writerOfSamples<Halves>(bytes / 2);
  if (format_is_full_float(format)) return bytes % 4 ? nullptr : writerOfSamples<Floats>(bytes / 4);
  if (format_bits_per_component(format) == 8) return writerOfSamples<Bytes>(bytes);
  if (format_bits_per_component(format) == 16) return bytes % 2 ? nullptr : writerOfSamples<Words>(bytes / 2);
  return nullptr;
}

}  // namespace VL
