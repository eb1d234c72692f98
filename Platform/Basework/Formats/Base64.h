#pragma once
#include "Basework/Data.h"

std::string bwBase64(std::span<const uint8_t> bytes);
void bwAppendBase64(std::string& out, std::span<const uint8_t> bytes);
// Ignores characters outside the alphabet, such as line breaks.
Ref<BWData> bwDataFromBase64(std::string_view text);
