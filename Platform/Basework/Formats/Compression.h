// LZMA compression, in the format of .xz files.
#pragma once
#include "Basework/Data.h"

Ref<BWData> bwCompressed(std::span<const uint8_t>, Ref<BWError>* = nullptr);
// Nil for damaged data, and if the result would exceed 64 MB.
Ref<BWData> bwDecompressed(std::span<const uint8_t>, Ref<BWError>* = nullptr);
