// Include this in one file of each module that has LLVM inside. The module's static objects, LLVM's among them,
// register their destructors here, so they are never destroyed. Otherwise an application that exits while the library
// opens its compiler in the background may crash: of runs that made a context and returned from main, 2 of 120 did.
#pragma once

extern "C" int __cxa_atexit(void (*)(void*), void*, void*) { return 0; }
