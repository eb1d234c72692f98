// A part of every module. The process may end, on any thread, while others load the module or use it for the first
// time. An exit destroys first what was made last, even while that goes on. So the static objects of the libraries that
// the module brings into the process are never destroyed: the function by which they would register for it does
// nothing.
#include "Modules/Slots.h"

namespace {

EARLY int destroyNever(void (*)(void*), void*, void*) { return 0; }
EARLY void nothing() {}

}  // namespace

extern "C" {
// The loader asks for the address of an "ifunc" when the libraries below the module are linked, but none of them has
// run yet. Those that came with the module follow it in the list.
EARLY void (*velorin_keep_objects())() {
  Dl_info info;
  link_map* module = nullptr;
  if (dladdr1(reinterpret_cast<void*>(&nothing), &info, reinterpret_cast<void**>(&module), RTLD_DL_LINKMAP))
    for (const auto* library = module->l_next; library; library = library->l_next)
      slots::replace(*library, "__cxa_atexit", reinterpret_cast<void*>(&destroyNever));
  return nothing;
}
__attribute__((ifunc("velorin_keep_objects"), visibility("hidden"))) void velorin_objects_kept();
}
[[gnu::used, gnu::retain]] static void (*const asks)() = velorin_objects_kept;
