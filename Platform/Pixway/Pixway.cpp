/*
 * Implements the pixel loops as a few templates, to which the public functions bind a sample type
 * and a range. eachRow() checks the buffers and steps through the rows, and a lambda or function
 * handles one row at a time. Conversions between halves and integers pass through a small array of
 * floats on the stack, so no memory is allocated. Nothing is kept between calls.
 */
#include "Pixway/Pixway.h"

#include <algorithm>

namespace {

constexpr size_t kChunk = 256;  // the number of samples that are converted through floats at a time

// Calls row(source, destination, width) for each row of the destination.
template <class From, class To, class Row>
Pixway_Error eachRow(const Pixway_Buffer& from, const Pixway_Buffer& to, Row row) {
  // An empty destination counts as success even without memory, so this comes before the test of
  // the pointers.
  if (to.height == 0 || to.width == 0) return kPixwayNoError;
  if (!from.data || !to.data) return kPixwayNoPixels;
  if (from.height < to.height || from.width < to.width) return kPixwaySourceTooSmall;
  auto source = static_cast<const char*>(from.data);
  auto destination = static_cast<char*>(to.data);
  for (size_t y = 0; y < to.height; y++, source += from.rowBytes, destination += to.rowBytes)
    row(reinterpret_cast<const From*>(source), reinterpret_cast<To*>(destination), to.width);
  return kPixwayNoError;
}

template <class T>
Pixway_Error addAlpha(const Pixway_Buffer& from, T alpha, const Pixway_Buffer& to) {
  return eachRow<T, T>(from, to, [=](const T* s, T* d, size_t width) {
    // The order matters: if the source lies at the end of the destination's row, it is read before it is overwritten.
    for (size_t i = 0; i < width; i++, s += 3, d += 4) {
      // All three samples are read before the first write, since the pixels can overlap. For two
      // pixels in place, the source starts at sample 2 of 8: the first pixel reads 2 to 4 and
      // writes 0 to 3, then the second reads 5 to 7 and writes 4 to 7.
      T first = s[0], second = s[1], third = s[2];
      d[0] = first;
      d[1] = second;
      d[2] = third;
      d[3] = alpha;
    }
  });
}

// Scales 0 to 1 to 0 to `max`, clamps and rounds. NaN becomes 0.
template <class T>
inline T quantise(float value, float max) {
  // The cast below cuts off the fraction, so adding a half first rounds to nearest: with a `max`
  // of 255, 0.25 becomes 64.25 and then 64.
  value = value * max + 0.5f;
  // Keep the comparison in this form: it is false for NaN, which thus takes the 0 and doesn't
  // reach the cast, where it would be undefined.
  value = value > 0 ? value : 0;
  return static_cast<T>(static_cast<int32_t>(value < max ? value : max));
}

template <class Integer>
Pixway_Error halvesFromIntegers(const Pixway_Buffer& from, const Pixway_Buffer& to, float max) {
  return eachRow<Integer, uint16_t>(from, to, [=](const Integer* s, uint16_t* d, size_t width) {
    float values[kChunk];
    // A row of 600 samples is done as 256, 256 and 88. Each chunk is read completely before it is
    // written, which lets 16-bit integers be converted in place.
    for (size_t x = 0; x < width; x += kChunk) {
      size_t n = std::min(kChunk, width - x);
      for (size_t i = 0; i < n; i++) values[i] = s[x + i] / max;
      PixwayHalvesFromFloats(values, d + x, n);
    }
  });
}

template <class Integer>
Pixway_Error integersFromHalves(const Pixway_Buffer& from, const Pixway_Buffer& to, float max) {
  return eachRow<uint16_t, Integer>(from, to, [=](const uint16_t* s, Integer* d, size_t width) {
    float values[kChunk];
    for (size_t x = 0; x < width; x += kChunk) {
      size_t n = std::min(kChunk, width - x);
      PixwayFloatsFromHalves(s + x, values, n);
      for (size_t i = 0; i < n; i++) d[x + i] = quantise<Integer>(values[i], max);
    }
  });
}

template <class T>
Pixway_Error extractChannel(const Pixway_Buffer& from, const Pixway_Buffer& to, int channel) {
  return eachRow<T, T>(from, to, [=](const T* s, T* d, size_t width) {
    // `width` counts pixels here, so the source needs four times as many samples per row.
    // `channel` must be from 0 to 3, or samples of a neighbouring pixel are read.
    for (size_t i = 0; i < width; i++) d[i] = s[4 * i + channel];
  });
}

template <class T>
Pixway_Error addChannels(const Pixway_Buffer& first, const T rest[3], const Pixway_Buffer& to) {
  // The lambda holds only a pointer to the constants. That is enough, since eachRow() finishes
  // with it before returning.
  return eachRow<T, T>(first, to, [=](const T* s, T* d, size_t width) {
    for (size_t i = 0; i < width; i++, d += 4) {
      d[0] = s[i];
      d[1] = rest[0];
      d[2] = rest[1];
      d[3] = rest[2];
    }
  });
}

// Counts the four samples of every pixel. binOf returns the bin for a value.
template <class T, class BinOf>
Pixway_Error count(const Pixway_Buffer& from, uint32_t* const histogram[4], uint32_t entries, BinOf binOf) {
  // The tables are cleared before the buffer is checked, so they are zeros even if it has no
  // memory.
  for (int channel = 0; channel < 4; channel++) std::fill_n(histogram[channel], entries, 0);
  return eachRow<T, T>(from, from, [=](const T* s, T*, size_t width) {
    for (size_t i = 0; i < width; i++, s += 4)
      for (int channel = 0; channel < 4; channel++) histogram[channel][binOf(s[channel])]++;
  });
}

}  // namespace

