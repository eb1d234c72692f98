// Plain loops over whole pixel buffers: change of sample type, channels in and out, histograms. A sample that is one of
// several channels counts as one of a plane as many times as wide. Each function works on the destination's size and
// answers an error, touching nothing, when the source has fewer rows or pixels. Names list the channels in memory
// order; U is a 16-bit integer, 16F a half float, F a float. Integers stand for 0 to 1, or for the range given.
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

// A fourth channel. The source may lie at the end of the destination's own rows, so that a row widens in place.
Pixway_Error PixwayConvert_RGB888toRGBA8888(const Pixway_Buffer& from, uint8_t alpha, const Pixway_Buffer& to);
Pixway_Error PixwayConvert_RGB16UtoRGBA16U(const Pixway_Buffer& from, uint16_t alpha, const Pixway_Buffer& to);
Pixway_Error PixwayConvert_RGBFFFtoRGBAFFFF(const Pixway_Buffer& from, float alpha, const Pixway_Buffer& to);

// Another sample type. The first two may work in place.
Pixway_Error PixwayConvert_16Fto16U(const Pixway_Buffer& from, const Pixway_Buffer& to);
Pixway_Error PixwayConvert_16Uto16F(const Pixway_Buffer& from, const Pixway_Buffer& to);
Pixway_Error PixwayConvert_Planar16FtoPlanarF(const Pixway_Buffer& from, const Pixway_Buffer& to);
Pixway_Error PixwayConvert_PlanarFtoPlanar16F(const Pixway_Buffer& from, const Pixway_Buffer& to);
Pixway_Error PixwayConvert_Planar8toPlanar16F(const Pixway_Buffer& from, const Pixway_Buffer& to);
Pixway_Error PixwayConvert_Planar16FtoPlanar8(const Pixway_Buffer& from, const Pixway_Buffer& to);
Pixway_Error PixwayConvert_Planar8toPlanarF(const Pixway_Buffer& from, const Pixway_Buffer& to, float max, float min);
Pixway_Error PixwayConvert_PlanarFtoPlanar8(const Pixway_Buffer& from, const Pixway_Buffer& to, float max, float min);

// Channels of four-channel pixels; `channel` counts from 0 in memory order.
Pixway_Error PixwayExtractChannel_ARGB16U(const Pixway_Buffer& from, const Pixway_Buffer& to, int channel);
Pixway_Error PixwayExtractChannel_ARGBFFFF(const Pixway_Buffer& from, const Pixway_Buffer& to, int channel);
// Pixels of one plane's sample and three constants.
Pixway_Error PixwayConvert_Planar16UtoARGB16U(const Pixway_Buffer& first, const uint16_t rest[3],
                                              const Pixway_Buffer& to);
Pixway_Error PixwayConvert_PlanarFtoARGBFFFF(const Pixway_Buffer& first, const float rest[3], const Pixway_Buffer& to);

// Counts of each channel's values, in memory order, written over what the tables held: into 256 bins, or into `entries`
// bins of equal width from `min` to `max`, where values outside count in the end bins.
Pixway_Error PixwayHistogramCalculation_ARGB8888(const Pixway_Buffer& from, uint32_t* const histogram[4]);
Pixway_Error PixwayHistogramCalculation_ARGBFFFF(const Pixway_Buffer& from, uint32_t* const histogram[4],
                                                 uint32_t entries, float min, float max);
