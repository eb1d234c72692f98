#include "Quarn/CompilerModule.h"

#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <new>

#include "Basework/Module.h"
#include "Quarn/Serial.h"
#include "Work/Shortage.h"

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

  static void endAll() {
    for (int n = count_ |= kEnded; n != kEnded; n = count_) count_.wait(n);
  }
  static void forgetAll() { count_ = 0; }

 private:
  // What is registered last is called first, and any run may make more of those objects.
  void putWaitFirst() const {
    if (allowed) std::atexit(endAll);
  }
  static constexpr int kEnded = 1 << 30;
  static inline std::atomic<int> count_ = 0;
};

// Objects that a run makes while it is under way would still go before the wait. But exit() begins with the objects of
// its own thread, which nearly always is the main one.
[[maybe_unused]] const bool kMainThreadWaits = [] {
  struct Wait {
    ~Wait() { Run::endAll(); }
  };
  if (gettid() == getpid()) static thread_local const Wait wait;
  return pthread_atfork(nullptr, nullptr, Run::forgetAll) == 0;
}();

// The compiler ends the process when it is refused memory, so it isn't started with too little.
void requireAddresses(size_t bytes) {
  void* probe = mmap(nullptr, bytes, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (probe == MAP_FAILED) throw std::bad_alloc();
  munmap(probe, bytes);
}

const Compiler* compiler(std::string& messages) {
  constexpr size_t kModuleBytes = 320 << 20;
  const Run run;
  if (!run.allowed) return messages = "The process is ending.", nullptr;
  static auto& problem = *new std::string;
  static const auto* const found = [] {  // after an exception, the next caller tries again
    requireAddresses(kModuleBytes);
    return static_cast<const Compiler*>(bwOpenModule("quarn-compiler.so", kCompilerSymbol, problem));
  }();
  if (!found) messages = "The compiler for the device's programs can't be opened: " + problem;
  return found;
}

// Clang calls itself for every part of a source, so it needs more room than an ordinary thread has.
template <class F>
bool onDeepStack(F f, std::string& messages) {
  constexpr size_t kStackBytes = 64 << 20, kHeapBytes = 64 << 20;
  const Run run;
  if (!run.allowed) return messages = "The process is ending.", false;
  requireAddresses(kStackBytes + kHeapBytes);
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, kStackBytes);
  pthread_t thread;
  const int failure = pthread_create(
      &thread, &attributes, [](void* f) { return work::hadMemoryFor(*static_cast<F*>(f)) ? f : nullptr; }, &f);
  pthread_attr_destroy(&attributes);
  void* finished = nullptr;
  if (!failure) pthread_join(thread, &finished);
  if (!finished) throw std::bad_alloc();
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
