// The attributes of OpenEXR files as they stand there, for what the library can't do with them. For this layer.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

// The library's time grows with the square of the number of attributes in each, so that a small file could keep it busy
// for minutes.
bool LXEXRHeadersAreShort(std::span<const uint8_t> file);

// What the first part tells of the scene, its frame and its making, as the header of a file: without what the picture's
// properties tell, and what holds for the old pixels only. Empty when it is damaged.
std::vector<uint8_t> LXEXRHeaderToKeep(std::span<const uint8_t> file);
// That of a new file of one part, with what was kept but for what it tells itself; empty when there is nothing.
std::vector<uint8_t> LXEXRHeaderWithKept(std::span<const uint8_t> file, std::span<const uint8_t> kept);
size_t LXCountEXRAttributes(std::span<const uint8_t> file);  // of its first part
void LXReplaceEXRHeader(std::vector<uint8_t>& file, std::span<const uint8_t> longer, size_t chunks);
