// The messages of the kernel-language compiler, for log and callers.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "Quill/quill.h"

namespace VL {

struct CompileMessage {
  enum Kind : uint32_t { Note = 0, Remark = 1, Warning = 2, Error = 4, Fatal = 8 } kind;
  uint32_t line, offset;
  std::string text;
};
using CompileMessages = std::vector<CompileMessage>;

// Writes the pool's messages to standard error, each with its line of the source and a caret, and appends them to
// `messageLog` unless that is null. Returns whether there was an error.
bool check_and_emit_compile_errors(std::string_view source, const quill_kernelpool*, CompileMessages* messageLog);

}  // namespace VL
