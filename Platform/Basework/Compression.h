// LZMA, in the container of .xz files.
#pragma once
#include "Basework/Data.h"

Ref<BWData> bwCompressed(std::span<const uint8_t>, Ref<BWError>* = nullptr);
// Nil for damaged data, and for what would be larger than 64 MB.
Ref<BWData> bwDecompressed(std::span<const uint8_t>, Ref<BWError>* = nullptr);
