#include "Basework/Module.h"

#include <elf.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <string_view>

#include "Basework/LibraryUse.h"

// The digests of the headers that this build shares with its modules.
static constexpr struct {
  std::string_view file, digest;
} kModules[] = {
#include "Basework/module-digests.inc"
};

// While the path that the library was loaded by leads there: it may be a relative one, and the host may change its
// folder.
[[maybe_unused]] static const bool knowsItsPlace = (bwProductFile(""), true);

static std::string lastProblem() {
  const char* reason = dlerror();
  return reason ? reason : "";
}

// The system maps a file that ends too early without a word, and ends the process once it reads beyond. What else can
// be wrong with a file it says itself.
static bool isCutOff(const std::string& path) {
  std::ifstream file(path, std::ios::binary | std::ios::ate);
  const auto length = static_cast<uint64_t>(std::max<std::streamoff>(file.tellg(), 0));
  Elf64_Ehdr header;
  if (!file.seekg(0).read(reinterpret_cast<char*>(&header), sizeof header)) return false;
  return header.e_shoff > length || length - header.e_shoff < uint64_t{header.e_shnum} * header.e_shentsize;
}

namespace {
struct ExitFunction {
  void (*const call)();
  const ExitFunction* next;
};
constinit std::atomic<const ExitFunction*> firstAtExit = nullptr;
}  // namespace

void bwHeedExitFirst(void (*refuseOthers)()) {
  auto* const f = new ExitFunction{refuseOthers, firstAtExit};
  while (!firstAtExit.compare_exchange_weak(f->next, f)) {
  }
}

// The static objects of what is being loaded could end before the module can heed an exit. So an exit that has begun
// waits for loads before it goes on to them. One that begins meanwhile would find them first, but for what it does even
// earlier: it ends the objects of its own thread, nearly always the one that the library was loaded on.
static thread_local const struct AwaitsLoads {
  ~AwaitsLoads() {
    BWLoading::awaitOthers();
    for (const auto* f = firstAtExit.load(); f; f = f->next) std::atexit(f->call);
  }
} awaitsLoads;
[[maybe_unused]] static const auto* const ofThisThread = (std::atexit(BWLoading::refuseOthers), &awaitsLoads);

void* bwLoadModule(const std::string& file, std::string& problem) try {
  const std::string path = bwProductFile(file);
  if (isCutOff(path)) {
    problem = path + " is damaged.";
    return nullptr;
  }
  // Threads that try again and again must not keep the exit busy with what follows.
  if (BWLoading::isOver()) throw BWProcessEnds();
  std::atexit(BWLoading::refuseOthers);
  const BWLoading use;
  void* module = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!module) {
    problem = lastProblem();
    return nullptr;
  }
  if (BWLoading::isOver()) throw BWProcessEnds();
  std::atexit(BWLoading::refuseOthers);
  const auto* digest = static_cast<const char*>(dlsym(module, "velorin_module_digest"));
  for (const auto& known : kModules)
    if (digest && known.file == file && known.digest == digest) return module;
  problem = path + " belongs to another build of the library.";
  return nullptr;  // and it stays loaded, as what it links with may not bear to be closed
} catch (const BWProcessEnds& e) {
  problem = e.what();
  return nullptr;
}

const void* bwOpenModule(const std::string& file, const char* symbol, std::string& problem) {
  void* module = bwLoadModule(file, problem);
  const void* found = module ? dlsym(module, symbol) : nullptr;
  if (module && !found) problem = lastProblem();
  return found;
}
