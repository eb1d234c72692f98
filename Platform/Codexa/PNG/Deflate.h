// Deflated streams: whole, and in pieces that are made apart from one another. For this layer.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

std::vector<uint8_t> LXDeflate(std::span<const uint8_t>);
// Blocks that end on a whole byte and leave the stream open, so that those of the next piece can follow.
std::vector<uint8_t> LXDeflatePiece(std::span<const uint8_t>);
// Nothing when the stream is damaged, or longer than that.
std::optional<std::vector<uint8_t>> LXInflate(std::span<const uint8_t>, size_t most);
