// Loads the library's optional modules on first use, so that applications only load the dependencies that they need.
#pragma once
#include <dlfcn.h>
#include <link.h>

#include <filesystem>
#include <string>

#include "Basework/Process/LeakedSingleton.h"

struct BWClass;

// The path of one of the library's own files, whether it exists or not. They are next to the code that calls this: in
// "velorin-1" there after an installation, or in the "lib" next to the programs of a build.
inline std::string bwProductFile(const std::string& name) {
  namespace fs = std::filesystem;
  static const auto& folder = *new fs::path([] {
    static const char here = 0;
    Dl_info info{};
    link_map* code = nullptr;
    dladdr1(&here, &info, reinterpret_cast<void**>(&code), RTLD_DL_LINKMAP);
    // The link map has no name for the main program, and the path by which it was started may be wrong now.
    std::error_code ignored;
    return fs::canonical(code && *code->l_name ? code->l_name : "/proc/self/exe", ignored).parent_path();
  }());
  std::error_code ignored;
  for (const char* place : {".", "velorin-1", "../lib"})
    if (const fs::path path = "/" / folder / place / name; fs::exists(path, ignored)) return path;
  const fs::path modules = "/" / folder / "velorin-1";
  return (fs::exists(modules, ignored) ? modules : "/" / folder) / name;
}

// Loads a module, for dlsym. On failure it returns null and sets `problem`. A module of another build is refused,
// unless both were built with the same shared headers: its functions could have other signatures.
__attribute__((visibility("hidden"))) void* bwLoadModule(const std::string& file, std::string& problem);

// Loads a module and returns what it exports as `symbol`. Null, with `problem` set, on failure. That may be temporary,
// so keep the result in a BWLeakedSingleton.
__attribute__((visibility("hidden"))) const void* bwOpenModule(const std::string& file, const char* symbol,
                                                               std::string& problem);

// Opens a module that exports a table of functions as `symbol`, and caches the table. Null, with `problem` set, on
// failure.
template <class Functions>
const Functions* bwModuleFunctions(const std::string& file, const char* symbol, std::string& problem,
                                   auto&&... report) {
  static BWLeakedSingleton<const Functions> singleton;
  return singleton.get([&] { return static_cast<const Functions*>(bwOpenModule(file, symbol, problem)); }, report...);
}

// Keeps an application's plug-in in memory after dlclose(), because it has declared a class.
void bwKeepModuleOf(const BWClass&);
