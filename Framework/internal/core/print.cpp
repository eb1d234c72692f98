/*
 * A writer's output is gathered in memory first and handed on only when it is complete, as a
 * string object or in a single write.
 */
#include "core/print.h"

#include <cstdlib>
#include <optional>

namespace VL {

void fprintf(FILE* stream, const LXRect& r) {
  if (LXRectIsInfinite(r))
    std::fputs("[infinite]", stream);
  else if (LXRectIsNull(r))
    std::fputs("[null]", stream);
  else if (LXRectIsEmpty(r))
    std::fputs("[empty]", stream);
  else
    fprintf(stream, "[%g %g %g %g]", r.x, r.y, r.width, r.height);
}

void fprintf(FILE* stream, const Ref<BWString>& s) { fprintf(stream, "%s", s ? s->c_str() : "nil"); }

// The result is empty if the stream can't be opened, or if a write or the close fails.
static std::optional<std::string> written(const std::function<void(FILE*)>& writer) {
  char* text = nullptr;
  size_t length = 0;
  FILE* stream = open_memstream(&text, &length);
  if (!stream) return {};
  writer(stream);
  bool complete = !std::ferror(stream);
  // Closing flushes the stream and brings `text` and `length` up to date, so both may be read only
  // after this.
  if (std::fclose(stream)) complete = false;
  std::optional<std::string> result;
  if (complete) result.emplace(text, length);
  // The stream allocated the buffer with malloc and leaves it to the caller, also after a failure.
  std::free(text);
  return result;
}

Ref<BWString> stream_to_string(const std::function<void(FILE*)>& writer) {
  const auto text = written(writer);
  return text ? make<BWString>(*text) : nullptr;
}

void stream_to_file(FILE* stream, const std::function<void(FILE*)>& writer) {
  const auto text = written(writer);
  if (!text) return;
  std::fwrite(text->data(), 1, text->size(), stream);
  std::fflush(stream);
}

}  // namespace VL
