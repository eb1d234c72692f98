/*
 * Reports a pool's diagnostics. Each message is logged with its source line and a caret, then
 * copied to the caller's list if there is one, and errors are counted for the result.
 */
#include "kernel-library/compile-messages.h"

#include <cstdlib>
#include <memory>

#include "core/log.h"

namespace VL {
namespace {

const char* prefixOf(CompileMessage::Kind kind) {
  switch (kind) {
    case CompileMessage::Note: return "note: ";
    case CompileMessage::Remark: return "remark: ";
    case CompileMessage::Warning: return "WARNING: ";
    case CompileMessage::Error: return "ERROR: ";
    case CompileMessage::Fatal: return "FATAL ERROR: ";
  }
  return "";
}

// Line n, counted from 1, without its end; any kind of line end counts. Null when there is none.
const char* findLine(std::string_view text, uint32_t n, size_t& length) {
  while (!text.empty()) {
    const size_t end = std::min(text.find_first_of("\r\n"), text.size());
    if (n-- == 1) {
      length = end;
      return text.data();
    }
    text.remove_prefix(std::min(end + (text.substr(end, 2) == "\r\n" ? 2 : 1), text.size()));
  }
  return nullptr;
}

}  // namespace

bool check_and_emit_compile_errors(std::string_view source, const quill_kernelpool* pool, CompileMessages* messageLog) {
  int errors = 0;
  for (int i = 0; i < quill_filter_kernelpool_getNumDiagnostics(pool); ++i) {
    // The caller owns each diagnostic, which is released with free at the end of its pass.
    const std::unique_ptr<quill_filter_diagnostic, decltype(&std::free)> d(
        quill_filter_kernelpool_getDiagnosticByIdx(pool, i), &std::free);
    if (!d) continue;
    const auto kind = static_cast<CompileMessage::Kind>(d->kind);
    errors += kind == CompileMessage::Error || kind == CompileMessage::Fatal;

    x_log("[VLKernelPool] %u:%u: %s%s\n", d->line, d->column, prefixOf(kind), d->text);
    size_t length = 0;
    if (const char* line = findLine(source, d->line, length)) x_log("%s\n", std::string_view(line, length));
    // The field width right-aligns the caret: column 5 gives four spaces and then the caret.
    x_log("%*s\n", static_cast<int>(d->column), "^");

    if (messageLog) messageLog->push_back({kind, d->line, d->offset, d->text});
  }
  // The text after the number carries its own space, giving "1 error generated." or "2 errors
  // generated."
  if (errors) x_log("%d error%sgenerated.\n", errors, errors == 1 ? " " : "s ");
  return errors > 0;
}

}  // namespace VL
