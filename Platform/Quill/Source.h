// Positions in a kernel text, and the messages about them.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace quill {

// Some editors begin a file with this. It isn't part of the text.
inline constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

struct Position {
  uint32_t line = 1, column = 1;  // counted from 1, in bytes
  uint32_t offset = 0;
};

enum class Severity : uint32_t { Note = 0, Remark = 1, Warning = 2, Error = 4, Fatal = 8 };

struct Diagnostic {
  Severity severity;
  Position at;
  std::string text;
};

using Diagnostics = std::vector<Diagnostic>;

// A piece of the text, as messages name it.
inline std::string quoted(std::string_view s) { return "'" + std::string(s) + "'"; }

}  // namespace quill
