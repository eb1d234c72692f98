// The interface that this module exports.
#include "Quarn/Frontend/Frontend.h"
#include "Quarn/ModuleEnd.h"
#include "Quarn/Serial.h"
#include "llvm/Passes/PassBuilder.h"
#include "llvm/Passes/PassPlugin.h"

// This LLVM was built with plugins, whose entry points it refers to. None is needed, so these are empty.
#define HANDLE_EXTENSION(name)                                              \
  llvm::PassPluginLibraryInfo get##name##PluginInfo() {                     \
    return {LLVM_PLUGIN_API_VERSION, #name, "", [](llvm::PassBuilder&) {}}; \
  }
#include "llvm/Support/Extension.def"

namespace quarn {

const LanguageFile kLanguageFiles[] = {
#include "language-files.inc"
    {nullptr, {}}};

static bool compile(const Header& header, std::string_view source, std::string_view arguments, std::string& library,
                    std::string& messages) {
  LibraryCode made;
  if (!compileSource(header, source, arguments, made, messages)) return false;
  Writer w;
  w(made);
  library = std::move(w.bytes);
  return true;
}

}  // namespace quarn

extern "C" __attribute__((visibility("default"))) const quarn::Frontend quarn_frontend;
const quarn::Frontend quarn_frontend = {quarn::compile, quarn::precompile};
