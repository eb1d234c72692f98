#include "Quarn/CompilerModule.h"

#include <dlfcn.h>
#include <pthread.h>

#include "Quarn/Serial.h"

namespace quarn {
namespace {

// The module stands beside the code that asks for it, or where programs keep their libraries.
const Compiler* open(std::string& message) {
  Dl_info here{};
  dladdr(reinterpret_cast<const void*>(&compileSource), &here);
  std::string folder = here.dli_fname ? here.dli_fname : "";
  folder.resize(folder.find_last_of('/') == std::string::npos ? 0 : folder.find_last_of('/') + 1);
  for (auto* place : {"", "../lib/", "velorin/"}) {
    void* module = dlopen((folder + place + "quarn-compiler.so").c_str(), RTLD_NOW | RTLD_LOCAL);
    if (auto* found = module ? static_cast<const Compiler*>(dlsym(module, kCompilerSymbol)) : nullptr) return found;
    if (message.empty()) message = dlerror();
  }
  message = "The compiler for the device's programs can't be opened: " + message;
  return nullptr;
}

const Compiler* compiler(std::string& messages) {
  static std::string problem;
  static const Compiler* const found = open(problem);
  if (!found) messages = problem;
  return found;
}

// Clang calls itself for every part of a source, so it needs more room than an ordinary thread has.
template <class F>
bool onDeepStack(F f, std::string& messages) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, 64 << 20);
  pthread_t thread;
  const int failure = pthread_create(
      &thread, &attributes,
      [](void* f) -> void* {
        (*static_cast<F*>(f))();
        return nullptr;
      },
      &f);
  pthread_attr_destroy(&attributes);
  if (failure) return messages = "There is no memory for the compiler.", false;
  pthread_join(thread, nullptr);
  return true;
}

}  // namespace

bool compileSource(std::string_view source, std::string_view arguments, LibraryCode& library, std::string& messages) {
  const Compiler* c = compiler(messages);
  std::string bytes;
  bool done = false;
  if (!c || !onDeepStack([&] { done = c->compile(source, arguments, bytes, messages); }, messages) || !done)
    return false;
  Reader r(bytes);
  r(library);
  return r.complete();
}

bool buildProgram(const Graph& graph, int level, std::string& object, std::string& messages) {
  const Compiler* c = compiler(messages);
  bool done = false;
  return c && onDeepStack([&] { done = c->build(graph, level, object, messages); }, messages) && done;
}

bool precompileLanguage(std::string& file, std::string& messages) {
  const Compiler* c = compiler(messages);
  bool done = false;
  return c && onDeepStack([&] { done = c->precompile(file, messages); }, messages) && done;
}

}  // namespace quarn
