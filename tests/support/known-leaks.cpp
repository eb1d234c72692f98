// What libraries of others never free.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
  return "leak:libx265\n"         // a little for each HEIF picture that is written
         "leak:libfontconfig\n";  // the fonts that a text was looked up in
}
