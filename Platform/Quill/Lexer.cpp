/*
 * Cuts kernel text into tokens that are views into it, each with the line, column and offset where
 * it starts. next() skips white space and comments, then measures one token and moves past it; at
 * the end of the text it keeps returning End. at() gives a zero character beyond the end, which
 * lets the other methods look ahead freely.
 */
#include "Quill/Lexer.h"

namespace quill {
namespace {

// Not the C library's, which follow the locale.
bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool isWord(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || isDigit(c); }
bool isBlank(char c) { return c == ' ' || c == '\t' || c == '\v' || c == '\f' || c == '\r'; }

constexpr std::string_view kPairs[] = {
    "<=", ">=", "==", "!=", "&&", "||", "+=", "-=", "*=", "/=", "%=", "&=", "|=", "^=", "++", "--", "<<", ">>"};

}  // namespace

bool Lexer::skipSpace(bool stopAtLineEnd) {
  const size_t start = offset_;
  for (;;) {
    const char c = at(offset_);
    if (c == '\n' && !stopAtLineEnd) {
      ++offset_, newLine();
    } else if (isBlank(c)) {
      ++offset_;
    } else if (c == '\\' && (at(offset_ + 1) == '\n' || (at(offset_ + 1) == '\r' && at(offset_ + 2) == '\n'))) {
      // Joins two lines, so a directive can go on in the next one. The offset moves first, because
      // newLine() takes it as the start of the new line.
      offset_ += at(offset_ + 1) == '\n' ? 2 : 3, newLine();
    } else if (c == '/' && at(offset_ + 1) == '/') {
      while (offset_ < text_.size() && text_[offset_] != '\n') ++offset_;
    } else if (c == '/' && at(offset_ + 1) == '*') {
      const Position begin{line_, uint32_t(offset_ - lineStart_ + 1), uint32_t(offset_)};
      for (offset_ += 2; offset_ < text_.size() && !(text_[offset_] == '*' && at(offset_ + 1) == '/');)
        if (text_[offset_++] == '\n') newLine();
      if (offset_ >= text_.size())
        diagnostics_.push_back({Severity::Error, begin, "unterminated comment"});
      else
        offset_ += 2;
    } else {
      return offset_ != start;
    }
  }
}

size_t Lexer::tokenLength(Token::Kind& kind) const {
  size_t i = offset_;
  const char c = at(i);
  if (isDigit(c) || (c == '.' && isDigit(at(i + 1)))) {
    kind = Token::Kind::Number;
    // A sign belongs to a number only after a decimal exponent's 'e': 1.5e-3 is one token, but
    // 0x1e+2 is three, since that 'e' is a digit.
    const bool hex = c == '0' && (at(i + 1) | 0x20) == 'x';
    while (isWord(at(i)) || at(i) == '.' || (!hex && (at(i) == '+' || at(i) == '-') && (at(i - 1) | 0x20) == 'e')) ++i;
    return i - offset_;
  }
  if (isWord(c)) {
    kind = Token::Kind::Name;
    while (isWord(at(i))) ++i;
    return i - offset_;
  }
  kind = Token::Kind::Punctuation;
  // '<<' and '>>' take a following '=' along, which makes '<<=' one token of three characters.
  for (std::string_view pair : kPairs)
    if (text_.substr(i, 2) == pair) return 2 + ((pair == "<<" || pair == ">>") && at(i + 2) == '=');
  // A run of foreign characters is one token, so that messages never cut one in half.
  while (static_cast<unsigned char>(at(i)) >= 0x80) ++i;
  return i > offset_ ? i - offset_ : 1;
}

Token Lexer::next(bool stopAtLineEnd) {
  Token token;
  token.spaceBefore = skipSpace(stopAtLineEnd);
  token.at = {line_, uint32_t(offset_ - lineStart_ + 1), uint32_t(offset_)};
  // The line end isn't consumed, so repeated calls with stopAtLineEnd stay at it.
  if (offset_ >= text_.size() || text_[offset_] == '\n') return token;
  const size_t length = tokenLength(token.kind);
  token.text = text_.substr(offset_, length);
  offset_ += length;
  return token;
}

}  // namespace quill
