// The tile of film grain.
#pragma once
#include <cstdint>
#include <vector>

// 514 rows of 2080 bytes: 512 × 512 pixels that repeat, with a border of a pixel from the other side. The four channels
// are four patterns around 128, each coarser than the one before, of one noise. The same on every machine.
std::vector<uint8_t> grainTile();
