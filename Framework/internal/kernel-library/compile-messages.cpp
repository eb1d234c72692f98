#include "kernel-library/compile-messages.h"

#include <cstdlib>
#include <memory>

#include "Basework/Dictionary.h"
#include "core/log.h"

namespace VL {
namespace {

struct Kind {
  uint32_t number;
  const char* prefix;
  const char* type;
};
constexpr Kind kKinds[] = {
    {0, "note: ", kVLKernelMessageTypeNote},         {1, "remark: ", kVLKernelMessageTypeRemark},
    {2, "WARNING: ", kVLKernelMessageTypeWarning},   {4, "ERROR: ", kVLKernelMessageTypeError},
    {8, "FATAL ERROR: ", kVLKernelMessageTypeFatal},
};
constexpr uint32_t kFirstError = 4;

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

bool check_and_emit_compile_errors(std::string_view source, const quill_kernelpool* pool, BWArray* messageLog) {
  int errors = 0;
  for (int i = 0; i < quill_filter_kernelpool_getNumDiagnostics(pool); ++i) {
    const std::unique_ptr<quill_filter_diagnostic, decltype(&std::free)> d(
        quill_filter_kernelpool_getDiagnosticByIdx(pool, i), &std::free);
    if (!d) continue;
    const Kind* kind = nullptr;
    for (const Kind& k : kKinds)
      if (k.number == d->kind) kind = &k;
    if (kind && kind->number >= kFirstError) ++errors;

    x_log("[VLKernelPool] %u:%u: %s%s\n", d->line, d->column, kind ? kind->prefix : "", d->text);
    size_t length = 0;
    if (const char* line = findLine(source, d->line, length)) x_log("%s\n", std::string_view(line, length));
    x_log("%*s\n", static_cast<int>(d->column), "^");

    if (messageLog)
      messageLog->push_back(BWDictionary::of({{kVLKernelMessageType, kind ? kind->type : kVLKernelMessageTypeNote},
                                              {kVLKernelMessageLineNumber, d->line},
                                              {kVLKernelMessageOffset, d->offset},
                                              {kVLKernelMessageDescription, d->text}}));
  }
  if (errors) x_log("%d error%sgenerated.\n", errors, errors == 1 ? " " : "s ");
  return errors > 0;
}

}  // namespace VL
