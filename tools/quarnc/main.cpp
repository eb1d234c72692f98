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
  // A stream holds bytes back in its buffer, and its destructor drops any failure to write them.
  // Flushing here makes a full disk or a file that didn't open show while it can still end the
  // run.
  if (!stream.flush()) stop("can't write " + path);
}

struct Options {
  std::string out, plain;       // the libraries
  std::string before;           // each text
  std::string definitions;      // as arguments of the compiler
  std::string definitionsText;  // the same in the language
  std::vector<std::string> texts;
  bool areKernels = false;
  std::string languageOut;

  Options(int count, char** arguments) {
    // The loop ends as soon as a language file is named, and what follows it is not read. This is
    // why -vlkernel counts for a language header only when it stands in front.
    for (int i = 1; i < count && languageOut.empty(); i++) {
      const std::string a = arguments[i];
      // Moves the loop's own index, so that the value is not read again as an argument. stop
      // doesn't return; the empty string behind it only gives the expression a type.
      const auto next = [&]() -> std::string { return ++i < count ? arguments[i] : (stop(a + " needs a value"), ""); };
      if (a == "--help") {
        std::fputs(kUsage, stdout);
        std::exit(0);
      }
      if (a == "--language")
        languageOut = next();
      else if (a == "-o")
        out = next();
      else if (a == "-vlkernel")
        areKernels = true;
      else if (a == "--before")
        before += read(next()) + "\n";
      else if (a == "--extern")
        plain = next();
      else if (a.starts_with("-D"))
        define(a);
      else if (a.starts_with("-"))
        stop("unknown argument " + a);
      else
        texts.push_back(a);
    }
  }

 private:
  void define(const std::string& argument) {
    // Without an equals sign find gives npos, which min turns into the length. For -DSIZE=4 end is
    // 6: the name is the 4 characters from 2, the value starts at 7, and SIZE is defined as 4. A
    // bare -DFAST defines FAST as 1.
    const size_t end = std::min(argument.find('='), argument.size());
    definitions += argument + " ";
    definitionsText += "#define " + argument.substr(2, end - 2) + " " +
                       (end < argument.size() ? argument.substr(end + 1) : "1") + "\n";
  }
};

quarn::LibraryCode compiled(const std::string& path, const Options& options, const quarn::Header& header) {
  quarn::LibraryCode library;
  // A library goes in as it is: neither the definitions nor the text of --before has an effect on
  // it.
  if (path.ends_with(".quarnlib")) {
    if (quarn::readLibrary(read(path), library) != quarn::FileState::Good)
      stop(path + " is no library of this version");
    return library;
  }
  // The messages then name the file and its own lines.
  std::string text = options.before + "#line 1 \"" + path + "\"\n" + read(path), messages;
  if (options.areKernels) text = VL::behind_runtime_header(text, "before");
  if (!quarn::compileSource(header, text, options.definitions, library, messages)) stop(messages);
  return library;
}

}  // namespace

int main(int count, char** arguments) {
  const Options options(count, arguments);
  quarn::Header header = options.areKernels ? VL::runtime_header() : quarn::Header();
  if (!options.languageOut.empty()) {
    std::string language, messages;
    if (!quarn::precompile(header, language, messages)) stop(messages);
    write(options.languageOut, language);
    return 0;
  }
  if (options.out.empty() || options.texts.empty()) return std::fputs(kUsage, stderr), 1;

  // The runtime header asks for some definitions too.
  const std::string ownHeader = options.definitionsText + std::string(header.text);
  // The definitions stand in front of the header's text, so that conditions in it see them. Texts
  // that are not kernels get them only as arguments of the compiler.
  if (options.areKernels && !options.definitions.empty()) header.text = ownHeader;
  quarn::LibraryCode library;
  std::set<std::string> names;
  // The range is a member of the temporary that compiled returns, which therefore lives until the
  // inner loop ends.
  for (const std::string& path : options.texts)
    for (auto& f : compiled(path, options, header).functions) {
      // A program that was kept in a file of its own is known by that file's name.
      if (f->name == "vlKernelMain") const_cast<quarn::FunctionCode&>(*f).name = std::filesystem::path(path).stem();
      // Tested after the renaming, since that can cause a clash: a/blur.quarnlib and
      // b/blur.quarnlib, each with a vlKernelMain, both give blur. The run then ends before a
      // library is written.
      if (!names.insert(f->name).second) stop("two functions are called " + f->name);
      library.functions.push_back(f);
    }
  // Has to come before the loop below, which changes the functions in place. The first library
  // keeps its visible functions as they are, and the second has the same functions with those
  // marked extern.
  write(options.out, quarn::writeLibrary(library));
  if (options.plain.empty()) return 0;
  for (auto& f : library.functions)
    if (f->type == QRNFunctionTypeVisible) const_cast<quarn::FunctionCode&>(*f).type = QRNFunctionTypeExtern;
  write(options.plain, quarn::writeLibrary(library));
}
