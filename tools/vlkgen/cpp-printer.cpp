/*
 * Turns functions and constants from the tree of a kernel text into C++ source. Each call of
 * cppFunction or cppConstant runs a fresh Printer: its statement methods append to one string at
 * the current indentation, while its expression methods return strings that are joined from the
 * innermost operands outwards. Definitions and uses take their names from the same two helpers, so
 * both sides change together. The output coordinate travels through calls as an extra last
 * argument. The printer itself refuses nothing; unsupportedIn walks the tree separately and
 * reports what can't be printed.
 */
#include "cpp-printer.h"

#include <algorithm>
#include <cstdlib>

#include "Quill/Builtins.h"

using namespace quill;
using Kind = Expression::Kind;

namespace {

// The destination coordinate is the last parameter of functions that need it.
constexpr const char* kDestCoord = "_dc";

// A constant of the program is printed as a function, so each use has to call it: gain becomes
// gain_() there, and gain_ when it is a parameter or a local variable.
std::string variableName(const Variable& v) { return v.name + (v.programScope ? "_()" : "_"); }

// The lane numbers as template arguments: a swizzle of size 2 with lanes 2 and 0 gives "2, 0".
std::string lanes(const Expression& swizzle) {
  std::string text;
  for (int i = 0; i < swizzle.type.size; i++) text += (i ? ", " : "") + std::to_string(swizzle.lanes[i]);
  return text;
}

class Printer {
 public:
  void function(const Function&);
  void constant(const Variable&);
  std::string take() { return std::move(out_); }

 private:
  void line() { out_.append(static_cast<size_t>(indent_) * 2, ' '); }
  void block(const Statement&);
  void statement(const Statement&);
  void simple(const Statement&);  // without its place on a line and without the semicolon

  std::string text(const Expression&);
  std::string number(const Expression&);
  std::string call(const Expression&);
  std::string construct(const Expression&);
  std::string assign(const Expression&);
  std::string binary(const Type&, Operator, const std::string& left, const std::string& right);
  std::string arguments(const Expression&);

