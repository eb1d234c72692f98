// Picture files that aren't read, so that a message can name them.
#pragma once
#include <cstdint>
#include <span>
#include <string_view>

std::string_view LXNameOfOtherFormat(std::span<const uint8_t> file);  // empty for what is none of them
