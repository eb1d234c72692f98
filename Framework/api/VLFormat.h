// Pixel formats: the kind of sample is in the high byte, the layout of the channels in the low one. Letters name the
// channels in the order of memory: X is unused, L is gray, I is gray that is alpha too. The suffix names the sample: 8
// or 16 bits, h for half floats, f for floats. YCC formats have two planes, and f or v for full or video range.
#pragma once
#include <cstdint>

using VLFormat = int32_t;
namespace VL {
enum PixelFormat : int32_t;  // the library's internal type for these numbers
}

inline constexpr VLFormat kVLFormatNil = 0;  // no format: files, LXImages, kernels and processors then choose one
inline constexpr VLFormat kVLFormatA8 = 0x101;
inline constexpr VLFormat kVLFormatI8 = 0x102;
inline constexpr VLFormat kVLFormatL8 = 0x103;
inline constexpr VLFormat kVLFormatLA8 = 0x104;
inline constexpr VLFormat kVLFormatR8 = 0x105;
inline constexpr VLFormat kVLFormatRG8 = 0x106;
inline constexpr VLFormat kVLFormatRGB8 = 0x107;
inline constexpr VLFormat kVLFormatRGBA8 = 0x108;
inline constexpr VLFormat kVLFormatARGB8 = 0x109;
inline constexpr VLFormat kVLFormatBGRA8 = 0x10a;
inline constexpr VLFormat kVLFormatABGR8 = 0x10b;
inline constexpr VLFormat kVLFormatRGBX8 = 0x10c;
inline constexpr VLFormat kVLFormatXRGB8 = 0x10d;
inline constexpr VLFormat kVLFormatBGRX8 = 0x10e;
inline constexpr VLFormat kVLFormatXBGR8 = 0x10f;
inline constexpr VLFormat kVLFormatYCC420f = 0x112;
inline constexpr VLFormat kVLFormatYCC444f = 0x113;
inline constexpr VLFormat kVLFormatCbYCrY8f = 0x114;
inline constexpr VLFormat kVLFormatYCbYCr8f = 0x115;
inline constexpr VLFormat kVLFormatYCC422f = 0x116;

inline constexpr VLFormat kVLFormatYCC420v = 0x212;
inline constexpr VLFormat kVLFormatYCC444v = 0x213;
inline constexpr VLFormat kVLFormatCbYCrY8 = 0x214;
inline constexpr VLFormat kVLFormatYCbYCr8 = 0x215;
inline constexpr VLFormat kVLFormatYCC422v = 0x216;
inline constexpr VLFormat kVLFormatAYCbCr8 = 0x217;

inline constexpr VLFormat kVLFormatL10 = 0x303;
inline constexpr VLFormat kVLFormatR10 = 0x305;
inline constexpr VLFormat kVLFormatRG10 = 0x306;
inline constexpr VLFormat kVLFormatRGB10 = 0x307;
inline constexpr VLFormat kVLFormatA2RGB10 = 0x310;
inline constexpr VLFormat kVLFormatA2BGR10 = 0x311;
inline constexpr VLFormat kVLFormatYCC420f10 = 0x312;
inline constexpr VLFormat kVLFormatYCC444f10 = 0x313;
inline constexpr VLFormat kVLFormatYCC422f10 = 0x316;

inline constexpr VLFormat kVLFormatYCC420v10 = 0x412;
inline constexpr VLFormat kVLFormatYCC444v10 = 0x413;
inline constexpr VLFormat kVLFormatYCC422v10 = 0x416;

inline constexpr VLFormat kVLFormatR10p = 0x505;
inline constexpr VLFormat kVLFormatRG10p = 0x506;
inline constexpr VLFormat kVLFormatYCC420f10Packed = 0x512;
inline constexpr VLFormat kVLFormatYCC444f10Packed = 0x513;
inline constexpr VLFormat kVLFormatYCC422f10Packed = 0x516;

inline constexpr VLFormat kVLFormatYCC420v10Packed = 0x612;
inline constexpr VLFormat kVLFormatYCC444v10Packed = 0x613;
inline constexpr VLFormat kVLFormatYCC422v10Packed = 0x616;

