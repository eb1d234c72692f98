#include "surface/convert-pixels.h"

#include <algorithm>
#include <array>
#include <vector>

namespace VL {
namespace {

// The first byte of a row; the row is clamped to the buffer.
template <class T>
T* rowOf(const Pixway_Buffer& b, int64_t row) {
  row = std::clamp<int64_t>(row, 0, static_cast<int64_t>(b.height) - 1);
  return reinterpret_cast<T*>(static_cast<char*>(b.data) + row * b.rowBytes);
}

// All 1024 values of a 10-bit sample, as half floats from 0 to 1.
constexpr auto kHalfOfTenBits = [] {
  std::array<uint16_t, 1024> table{};
  for (int i = 0; i < 1024; i++) table[i] = PixwayHalfFromFloat(static_cast<float>(i / 1023.0));
  return table;
}();

// Reads `count` 10-bit samples of a row, from sample `first` on. They are the top bits of 16-bit words, or three in
// each 32-bit word.
void tenBits(const void* row, bool packed, size_t first, size_t count, uint16_t* out) {
  if (!packed) {
    const uint16_t* words = static_cast<const uint16_t*>(row) + first;
    for (size_t i = 0; i < count; i++) out[i] = words[i] >> 6;
    return;
  }
  const uint32_t* word = static_cast<const uint32_t*>(row) + first / 3;
  for (size_t i = 0, place = first % 3; i < count; i++) {
    out[i] = *word >> 10 * place & 1023;
    if (++place == 3) place = 0, word++;
  }
}

void packedToHalves(const Pixway_Buffer& source, int64_t x, int64_t y, const Pixway_Buffer& to, int channels) {
  std::vector<uint16_t> samples(to.width * channels);
  for (size_t r = 0; r < to.height; r++) {
    tenBits(rowOf<void>(source, y + r), true, x * channels, samples.size(), samples.data());
    uint16_t* out = rowOf<uint16_t>(to, r);
    for (size_t i = 0; i < samples.size(); i++) out[i] = kHalfOfTenBits[samples[i]];
  }
}

void floatsToHalvesWithAlpha(const Pixway_Buffer& source, int64_t x, int64_t y, const Pixway_Buffer& to) {
  std::vector<float> pixels(4 * to.width, 1);
  for (size_t r = 0; r < to.height; r++) {
    const float* in = rowOf<float>(source, y + r) + 3 * x;
    for (size_t i = 0; i < to.width; i++) std::copy_n(in + 3 * i, 3, &pixels[4 * i]);
    PixwayHalvesFromFloats(pixels.data(), rowOf<uint16_t>(to, r), pixels.size());
  }
}

// Interleaved 4:2:2. Two pixels share the chroma bytes beside their luma: Cb at the even column, Cr at the odd one.
void interleavedTo444(const Pixway_Buffer& source, int64_t x, int64_t y, const Pixway_Buffer& to, int lumaByte) {
  for (size_t r = 0; r < to.height; r++) {
    const uint8_t* luma = rowOf<uint8_t>(source, y + r) + lumaByte;
    const uint8_t* chroma = rowOf<uint8_t>(source, y + r) + 1 - lumaByte;
    uint8_t* out = rowOf<uint8_t>(to, r);
    for (size_t column = x; column < x + to.width; column++, out += 4) {
      const size_t cb = column & ~size_t{1}, cr = cb + 1;
      out[0] = luma[2 * column];
      out[1] = chroma[2 * cb];
      // A row may end with half a pair. Then the previous pair's Cr is the nearest.
      out[2] = cr < source.width ? chroma[2 * cr] : cb ? chroma[2 * (cb - 1)] : 128;
      out[3] = 255;
    }
  }
}

// The chroma of a row of pixels, interpolated from a subsampled plane.
class Chroma {
 public:
  Chroma(const Pixway_Buffer& plane, PixelFormat format, int64_t x, int64_t width)
      : plane_(plane),
        packed_(format_is_packed(format)),
        wide_(format_is_ycc_444(format)),
        high_(!format_is_ycc_420(format)) {
    // Where chroma is subsampled, one more column on each side is needed to interpolate.
    first_ = wide_ ? x : x / 2 - 1;
    const int64_t end = wide_ ? x + width : (x + width - 1) / 2 + 2, columns = std::max<int64_t>(plane.width, 1);
    inside_ = std::clamp<int64_t>(first_, 0, columns - 1);
    own_.resize(2 * (std::clamp<int64_t>(end, inside_ + 1, columns) - inside_));
    other_.resize(high_ ? 0 : own_.size());
    row_.resize(2 * (end - first_), high_ ? 512 : 4 * 512);  // a plane without rows reads as grey
  }

