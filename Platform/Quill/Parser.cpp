/*
 * Turns tokens into the functions and constants of a Program. parse reads one declaration at a
 * time; declaration reads a signature and hands the Function to functionDefinition, which checks
 * it, adds it to the program and reads its body. All of them move next_ forward through the
 * tokens, while scopes_ and functions_ hold what is visible so far as raw pointers, so variables
 * and functions must outlive their entries. A syntax error is reported and then thrown as a Fault
 * to the nearest handler; other errors are only reported, and the growth of errors_ decides
 * whether a function is faulty.
 */
#include "Quill/Parser.h"

#include <algorithm>
#include <cstdlib>

namespace quill {
namespace {

constexpr int kMaxNesting = 200;
constexpr uint32_t kMaxArrayLength = 4096;      // local variables live on the stack
constexpr uint32_t kMaxArrayBytes = 512 << 10;  // for all arrays of a function, as drivers don't limit its stack

bool isImageOrVoid(const Type& type) { return type.isImage() || type.base == Base::Void; }

// A block returns when one of its statements does, an if only when it has an else and both
// branches do. Loops don't count, as their body may not run: a function that ends in a loop with a
// return inside still gets another one from finishFunction.
bool alwaysReturns(const Statement& s) {
  switch (s.kind) {
    case Statement::Kind::Return: return true;
    case Statement::Kind::Block:
      return std::any_of(s.body.begin(), s.body.end(), [](const StatementPtr& b) { return alwaysReturns(*b); });
    case Statement::Kind::If: return s.body.size() == 2 && alwaysReturns(*s.body[0]) && alwaysReturns(*s.body[1]);
    default: return false;
  }
}

// The value of a whole-number expression of literals and constants.
bool evaluate(const Expression& e, int64_t& value) {
  int64_t right = 0;
  // With const int n = 4, the text n * 2 + 1 gives 9: the sum asks for its left side, the product,
  // which finds the literal 4 behind n and gives 8. A node or operator that isn't handled here,
  // such as a division, makes the whole expression no constant.
  if (e.type != kInt) return false;
  if (e.kind == Expression::Kind::Number) {
    // Base 0 lets the prefix decide: 0x10 is 16 and 010 is 8.
    value = std::strtoll(e.text.c_str(), nullptr, 0);
    return true;
  }
  // A constant counts when its own value is a literal: chains of constants could double the work with every link.
  if (e.kind == Expression::Kind::Name) {
    const Expression* v = e.variable->constant ? e.variable->initializer.get() : nullptr;
    return v && v->kind == Expression::Kind::Number && evaluate(*v, value);
  }
  if (e.kind != Expression::Kind::Binary || !evaluate(*e.operands[0], value) || !evaluate(*e.operands[1], right))
    return false;
  // Operands are at most 32 bits wide, so nothing overflows.
  switch (e.op) {
    case Operator::Add: value += right; break;
    case Operator::Subtract: value -= right; break;
    case Operator::Multiply: value *= right; break;
    default: return false;
  }
  // Checked after each operator, so 65536 * 65536, which is 2^32, is refused and not passed on.
  return value >= INT32_MIN && value <= INT32_MAX;
}

}  // namespace

// An object whose constructor throws is never destroyed, so the count is taken back here before
// fail. Otherwise each such fault would leave nesting_ one too high for the rest of the text.
// Level 200 is still accepted, level 201 isn't.
Parser::Nested::Nested(Parser& parser) : parser_(parser) {
  if (++parser.nesting_ <= kMaxNesting) return;
  --parser.nesting_;
  parser.fail(parser.peek().at, "the text is nested too deeply");
}

Parser::Parser(std::vector<Token> tokens, Program& program, Visible visible, Diagnostics& diagnostics, bool library)
    : tokens_(std::move(tokens)), program_(program), diagnostics_(diagnostics), library_(library) {
  // This first scope is the one that declare fills outside functions. With visible.constants = 3,
  // the constants 0 to 2 are entered only if they belong to the library, and those from 3 on in
  // any case.
  scopes_.emplace_back();
  for (size_t i = 0; i < program.constants.size(); ++i)
    if (const Variable& v = *program.constants[i]; v.library || i >= visible.constants) scopes_[0][v.name] = &v;
  for (size_t i = 0; i < program.functions.size(); ++i)
    if (const Function& f = *program.functions[i]; f.library || i >= visible.functions)
      functions_[f.name].push_back(&f);
}

void Parser::report(const Position& at, std::string text, Severity severity) {
  diagnostics_.push_back({severity, at, std::move(text)});
  if (severity == Severity::Error) ++errors_;
}

// The exception carries nothing, as the message is already in diagnostics_. Whoever catches it
// only has to find a place to go on.
void Parser::fail(const Position& at, std::string text) {
  report(at, std::move(text));
  throw Fault();
}

void Parser::failExpected(std::string_view what) {
  const Token& t = peek();
  fail(t.at, "expected " + std::string(what) + " before " +
                 (t.kind == Token::Kind::End ? "the end of the text" : quoted(t.text) + advice(t.text)));
}

// Past the end the last token is given again, so looking ahead needs no check. This relies on
// tokens_ ending in an End token, which the loops here wait for.
const Token& Parser::peek(int ahead) const { return tokens_[std::min(next_ + ahead, tokens_.size() - 1)]; }

bool Parser::accept(std::string_view text) {
  if (!at(text)) return false;
  ++next_;
  return true;
}

void Parser::expect(std::string_view text) {
  if (!accept(text)) failExpected(quoted(text));
}

std::string_view Parser::expectName(const char* what) {
  if (peek().kind != Token::Kind::Name || typeNamed(peek().text) || at("true") || at("false")) failExpected(what);
  return tokens_[next_++].text;
}

// Skips the tokens up to the next semicolon, or to the end of the block.
void Parser::skipToStatement() {
  // A closing brace at depth 0 belongs to the surrounding block and is left for it. After a fault
  // in the condition of "if (a b) { c; } else { d; } e;" the semicolon after c is at depth 1 and
  // passed over, the first closing brace is passed over because else follows, and the second ends
  // the skip, so e comes next.
  for (int depth = 0; peek().kind != Token::Kind::End; ++next_) {
    if (at("{")) ++depth;
    if (at("}") && depth-- == 0) return;
    if (depth == 0 && (at(";") || (at("}") && !at("else", 1)))) {
      ++next_;
      return;
    }
  }
}

// Skips the tokens up to the next semicolon or the end of the next block at program scope.
void Parser::skipDeclaration() {
  for (int depth = 0; peek().kind != Token::Kind::End;) {
    // Taken before it is tested, so at least one token goes by and parse can't meet the same fault
    // at the same place forever. A closing brace without an opening one also ends the skip.
    const Token& t = tokens_[next_++];
    if (t.is("{")) ++depth;
    if (t.is("}") && --depth <= 0) return;
    if (t.is(";") && depth == 0) return;
  }
}

void Parser::skipPrecision() {
  while (accept("highp") || accept("mediump") || accept("lowp")) {
  }
}

bool Parser::atDeclaration() const {
  int i = 0;
  while (at("const", i) || at("highp", i) || at("mediump", i) || at("lowp", i)) ++i;
  // A type before a parenthesis is a constructor call: "vec2(1.0)" begins an expression, "vec2 a"
  // a declaration. A const or precision word settles it, whatever follows.
  return i > 0 || (typeNamed(peek().text) && !at("(", 1));
}

void Parser::parse() {
  while (peek().kind != Token::Kind::End) {
    const size_t start = next_;
    try {
      declaration();
    } catch (Fault&) {
      next_ = std::max(next_, start);
      skipDeclaration();
    }
    if (errors_ >= kMaxErrors) return report(peek().at, "too many errors", Severity::Fatal);
  }
}

void Parser::declaration() {
  if (accept(";")) return;
  // Taken before the signature, as functionDefinition counts only the errors after its own start
  // and would miss, for example, an image as the result.
  const int before = errors_;
  auto function = std::make_unique<Function>();
  attributes(function->attributes);
  function->kernel = accept("kernel");
  attributes(function->attributes);
  if (at("const")) return programConstants();
  skipPrecision();
  const Type* type = typeNamed(peek().text);
  if (!type) failExpected("a declaration");
  ++next_;
  function->result = type->plain();
  function->at = peek().at;
  function->name = expectName("a name");
  function->library = library_;
  if (!at("(") && !function->kernel) fail(function->at, "a variable of the program scope must be const");
  if (type->isImage()) report(function->at, "a function cannot return an image");
  // Declared after function, so when a Fault unwinds, the scope goes before the parameters that it
  // points to. The body shares this scope, as block(false) opens none of its own.
  const Scope scope(*this);
  parameters(*function);
  attributes(function->attributes);
  // A prototype declares nothing: functions are defined before their use.
  if (accept(";")) return;
  function->faulty = errors_ != before;
  functionDefinition(std::move(function));
}

void Parser::attributes(std::vector<Attribute>& out) {
  while (accept("__attribute__")) {
    expect("(");
    expect("(");
    do {
      Attribute a;
      a.keyword = expectName("an attribute's name");
      if (accept("(")) {
        a.hasArguments = true;
        // The arguments are kept as text up to the matching parenthesis, with at most one blank
        // between tokens and none at the start: "tag( 1,  vec2(2) )" gives "1, vec2(2)".
        for (int depth = 1;; ++next_) {
          if (peek().kind == Token::Kind::End) failExpected("')'");
          if (at("(")) ++depth;
          if (at(")") && --depth == 0) break;
          if (peek().spaceBefore && !a.arguments.empty()) a.arguments += ' ';
          a.arguments += peek().text;
        }
        ++next_;
      }
      out.push_back(std::move(a));
    } while (accept(","));
    expect(")");
    expect(")");
  }
}

void Parser::parameters(Function& function) {
  expect("(");
  // void means an empty list only right before the closing parenthesis; elsewhere the loop reports
  // it as a parameter's type.
  if (at("void") && at(")", 1)) ++next_;
  if (accept(")")) return;
  do {
    auto p = std::make_unique<Variable>();
    if (accept("inout"))
      p->passing = Passing::InOut;
    else if (accept("out"))
      p->passing = Passing::Out;
    else
      accept("in");
    p->constant = accept("const");
    skipPrecision();
    const Type* type = typeNamed(peek().text);
    if (!type) failExpected("a type");
    if (type->base == Base::Void) report(peek().at, "a parameter cannot be void");
    ++next_;
    // Kept whole, not plain() as for results and variables, since checkKernel looks at the role.
    p->type = *type;
    p->at = peek().at;
    if (peek().kind == Token::Kind::Name) p->name = expectName("a name");
    if (type->isImage() && p->passing != Passing::In) report(p->at, "an image is passed in only");
    if (!p->name.empty()) declare(*p);
    function.parameters.push_back(std::move(p));
  } while (accept(","));
  expect(")");
}

void Parser::functionDefinition(std::unique_ptr<Function> function) {
  if (!at("{")) failExpected("'{'");
  const int before = errors_;
  // Two kernels clash by name alone. Other functions clash only when their parameter types are
  // equal and both or neither belong to the library, so overloads are allowed.
  for (const Function* other : functions_[function->name])
    if ((other->kernel && function->kernel) ||
        (other->library == library_ &&
         std::equal(other->parameters.begin(), other->parameters.end(), function->parameters.begin(),
                    function->parameters.end(), [](const auto& a, const auto& b) { return a->type == b->type; })))
      report(function->at, "redefinition of " + quoted(function->name));
  if (function->kernel) checkKernel(*function);

  Function& f = *program_.functions.emplace_back(std::move(function));
  function_ = &f;
  used_.clear();
  loops_ = 0;
  arrayBytes_ = 0;
  // A Fault that ends here was counted by fail, so f is marked faulty below and its missing body
  // never reaches finishFunction, which needs one.
  try {
    f.body = block(false);
  } catch (Fault&) {
  }
  if (library_ && f.result == kVoid) f.writes = true;  // library functions without a result write pixels
  if (f.kernel && errors_ == before && f.result == kVoid && !f.writes)
    report(f.at, "the kernel " + quoted(f.name) + " returns nothing and writes nothing");
  f.faulty |= errors_ != before;
  if (f.faulty)
    f.body.reset();
  else
    finishFunction(f);
  function_ = nullptr;
  // Entered only now, so functions_ doesn't hold the function while its own body is read. A faulty
  // one is entered too, without its body.
  functions_[f.name].push_back(&f);
}

void Parser::checkKernel(const Function& f) {
  if (!(f.result == vectorOf(Base::Float, 4) || f.result == vectorOf(Base::Half, 4) ||
        f.result == vectorOf(Base::Float, 2) || f.result == kVoid))
    report(f.at, "a kernel returns vec4, hvec4 or vec2");
  for (const auto& p : f.parameters) {
    if (p->passing != Passing::In) report(p->at, "a kernel cannot change its arguments");
    if (f.result == vectorOf(Base::Float, 2) && (p->type.isSampler() || p->type.role == Role::Sample))
      report(p->at, "a kernel that returns a position takes no images");
  }
}

// Every path of a function ends in a return, so that no target has to define what happens without one.
void Parser::finishFunction(Function& f) {
  if (f.result.base == Base::Void || alwaysReturns(*f.body)) return;
  report(f.at, "not every path of " + quoted(f.name) + " returns a value", Severity::Warning);
  auto last = std::make_unique<Statement>(Statement{Statement::Kind::Return, f.at});
  // The 0 goes through construct like one written in the program, so a vec4 function ends in the
  // equivalent of "return vec4(0);".
  std::vector<ExpressionPtr> zero;
  zero.push_back(make(Expression::Kind::Number, f.at, kInt));
  zero[0]->text = "0";
  last->expression = construct(f.at, f.result, std::move(zero));
  f.body->body.push_back(std::move(last));
}

void Parser::programConstants() {
  const size_t first = program_.constants.size();
  accept("const");
  variables(program_.constants, true);
  for (size_t i = first; i < program_.constants.size(); ++i) {
    program_.constants[i]->programScope = true;
    program_.constants[i]->library = library_;
  }
}

void Parser::declare(Variable& variable) {
  // lookUp has to come before the emplace, which makes the variable itself visible. On a
  // duplicate, emplace keeps the first entry.
  if (const Variable* outer = lookUp(variable.name)) variable.hides = uint8_t(outer->hides + 1);
  if (!scopes_.back().emplace(variable.name, &variable).second)
    report(variable.at, "redefinition of " + quoted(variable.name));
}

uint32_t Parser::arrayLength() {
  const Position at = peek().at;
  const ExpressionPtr length = expression();
  expect("]");
  int64_t value = 0;
  // The expression has had its message already. Here as after the report below, a length of 1 lets
  // parsing go on.
  if (length->type.base == Base::Unknown) return 1;
  if (evaluate(*length, value) && value >= 1 && value <= kMaxArrayLength) return uint32_t(value);
  report(at, "an array has a constant length between 1 and " + std::to_string(kMaxArrayLength));
  return 1;
}

// Parses declarations from the type to the semicolon. `constant`: whether a "const" was read before.
void Parser::variables(std::vector<std::unique_ptr<Variable>>& out, bool constant) {
  skipPrecision();
  const Type* type = typeNamed(peek().text);
  if (!type) failExpected("a type");
  if (isImageOrVoid(*type)) report(peek().at, "a variable cannot be of type " + quoted(peek().text));
  ++next_;
  do {
    auto v = std::make_unique<Variable>();
    v->type = isImageOrVoid(*type) ? kUnknown : type->plain();
    v->constant = constant;
    v->at = peek().at;
    v->name = expectName("a name");
    if (accept("[")) {
      v->type.length = arrayLength();
      // Each component counts as 4 bytes, so eight arrays of 4096 elements with four components
      // fill the limit exactly and a ninth breaks it. The test of the size before the addition
      // gives one message, not one for every further array.
      const bool had = arrayBytes_ <= kMaxArrayBytes;
      arrayBytes_ += v->type.length * uint32_t(v->type.components()) * 4;
      if (had && arrayBytes_ > kMaxArrayBytes) report(v->at, "the arrays of a function take at most 512 KB");
    }
    if (at("=") && v->type.length) fail(peek().at, "an array cannot have an initial value");
    // Declared even when its value is wrong, so that its uses give no further messages. Its value may still use an
    // outer variable of the same name.
    Variable& variable = *out.emplace_back(std::move(v));
    try {
      if (accept("=")) variable.initializer = convert(expression(), variable.type);
    } catch (Fault&) {
      variable.type = kUnknown;
      declare(variable);
      throw;
    }
    if (constant && !variable.initializer)
      report(variable.at, "the constant " + quoted(variable.name) + " has no value");
    if (variable.initializer && variable.initializer->type.base == Base::Unknown) variable.type = kUnknown;
    declare(variable);
  } while (accept(","));
  expect(";");
}

}  // namespace quill
