// The device's compiler frees a lot of memory, so the quarantine is small, and freed memory isn't returned to the
// system. Allocations that are too large return null, as without a sanitizer.
extern "C" __attribute__((visibility("default"))) const char* __asan_default_options() {
  return "quarantine_size_mb=32:allocator_release_to_os_interval_ms=-1:allocator_may_return_null=1";
}

// Doesn't print the leaks that are suppressed below, because the examples' tests expect nothing on standard error.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_options() {
  return "print_suppressions=0";
}

// Leaks in other libraries.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
  return "leak:libx265\n"                   // a little for each HEIF image that is written
         "leak:libpocl\nleak:libLLVM-15\n"  // the OpenCL driver and its compiler
         "leak:g_realloc\n"                 // a path, once, when Lensfun loads its database
         "leak:libfontconfig\n";            // the fonts that a text was looked up in
}
// Children of fork start threads of their own. Memory is refused as above.
extern "C" __attribute__((visibility("default"))) const char* __tsan_default_options() {
  return "die_after_fork=0:allocator_may_return_null=1";
}
// Races that the sanitizer reports because it doesn't see the locks and atomics of these libraries.
extern "C" __attribute__((visibility("default"))) const char* __tsan_default_suppressions() {
  return "race:libcairo\n"  // its pool of freed patterns, and the C library's time zone for the date of a PDF
         "race:libfontconfig\n"
         "race:libglib\n"
         "race:libharfbuzz\n"  // the one buffer that pango lends to all threads, under a lock of glib
         "race:libLLVM-15\n"   // the lazy objects that the drivers of OpenCL and OpenGL share
         "race:libtbb\nrace:libopencv\n"
         "race:quarn-compiler.so\nrace:quarn-frontend.so\n"  // built unchecked: LLVM's lazy objects and timers
         "race:libpango\n"
         "race:libx265\n"         // hands rows to its threads through atomic bits
         "race:swrast_dri.so\n"   // the software OpenGL driver frees its fences by an atomic count
         "thread:onDeepStack\n";  // a process may end while it compiles
}
