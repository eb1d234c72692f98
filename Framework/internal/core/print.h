// Printing for descriptions and logs. The result doesn't depend on the locale.
#pragma once
#include <cstdio>
#include <functional>

#include "Basework/String.h"
#include "Lattix/Geometry.h"

namespace VL {

void fprintf(FILE*, const LXRect&);         // "[x y width height]", "[infinite]", "[null]" or "[empty]"
void fprintf(FILE*, const Ref<BWString>&);  // the text, or "nil"
template <class... A>
void fprintf(FILE* stream, const char* format, const A&... a) {
  const std::string text = bwFormat(format, a...);
  std::fwrite(text.data(), 1, text.size(), stream);
}

// Run the writer on a stream in memory. Then the text is returned, nil on failure, or written to the other stream at
// once, so that lines of several threads don't mix.
Ref<BWString> stream_to_string(const std::function<void(FILE*)>& writer);
void stream_to_file(FILE*, const std::function<void(FILE*)>& writer);

}  // namespace VL
