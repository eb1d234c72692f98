/*
 * Expands macros and executes directives in the order of the text, so a definition holds only from
 * its line on. process() gathers tokens into a run until a directive or the end, then expands the
 * run. expand() reads a macro's arguments, expands them, puts them into the body and expands the
 * result again while the macro is marked active. produced_ counts tokens over the whole text, and
 * expansion stops once it reaches kMaxTokens.
 */
#include "Quill/Macros.h"

#include <algorithm>
#include <optional>

namespace quill {
namespace {

// Far above any real kernel; a few nested definitions could ask for billions.
constexpr size_t kMaxTokens = 1 << 19;
// Bounds the recursion of expand(), which goes one level deeper for each body or argument.
constexpr int kMaxNesting = 100;

void error(Diagnostics& diagnostics, const Position& at, std::string text) {
  diagnostics.push_back({Severity::Error, at, std::move(text)});
}

}  // namespace

std::vector<Token> Macros::process(std::string_view text, Diagnostics& diagnostics) {
  Lexer lexer(text, diagnostics);
  Tokens out, run;
  constexpr size_t kCharactersPerToken = 4;
  out.reserve(text.size() / kCharactersPerToken);
  run.reserve(text.size() / kCharactersPerToken);
  produced_ = 0;
  uint32_t line = 0;
  for (;;) {
    const Token token = lexer.next();
    // A '#' begins a directive only as the first token of its line; here line is that of the token
    // before, or 0 at the start.
    const bool isDirective = token.is("#") && token.at.line != line;
    if (isDirective || token.kind == Token::Kind::End) {
      // The run must be expanded before the directive is executed, or an #undef would reach back
      // to the text above it.
      expand(run, out, diagnostics, 0);
      run.clear();
      if (!isDirective) {
        out.push_back(token);
        return out;
      }
      directive(lexer, diagnostics);
    } else {
      run.push_back(token);
    }
    line = token.at.line;
  }
}

void Macros::directive(Lexer& lexer, Diagnostics& diagnostics) {
  const Token name = lexer.next(true);
  Tokens line;
  for (Token t = lexer.next(true); t.kind != Token::Kind::End; t = lexer.next(true)) line.push_back(t);
  if (name.is("define"))
    define(line, diagnostics);
  else if (name.is("undef") && !line.empty())
    macros_.erase(line[0].text);
  else if (name.kind != Token::Kind::End && !name.is("extension") && !name.is("pragma"))
    error(diagnostics, name.at, "unknown directive " + quoted("#" + std::string(name.text)));
}

void Macros::define(const Tokens& line, Diagnostics& diagnostics) {
  if (line.empty() || line[0].kind != Token::Kind::Name)
    return error(diagnostics, line.empty() ? Position{} : line[0].at, "a macro needs a name");
  Macro macro;
  size_t i = 1;
  // The space decides: '#define F(x) x' has a parameter, while '#define F (x)' has none and the
  // body '(x)'.
  if (i < line.size() && line[i].is("(") && !line[i].spaceBefore) {
    macro.takesArguments = true;
    for (++i; i < line.size() && !line[i].is(")"); ++i)
      if (!line[i].is(",")) macro.parameters.push_back(line[i].text);
    if (i == line.size()) return error(diagnostics, line[0].at, "expected ')' after the parameters of a macro");
    ++i;
  }
  macro.body.assign(line.begin() + i, line.end());
  macros_.insert_or_assign(line[0].text, std::move(macro));
}

// Reads the arguments from the name at `index` to the closing parenthesis. Returns false if there is none.
bool Macros::readArguments(const Tokens& in, size_t& index, Arguments& arguments) const {
  int depth = 0;
  // There is at least one argument, so F() gives a single empty one. expand() drops it when the
  // macro has no parameters.
  arguments.emplace_back();
  for (size_t i = index + 1; i < in.size(); ++i) {
    const Token& t = in[i];
    // Only the outer parentheses are left out, and only commas at depth 1 separate: F((a, b), c)
    // gives '(a, b)' and 'c'.
    if (t.is("(") && depth++ == 0) continue;
    if (t.is(")") && --depth == 0) {
      index = i;
      return true;
    }
    if (t.is(",") && depth == 1)
      arguments.emplace_back();
    else
      arguments.back().push_back(t);
  }
  return false;
}

Macros::Tokens Macros::substitute(const Macro& macro, const Arguments& arguments, const Position& at) {
  Tokens out;
  for (Token token : macro.body) {
    const auto parameter = std::find(macro.parameters.begin(), macro.parameters.end(), token.text);
    if (parameter != macro.parameters.end()) {
      const Tokens& argument = arguments[parameter - macro.parameters.begin()];
      out.insert(out.end(), argument.begin(), argument.end());
    } else {
      token.at = at;
      out.push_back(token);
    }
    if (produced_ + out.size() > kMaxTokens) break;
  }
  produced_ += out.size();
  return out;
}

bool Macros::takesArguments(const Token& name) const {
  const auto found = name.kind == Token::Kind::Name && !name.final ? macros_.find(name.text) : macros_.end();
  return found != macros_.end() && found->second.takesArguments && !found->second.active;
}

void Macros::expand(const Tokens& in, Tokens& out, Diagnostics& diagnostics, int depth) {
  // Set when the replacement of a macro ends with the name of another one, whose arguments follow the replacement.
  std::optional<Token> last;
  // While last is set, i stays on the token before the '('. With '#define F(x) x' and '#define G
  // F', G(2) first yields F, which is taken back out and tried again at the same i, so that it
  // finds '(2)' and gives 2.
  for (size_t i = 0; i < in.size() && produced_ < kMaxTokens; i += !last) {
    const Token token = last ? *last : in[i];
    last.reset();
    const auto found = token.kind == Token::Kind::Name && !token.final ? macros_.find(token.text) : macros_.end();
    if (found == macros_.end() || found->second.active ||
        (found->second.takesArguments && !(i + 1 < in.size() && in[i + 1].is("(")))) {
      out.push_back(token);
      // The mark stays on the token, so the name isn't expanded later either, when its macro is no
      // longer active.
      out.back().final |= found != macros_.end() && found->second.active;
      continue;
    }
    Macro& macro = found->second;
    Arguments arguments;
    if (macro.takesArguments) {
      Arguments written;
      if (!readArguments(in, i, written))
        return error(diagnostics, token.at, "expected ')' after the arguments of macro " + quoted(token.text));
      for (const Tokens& argument : written) produced_ += argument.size();
      if (macro.parameters.empty() && written.size() == 1 && written[0].empty()) written.clear();
      if (written.size() != macro.parameters.size()) {
        error(diagnostics, token.at, "wrong number of arguments for macro " + quoted(token.text));
        continue;
      }
      // Arguments are expanded before the macro becomes active, so in F(F(1)) both uses are
      // replaced.
      if (depth < kMaxNesting)
        for (const Tokens& argument : written) expand(argument, arguments.emplace_back(), diagnostics, depth + 1);
    }
    // At this depth the arguments weren't expanded and the list is empty, so substitute() must not
    // run. Raising the count to the limit skips it and also ends the loops of all outer levels.
    if (depth == kMaxNesting) produced_ = kMaxTokens;
    if (produced_ < kMaxTokens) {
      const Tokens body = substitute(macro, arguments, token.at);
      const size_t before = out.size();
      macro.active = true;
      expand(body, out, diagnostics, depth + 1);
      macro.active = false;
      // The comparison with before makes sure that the last token came from this replacement and
      // not from earlier text.
      if (out.size() > before && i + 1 < in.size() && in[i + 1].is("(") && takesArguments(out.back())) {
        last = out.back();
        out.pop_back();
      }
    }
    // Only the outermost level reports, so the levels below don't repeat the message.
    if (produced_ >= kMaxTokens && depth == 0) error(diagnostics, token.at, "the macros of this text grow too long");
  }
}

}  // namespace quill
