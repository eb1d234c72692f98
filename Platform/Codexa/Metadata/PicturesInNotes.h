// Many cameras store a preview in their MakerNote, and some programs in a tag of their own. Internal to Codexa.
#pragma once
#include <cstdint>
#include <span>

// Fills JPEG files in a tag with zeroes. The other data keep their positions, because MakerNote contains offsets.
void LXClearPicturesIn(std::span<uint8_t> tag);
