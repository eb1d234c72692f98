// Many cameras put a small form of the photo into their note. For this layer.
#pragma once
#include <cstdint>
#include <span>

// Fills the JPEG files in it with zeros. All else keeps its place, since notes are read by places.
void LXClearPicturesIn(std::span<uint8_t> note);
