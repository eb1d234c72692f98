// What libraries of others never free.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
  return "leak:libx265";  // a little for each HEIF picture that is written
}
