// Compiles kernel text to a checked syntax tree.
#pragma once
#include <memory>
#include <string_view>

#include "Quill/Source.h"
#include "Quill/Tree.h"

namespace quill {

// Compiles texts into one program. Later texts see the functions, constants and macros of earlier ones. Wrong text
// never throws: it leaves messages, and the functions without errors stay.
class Compiler {
 public:
  Compiler();
  ~Compiler();
  Compiler(const Compiler&) = delete;

  void add(std::string_view text) { compile(text, false); }
  void addLibrary(std::string_view text) { compile(text, true); }
  void addStandardLibrary() { addLibrary(standardLibrary()); }
  // Starts anew: of what was added before, later texts only see the standard library.
  void startUnit();
  void warn(const Position& at, std::string text) { diagnostics_.push_back({Severity::Warning, at, std::move(text)}); }

  const Program& program() const { return program_; }
  const Diagnostics& diagnostics() const { return diagnostics_; }
  bool hasErrors() const;

  // The kernel-language text of the functions that every kernel can use.
  static std::string_view standardLibrary();

 private:
  struct State;
  void compile(std::string_view text, bool isLibrary);
  Program program_;
  Diagnostics diagnostics_;
  std::unique_ptr<State> state_;
};

}  // namespace quill
