// Writes what a depth map's darkest and brightest pixels stand for, as HEVC's SEI message for depth. Internal to
// Codexa.
#pragma once
#include <cstdint>
#include <vector>

#include "Codexa/Modules.h"

std::vector<uint8_t> LXWriteDepthRange(const codexa::DepthRange&);
