// The notes in a camera's tags: texts behind 8 bytes that name their letters. For this layer.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Empty where only blanks stand, as cameras leave them. None for other letters than these, and for what is no text.
std::optional<std::string> LXTextOfNote(std::span<const uint8_t>, bool bigEndian);
std::vector<uint8_t> LXNoteWithText(std::string_view, bool bigEndian);
// For a file of the other byte order.
void LXTurnNote(std::vector<uint8_t>&);
std::string LXTextOfUTF16(std::span<const uint8_t>, bool bigEndian);  // as far as a 0
