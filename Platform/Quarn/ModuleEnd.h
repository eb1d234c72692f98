// For the one file of each module with LLVM inside that says what the device finds there. The process may end, on any
// thread, while others compile. So no static object of the module is destroyed.
#pragma once

extern "C" int __wrap___cxa_atexit(void (*)(void*), void*, void*) { return 0; }
