// vlkgen <text.vlkl> <name> <output>
//
// Turns the kernels of one text into <output>.cpp and <output>.h: for each its C++ function, its row function and its
// constant kernel object. The header is included as "<name>.h". <output>.qrn has the kernels as functions of the GPU
// language. Writes all messages about a wrong text, and then no files.
//
// In a kernel's parameters `__sample` is an image's colour at the output position, `__color` a colour that is matched
// to the working space, `sampler` an image that the kernel samples where it likes, and `sampler2D` a table. A kernel
// that returns a vec2 is a warp, one with a `sampler` a general kernel, any other a colour kernel. Attributes say what
// the render graph may rely on, as in `__attribute__((preservesAlpha, outputFormat(RGBAf)))`; kernel-object.cpp lists
// them.
#include <cstdio>
#include <fstream>
#include <iterator>
#include <map>
#include <set>

#include "Quill/Compiler.h"
#include "Quill/Print.h"
#include "cpp-printer.h"
#include "kernel-object.h"

using namespace quill;

namespace {

int faults = 0;

// Each message once, though several kernels use what it is about.
void report(const char* path, const Diagnostics& diagnostics) {
  static std::set<std::pair<uint32_t, std::string>> told;
  for (const Diagnostic& d : diagnostics) {
    if (!told.emplace(d.at.offset, d.text).second) continue;
    const bool error = d.severity >= Severity::Error;
    std::fprintf(stderr, "%s:%u:%u: %s: %s\n", path, d.at.line, d.at.column, error ? "error" : "warning",
                 d.text.c_str());
    faults += error;
  }
}

// Files that stay as they were keep their time, and nothing is built anew for them.
void write(const std::string& path, const std::string& text) {
  if (std::ifstream old(path); old.good() && std::string{std::istreambuf_iterator<char>(old), {}} == text) return;
  std::ofstream(path) << text;
  if (std::ifstream back(path); !back.good()) {
    std::fprintf(stderr, "%s: can't be written\n", path.c_str());
    faults++;
  }
}

// Every function and constant that the kernels need, once, in the order of their definition.
std::string helpersOf(const Program& program, const std::vector<const Function*>& kernels) {
  std::set<const Function*> needed;
  for (const Function* k : kernels)
    for (const Function* f : withHelpers(program, *k)) needed.insert(f);
  std::vector<const Function*> functions;
  for (const auto& f : program.functions)
    if (needed.contains(f.get())) functions.push_back(f.get());
  std::string out;
  for (const Variable* v : constantsOf(program, functions)) out += cppConstant(*v);
  for (const Function* f : functions) out += cppFunction(*f);
  return out;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 4) {
    std::fprintf(stderr, "usage: vlkgen <text.vlkl> <name> <output>\n");
    return 2;
  }
  const char* path = argv[1];
  const std::string name = argv[2], output = argv[3];
  std::ifstream file(path);
  if (!file) {
    std::fprintf(stderr, "%s: can't be read\n", path);
    return 1;
  }
  const std::string text{std::istreambuf_iterator<char>(file), {}};

  Compiler compiler;
  compiler.addStandardLibrary();
  compiler.add(text);
  report(path, compiler.diagnostics());

  const Program& program = compiler.program();
  const std::vector<const Function*> kernels = program.kernels();
  std::string declarations, definitions;
  std::map<std::string, std::string> adapters;
  std::vector<const Function*> plain, writers;
  for (const Function* k : kernels) {
    const KernelObject object(program, *k);
    report(path, object.diagnostics());
    declarations += object.declaration();
    definitions += object.definition();
    adapters[object.adapterName()] = object.adapter();
    (object.writes() ? writers : plain).push_back(k);
  }
  if (faults) return 1;

  std::string signatures;
  for (const auto& [letters, adapter] : adapters) signatures += adapter;
  write(output + ".h", "#pragma once\n#include \"kernel/kernel.h\"\n\nnamespace VL {\n" + declarations + "}\n");
  write(output + ".cpp", "#include \"" + name + ".h\"\n#include \"software/kernel-taps.h\"\n\nnamespace VL {\n" +
                             signatures + "}\nnamespace {\n" + helpersOf(program, kernels) + "}\n\n" + definitions);
  write(output + ".qrn", printLibrary(program, plain, writers, true));
  return faults ? 1 : 0;
}
