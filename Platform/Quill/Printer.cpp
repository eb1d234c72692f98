/*
 * Turns functions, constants and statements into the text of one target language, appended piece
 * by piece to out_, which take() then moves out. function() writes a heading and hands the
 * contents to body(); statement() picks a method by kind, and those methods come back to block()
 * for nested statements and to expression() for values. What differs between the targets comes
 * partly from dialect_ and partly from tests of target_. Text is appended in the order of the
 * calls, so a method that appends must run exactly where its text belongs.
 */
#include "Quill/Printer.h"

#include <algorithm>

namespace quill {
namespace {

// A length of 0 means that the type is no array, so one variable with a length is enough, as in
// `int i, a[3]`.
bool hasArrays(const Statement& s) {
  return std::any_of(s.variables.begin(), s.variables.end(), [](const auto& v) { return v->type.length > 0; });
}

}  // namespace

std::string Printer::variableName(const Variable& v) const {
  // A parameter without a name stays nameless here, and parameter() makes one up where the target
  // needs it.
  if (target_ == Target::Kernel || v.name.empty()) return v.name;
  // Constants that clash with others of their name were given a new one by Synthesis::addOnce(),
  // and each use must show the same.
  if (style_.names && v.programScope)
    if (const auto found = style_.names->find(&v); found != style_.names->end()) return found->second;
  // In the other languages, a variable already hides an outer one of its name within its own initial value.
  return allowedName(v.name, target_) + "_v" + (v.hides ? std::to_string(v.hides) : "");
}

void Printer::parameter(const Variable& p, size_t index) {
  std::string name = variableName(p);
  // The index keeps made-up names apart: the second parameter becomes `_p1`.
  if (name.empty() && target_ != Target::Kernel) name = "_p" + std::to_string(index);
  const std::vector<ImagePart> parts = imageParts(p.type, target_);
  // An image may arrive as several parameters, which share the name and differ by suffix. The list
  // of arguments must have the same parts in the same order.
  if (!parts.empty()) {
    bool first = true;
    for (const ImagePart& part : parts) {
      separator(first);
      out_ += std::string(part.type) + " " + name + part.suffix;
    }
    return;
  }
  if (p.passing == Passing::In) {
    out_ += typeText(p.type, target_) + (name.empty() ? "" : " " + name);
  } else if (dialect_.reference) {
    out_ += (dialect_.convertFunctions ? "" : "thread ") + typeText(p.type, target_) + dialect_.reference + " " + name;
  } else {
    // GLSL doesn't define the value of an `out` parameter that the function doesn't write.
    out_ += (p.passing == Passing::Out && target_ != Target::GLSL ? "out " : "inout ") + typeText(p.type, target_) +
            " " + name;
  }
}

// The order of parameters is a contract with the callers: the function's own, then the dialect's
// last parameter, then those for writing the destination. Synthesis::call() appends its arguments
// in this order.
void Printer::function(const Function& f) {
  if (dialect_.convertFunctions) out_ += "__attribute__((overloadable)) static\n";
  if (style_.inlineFunctions) out_ += "inline ";
  out_ += typeText(f.result, target_) + " " + functionName(f, style_) + "(";
  bool first = true;
  for (size_t i = 0; i < f.parameters.size(); ++i) {
    separator(first);
    parameter(*f.parameters[i], i);
  }
  if (dialect_.lastParameter) {
    separator(first);
    // No separator is written between the two texts, so the destination has to bring its own.
    if (target_ == Target::Library) out_ += style_.destination;
    out_ += dialect_.lastParameter;
  }
  if (writes(f)) {
    separator(first);
    out_ += style_.writerParameters;
  }
  out_ += ") {\n";
  body(*f.body, 1);
  out_ += "}\n";
}

void Printer::constant(const Variable& v) {
  // OpenCL's own constants can't be made of parts of others.
  if (target_ == Target::OpenCL) {
    // A function without parameters takes the constant's place and returns its value.
    out_ += "static inline " + typeText(v.type, target_) + " " + variableName(v) + "(void) { return ";
    expression(*v.initializer);
    out_ += "; }\n";
    return;
  }
  out_ += std::string(dialect_.constant) + " " + typeText(v.type, target_) + " " + variableName(v) + " = ";
  // The flag must not outlast the initial value, or expressions of functions printed later would
  // be written under the limits of constants.
  inConstant_ = true;
  expression(*v.initializer);
  inConstant_ = false;
  out_ += ";\n";
}

// The statement's contents, to stand between braces of the caller.
void Printer::body(const Statement& s, int indent) {
  // A single statement counts as a block of one, so `if (a) b;` comes out with braces.
  if (s.kind != Statement::Kind::Block) return statement(s, indent);
  for (const auto& b : s.body) statement(*b, indent);
}

// The initial value of a variable that has none in the text: old contents of memory must not show in an image.
std::string Printer::zeroText(const Type& type) const {
  switch (target_) {
    case Target::Kernel: return "";
    case Target::GLSL: return type.length ? "" : " = " + typeText(type.plain(), target_) + "(0)";
    case Target::OpenCL: {
      // C sets to zero whatever a list in braces leaves out, so one zero vector is enough. The
      // levels of braces are the array, the matrix and its columns: three for an array of
      // matrices, two for a single matrix.
      const Type part = {type.base, type.size};
      const std::string zero = "(" + typeText(part, target_) + ")(0)";
      return type.length && type.matrix ? " = {{{" + zero + "}}}"
             : type.matrix              ? " = {{" + zero + "}}"
             : type.length              ? " = {" + zero + "}"
                                        : " = " + zero;
    }
    default: return " = {}";
  }
}

// Clears GLSL's arrays by loops. Drivers take minutes for a list of hundreds of zeroes.
void Printer::clearArrays(const Statement& s) {
  // This writes whole statements, so the declaration's semicolon must come first. `float a[3]`
  // gets a loop over `_i` from 0 to 2 that sets each element to zero.
  if (target_ != Target::GLSL) return;
  for (const auto& v : s.variables)
    if (v->type.length)
      out_ += " for (int _i = 0; _i < " + std::to_string(v->type.length) + "; _i++) " + variableName(*v) + "[_i]" +
              zeroText(v->type.element()) + ";";
}

void Printer::declaration(const Statement& s) {
  // The type without a length, because all variables of the statement share it; each array's
  // length follows its own name.
  const Type base = {s.variables[0]->type.base, s.variables[0]->type.size, s.variables[0]->type.matrix};
  // In GLSL, constants must have a compile-time value.
  if (s.variables[0]->constant && target_ != Target::GLSL) out_ += "const ";
  out_ += typeText(base, target_) + " ";
  bool first = true;
  for (const auto& v : s.variables) {
    separator(first);
    out_ += variableName(*v);
    if (v->type.length) out_ += "[" + std::to_string(v->type.length) + "]";
    if (v->initializer) {
      out_ += " = ";
      expression(*v->initializer);
    } else {
      out_ += zeroText(v->type);
    }
  }
}

// Neither indents the first brace nor ends the last line, so that callers can go on with ` else `
// or ` while (`.
void Printer::block(const Statement& s, int indent) {
  out_ += "{\n";
  body(s, indent + 1);
  line(indent);
  out_ += "}";
}

void Printer::conditional(const char* word, const Statement& s, int indent) {
  out_ += word;
  out_ += " (";
  expression(*s.expression);
  out_ += ") ";
  block(*s.body[0], indent);
}

// An `if` with all that follows it as `else if`.
void Printer::branches(const Statement& s, int indent) {
  conditional("if", s, indent);
  // Goes down the chain in a loop, so a long one doesn't get deeper indentation. For `if (a) x;
  // else if (b) y; else z;` the first round prints `else if (b)`, the second prints `else` with z,
  // and z's kind ends the loop.
  for (const Statement* choice = &s; choice->kind == Statement::Kind::If && choice->body.size() == 2;) {
    choice = choice->body[1].get();
    out_ += " else ";
    choice->kind == Statement::Kind::If ? conditional("if", *choice, indent) : block(*choice, indent);
  }
}

void Printer::forLoop(const Statement& s, int indent) {
  const bool declares = s.initial && s.initial->kind == Statement::Kind::Declare;
  const bool arrays = declares && target_ == Target::GLSL && hasArrays(*s.initial);
  // The clearing loops are statements and can't stand in the heading of a `for`. The additional
  // braces keep the variables from being visible after the loop.
  if (arrays) {  // arrays are cleared before the loop
    out_ += "{ ";
    declaration(*s.initial);
    out_ += ";";
    clearArrays(*s.initial);
    out_ += " ";
  }
  out_ += "for (";
  if (declares && !arrays) declaration(*s.initial);
  if (s.initial && s.initial->expression) expression(*s.initial->expression);
  out_ += "; ";
  if (s.expression) expression(*s.expression);
  out_ += "; ";
  if (s.step) expression(*s.step);
  out_ += ") ";
  block(*s.body[0], indent);
  if (arrays) out_ += " }";
}

void Printer::statement(const Statement& s, int indent) {
  using S = Statement::Kind;
  line(indent);
  switch (s.kind) {
    // An empty statement comes here too, as a block without contents, and prints as a pair of
    // braces.
    case S::Block: block(s, indent); break;
    case S::Declare:
      declaration(s);
      out_ += ";";
      clearArrays(s);
      break;
    case S::Evaluate:
      expression(*s.expression);
      out_ += ";";
      break;
    case S::If: branches(s, indent); break;
    case S::While: conditional("while", s, indent); break;
    case S::DoWhile:
      out_ += "do ";
      block(*s.body[0], indent);
      out_ += " while (";
      expression(*s.expression);
      out_ += ");";
      break;
    case S::For: forLoop(s, indent); break;
    case S::Return:
      out_ += "return";
      if (s.expression) {
        out_ += " ";
        expression(*s.expression);
      }
      out_ += ";";
      break;
    case S::Break: out_ += "break;"; break;
    case S::Continue: out_ += "continue;"; break;
  }
  out_ += "\n";
}

}  // namespace quill
