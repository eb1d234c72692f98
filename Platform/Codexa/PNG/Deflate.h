// Deflated streams: whole, and in pieces that are made apart from one another. For this layer.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

// Blocks that end on a whole byte and leave the stream open, so that those of the next piece can follow. More effort
// saves a few hundredths of a photograph's file and takes several times as long.
std::vector<uint8_t> LXDeflatePiece(std::span<uint8_t>, size_t sampleBytes);

// Nothing when the stream is damaged, or longer than that.
std::optional<std::vector<uint8_t>> LXInflate(std::span<const uint8_t>, size_t most);
std::vector<uint8_t> LXDeflate(std::span<const uint8_t>);  // a whole stream
