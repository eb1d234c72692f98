// Simple loops over whole pixel buffers, which convert sample types, add and extract channels, and count histograms.
// The functions for planes also convert pixels with several channels: multiply the width by the number of channels.
// Each function processes the size of the destination. If the source has fewer rows or pixels, it returns an error and
// changes nothing.
// Names list the channels in memory order. U is a 16-bit integer, 16F a half float, and F a float. Integers represent
// values from 0 to 1, or the range from `min` to `max`.
#pragma once
#include <sys/types.h>

#include <cstddef>
#include <cstdint>

#include "Pixway/Half.h"

struct Pixway_Buffer {
  void* data = nullptr;
  size_t height = 0;  // rows
  size_t width = 0;   // pixels
  size_t rowBytes = 0;
};

using Pixway_Error = ssize_t;
inline constexpr Pixway_Error kPixwayNoError = 0;
inline constexpr Pixway_Error kPixwayNoPixels = -1;  // a buffer without memory
inline constexpr Pixway_Error kPixwaySourceTooSmall = -2;

// These add a fourth channel. To widen a row in place, put the source at the end of the destination's row.
Pixway_Error PixwayConvert_RGB888toRGBA8888(const Pixway_Buffer& from, uint8_t alpha, const Pixway_Buffer& to);
Pixway_Error PixwayConvert_RGB16UtoRGBA16U(const Pixway_Buffer& from, uint16_t alpha, const Pixway_Buffer& to);
Pixway_Error PixwayConvert_RGBFFFtoRGBAFFFF(const Pixway_Buffer& from, float alpha, const Pixway_Buffer& to);

// These convert the sample type. The first two can work in place.
Pixway_Error PixwayConvert_16Fto16U(const Pixway_Buffer& from, const Pixway_Buffer& to);
Pixway_Error PixwayConvert_16Uto16F(const Pixway_Buffer& from, const Pixway_Buffer& to);
Pixway_Error PixwayConvert_Planar16FtoPlanarF(const Pixway_Buffer& from, const Pixway_Buffer& to);
Pixway_Error PixwayConvert_PlanarFtoPlanar16F(const Pixway_Buffer& from, const Pixway_Buffer& to);
Pixway_Error PixwayConvert_Planar8toPlanar16F(const Pixway_Buffer& from, const Pixway_Buffer& to);
Pixway_Error PixwayConvert_Planar16FtoPlanar8(const Pixway_Buffer& from, const Pixway_Buffer& to);
Pixway_Error PixwayConvert_Planar8toPlanarF(const Pixway_Buffer& from, const Pixway_Buffer& to, float max, float min);
Pixway_Error PixwayConvert_PlanarFtoPlanar8(const Pixway_Buffer& from, const Pixway_Buffer& to, float max, float min);

// These extract one channel from pixels with four. `channel` counts from 0 in memory order.
Pixway_Error PixwayExtractChannel_ARGB16U(const Pixway_Buffer& from, const Pixway_Buffer& to, int channel);
Pixway_Error PixwayExtractChannel_ARGBFFFF(const Pixway_Buffer& from, const Pixway_Buffer& to, int channel);
// These make pixels with four channels, from the samples of one plane and three constants.
Pixway_Error PixwayConvert_Planar16UtoARGB16U(const Pixway_Buffer& first, const uint16_t rest[3],
                                              const Pixway_Buffer& to);
Pixway_Error PixwayConvert_PlanarFtoARGBFFFF(const Pixway_Buffer& first, const float rest[3], const Pixway_Buffer& to);

// These count the values of each channel, in memory order, and overwrite the tables. A table has 256 bins, or `entries`
// bins of equal width from `min` to `max`. Values outside that range are counted in the first or last bin.
Pixway_Error PixwayHistogramCalculation_ARGB8888(const Pixway_Buffer& from, uint32_t* const histogram[4]);
Pixway_Error PixwayHistogramCalculation_ARGBFFFF(const Pixway_Buffer& from, uint32_t* const histogram[4],
                                                 uint32_t entries, float min, float max);
