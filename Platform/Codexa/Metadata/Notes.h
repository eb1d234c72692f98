// Exif's texts that begin with 8 bytes for the character code, such as UserComment. Internal to Codexa.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Returns the text without the blanks at its end, which cameras write. Nullopt for other character codes than ASCII and
// Unicode, and for data that aren't text.
std::optional<std::string> LXTextOfNote(std::span<const uint8_t>, bool bigEndian);
std::vector<uint8_t> LXNoteWithText(std::string_view, bool bigEndian);
// Swaps the bytes of a Unicode text, for a file of the other byte order.
void LXTurnNote(std::vector<uint8_t>&);
std::string LXTextOfUTF16(std::span<const uint8_t>, bool bigEndian);  // the text ends at the first 0
