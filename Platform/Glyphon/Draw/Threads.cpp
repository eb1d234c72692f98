// Tells of the threads on which pango and those below it hold locks while nobody calls them.
#include "Glyphon/Draw/Threads.h"

#include <glib.h>
#include <limits.h>
#include <pango/pangofc-fontmap.h>
#include <pthread.h>

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <utility>

#include "Modules/Slots.h"

namespace glyphon {
namespace {

constinit void (*begins)() = nullptr;
constinit void (*ends)() = nullptr;

constinit thread_local bool isEnding = false;
void leave() {
  if (std::exchange(isEnding, false)) ends();
}

// A thread clears up in several rounds, in each of which it may need locks. The value says how many are left but the
// last one, in which the thread sanitizer has forgotten the thread.
void clearUp(void* left);
const pthread_key_t rounds = [] {
  pthread_key_t key = PTHREAD_KEYS_MAX;
  pthread_key_create(&key, clearUp);
  return key;
}();
void await(intptr_t left) {
  if (left == 0 || pthread_setspecific(rounds, reinterpret_cast<void*>(left))) leave();
}
void clearUp(void* left) { await(reinterpret_cast<intptr_t>(left) - 1); }
void beginToEnd() { isEnding = true, await(PTHREAD_DESTRUCTOR_ITERATIONS - 1); }

struct Call {
  const GThreadFunc f;
  const gpointer data;
};

gpointer run(gpointer given) {
  const std::unique_ptr<Call> call(static_cast<Call*>(given));
  const gpointer result = call->f(call->data);
  beginToEnd();
  return result;
}

GThread* start(const gchar* name, GThreadFunc f, gpointer data) {
  begins();
  return g_thread_new(name, run, new Call{f, data});
}

}  // namespace

void tellOfThreads(void (*b)(), void (*e)()) {
  begins = b, ends = e;
  std::atexit(leave);  // the thread that ends the process goes through none of the rounds either
  Dl_info info;
  link_map* pango = nullptr;
  if (dladdr1(reinterpret_cast<void*>(&pango_fc_font_map_get_type), &info, reinterpret_cast<void**>(&pango),
              RTLD_DL_LINKMAP))
    slots::replace(*pango, "g_thread_new", reinterpret_cast<void*>(&start));
}

// Its own objects end before those rounds. The first thread has none, as it ends with the process.
void tellOfThisThread() {
  if (!begins || gettid() == getpid()) return;
  [[maybe_unused]] static thread_local const struct AtEnd {
    ~AtEnd() { begins(), beginToEnd(); }
  } atEnd;
}

}  // namespace glyphon
