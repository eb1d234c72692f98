// Parts of the product that are opened on first need, so that nobody else loads what they stand on.
#pragma once
#include <dlfcn.h>
#include <link.h>

#include <filesystem>
#include <string>

#include "Basework/LeakedSingleton.h"

struct BWClass;

// The path of one of the product's own files, whether it exists or not. They stand beside the code that asks for them,
// in "velorin-1" there once that major version is installed, or in the "lib" next to the programs of a build.
inline std::string bwProductFile(const std::string& name) {
  namespace fs = std::filesystem;
  static const auto& folder = *new fs::path([] {
    static const char here = 0;
    Dl_info info{};
    link_map* code = nullptr;
    dladdr1(&here, &info, reinterpret_cast<void**>(&code), RTLD_DL_LINKMAP);
    std::error_code ignored;  // a program has no name in the map, and the one it was started by may lead elsewhere
    return fs::canonical(code && *code->l_name ? code->l_name : "/proc/self/exe", ignored).parent_path();
  }());
  std::error_code ignored;
  for (const char* place : {".", "velorin-1", "../lib"})
    if (const fs::path path = "/" / folder / place / name; fs::exists(path, ignored)) return path;
  const fs::path modules = "/" / folder / "velorin-1";
  return (fs::exists(modules, ignored) ? modules : "/" / folder) / name;
}

// A module, for dlsym. Null leaves the reason. One of another build counts as missing, unless both were made of the
// same shared headers: what it exports could be of another shape.
__attribute__((visibility("hidden"))) void* bwLoadModule(const std::string& file, std::string& problem);

// What a module exports by a name. Null leaves the reason, which may pass: keep what was opened in a BWLeakedSingleton.
__attribute__((visibility("hidden"))) const void* bwOpenModule(const std::string& file, const char* symbol,
                                                               std::string& problem);

// The table of functions that a module exports by that name: see BWLeakedSingleton. Null leaves the reason.
template <class Functions>
const Functions* bwModuleFunctions(const std::string& file, const char* symbol, std::string& problem,
                                   auto&&... report) {
  static BWLeakedSingleton<const Functions> singleton;
  return singleton.get([&] { return static_cast<const Functions*>(bwOpenModule(file, symbol, problem)); }, report...);
}

// A client's module stays in memory when its host closes it, once it has declared a class.
void bwKeepModuleOf(const BWClass&);
