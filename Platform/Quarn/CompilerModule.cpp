#include "Quarn/CompilerModule.h"

#include <pthread.h>

#include "Basework/Module.h"
#include "Quarn/Serial.h"

namespace quarn {
namespace {

const Compiler* compiler(std::string& messages) {
  static std::string problem;
  static const auto* const found =
      static_cast<const Compiler*>(bwOpenModule("quarn-compiler.so", kCompilerSymbol, problem));
  if (!found) messages = "The compiler for the device's programs can't be opened: " + problem;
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

bool hasCompiler() {
  std::string messages;
  return compiler(messages);
}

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
