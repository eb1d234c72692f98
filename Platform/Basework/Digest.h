#pragma once
#include <cstdint>
#include <span>
#include <string>

// MD5 in 32 capital hexadecimal digits, as file formats name their parts by it. No protection against anybody.
std::string bwDigest(std::span<const uint8_t> bytes);
