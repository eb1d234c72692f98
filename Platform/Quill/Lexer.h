// Kernel text as tokens, before macros.
#pragma once
#include <string_view>

#include "Quill/Source.h"

namespace quill {

struct Token {
  enum class Kind : uint8_t { End, Name, Number, Punctuation };
  Kind kind = Kind::End;
  bool spaceBefore = false;
  bool final = false;     // a macro's own name inside the macro, which isn't expanded again
  std::string_view text;  // a part of the source, which outlives the token
  Position at;

  bool is(std::string_view s) const { return kind != Kind::End && text == s; }
};

class Lexer {
 public:
  Lexer(std::string_view text, Diagnostics& diagnostics)
      : text_(text),
        diagnostics_(diagnostics),
        offset_(text.starts_with(kByteOrderMark) ? kByteOrderMark.size() : 0),
        lineStart_(offset_) {}

  // Returns the next token. With stopAtLineEnd, it returns End at the end of a line, and stays there.
  Token next(bool stopAtLineEnd = false);

 private:
  char at(size_t i) const { return i < text_.size() ? text_[i] : '\0'; }
  void newLine() { ++line_, lineStart_ = offset_; }
  bool skipSpace(bool stopAtLineEnd);  // returns whether there was any white space
  size_t tokenLength(Token::Kind& kind) const;

  std::string_view text_;
  Diagnostics& diagnostics_;
  size_t offset_, lineStart_;
  uint32_t line_ = 1;
};

}  // namespace quill