inline constexpr VLFormat kVLFormatA16 = 0x701;
inline constexpr VLFormat kVLFormatI16 = 0x702;
inline constexpr VLFormat kVLFormatL16 = 0x703;
inline constexpr VLFormat kVLFormatLA16 = 0x704;
inline constexpr VLFormat kVLFormatR16 = 0x705;
inline constexpr VLFormat kVLFormatRG16 = 0x706;
inline constexpr VLFormat kVLFormatRGB16 = 0x707;
inline constexpr VLFormat kVLFormatRGBA16 = 0x708;
inline constexpr VLFormat kVLFormatARGB16 = 0x709;
inline constexpr VLFormat kVLFormatRGBX16 = 0x70c;
inline constexpr VLFormat kVLFormatYCC420f16 = 0x712;
inline constexpr VLFormat kVLFormatYCC444f16 = 0x713;
inline constexpr VLFormat kVLFormatYCC422f16 = 0x716;

inline constexpr VLFormat kVLFormatAh = 0x801;
inline constexpr VLFormat kVLFormatIh = 0x802;
inline constexpr VLFormat kVLFormatLh = 0x803;
inline constexpr VLFormat kVLFormatLAh = 0x804;
inline constexpr VLFormat kVLFormatRh = 0x805;
inline constexpr VLFormat kVLFormatRGh = 0x806;
inline constexpr VLFormat kVLFormatRGBh = 0x807;
inline constexpr VLFormat kVLFormatRGBAh = 0x808;
inline constexpr VLFormat kVLFormatRGBXh = 0x80c;
inline constexpr VLFormat kVLFormatYCC420fh = 0x812;
inline constexpr VLFormat kVLFormatYCC444fh = 0x813;
inline constexpr VLFormat kVLFormatYCC422fh = 0x816;

inline constexpr VLFormat kVLFormatAf = 0x901;
inline constexpr VLFormat kVLFormatIf = 0x902;
inline constexpr VLFormat kVLFormatLf = 0x903;
inline constexpr VLFormat kVLFormatLAf = 0x904;
inline constexpr VLFormat kVLFormatRf = 0x905;
inline constexpr VLFormat kVLFormatRGf = 0x906;
inline constexpr VLFormat kVLFormatRGBf = 0x907;
inline constexpr VLFormat kVLFormatRGBAf = 0x908;
inline constexpr VLFormat kVLFormatARGBf = 0x909;
inline constexpr VLFormat kVLFormatRGBXf = 0x90c;

inline constexpr VLFormat kVLFormatRGB10WideGamut = 0xa07;
inline constexpr VLFormat kVLFormatARGB10WideGamut = 0xa09;

inline constexpr VLFormat kVLFormatRGBA14 = 0xb08;

inline constexpr VLFormat kVLFormatRGB10WideLinear = 0xc07;
inline constexpr VLFormat kVLFormatARGB10WideLinear = 0xc09;

inline constexpr VLFormat kVLFormatL12 = 0xd03;
inline constexpr VLFormat kVLFormatR12 = 0xd05;
inline constexpr VLFormat kVLFormatRG12 = 0xd06;
inline constexpr VLFormat kVLFormatYCC420f12 = 0xd12;
inline constexpr VLFormat kVLFormatYCC444f12 = 0xd13;
inline constexpr VLFormat kVLFormatYCC422f12 = 0xd16;

inline constexpr VLFormat kVLFormatYCC420v12 = 0xe12;
inline constexpr VLFormat kVLFormatYCC444v12 = 0xe13;
inline constexpr VLFormat kVLFormatYCC422v12 = 0xe16;

inline constexpr VLFormat kVLFormatYCC420v16 = 0xf12;
inline constexpr VLFormat kVLFormatYCC444v16 = 0xf13;
inline constexpr VLFormat kVLFormatYCC422v16 = 0xf16;

// For processor blocks: the context's format, but 8-bit values may be stored with the sRGB curve.
inline constexpr VLFormat kVLFormatAllowSRGB = -1;
