// The blocks of an image editor in which captions, keywords and copyright stand by the standard of the press (IPTC),
// beside settings for printing and the like. JPEG, TIFF and PNG files carry them in the same form. For this layer.
#pragma once
#include <string_view>

#include "Codexa/Metadata/ExifBlock.h"

// In JPEG files before the blocks.
inline constexpr std::string_view kLXResourcesSignature("Photoshop 3.0\0", 14);
// In TIFF files, and those of cameras that are built alike, the press's record may also stand by itself.
inline constexpr uint16_t kLXResourcesTag = 34377, kLXPressRecordTag = 33723;
std::vector<uint8_t> LXResourcesInTags(const LXTagDirectory&);

// What is drawn over a picture still lies right: all, only what goes by shares of its sides, or nothing.
enum class LXDrawingsThatHold : uint8_t { All, InShares, None };
// Without what describes the old file: its profile, its thumbnail, its resolution, copies of its other metadata.
std::vector<uint8_t> LXResourcesForFile(std::span<const uint8_t> resources, LXDrawingsThatHold);
std::span<const uint8_t> LXPressRecordOf(std::span<const uint8_t> resources);  // empty when there is none
std::vector<uint8_t> LXResourcesWithPressRecord(std::span<const uint8_t> record);
std::vector<uint8_t> LXResourcesWithoutPressRecord(std::span<const uint8_t> resources);
