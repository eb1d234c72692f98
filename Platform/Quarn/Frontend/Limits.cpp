#include "Quarn/Frontend/Limits.h"

#include "clang/Frontend/CompilerInstance.h"
#include "clang/Lex/LexDiagnostic.h"
#include "clang/Lex/MacroArgs.h"
#include "clang/Lex/Preprocessor.h"
#include "clang/Sema/Sema.h"
#include "clang/Sema/TemplateInstCallback.h"

using namespace clang;

namespace quarn {
namespace {

// Limits far above what real sources need.
constexpr size_t kStack = 4 << 20;  // stack that the parser may use; what walks its syntax tree afterwards needs more
constexpr size_t kStatementTokens = 6000, kMacroBytes = 4 << 20, kInstances = 100000;

// Reports a fatal error. Clang then instantiates no more templates, and the checks below give its parser no more valid
// tokens.
void stop(DiagnosticsEngine& diagnostics, SourceLocation at, const char* why) {
  if (diagnostics.hasFatalErrorOccurred()) return;
  diagnostics.setErrorsAsFatal(true);
  diagnostics.Report(at, diag::err_pp_hash_error) << why;
  // This second error isn't shown, but makes Clang treat the first one as fatal.
  diagnostics.Report(at, diag::err_pp_hash_error) << why;
}

// Limits the nesting and the length of statements: the parser calls itself for all that is nested, and a long chain of
// operators makes a syntax tree as deep as it is long.
class Statements {
 public:
  explicit Statements(Preprocessor& pp) : pp_(pp) {}

  void operator()(const Token& token) {
    if (token.isOneOf(tok::eof, tok::eod) || token.isAnnotation()) return;
    DiagnosticsEngine& diagnostics = pp_.getDiagnostics();
    if (frame() + kStack < bottom_) stop(diagnostics, token.getLocation(), "the text is nested too deeply");
    if (isForParser() && count(token) > kStatementTokens)
      stop(diagnostics, token.getLocation(), "this statement is too long");
    if (!diagnostics.hasFatalErrorOccurred()) return;
    const_cast<Token&>(token).setKind(tok::unknown);
    const_cast<Token&>(token).setIdentifierInfo(nullptr);
  }

 private:
  static uintptr_t frame() { return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)); }
  bool isForParser() { return std::exchange(parsed_, pp_.getTokenCount()) != pp_.getTokenCount(); }

  // The number of tokens of the statement so far. Each value of a table counts as a statement.
  size_t count(const Token& token) {
    if (token.is(tok::l_brace) && (lists_ || previous_ == tok::equal)) lists_++;
    if (token.is(tok::r_brace) && lists_) lists_--;
    if (token.is(tok::l_paren)) parentheses_++;
    if (token.is(tok::r_paren) && parentheses_) parentheses_--;
    const bool afterBlock = previous_ == tok::r_brace && (token.getIdentifierInfo() || token.is(tok::l_square));
    if (token.is(tok::semi) || afterBlock || (token.is(tok::comma) && lists_ && !parentheses_)) tokens_ = 0;
    previous_ = token.getKind();
    return ++tokens_;
  }

  Preprocessor& pp_;
  const uintptr_t bottom_ = frame();
  unsigned parsed_ = 0;
  size_t tokens_ = 0, lists_ = 0, parentheses_ = 0;
  tok::TokenKind previous_ = tok::unknown;
};

class Directives : public PPCallbacks {
 public:
  Directives(Preprocessor& pp, unsigned ownPragma) : pp_(pp), ownPragma_(ownPragma) {}

  // Ignores all pragmas but our own. Clang's can end the process or make it build modules, and none changes what a
  // function computes.
  void PragmaDirective(SourceLocation at, PragmaIntroducerKind) override {
    const SourceManager& sources = pp_.getSourceManager();
    const bool own = at == sources.getComposedLoc(sources.getMainFileID(), ownPragma_);
    pp_.setPragmasEnabled(own);
    if (!own) pp_.DiscardUntilEndOfDirective();
  }

  // Each macro is measured before it expands: a few dozen that double one another would fill any memory.
  void MacroExpands(const Token& name, const MacroDefinition& definition, SourceRange,
                    const MacroArgs* arguments) override {
    const MacroInfo& macro = *definition.getMacroInfo();
    for (unsigned i = 0; arguments && i < macro.getNumParams(); i++) spend(name, arguments->getUnexpArgument(i));
    const ArrayRef<Token> body = macro.tokens();
    for (size_t i = 0; i < body.size() && !stopped(); i++) {
      const int parameter = macro.getParameterNum(body[i].getIdentifierInfo());
      const bool asWritten = (i > 0 && body[i - 1].isOneOf(tok::hash, tok::hashhash)) ||
                             (i + 1 < body.size() && body[i + 1].is(tok::hashhash));
      if (parameter < 0 || !arguments)
        spend(name, body[i].getLength());
      else if (asWritten)
        spend(name, arguments->getUnexpArgument(static_cast<unsigned>(parameter)));
      else
        spend(name, const_cast<MacroArgs*>(arguments)->getPreExpArgument(static_cast<unsigned>(parameter), pp_).data());
    }
    if (!stopped()) return;
    for (const Token& token : body) {
      const_cast<Token&>(token).setKind(tok::unknown);
      const_cast<Token&>(token).setIdentifierInfo(nullptr);
    }
  }

 private:
  bool stopped() const { return pp_.getDiagnostics().hasFatalErrorOccurred(); }
  void spend(const Token& name, size_t bytes) {
    if ((bytes_ += bytes) > kMacroBytes)
      stop(pp_.getDiagnostics(), pp_.getSourceManager().getExpansionLoc(name.getLocation()),
           "the macros of this text grow too long");
  }
  void spend(const Token& name, const Token* argument) {
    for (; argument->isNot(tok::eof); argument++) spend(name, argument->getLength());
  }

  Preprocessor& pp_;
  const unsigned ownPragma_;
  size_t bytes_ = 0;
};

// Clang limits how deep templates go, not how often they branch on the way.
struct Templates : TemplateInstantiationCallback {
  void initialize(const Sema&) override {}
  void finalize(const Sema&) override {}
  void atTemplateEnd(const Sema&, const Sema::CodeSynthesisContext&) override {}
  void atTemplateBegin(const Sema& sema, const Sema::CodeSynthesisContext& what) override {
    if (what.Kind == Sema::CodeSynthesisContext::TemplateInstantiation && ++instances > kInstances)
      stop(sema.getDiagnostics(), what.PointOfInstantiation, "the templates of this text have too many instances");
  }
  size_t instances = 0;
};

}  // namespace

void limitText(CompilerInstance& instance, unsigned ownPragma) {
  Preprocessor& pp = instance.getPreprocessor();
  pp.setPreprocessToken(true);  // also limits the nesting of conditions in #if directives
  pp.setTokenWatcher(Statements(pp));
  pp.addPPCallbacks(std::make_unique<Directives>(pp, ownPragma));
}

void limitTemplates(CompilerInstance& instance) {
  instance.getSema().TemplateInstCallbacks.push_back(std::make_unique<Templates>());
}

}  // namespace quarn
