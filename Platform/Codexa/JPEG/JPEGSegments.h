// The segments of a JPEG file before its pixels: what it tells of itself without decoding. For this layer.
#pragma once
#include "Codexa/FileInfo.h"

struct LXJPEGSegments {
  LXFileInfo info;
  size_t components = 0;
  uint8_t samplingX = 1, samplingY = 1;  // pixels that share a colour sample
  std::vector<uint8_t> profile;
  std::vector<uint8_t> tagBytes;            // what the tags were read from, where that was more than one segment
  std::span<const uint8_t> gainMapNumbers;  // of a gain map, as GainMapNumbers.h reads them
  std::span<const uint8_t> pictureIndex;    // of further JPEG files behind this one
};

inline constexpr std::string_view kLXExifSignature{"Exif\0\0", 6};
inline constexpr std::string_view kLXXMPSignature{"http://ns.adobe.com/xap/1.0/\0", 29};
inline constexpr std::string_view kLXPictureIndexSignature{"MPF\0", 4};
inline constexpr std::string_view kLXProfileSignature{"ICC_PROFILE\0", 12};
// The 0 behind it stands where the numbers have a version in other files.
inline constexpr std::string_view kLXGainMapNumbersSignature = "urn:iso:std:iso:ts:21496:-1";

// Refers to the file's bytes. False when there is no picture in it.
bool LXReadJPEGSegments(std::span<const uint8_t> file, LXJPEGSegments&);
// The further JPEG files, in the order of the index, which lies in the file.
std::vector<std::span<const uint8_t>> LXPicturesBehindJPEG(std::span<const uint8_t> file,
                                                           std::span<const uint8_t> index);
