#include "Quarn/CompilerModule.h"

#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <new>

#include "Basework/Process/Module.h"
#include "Quarn/Serial.h"
#include "Work/Limits.h"
#include "Work/OutOfMemory.h"
#include "Work/Stack.h"

namespace quarn {
namespace {

// Enough for the larger module, the frontend, with 65 MB.
constexpr uint64_t kModuleBytes = 128 << 20;

template <class Module>
std::atomic<bool> isBroken = false;  // whether it couldn't be opened the last time

// Throws if there are no resources to open the module's file. dlopen() reports that only as a text.
template <class Module>
void requireFile() {
  const int file = open(bwProductFile(Module::kFile).c_str(), O_RDONLY | O_CLOEXEC);
  if (file < 0) return work::throwIfOutOfResources(errno);
  close(file);
}

// Opens a module: the compiler or its frontend.
template <class Module>
const Module* open(std::string& messages) {
  static std::atomic<const Module*> opened = nullptr;  // null until the module is open; opening it twice does no harm
  if (const Module* module = opened) return module;
  const work::MemoryShare share(kModuleBytes);
  if (const Module* module = opened) return module;  // another thread may have opened it meanwhile
  requireFile<Module>();
  std::string problem;
  const auto* module = static_cast<const Module*>(bwOpenModule(Module::kFile, Module::kSymbol, problem));
  if (!module) {  // the reason may be a lack of memory or file descriptors
    if (work::addressSpaceLeft() < kModuleBytes) throw std::bad_alloc();
    requireFile<Module>();
  }
  if (module) opened = module;
  isBroken<Module> = !opened;
  if (module) return module;
  messages = "The compiler for the device's programs can't be opened: " + problem;
  return nullptr;
}

// Clang parses recursively, so it needs a larger stack than ordinary threads have.
template <class F>
void onDeepStack(F f) {
  constexpr size_t kStackBytes = 64 << 20, kHeapBytes = 64 << 20;
  const work::MemoryShare share(kStackBytes + kHeapBytes);  // LLVM ends the process when an allocation fails
  work::callOnStack(kStackBytes, f);
}

}  // namespace

bool hasCompiler() {
  std::error_code ignored;
  return !isBroken<Compiler> && std::filesystem::exists(bwProductFile(Compiler::kFile), ignored);
}

void openCompiler() {
  std::string messages;
  open<Compiler>(messages);
}

bool compileSource(const Header& header, std::string_view source, std::string_view arguments, LibraryCode& library,
                   std::string& messages) {
  const auto* frontend = open<Frontend>(messages);
  std::string bytes;
  bool done = false;
  if (frontend) onDeepStack([&] { done = frontend->compile(header, source, arguments, bytes, messages); });
  if (!done) return false;
  Reader r(bytes);
  r(library);
  return r.complete();
}

bool buildProgram(const Graph& graph, int level, std::string& object, std::string& messages) {
  const auto* compiler = open<Compiler>(messages);
  bool done = false;
  if (compiler) onDeepStack([&] { done = compiler->build(graph, level, object, messages); });
  return done;
}

bool precompile(const Header& header, std::string& file, std::string& messages) {
  const auto* frontend = open<Frontend>(messages);
  bool done = false;
  if (frontend) onDeepStack([&] { done = frontend->precompile(header, file, messages); });
  return done;
}

}  // namespace quarn
