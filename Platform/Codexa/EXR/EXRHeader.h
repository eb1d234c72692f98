// What an OpenEXR file tells of the scene, its frame and its making, for a file that is written later. For this layer.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

// The header of the file's first part, as a file of its own: without what the picture's properties tell, and what holds
// for the old pixels only. Empty when it is damaged, or longer than anybody needs.
std::vector<uint8_t> LXEXRHeaderToKeep(std::span<const uint8_t> file);
bool LXEXRHeaderHasLongNames(std::span<const uint8_t>);
