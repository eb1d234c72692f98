#include "Basework/Process/Module.h"

#include <elf.h>

#include <algorithm>
#include <fstream>
#include <string_view>

// Digests of the headers that this build shares with its modules.
static constexpr struct {
  std::string_view file, digest;
} kModules[] = {
#include "Basework/module-digests.inc"
};

// Finds the folder while the library loads: the path may be relative, and the application may change its working
// directory later.
[[maybe_unused]] static const bool knowsItsPlace = (bwProductFile(""), true);

static std::string lastProblem() {
  const char* reason = dlerror();
  return reason ? reason : "";
}

// Whether a file is truncated. dlopen() maps such a file without an error, and reading beyond its end kills the
// process. dlopen() reports all other damage itself.
static bool isCutOff(const std::string& path) {
  std::ifstream file(path, std::ios::binary | std::ios::ate);
  const auto length = static_cast<uint64_t>(std::max<std::streamoff>(file.tellg(), 0));
  Elf64_Ehdr header;
  if (!file.seekg(0).read(reinterpret_cast<char*>(&header), sizeof header)) return false;
  return header.e_shoff > length || length - header.e_shoff < uint64_t{header.e_shnum} * header.e_shentsize;
}

void* bwLoadModule(const std::string& file, std::string& problem) {
  const std::string path = bwProductFile(file);
  if (isCutOff(path)) {
    problem = path + " is damaged.";
    return nullptr;
  }
  void* module = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!module) {
    problem = lastProblem();
    return nullptr;
  }
  const auto* digest = static_cast<const char*>(dlsym(module, "velorin_module_digest"));
  for (const auto& known : kModules)
    if (digest && known.file == file && known.digest == digest) return module;
  problem = path + " belongs to another build of the library.";
  return nullptr;  // the module stays loaded, since the libraries that it uses may not support unloading
}

const void* bwOpenModule(const std::string& file, const char* symbol, std::string& problem) {
  void* module = bwLoadModule(file, problem);
  const void* found = module ? dlsym(module, symbol) : nullptr;
  if (module && !found) problem = lastProblem();
  return found;
}
