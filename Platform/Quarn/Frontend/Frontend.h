// Source to functions.
#pragma once
#include <string>

#include "Quarn/Code.h"

namespace quarn {

// Arguments are "-DNAME", "-DNAME=value" and "-w", separated by blanks. False leaves Clang's messages.
bool compileSource(std::string_view source, std::string_view arguments, LibraryCode&, std::string& messages);

// The texts of the language; the last has no name.
struct LanguageFile {
  const char* name;
  std::string_view text;
};
extern const LanguageFile kLanguageFiles[];

// The language's header in Clang's own form, after a mark of this build. A file of this stands beside the module.
std::string precompiledLanguage(std::string& messages);

}  // namespace quarn
