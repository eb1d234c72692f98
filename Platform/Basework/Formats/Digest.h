#pragma once
#include <cstdint>
#include <span>
#include <string>

// MD5 as 32 upper-case hexadecimal digits, for file formats that identify their parts by it. Not for security.
std::string bwDigest(std::span<const uint8_t> bytes);