Pixway_Error PixwayConvert_RGB888toRGBA8888(const Pixway_Buffer& from, uint8_t alpha, const Pixway_Buffer& to) {
  return addAlpha(from, alpha, to);
}
Pixway_Error PixwayConvert_RGB16UtoRGBA16U(const Pixway_Buffer& from, uint16_t alpha, const Pixway_Buffer& to) {
  return addAlpha(from, alpha, to);
}
Pixway_Error PixwayConvert_RGBFFFtoRGBAFFFF(const Pixway_Buffer& from, float alpha, const Pixway_Buffer& to) {
  return addAlpha(from, alpha, to);
}

Pixway_Error PixwayConvert_16Fto16U(const Pixway_Buffer& from, const Pixway_Buffer& to) {
  return integersFromHalves<uint16_t>(from, to, 65535);
}
Pixway_Error PixwayConvert_16Uto16F(const Pixway_Buffer& from, const Pixway_Buffer& to) {
  return halvesFromIntegers<uint16_t>(from, to, 65535);
}
Pixway_Error PixwayConvert_Planar16FtoPlanarF(const Pixway_Buffer& from, const Pixway_Buffer& to) {
  return eachRow<uint16_t, float>(from, to, PixwayFloatsFromHalves);
}
Pixway_Error PixwayConvert_PlanarFtoPlanar16F(const Pixway_Buffer& from, const Pixway_Buffer& to) {
  return eachRow<float, uint16_t>(from, to, PixwayHalvesFromFloats);
}
Pixway_Error PixwayConvert_Planar8toPlanar16F(const Pixway_Buffer& from, const Pixway_Buffer& to) {
  return halvesFromIntegers<uint8_t>(from, to, 255);
}
Pixway_Error PixwayConvert_Planar16FtoPlanar8(const Pixway_Buffer& from, const Pixway_Buffer& to) {
  return integersFromHalves<uint8_t>(from, to, 255);
}
Pixway_Error PixwayConvert_Planar8toPlanarF(const Pixway_Buffer& from, const Pixway_Buffer& to, float max, float min) {
  return eachRow<uint8_t, float>(from, to, [=](const uint8_t* s, float* d, size_t width) {
    for (size_t i = 0; i < width; i++) d[i] = s[i] / 255.f * (max - min) + min;
  });
}
Pixway_Error PixwayConvert_PlanarFtoPlanar8(const Pixway_Buffer& from, const Pixway_Buffer& to, float max, float min) {
  return eachRow<float, uint8_t>(from, to, [=](const float* s, uint8_t* d, size_t width) {
    // Undoes the scaling of PixwayConvert_Planar8toPlanarF(): `min` becomes 0 and `max` becomes
    // 255. The two must differ.
    for (size_t i = 0; i < width; i++) d[i] = quantise<uint8_t>((s[i] - min) / (max - min), 255);
  });
}

Pixway_Error PixwayExtractChannel_ARGB16U(const Pixway_Buffer& from, const Pixway_Buffer& to, int channel) {
  return extractChannel<uint16_t>(from, to, channel);
}
Pixway_Error PixwayExtractChannel_ARGBFFFF(const Pixway_Buffer& from, const Pixway_Buffer& to, int channel) {
  return extractChannel<float>(from, to, channel);
}
Pixway_Error PixwayConvert_Planar16UtoARGB16U(const Pixway_Buffer& first, const uint16_t rest[3],
                                              const Pixway_Buffer& to) {
  return addChannels(first, rest, to);
}
Pixway_Error PixwayConvert_PlanarFtoARGBFFFF(const Pixway_Buffer& first, const float rest[3], const Pixway_Buffer& to) {
  return addChannels(first, rest, to);
}
Pixway_Error PixwayHistogramCalculation_ARGB8888(const Pixway_Buffer& from, uint32_t* const histogram[4]) {
  return count<uint8_t>(from, histogram, 256, [](uint8_t value) { return value; });
}
Pixway_Error PixwayHistogramCalculation_ARGBFFFF(const Pixway_Buffer& from, uint32_t* const histogram[4],
                                                 uint32_t entries, float min, float max) {
  // Without bins, `entries - 1` would wrap around and there would be no last bin to clamp to.
  if (entries == 0) return kPixwayNoError;
  const float scale = entries / (max - min), last = static_cast<float>(entries - 1);
  return count<float>(from, histogram, entries, [=](float value) {
    // With four bins from 0 to 1, 0.6 gives 2.4 and goes to bin 2, while 1 gives 4 and is clamped
    // to bin 3. NaN goes to bin 0 through the next line.
    float bin = (value - min) * scale;
    bin = bin > 0 ? bin : 0;
    return static_cast<uint32_t>(bin < last ? bin : last);
  });
}
