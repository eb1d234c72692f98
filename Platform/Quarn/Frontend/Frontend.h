// Compiles source to functions.
#pragma once
#include <string>

#include "Quarn/Code.h"

namespace quarn {

// Arguments are "-DNAME", "-DNAME=value" and "-w", separated by blanks. Returns false with Clang's messages.
bool compileSource(const Header&, std::string_view source, std::string_view arguments, LibraryCode&,
                   std::string& messages);

// The headers that define the language, as texts in the library. The list ends with a null name.
struct LanguageFile {
  const char* name;
  std::string_view text;
};
extern const LanguageFile kLanguageFiles[];

// Makes the contents of the header's file: digests of this build and of the text, the function constants, and Clang's
// precompiled header.
bool precompile(const Header&, std::string& file, std::string& messages);

}  // namespace quarn
