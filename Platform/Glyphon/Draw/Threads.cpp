// Tells of the threads on which pango and those below it hold locks while nobody calls them.
#include "Glyphon/Draw/Threads.h"

#include <glib.h>
#include <limits.h>
#include <pango/pangofc-fontmap.h>
#include <pthread.h>

#include <cstdint>
#include <memory>

#include "Modules/Slots.h"

namespace glyphon {
namespace {

constinit void (*begins)() = nullptr;
constinit void (*ends)() = nullptr;

// A thread clears up in several rounds, in each of which it may need locks. The value says how many are left, and one
// more for a thread that has not been told of.
constexpr intptr_t kRounds = PTHREAD_DESTRUCTOR_ITERATIONS;
void clearUp(void* left);
const pthread_key_t atEnd = [] {
  pthread_key_t key = PTHREAD_KEYS_MAX;
  pthread_key_create(&key, clearUp);
  return key;
}();
bool awaitRounds(intptr_t left) { return pthread_setspecific(atEnd, reinterpret_cast<void*>(left)) == 0; }

void clearUp(void* value) {
  auto left = reinterpret_cast<intptr_t>(value);
  if (left > kRounds) begins(), left--;
  if (left == 1 || !awaitRounds(left - 1)) ends();
}

struct Call {
  const GThreadFunc f;
  const gpointer data;
};

gpointer run(gpointer given) {
  const std::unique_ptr<Call> call(static_cast<Call*>(given));
  const gpointer result = call->f(call->data);
  if (!awaitRounds(kRounds)) ends();
  return result;
}

GThread* start(const gchar* name, GThreadFunc f, gpointer data) {
  begins();
  return g_thread_new(name, run, new Call{f, data});
}

}  // namespace

void tellOfThreads(void (*b)(), void (*e)()) {
  begins = b, ends = e;
  Dl_info info;
  link_map* pango = nullptr;
  if (dladdr1(reinterpret_cast<void*>(&pango_fc_font_map_get_type), &info, reinterpret_cast<void**>(&pango),
              RTLD_DL_LINKMAP))
    slots::replace(*pango, "g_thread_new", reinterpret_cast<void*>(&start));
}

void tellOfThisThread() {
  if (begins && !pthread_getspecific(atEnd)) awaitRounds(kRounds + 1);
}

}  // namespace glyphon
