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

bool is_vector(const Word& word) {
  static constexpr std::string_view kElements[] = {"char", "uchar", "short", "ushort", "int", "uint", "half", "float"};
  const std::string_view text = word.text;
  return word.isName && text.back() >= '2' && text.back() <= '4' &&
         std::ranges::count(kElements, text.substr(0, text.size() - 1));
}

// Whether statements follow the brace behind that word, if they stood before it or not.
bool begins_code(std::string_view before, bool inCode) {
  static constexpr std::string_view kHeads[] = {")", "const", "else", "do"}, kStatements[] = {";", "{", "}", ":"};
  return std::ranges::count(kHeads, before) || (inCode && std::ranges::count(kStatements, before));
}

// In a function, "float2 p(x, y)" makes a vector of elements, as "float2(x, y)" does. To C++ vectors are numbers, which
// take one value there.
std::string with_made_vectors(const std::string& text) {
  const std::vector<Word> words = wordsOf(text);
  std::vector<bool> isCode{false};  // within each pair of braces
  std::string result;
  size_t copied = 0;
  for (size_t i = 1; i + 2 < words.size(); ++i) {
    const std::string_view word = words[i].text, before = words[i - 1].text;
    if (word == "{")
      isCode.push_back(begins_code(before, isCode.back()));
    else if (word == "}" && isCode.size() > 1)
      isCode.pop_back();
    if (!isCode.back() || !is_vector(words[i]) || !words[i + 1].isName || words[i + 2].text != "(") continue;
    // Of a function that is declared there, the types of its parameters come first.
    if (i + 4 >= words.size() || words[i + 3].text == ")" || (words[i + 3].isName && words[i + 4].isName)) continue;
    result.append(text, copied, words[i + 2].at - copied).append("=").append(word);
    copied = words[i + 2].at;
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
