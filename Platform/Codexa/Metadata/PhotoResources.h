// Image resource blocks ("8BIM"): an IPTC record with captions, keywords and copyright, and an image editor's settings.
// JPEG, TIFF and PNG files have them in the same form. Internal to Codexa.
#pragma once
#include <string_view>

#include "Codexa/Metadata/ExifBlock.h"

// Precedes the blocks in JPEG files.
inline constexpr std::string_view kLXResourcesSignature("Photoshop 3.0\0", 14);
// TIFF files, and RAW files of the same structure, may also have the IPTC record in a tag of its own.
inline constexpr uint16_t kLXResourcesTag = 34377, kLXPressRecordTag = 33723;
std::vector<uint8_t> LXResourcesInTags(const LXTagDirectory&);

// Which guides, slices and paths still fit an image that was changed: all, only those in relative coordinates, or none.
enum class LXDrawingsThatHold : uint8_t { All, InShares, None };
// Leaves out the blocks that describe the old file: its profile, thumbnail and resolution, and
// copies of its other metadata.
std::vector<uint8_t> LXResourcesForFile(std::span<const uint8_t> resources, LXDrawingsThatHold);
std::span<const uint8_t> LXPressRecordOf(std::span<const uint8_t> resources);  // empty when there is none
std::vector<uint8_t> LXResourcesWithPressRecord(std::span<const uint8_t> record);
std::vector<uint8_t> LXResourcesWithoutPressRecord(std::span<const uint8_t> resources);
