// Compiles texts in the shading language to a library file.
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>

#include "Quarn/CompilerModule.h"
#include "Quarn/LibraryFile.h"
#include "kernel-library/kernel-source.h"

namespace {

constexpr const char* kUsage = R"(usage: quarnc [-vlkernel] -o out.quarnlib [-DNAME[=value]]... text...

Compiles each text by itself, and gathers the functions of all in one library. A library may stand for a text.
  -vlkernel           the texts are kernels for Velorin, with its samplers and destinations;
                      VLKernel::kernelWithFunctionName loads them from the library
  --before text       stands in front of each text
  --extern file       a second library, in which stitchable functions are plain ones
  --language file     writes nothing but the language's header, with which the compiler starts faster;
                      after -vlkernel, that of kernels
)";

[[noreturn]] void stop(const std::string& message) {
  std::fprintf(stderr, "quarnc: %s\n", message.c_str());
  std::exit(1);
}

std::string read(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) stop("can't read " + path);
  std::stringstream text;
  text << file.rdbuf();
  return text.str();
}

void write(const std::string& path, const std::string& bytes) {
  std::ofstream stream(path, std::ios::binary);
  stream.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  if (!stream.flush()) stop("can't write " + path);
}

}  // namespace

int main(int count, char** arguments) {
  std::string out, plain, before, definitions, defined;
  std::vector<std::string> texts;
  bool kernels = false;
  for (int i = 1; i < count; i++) {
    const std::string a = arguments[i];
    const auto next = [&]() -> std::string { return ++i < count ? arguments[i] : (stop(a + " needs a value"), ""); };
    if (a == "--language") {
      std::string header, messages;
      if (!quarn::precompile(kernels ? VL::runtime_header() : quarn::Header(), header, messages)) stop(messages);
      write(next(), header);
      return 0;
    }
    if (a == "--help") return std::fputs(kUsage, stdout), 0;
    if (a == "-o")
      out = next();
    else if (a == "-vlkernel")
      kernels = true;
    else if (a == "--before")
      before += read(next()) + "\n";
    else if (a == "--extern")
      plain = next();
    else if (a.starts_with("-D")) {
      const size_t end = std::min(a.find('='), a.size());
      definitions += a + " ";
      defined += "#define " + a.substr(2, end - 2) + " " + (end < a.size() ? a.substr(end + 1) : "1") + "\n";
    } else if (a.starts_with("-"))
      stop("unknown argument " + a);
    else
      texts.push_back(a);
  }
  if (out.empty() || texts.empty()) return std::fputs(kUsage, stderr), 1;

  // The runtime header asks for some definitions too.
  quarn::Header header = kernels ? VL::runtime_header() : quarn::Header();
  const std::string ownHeader = defined + std::string(header.text);
  if (kernels && !defined.empty()) header.text = ownHeader;

  quarn::LibraryCode library;
  std::set<std::string> names;
  for (auto& path : texts) {
    quarn::LibraryCode one;
    if (path.ends_with(".quarnlib")) {
      if (quarn::readLibrary(read(path), one) != quarn::FileState::Good) stop(path + " is no library of this version");
    } else {
      std::string messages;
      // The messages then name the file and its own lines.
      const std::string text = before + "#line 1 \"" + path + "\"\n" + read(path);
      if (!quarn::compileSource(header, kernels ? VL::behind_runtime_header(text, "before") : text, definitions, one,
                                messages))
        stop(messages);
    }
    for (auto& f : one.functions) {
      // A program that was kept in a file of its own is known by that file's name.
      if (f->name == "vlKernelMain") const_cast<quarn::FunctionCode&>(*f).name = std::filesystem::path(path).stem();
      if (!names.insert(f->name).second) stop("two functions are called " + f->name);
      library.functions.push_back(f);
    }
  }
  write(out, quarn::writeLibrary(library));
  if (plain.empty()) return 0;
  for (auto& f : library.functions)
    if (f->type == QRNFunctionTypeVisible) const_cast<quarn::FunctionCode&>(*f).type = QRNFunctionTypeExtern;
  write(plain, quarn::writeLibrary(library));
}