  void read(int64_t y) {
    if (!plane_.height) return;
    tenBits(rowOf<void>(plane_, high_ ? y : y / 2), packed_, 2 * inside_, own_.size(), own_.data());
    if (!high_) {
      tenBits(rowOf<void>(plane_, y / 2 + (y % 2 ? 1 : -1)), packed_, 2 * inside_, other_.size(), other_.data());
      for (size_t i = 0; i < own_.size(); i++) own_[i] = 3 * own_[i] + other_[i];
    }
    const int64_t last = own_.size() / 2 - 1;
    for (size_t i = 0; i < row_.size(); i += 2)
      std::copy_n(&own_[2 * std::clamp<int64_t>(first_ + i / 2 - inside_, 0, last)], 2, &row_[i]);
  }

  // Cb (0) or Cr (1) of the pixel in column x.
  int at(int64_t x, int which) const {
    if (wide_) return row_[2 * (x - first_) + which];
    const uint16_t* own = &row_[2 * (x / 2 - first_) + which];
    const int mixed = 3 * own[0] + own[x % 2 ? 2 : -2];
    return high_ ? (mixed + 2) >> 2 : (mixed + 8) >> 4;
  }

 private:
  const Pixway_Buffer& plane_;
  const bool packed_, wide_, high_;  // wide_: not subsampled horizontally; high_: not vertically
  int64_t first_, inside_;           // the first columns of row_ and of own_
  std::vector<uint16_t> own_, other_, row_;
};

// Combines the two planes of 10-bit formats.
void planesTo444(const Pixway_Buffer& luma, const Pixway_Buffer& chroma, int64_t x, int64_t y, const Pixway_Buffer& to,
                 PixelFormat format) {
  std::vector<uint16_t> lumas(to.width);
  Chroma chromas(chroma, format, x, to.width);
  for (size_t r = 0; r < to.height; r++) {
    tenBits(rowOf<void>(luma, y + r), format_is_packed(format), x, lumas.size(), lumas.data());
    chromas.read(y + r);
    uint16_t* out = rowOf<uint16_t>(to, r);
    for (size_t i = 0; i < lumas.size(); i++, out += 4) {
      out[0] = kHalfOfTenBits[lumas[i]];
      out[1] = kHalfOfTenBits[chromas.at(x + i, 0)];
      out[2] = kHalfOfTenBits[chromas.at(x + i, 1)];
      out[3] = kPixwayHalfOne;
    }
  }
}

// The same memory, with each sample counted as a pixel.
Pixway_Buffer samples(Pixway_Buffer b, PixelFormat format) {
  b.width *= format_component_count(format);
  return b;
}

// Conversions that map each pixel of one buffer to the same pixel of the other.
void pixelsOneByOne(const Pixway_Buffer& from, const Pixway_Buffer& to, PixelFormat format, ConvertType conversion) {
  const Pixway_Buffer in = samples(from, format), out = samples(to, format);
  switch (conversion) {
    case kConvert_rgb8_to_rgba8: PixwayConvert_RGB888toRGBA8888(from, 255, to); break;
    case kConvert_rgb16_to_rgba16: PixwayConvert_RGB16UtoRGBA16U(from, 65535, to); break;
    case kConvert_rgbh_to_rgbah: PixwayConvert_RGB16UtoRGBA16U(from, kPixwayHalfOne, to); break;
    case kConvert_rgbf_to_rgbaf: PixwayConvert_RGBFFFtoRGBAFFFF(from, 1, to); break;
    case kConvert_rgb16_to_rgbah: {
      const Pixway_Buffer widened = samples(to, kVLFormatRGBAh);
      PixwayConvert_RGB16UtoRGBA16U(from, 65535, to);
      PixwayConvert_16Uto16F(widened, widened);
      break;
    }
    case kConvert_rgbah_to_rgba16: PixwayConvert_16Fto16U(in, out); break;
    case kConvert_rgba16_to_rgbah: PixwayConvert_16Uto16F(in, out); break;
    case kConvert_r8_to_rh:
    case kConvert_rg8_to_rgh: PixwayConvert_Planar8toPlanar16F(in, out); break;
    case kConvert_rh_to_r8:
    case kConvert_rgh_to_rg8: PixwayConvert_Planar16FtoPlanar8(in, out); break;
    case kConvert_r8_to_rf:
    case kConvert_rg8_to_rgf: PixwayConvert_Planar8toPlanarF(in, out, 1, 0); break;
    case kConvert_rf_to_r8:
    case kConvert_rgf_to_rg8: PixwayConvert_PlanarFtoPlanar8(in, out, 1, 0); break;
    case kConvert_rh_to_rf:
    case kConvert_rgh_to_rgf:
    case kConvert_rgbah_to_rgbaf: PixwayConvert_Planar16FtoPlanarF(in, out); break;
    case kConvert_rf_to_rh:
    case kConvert_rgf_to_rgh:
    case kConvert_rgbaf_to_rgbah: PixwayConvert_PlanarFtoPlanar16F(in, out); break;
    case kConvert_rgbah_to_rh: PixwayExtractChannel_ARGB16U(from, to, 0); break;
    case kConvert_rgbaf_to_rf: PixwayExtractChannel_ARGBFFFF(from, to, 0); break;
    case kConvert_rh_to_rgbah: {
      const uint16_t rest[] = {0, 0, kPixwayHalfOne};
      PixwayConvert_Planar16UtoARGB16U(from, rest, to);
      break;
    }
    case kConvert_rf_to_rgbaf: {
      const float rest[] = {0, 0, 1};
      PixwayConvert_PlanarFtoARGBFFFF(from, rest, to);
      break;
    }
    default: break;
  }
}

}  // namespace

void convert_pixels(const Pixway_Buffer& source, const Pixway_Buffer& chroma, int64_t x, int64_t y,
                    const Pixway_Buffer& destination, ConvertType conversion) {
  const PixelFormat format = input_format_for_conversion(conversion);
  if (format == kVLFormatNil || !source.data || !destination.data || x < 0 || y < 0) return;
  const uint64_t left = x, top = y;
  if (left >= source.width || top >= source.height) return;
  Pixway_Buffer to = destination;
  to.width = std::min(to.width, source.width - left);
  to.height = std::min(to.height, source.height - top);

  switch (conversion) {
    case kConvert_rgbf_to_rgbah: return floatsToHalvesWithAlpha(source, x, y, to);
    case kConvert_r10p_to_rh: return packedToHalves(source, x, y, to, 1);
    case kConvert_rg10p_to_rgh: return packedToHalves(source, x, y, to, 2);
    case kConvert_YCYC_to_YCC1: return interleavedTo444(source, x, y, to, 0);
    case kConvert_CYCY_to_YCC1: return interleavedTo444(source, x, y, to, 1);
    default: break;
  }
  if (format_is_ycc_biplanar(format)) return planesTo444(source, chroma, x, y, to, format);

  const Pixway_Buffer from = {
      static_cast<char*>(source.data) + top * source.rowBytes + format_bytes_per_row(format, left), to.height, to.width,
      source.rowBytes};
  pixelsOneByOne(from, to, format, conversion);
}

}  // namespace VL
