// The preprocessor: executes directives and expands macros.
#pragma once
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "Quill/Lexer.h"

namespace quill {

class Macros {
 public:
  // The text's tokens with all macros replaced, an End token last. Tokens of a macro's body take the position of the
  // macro's use. Definitions stay for later texts; every text must outlive this object.
  std::vector<Token> process(std::string_view text, Diagnostics& diagnostics);

 private:
  struct Macro {
    bool takesArguments = false;
    bool active = false;  // the macro is being expanded: its own name inside isn't expanded again
    std::vector<std::string_view> parameters;
    std::vector<Token> body;
  };
  using Tokens = std::vector<Token>;
  using Arguments = std::vector<Tokens>;

  void directive(Lexer& lexer, Diagnostics& diagnostics);
  void define(const Tokens& line, Diagnostics& diagnostics);
  void expand(const Tokens& in, Tokens& out, Diagnostics& diagnostics, int depth);
  bool takesArguments(const Token& name) const;
  bool readArguments(const Tokens& in, size_t& index, Arguments& arguments) const;
  Tokens substitute(const Macro& macro, const Arguments& arguments, const Position& at);

  std::unordered_map<std::string_view, Macro> macros_;
  size_t produced_ = 0;  // number of tokens that macros of this text have produced
};

}  // namespace quill