  std::string out_;
  int indent_ = 0;
};

// Parameters keep their order, because call prints its arguments by position. One without a name
// still takes its place, with the type alone.
void Printer::function(const Function& f) {
  out_ += "VL_INLINE " + cppType(f.result) + " " + cppName(f) + "(";
  bool first = true;
  const auto parameter = [&](const std::string& text) {
    out_ += (first ? "" : ", ") + text;
    first = false;
  };
  for (const auto& p : f.parameters) {
    const std::string type = p->type.isImage() ? "const auto&" : cppType(p->type);
    parameter(type + (p->passing == Passing::In ? " " : "& ") + (p->name.empty() ? "" : variableName(*p)));
  }
  // Comes last, where call adds the matching argument. Names of variables end in an underscore, so
  // this one can't clash with them.
  if (f.usesDestCoord) parameter(std::string("vec2 ") + kDestCoord);
  out_ += ") {\n";
  block(*f.body);
  out_ += "}\n";
}

void Printer::constant(const Variable& v) {
  out_ += "VL_INLINE " + cppType(v.type) + " " + variableName(v) + " { return " + text(*v.initializer) + "; }\n";
}

// Prints only the inside; the caller writes the braces. A body that is a block and one that is a
// single statement thus come out alike, without a second pair of braces.
void Printer::block(const Statement& s) {
  indent_++;
  if (s.kind == Statement::Kind::Block)
    for (const auto& inner : s.body) statement(*inner);
  else
    statement(s);
  indent_--;
}

// Serves whole statements and also the first part of a for, where a line break or a semicolon
// would be one too many.
void Printer::simple(const Statement& s) {
  if (s.kind != Statement::Kind::Declare) {
    if (s.expression) out_ += text(*s.expression);
    return;
  }
  const Type& type = s.variables[0]->type;
  // The type is built again without its array length, which C++ wants behind each name: float
  // a_[3], b_. The first variable gives the type for all.
  out_ += cppType({type.base, type.size, type.matrix}) + " ";
  for (size_t i = 0; i < s.variables.size(); i++) {
    const Variable& v = *s.variables[i];
    out_ += (i ? ", " : "") + variableName(v);
    if (v.type.length) out_ += "[" + std::to_string(v.type.length) + "]";
    // C++ leaves a local variable without an initializer undefined, so such a variable starts at
    // zero.
    out_ += v.initializer ? " = " + text(*v.initializer) : " = {}";
  }
}

void Printer::statement(const Statement& s) {
  using S = Statement::Kind;
  // Every kind starts on an indented line. Cases that return have finished their last line
  // themselves; those that break share the closing brace at the end.
  line();
  switch (s.kind) {
    case S::Block:
      out_ += "{\n";
      block(s);
      line();
      out_ += "}\n";
      return;
    case S::If:
      out_ += "if (" + text(*s.expression) + ") {\n";
      block(*s.body[0]);
      if (s.body.size() > 1) {
        line();
        out_ += "} else {\n";
        block(*s.body[1]);
      }
      break;
    case S::For:
      out_ += "for (";
      if (s.initial) simple(*s.initial);
      out_ += "; " + (s.expression ? text(*s.expression) : "") + "; " + (s.step ? text(*s.step) : "") + ") {\n";
      block(*s.body[0]);
      break;
    case S::While:
      out_ += "while (" + text(*s.expression) + ") {\n";
      block(*s.body[0]);
      break;
    case S::DoWhile:
      out_ += "do {\n";
      block(*s.body[0]);
      line();
      out_ += "} while (" + text(*s.expression) + ");\n";
      return;
    case S::Return: out_ += (s.expression ? "return " + text(*s.expression) : "return") + ";\n"; return;
    case S::Break: out_ += "break;\n"; return;
    case S::Continue: out_ += "continue;\n"; return;
    case S::Declare:
    case S::Evaluate:
      simple(s);
      out_ += ";\n";
      return;
  }
  line();
  out_ += "}\n";
}

std::string Printer::number(const Expression& e) {
  if (!e.type.isFloating()) return e.text;
  std::string digits = e.text;
  if (digits.size() > 1 && (digits[1] | 0x20) == 'x')
    return std::to_string(std::strtoul(digits.c_str(), nullptr, 16)) + ".0f";
  while (std::string_view("fFhH").find(digits.back()) != std::string_view::npos) digits.pop_back();
  if (digits.find_first_of(".eE") == std::string::npos) digits += ".0";
  return digits + "f";
}

std::string Printer::arguments(const Expression& e) {
  std::string list;
  for (const auto& o : e.operands) list += (list.empty() ? "" : ", ") + text(*o);
  return list;
}

std::string Printer::call(const Expression& e) {
  // Builtins and functions of the text both say whether they need the output coordinate. The
  // caller has one to pass on only if it was itself marked as using it.
  const bool destCoord = e.builtin ? e.builtin->usesDestCoord() : e.function->usesDestCoord;
  std::string list = arguments(e);
  if (destCoord) list += (list.empty() ? "" : ", ") + std::string(kDestCoord);
  return (e.builtin ? "vlk::" + std::string(e.builtin->name) : cppName(*e.function)) + "(" + list + ")";
}

std::string Printer::construct(const Expression& e) {
  if (e.type.isScalar()) {
    // A number without a place among the integers must not stop anything.
    const bool toInt = e.type.base == Base::Int && e.operands[0]->type.isFloating();
    return (toInt ? "vlk::make_int" : cppType(e.type)) + "(" + arguments(e) + ")";
  }
  std::string list;
  for (const auto& o : e.operands) {
    // Integers and booleans among the parts of a vector are converted one by one, so that the make
    // function gets floats and vectors only.
    const bool convert = !o->type.isFloating() && o->type.isScalar();
    list += (list.empty() ? "" : ", ") + (convert ? "float(" + text(*o) + ")" : text(*o));
  }
  return "vlk::make_" + cppType(e.type) + "(" + list + ")";
}

// The type is that of the left operand. Integer division and remainder become calls, since C++
// defines no result for a zero divisor. Everything else gets parentheses, which keep the tree's
// order whatever the precedence in C++.
std::string Printer::binary(const Type& type, Operator op, const std::string& left, const std::string& right) {
  if (type.base == Base::Int && (op == Operator::Divide || op == Operator::Modulo))
    return std::string(op == Operator::Divide ? "vlk::quotient(" : "vlk::remainder(") + left + ", " + right + ")";
  return "(" + left + " " + operatorText(op) + " " + right + ")";
}

// A compound assignment is written out as an operation on the old value. With lanes 0 and 1 of a
// multiplied by b, it gives vlk::assign<0, 1>(a_, (vlk::swizzle<0, 1>(a_) * b_)). A single lane or
// an indexed element stands on the left of a plain assignment, so vlk::lane and vlk::at must
// return something that can be assigned to.
std::string Printer::assign(const Expression& e) {
  const Expression& to = *e.operands[0];
  const std::string value = text(*e.operands[1]);
  const std::string place = text(to);
  const std::string result = e.op == Operator::None ? value : binary(to.type, e.op, place, value);
  if (to.kind == Kind::Swizzle && to.type.size > 1)
    return "vlk::assign<" + lanes(to) + ">(" + text(*to.operands[0]) + ", " + result + ")";
  return place + " = " + result;
}

// Everything that could need parentheses has its own.
std::string Printer::text(const Expression& e) {
  const auto operand = [&](size_t i) { return text(*e.operands[i]); };
  switch (e.kind) {
    case Kind::Number: return number(e);
    case Kind::Name: return variableName(*e.variable);
    case Kind::DestCoord: return kDestCoord;
    case Kind::Call: return call(e);
    case Kind::Construct: return construct(e);
    // Half and float are one type in C++, so a conversion between them prints nothing; only
    // integers need the cast.
    case Kind::Convert: return e.operands[0]->type.base == Base::Int ? "float(" + operand(0) + ")" : operand(0);
    case Kind::Unary:
      return e.op == Operator::Plus ? operand(0) : "(" + std::string(operatorText(e.op)) + " " + operand(0) + ")";
    case Kind::Postfix: return "(" + operand(0) + operatorText(e.op) + ")";
    case Kind::Binary: return binary(e.operands[0]->type, e.op, operand(0), operand(1));
    case Kind::Assign: return assign(e);
    case Kind::Swizzle:
      return e.type.size == 1 ? "vlk::lane<" + lanes(e) + ">(" + operand(0) + ")"
                              : "vlk::swizzle<" + lanes(e) + ">(" + operand(0) + ")";
    case Kind::Index: return "vlk::at(" + operand(0) + ", " + operand(1) + ")";
    case Kind::Select: return "vlk::select(" + operand(0) + ", " + operand(1) + ", " + operand(2) + ")";
  }
  return {};
}

// Calls visit(expression) for the expression and all its parts.
template <class Visit>
void eachExpression(const Expression& e, const Visit& visit) {
  visit(e);
  for (const auto& o : e.operands) eachExpression(*o, visit);
}
// Has to reach every child that a statement can have. One that is left out here would escape
// unsupportedIn without a message.
template <class Visit>
void eachExpression(const Statement& s, const Visit& visit) {
  if (s.expression) eachExpression(*s.expression, visit);
  if (s.step) eachExpression(*s.step, visit);
  if (s.initial) eachExpression(*s.initial, visit);
  for (const auto& v : s.variables)
    if (v->initializer) eachExpression(*v->initializer, visit);
  for (const auto& b : s.body) eachExpression(*b, visit);
}

}  // namespace

