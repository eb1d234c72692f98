// The looks of the photo effects, and the colour cubes that hold them.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

struct Cube {
  std::string name;              // "VLPhotoEffectMono.2"
  std::vector<uint8_t> entries;  // red, green, blue and alpha, red varying fastest
};

// One for each effect and version that a filter can ask for, and for each background.
std::vector<Cube> allCubes();
