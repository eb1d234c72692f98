// DEFLATE: whole zlib streams, and pieces that are compressed independently and then joined. Internal to Codexa.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

std::vector<uint8_t> LXDeflate(std::span<const uint8_t>);
// Returns blocks that end at a whole byte, none of them final, so that the blocks of the next piece can follow.
std::vector<uint8_t> LXDeflatePiece(std::span<const uint8_t>);
// Returns nullopt if the stream is damaged, or longer than `most` bytes.
std::optional<std::vector<uint8_t>> LXInflate(std::span<const uint8_t>, size_t most);
