// Recognises image formats that can't be read, so that an error message can name them.
#pragma once
#include <cstdint>
#include <span>
#include <string_view>

std::string_view LXNameOfOtherFormat(std::span<const uint8_t> file);  // empty if the file has none of these formats
