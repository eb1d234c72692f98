#include "Quarn/Frontend/Respelling.h"

#include <algorithm>
#include <vector>

#include "clang/Basic/LangOptions.h"
#include "clang/Lex/Lexer.h"

using namespace clang;

namespace quarn {

namespace {

struct Word {
  std::string_view text;
  size_t at;
  bool isName;
};

std::vector<Word> wordsOf(const std::string& text) {
  LangOptions language;
  language.CPlusPlus = true;
  Lexer lexer(SourceLocation(), language, text.data(), text.data(), text.data() + text.size());
  std::vector<Word> words;
  for (Token token; !lexer.LexFromRawLexer(token);) {
    const size_t at = static_cast<size_t>(lexer.getBufferLocation() - text.data()) - token.getLength();
    words.push_back({std::string_view(text).substr(at, token.getLength()), at, token.is(tok::raw_identifier)});
  }
  return words;
}

bool is_number(std::string_view type) {
  static constexpr std::string_view kTypes[] = {"char", "uchar", "short", "ushort", "int", "uint", "half", "float"};
  return std::ranges::count(kTypes, type);
}

bool is_vector(std::string_view type) {
  return type.back() >= '2' && type.back() <= '4' && is_number(type.substr(0, type.size() - 1));
}

// Whether a parenthesis that begins with these words has the parameters of a function in it, and no values.
bool begins_parameters(const Word& first, const Word& second) {
  if (first.text == ")" || (first.isName && second.isName)) return true;
  const bool isType = is_number(first.text) || is_vector(first.text) || first.text == "void";
  return isType && second.text != "(" && second.text != "{";
}

// Follows the text into braces and out of them, to tell where statements stand.
class Braces {
 public:
  bool areAroundCode() const { return isCode_.back(); }

  void pass(std::string_view word, std::string_view before) {
    if (word == "{")
      isCode_.push_back(begins_code(before));
    else if (word == "}" && isCode_.size() > 1)
      isCode_.pop_back();
    else if (before == "#")
      choose(word);
  }

 private:
  bool begins_code(std::string_view before) const {
    static constexpr std::string_view kHeads[] = {")", "]", "const", "else", "do"},
                                      kStatements[] = {";", "{", "}", ":"};
    return std::ranges::count(kHeads, before) || (areAroundCode() && std::ranges::count(kStatements, before));
  }

  // Of the texts that a condition chooses from, each may open the same function.
  void choose(std::string_view directive) {
    if (directive.starts_with("if"))
      atConditions_.push_back(isCode_);
    else if (directive.starts_with("el") && !atConditions_.empty())
      isCode_ = atConditions_.back();
    else if (directive == "endif" && !atConditions_.empty())
      atConditions_.pop_back();
  }

  std::vector<bool> isCode_{false};  // within each pair
  std::vector<std::vector<bool>> atConditions_;
};

// In a function, "float2 p(x, y)" makes a vector of elements, as "float2(x, y)" does. To C++ vectors are numbers, which
// take one value there.
std::string with_made_vectors(const std::string& text) {
  const std::vector<Word> words = wordsOf(text);
  Braces braces;
  std::string_view type;  // of the variables that are being declared
  int depth = 0;          // of parentheses since then
  std::string result;
  size_t copied = 0;
  for (size_t i = 1; i + 3 < words.size(); ++i) {
    const std::string_view word = words[i].text, before = words[i - 1].text;
    braces.pass(word, before);
    if (is_vector(word) && words[i + 1].isName && (braces.areAroundCode() || before == "constant"))
      type = word, depth = 0;
    depth += (word == "(") - (word == ")");
    if (word == ";" || depth < 0) type = {};
    const bool isDeclared = !type.empty() && !depth && words[i].isName && (before == type || before == ",");
    if (!isDeclared || words[i + 1].text != "(" || begins_parameters(words[i + 2], words[i + 3])) continue;
    result.append(text, copied, words[i + 1].at - copied).append("=").append(type);
    copied = words[i + 1].at;
  }
  return result.append(text, copied);
}

}  // namespace

// The macros "kernel" and "threadgroup" are names of attributes too; there they get another spelling of the same
// length. So does the byte order mark with which some editors begin a file: lines may stand before the file's by now.
std::string respell(std::string_view source) {
  std::string text(source);
  constexpr std::string_view kMark = "\xEF\xBB\xBF";
  for (size_t at = text.find(kMark); at != std::string::npos; at = text.find(kMark, at))
    text.replace(at, kMark.size(), kMark.size(), ' ');
  constexpr std::pair<std::string_view, std::string_view> kWords[] = {{"kernel", "kernl_"},
                                                                      {"threadgroup", "threadgrp__"}};
  for (size_t at = text.find("[["); at != std::string::npos; at = text.find("[[", at + 2)) {
    const size_t word = text.find_first_not_of(" \t", at + 2);
    for (auto& [from, to] : kWords)
      if (word != std::string::npos && text.compare(word, from.size(), from) == 0 &&
          !std::isalnum(static_cast<unsigned char>(text[word + from.size()])) && text[word + from.size()] != '_')
        text.replace(word, to.size(), to);
  }
  return with_made_vectors(text);
}

}  // namespace quarn
