// Reads and changes the bytes of OpenEXR headers, for what the library can't do. Internal to Codexa.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

// Whether the library can read the headers quickly. Its time grows with the square of the number of attributes, so that
// a small file could keep it busy for minutes.
bool LXEXRHeadersAreShort(std::span<const uint8_t> file);

// Returns the header of the first part, to keep its attributes for a file written later. Those that the image's
// properties contain are left out, and those that only apply to the old pixels. Empty if the header is damaged.
std::vector<uint8_t> LXEXRHeaderToKeep(std::span<const uint8_t> file);
// Returns the header of a new file, which must have one part, with the kept attributes that it
// lacks. Empty if none were kept.
std::vector<uint8_t> LXEXRHeaderWithKept(std::span<const uint8_t> file, std::span<const uint8_t> kept);
size_t LXCountEXRAttributes(std::span<const uint8_t> file);  // counts the attributes in the first part's header
void LXReplaceEXRHeader(std::vector<uint8_t>& file, std::span<const uint8_t> longer, size_t chunks);