std::string cppName(const Function& f) {
  // Overloads that differ only in precision would become two equal definitions. So mix for floats
  // is mix_, and mix with a half parameter is mix_h_. The result type doesn't matter, as overloads
  // can't differ by it alone.
  const bool half = std::any_of(f.parameters.begin(), f.parameters.end(),
                                [](const auto& p) { return p->type.base == Base::Half; });  // one type, two overloads
  return f.name + (half ? "_h_" : "_");
}

std::string cppType(const Type& type) {
  switch (type.base) {
    case Base::Void: return "void";
    case Base::Bool: return "bool";
    case Base::Int: return "int";
    default: return type.size == 1 ? "float" : "vec" + std::to_string(type.size);
  }
}

std::string cppFunction(const Function& f) {
  Printer printer;
  printer.function(f);
  return printer.take();
}

std::string cppConstant(const Variable& v) {
  Printer printer;
  printer.constant(v);
  return printer.take();
}

Diagnostics unsupportedIn(const Function& f) {
  Diagnostics found;
  // Gives a message for each matrix expression, even several in one line. Only the body is walked;
  // a matrix among a kernel's own parameters is refused by KernelObject.
  eachExpression(*f.body, [&](const Expression& e) {
    if (e.type.matrix) found.push_back({Severity::Error, e.at, "built-in kernels have no matrices; use their rows"});
  });
  return found;
}
