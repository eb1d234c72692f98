// What the device finds in this module.
#include "Quarn/Compiler/Build.h"
#include "Quarn/Compiler/Frontend.h"
#include "Quarn/Serial.h"

namespace quarn {

const LanguageFile kLanguageFiles[] = {
#include "language-files.inc"
    {nullptr, {}}};

static bool compile(std::string_view source, std::string_view arguments, std::string& library, std::string& messages) {
  LibraryCode made;
  if (!compileSource(source, arguments, made, messages)) return false;
  Writer w;
  w(made);
  library = std::move(w.bytes);
  return true;
}

static bool precompile(std::string& file, std::string& messages) {
  file = precompiledLanguage(messages);
  return !file.empty();
}

}  // namespace quarn

extern "C" __attribute__((visibility("default"))) const quarn::Compiler quarn_compiler;
const quarn::Compiler quarn_compiler = {quarn::compile, quarn::buildProgram, quarn::precompile};
