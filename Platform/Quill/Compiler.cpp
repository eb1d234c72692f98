/*
 * Runs each text through macro expansion and then the parser, which adds to one shared program and
 * one list of messages. State kept between calls lets a later text use earlier macros. startUnit()
 * puts the macros back to those after the last library text and hands the parser the current
 * counts of functions and constants.
 */
#include "Quill/Compiler.h"

#include <algorithm>
#include <deque>
#include <string>
#include <tuple>

#include "Quill/Macros.h"
#include "Quill/Parser.h"

namespace quill {

struct Compiler::State {
  // A deque, because adding at its end never moves the strings already there.
  std::deque<std::string> texts;  // tokens and macros point into them
  Macros macros, libraryMacros;
  Parser::Visible visible;
};

Compiler::Compiler() : state_(std::make_unique<State>()) {}
Compiler::~Compiler() = default;

void Compiler::compile(std::string_view text, bool isLibrary) {
  std::string& kept = state_->texts.emplace_back(text);
  // A carriage return alone ends a line too; positions stay as they are.
  for (size_t i = 0; i < kept.size(); ++i)
    if (kept[i] == '\r' && (i + 1 == kept.size() || kept[i + 1] != '\n')) kept[i] = '\n';
  const size_t first = diagnostics_.size();
  Parser(state_->macros.process(kept, diagnostics_), program_, state_->visible, diagnostics_, isLibrary).parse();
  // Only the messages of this text are sorted, since offsets of different texts can't be compared.
  std::sort(diagnostics_.begin() + first, diagnostics_.end(), [](const Diagnostic& a, const Diagnostic& b) {
    return std::tie(a.at.offset, a.text) < std::tie(b.at.offset, b.text);
  });
  if (isLibrary) state_->libraryMacros = state_->macros;
}

void Compiler::startUnit() {
  state_->macros = state_->libraryMacros;
  state_->visible = {program_.functions.size(), program_.constants.size()};
}

std::string_view Compiler::standardLibrary() {
  static constexpr char text[] =
#include "Quill/stdlib.vlkl.inc"
      ;
  return text;
}

bool Compiler::hasErrors() const {
  return std::any_of(diagnostics_.begin(), diagnostics_.end(),
                     [](const Diagnostic& d) { return d.severity >= Severity::Error; });
}

}  // namespace quill
