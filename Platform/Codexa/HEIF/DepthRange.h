// Writes what a depth map's darkest and brightest pixels stand for, as HEVC's SEI message for depth. For this layer.
#pragma once
#include <cstdint>
#include <vector>

#include "Codexa/Modules.h"

std::vector<uint8_t> LXWriteDepthRange(const codexa::DepthRange&);
