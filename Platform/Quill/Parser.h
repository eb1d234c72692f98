// Tokens to checked tree. Syntax is read by recursive descent (Parser.cpp, Statements.cpp, Expressions.cpp); types are
// checked as each node is made (Typing.cpp). A fault in the syntax skips to the next statement, a fault in a type goes
// on with an unknown type, so that one run finds all of them.
#pragma once
#include <span>
#include <unordered_map>
#include <unordered_set>

#include "Quill/Builtins.h"
#include "Quill/Lexer.h"
#include "Quill/Tree.h"

namespace quill {

class Parser {
 public:
  // Definitions before the given indices are seen only when they belong to the standard library.
  struct Visible {
    size_t functions = 0, constants = 0;
  };
  Parser(std::vector<Token> tokens, Program& program, Visible visible, Diagnostics& diagnostics, bool library);
  void parse();

 private:
  static constexpr int kMaxErrors = 100;
  struct Fault {};  // thrown after the error was reported
  class Scope {
   public:
    explicit Scope(Parser& parser) : parser_(parser) { parser.scopes_.emplace_back(); }
    ~Scope() { parser_.scopes_.pop_back(); }

   private:
    Parser& parser_;
  };
  // Counts how deep the text is nested, and stops hostile text before the stack ends.
  class Nested {
   public:
    explicit Nested(Parser& parser);
    ~Nested() { --parser_.nesting_; }

   private:
    Parser& parser_;
  };

  // Defined in Parser.cpp: tokens and declarations.
  const Token& peek(int ahead = 0) const;
  bool at(std::string_view text, int ahead = 0) const { return peek(ahead).is(text); }
  bool accept(std::string_view text);
  void expect(std::string_view text);
  std::string_view expectName(const char* what);
  void skipToStatement();
  void skipDeclaration();
  void skipPrecision();
  bool atDeclaration() const;

  void declaration();
  void attributes(std::vector<Attribute>& out);
  void parameters(Function& function);
  void functionDefinition(std::unique_ptr<Function> function);
  void checkKernel(const Function& function);
  void finishFunction(Function& function);
  void programConstants();
  void variables(std::vector<std::unique_ptr<Variable>>& out, bool constant);
  uint32_t arrayLength();
  void declare(Variable& variable);

  // Defined in Statements.cpp.
  StatementPtr statement();
  StatementPtr block(bool ownScope = true);
  StatementPtr loopOrBranch();
  StatementPtr forLoop();
  StatementPtr returnStatement();
  StatementPtr loopBody(bool ownScope = true);
  ExpressionPtr condition();

  // Defined in Expressions.cpp.
  ExpressionPtr expression();  // assignments included
  ExpressionPtr selection();
  ExpressionPtr binary(int level);
  ExpressionPtr unary();
  ExpressionPtr postfix();
  ExpressionPtr primary();
  ExpressionPtr number();
  ExpressionPtr name();
  std::vector<ExpressionPtr> arguments();

  // Defined in Typing.cpp.
  ExpressionPtr make(Expression::Kind kind, const Position& at, Type type, std::vector<ExpressionPtr> operands = {});
  ExpressionPtr convert(ExpressionPtr e, const Type& to);
  ExpressionPtr combine(Operator op, const Position& at, ExpressionPtr left, ExpressionPtr right);
  ExpressionPtr assign(Operator op, const Position& at, ExpressionPtr target, ExpressionPtr value);
  ExpressionPtr select(const Position& at, ExpressionPtr condition, ExpressionPtr yes, ExpressionPtr no);
  ExpressionPtr negate(Operator op, const Position& at, ExpressionPtr operand);
  ExpressionPtr step(Expression::Kind kind, Operator op, const Position& at, ExpressionPtr target);
  ExpressionPtr swizzle(const Position& at, ExpressionPtr base, std::string_view components);
  ExpressionPtr index(const Position& at, ExpressionPtr base, ExpressionPtr index);
  ExpressionPtr construct(const Position& at, const Type& type, std::vector<ExpressionPtr> arguments);
  ExpressionPtr call(const Position& at, std::string_view name, std::vector<ExpressionPtr> arguments);
  ExpressionPtr callFunction(const Position& at, const Function& function, std::vector<ExpressionPtr> arguments);
  ExpressionPtr callBuiltin(const Position& at, const Resolved& resolved, std::vector<ExpressionPtr> arguments);
  ExpressionPtr unknown(const Position& at) { return make(Expression::Kind::Number, at, kUnknown); }
  ExpressionPtr destCoord(const Position& at);
  const Function* findFunction(std::string_view name, const std::vector<Type>& arguments, int& cost) const;
  bool isAssignable(const Expression& target);
  const Variable* lookUp(std::string_view name) const;
  // Suggests what to write in place of a name from another language.
  std::string advice(std::string_view name) const;

  void report(const Position& at, std::string text, Severity severity = Severity::Error);
  [[noreturn]] void fail(const Position& at, std::string text);
  [[noreturn]] void failExpected(std::string_view what);

  std::vector<Token> tokens_;
  size_t next_ = 0;
  Program& program_;
  Diagnostics& diagnostics_;
  const bool library_;

  std::vector<std::unordered_map<std::string_view, const Variable*>> scopes_;
  std::unordered_map<std::string_view, std::vector<const Function*>> functions_;
  std::unordered_set<const void*> used_;         // functions and constants that are known to be used by function_
  std::vector<std::unique_ptr<Variable>> lost_;  // variables of statements that were skipped after an error
  Function* function_ = nullptr;                 // the function that is being parsed
  int nesting_ = 0, loops_ = 0, errors_ = 0;
  uint64_t arrayBytes_ = 0;  // size of all arrays of function_
};

}  // namespace quill
