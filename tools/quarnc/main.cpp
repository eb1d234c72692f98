// Compiles texts in the shading language to a library file:
//   quarnc -o out.quarnlib [--extern plain.quarnlib] [--before text]... [-DNAME[=value]]... text...
//   quarnc --language out.pch
// Each text is compiled by itself, with those named by --before in front of it. --extern names a second library, in
// which stitchable functions are plain ones. The second form writes the language's own header for the compiler.
#include <cstdio>
#include <fstream>
#include <set>
#include <sstream>

#include "Quarn/CompilerModule.h"
#include "Quarn/LibraryFile.h"

namespace {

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
  std::string out, plain, before, definitions;
  std::vector<std::string> texts;
  for (int i = 1; i < count; i++) {
    const std::string a = arguments[i];
    const auto next = [&]() -> std::string { return ++i < count ? arguments[i] : (stop(a + " needs a value"), ""); };
    if (a == "--language") {
      std::string header, messages;
      if (!quarn::precompileLanguage(header, messages)) stop(messages);
      write(next(), header);
      return 0;
    }
    if (a == "-o")
      out = next();
    else if (a == "--before")
      before += read(next()) + "\n";
    else if (a == "--extern")
      plain = next();
    else if (a.starts_with("-D"))
      definitions += a + " ";
    else if (a.starts_with("-"))
      stop("unknown argument " + a);
    else
      texts.push_back(a);
  }
  if (out.empty() || texts.empty())
    stop("usage: quarnc -o out.quarnlib [--extern plain.quarnlib] [--before text]... [-DNAME]... text...");

  quarn::LibraryCode library;
  std::set<std::string> names;
  for (auto& path : texts) {
    quarn::LibraryCode one;
    std::string messages;
    // The messages then name the file and its own lines.
    if (!quarn::compileSource(before + "#line 1 \"" + path + "\"\n" + read(path), definitions, one, messages))
      stop(messages);
    for (auto& f : one.functions) {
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
