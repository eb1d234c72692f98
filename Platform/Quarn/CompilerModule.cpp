#include "Quarn/CompilerModule.h"

#include <pthread.h>

#include <atomic>
#include <cstdlib>

#include "Basework/Module.h"
#include "Quarn/Serial.h"

namespace quarn {
namespace {

// The compiler's static objects are destroyed when the process ends, which may be while programs that nobody waits for
// are still being compiled. So the end waits for those, and no more are begun.
class Run {
 public:
  Run() : allowed(count_.fetch_add(1) < kEnded) { putWaitFirst(); }
  ~Run() {
    putWaitFirst();
    if (count_.fetch_sub(1) > kEnded) count_.notify_all();
  }
  const bool allowed;

 private:
  // What is registered last is called first, and any run may make more of those objects.
  void putWaitFirst() const {
    if (!allowed) return;
    std::atexit([] {
      for (int n = count_ |= kEnded; n != kEnded; n = count_) count_.wait(n);
    });
  }
  static constexpr int kEnded = 1 << 30;
  static inline std::atomic<int> count_ = 0;
};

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
  const Run run;
  if (!run.allowed) return messages = "The process is ending.", false;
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
