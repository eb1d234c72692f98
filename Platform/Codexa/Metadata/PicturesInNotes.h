// Many cameras put a small form of the photo into their note, and some programs into a tag of their own. For this
// layer.
#pragma once
#include <cstdint>
#include <span>

// Fills the JPEG files in a tag with zeros. All else keeps its place, since notes are read by places.
void LXClearPicturesIn(std::span<uint8_t> tag);
