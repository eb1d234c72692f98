#include "Quarn/CompilerModule.h"

#include <sys/mman.h>

#include <atomic>
#include <new>

#include "Basework/Module.h"
#include "Quarn/Serial.h"
#include "Work/Shortage.h"
#include "Work/Stack.h"

namespace quarn {
namespace {

// The compiler ends the process when it is refused memory, so it isn't started with too little.
void requireAddresses(size_t bytes) {
  void* probe = mmap(nullptr, bytes, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (probe == MAP_FAILED) throw std::bad_alloc();
  munmap(probe, bytes);
}

void requireRoomForModule() {
  requireAddresses(320 << 20);
  work::requireDescriptor();
}

template <class Module>
std::atomic<bool> isBroken = false;  // it couldn't be opened the last time

// The compiler or its frontend.
template <class Module>
const Module* open(std::string& messages) {
  static std::atomic<const Module*> opened = nullptr;  // kept only once it is there; opening it twice does no harm
  if (const Module* module = opened) return module;
  requireRoomForModule();
  std::string problem;
  const auto* module = static_cast<const Module*>(bwOpenModule(Module::kFile, Module::kSymbol, problem));
  if (!module) requireRoomForModule();  // others may have taken it meanwhile
  if (module) opened = module;
  isBroken<Module> = !opened;
  if (module) return module;
  messages = "The compiler for the device's programs can't be opened: " + problem;
  return nullptr;
}

// Clang calls itself for every part of a source, so it needs more room than an ordinary thread has.
template <class F>
void onDeepStack(F f) {
  constexpr size_t kStackBytes = 64 << 20, kHeapBytes = 64 << 20;
  requireAddresses(kStackBytes + kHeapBytes);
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
