// A cache of compiled programs, in a folder that all builds share. Without it, the device's compiler would take most of
// the tests' time, because many processes compile the same programs. The linker makes the library call these functions,
// which call the compiler if the cache has no result.
#include <unistd.h>
#include <xxhash.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "Basework/Process/Module.h"
#include "Quarn/CompilerModule.h"
#include "Quarn/Serial.h"

using quarn::Graph, quarn::Header, quarn::LibraryCode;

bool reallyBuild(const Graph&, int level, std::string& object, std::string& messages) asm("__real_" BUILD_PROGRAM);
bool reallyCompile(const Header&, std::string_view, std::string_view, LibraryCode&,
                   std::string&) asm("__real_" COMPILE_SOURCE);
bool build(const Graph&, int level, std::string& object, std::string& messages) asm("__wrap_" BUILD_PROGRAM);
bool compile(const Header&, std::string_view, std::string_view, LibraryCode&,
             std::string&) asm("__wrap_" COMPILE_SOURCE);

static constexpr uint64_t kCompilerBuild =
#include "compiler-build.inc"
    ;

// Returns the cache's file for the input of the compiler.
static std::filesystem::path fileFor(const std::string& bytes) {
  const XXH128_hash_t digest = XXH3_128bits_withSeed(bytes.data(), bytes.size(), kCompilerBuild);
  char name[40];
  std::snprintf(name, sizeof name, "%016lx%016lx", digest.high64, digest.low64);
  return std::filesystem::path(COMPILED_PROGRAMS) / std::string(name, 2) / (name + 2);
}

// Returns an empty text if the compiler's module is missing or empty, because some tests expect the compiler to fail
// then.
static std::string contentOf(const std::filesystem::path& file, const char* module) {
  std::error_code missing;
  if (std::filesystem::file_size(bwProductFile(module), missing) <= 1 || missing) return {};
  std::ostringstream content;
  if (std::ifstream in(file, std::ios::binary); in) content << in.rdbuf();
  return content.str();
}

// Other processes may read or write the same file. So the content appears at once, by renaming.
static void store(const std::filesystem::path& file, const std::string& content) {
  static std::atomic<int> count = 0;
  std::error_code ignored;
  std::filesystem::create_directories(file.parent_path(), ignored);
  const std::string unfinished = file.string() + "." + std::to_string(getpid()) + "." + std::to_string(++count);
  std::ofstream out(unfinished, std::ios::binary);
  if ((out << content).flush()) std::filesystem::rename(unfinished, file, ignored);
}

bool build(const Graph& graph, int level, std::string& object, std::string& messages) {
  quarn::Writer key;
  key(graph), key(level);
  const auto file = fileFor(key.bytes);
  object = contentOf(file, quarn::Compiler::kFile);
  if (!object.empty()) return true;
  if (!reallyBuild(graph, level, object, messages)) return false;
  store(file, object);
  return true;
}

// Libraries with warnings aren't stored, because the cache doesn't keep messages.
bool compile(const Header& header, std::string_view source, std::string_view arguments, LibraryCode& library,
             std::string& messages) {
  quarn::Writer key;
  for (const std::string_view text : {header.text, std::string_view(header.file), source, arguments})
    key(std::string(text));
  const auto file = fileFor(key.bytes);
  if (const std::string known = contentOf(file, quarn::Frontend::kFile); !known.empty()) {
    quarn::Reader reader(known);
    reader(library);
    return reader.complete();
  }
  if (!reallyCompile(header, source, arguments, library, messages)) return false;
  if (!messages.empty()) return true;
  quarn::Writer made;
  made(library);
  store(file, made.bytes);
  return true;
}
