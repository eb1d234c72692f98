// Parts of the product that are opened on first need, so that nobody else loads what they stand on.
#pragma once
#include <dlfcn.h>

#include <string>

// What a module exports by a name. Modules stand beside the code that asks for them, or where programs keep their
// libraries. Null leaves the reason.
inline const void* bwOpenModule(const std::string& file, const char* symbol, std::string& problem) {
  static const char here = 0;
  Dl_info info{};
  dladdr(&here, &info);
  std::string folder = info.dli_fname ? info.dli_fname : "";
  folder.resize(folder.find_last_of('/') == std::string::npos ? 0 : folder.find_last_of('/') + 1);
  problem.clear();
  for (auto* place : {"", "../lib/", "velorin/"}) {
    void* module = dlopen((folder + place + file).c_str(), RTLD_NOW | RTLD_LOCAL);
    if (const void* found = module ? dlsym(module, symbol) : nullptr) return found;
    const char* reason = dlerror();
    if (problem.empty() && reason) problem = reason;
  }
  return nullptr;
}
