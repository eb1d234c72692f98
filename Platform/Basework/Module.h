// Parts of the product that are opened on first need, so that nobody else loads what they stand on.
#pragma once
#include <dlfcn.h>
#include <link.h>

#include <filesystem>
#include <string>

// The path of one of the product's own files, whether it exists or not. They stand beside the code that asks for them,
// in "velorin" there once the product is installed, or in the "lib" next to the programs of a build.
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
  for (const char* place : {".", "velorin", "../lib"})
    if (const fs::path path = "/" / folder / place / name; fs::exists(path, ignored)) return path;
  return "/" / folder / name;
}

// What a module exports by a name. Null leaves the reason.
inline const void* bwOpenModule(const std::string& file, const char* symbol, std::string& problem) {
  void* module = dlopen(bwProductFile(file).c_str(), RTLD_NOW | RTLD_LOCAL);
  const void* found = module ? dlsym(module, symbol) : nullptr;
  const char* reason = found ? nullptr : dlerror();
  problem = reason ? reason : "";
  return found;
}
