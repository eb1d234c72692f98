// Coverage-guided search for kernel text that breaks the compiler:
//   cmake --preset asan -DVELORIN_FUZZ=ON && ninja -C build/asan fuzz-kernel-text
//   build/asan/bin/fuzz-kernel-text -dict=tests/fuzz/kernel-text.dict -max_total_time=300 <folder of texts>
#include <cstdio>
#include <cstdlib>

#include "Quill/Analysis.h"
#include "Quill/Compiler.h"
#include "Quill/Print.h"

using namespace quill;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // Compiling the whole standard library would take longer than most texts. These lines use the same parts of the
  // compiler.
  static constexpr char library[] =
      "vec4 premultiply(vec4 s) { return vec4(s.rgb * s.a, s.a); } vec2 destCoord() { return _dc; }\n"
      "#define samplerSize(src) (samplerExtent(src).zw)\n";
  Compiler compiler;
  compiler.add(library, true);
  compiler.add({reinterpret_cast<const char*>(data), size});
  for (const Function* kernel : compiler.program().kernels()) {
    preservedBy(*kernel);
    for (Target target : {Target::OpenCL, Target::GLSL, Target::Quarn}) printFunction(*kernel, {target});
    // Compiling and printing the result again must give the same text.
    const std::string text = printKernel(compiler.program(), *kernel);
    Compiler again;
    again.add(library, true);
    again.add(text);
    std::string second;
    for (const Function* f : withHelpers(again.program(), *again.program().functions.back()))
      if (f->faulty) {
        second = "fault";
        break;
      }
    if (second.empty()) second = printKernel(again.program(), *again.program().functions.back());
    if (second == text) continue;
    std::fprintf(stderr, "--- printed\n%s--- printed again\n%s", text.c_str(), second.c_str());
    for (const Diagnostic& d : again.diagnostics()) std::fprintf(stderr, "%u: %s\n", d.at.line, d.text.c_str());
    std::abort();
  }
  return 0;
}
