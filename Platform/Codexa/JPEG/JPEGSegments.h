// The segments of a JPEG file before its pixels: what it tells of itself without decoding. Internal to Codexa.
#pragma once
#include "Codexa/FileInfo.h"

struct LXJPEGSegments {
  LXFileInfo info;
  size_t components = 0;
  uint8_t samplingX = 1, samplingY = 1;  // pixels that share a colour sample
  std::vector<uint8_t> profile;
  std::vector<uint8_t> tagBytes;            // the Exif block, if it was joined from several segments
  std::span<const uint8_t> gainMapNumbers;  // the ISO 21496-1 metadata of a gain map: see GainMapNumbers.h
  std::span<const uint8_t> pictureIndex;    // Multi-Picture Format (MPF): lists further JPEG files behind this one
};

inline constexpr std::string_view kLXExifSignature{"Exif\0\0", 6};
inline constexpr std::string_view kLXXMPSignature{"http://ns.adobe.com/xap/1.0/\0", 29};
inline constexpr std::string_view kLXPictureIndexSignature{"MPF\0", 4};
inline constexpr std::string_view kLXProfileSignature{"ICC_PROFILE\0", 12};
// Without its terminating 0, which is read as the version that the metadata begin with in other formats.
inline constexpr std::string_view kLXGainMapNumbersSignature = "urn:iso:std:iso:ts:21496:-1";

// The result refers to the file's bytes. Returns false if there is no image in the file.
bool LXReadJPEGSegments(std::span<const uint8_t> file, LXJPEGSegments&);
// Returns the JPEG files behind the first one, in the order of the index, which must be a part of `file`.
std::vector<std::span<const uint8_t>> LXPicturesBehindJPEG(std::span<const uint8_t> file,
                                                           std::span<const uint8_t> index);
