// Prints trees in any of the target languages. `Dialect` has what differs between them.
#pragma once
#include <string>

#include "Quill/Print.h"

namespace quill {

// How one language writes things. GLSL and OpenCL know no half precision: floats take its place.
struct Dialect {
  const char* vector[3];  // the names of int, float and half vectors, without the size
  const char* constant;   // text before a constant of the program scope
  const char* floatSuffix = "";
  const char* halfSuffix = "";
  bool half = false;
  bool convertFunctions = false;        // vectors convert by convert_float4(v) and are made by (float4)(…)
  const char* reference = nullptr;      // text after the type of a parameter that the function changes
  const char* lastParameter = nullptr;  // an additional parameter of every function
  const char* lastArgument = nullptr;
  const char* destCoord = "_dc";
};

const Dialect& dialectOf(Target target);

class Printer {
 public:
  explicit Printer(const PrintStyle& style) : style_(style), target_(style.target), dialect_(dialectOf(style.target)) {}

  void function(const Function& f);
  void constant(const Variable& v);
  std::string take() { return std::move(out_); }

 private:
  // Defined in Printer.cpp: functions and statements.
  void parameter(const Variable& p, size_t index);
  void separator(bool& first) {
    if (!first) out_ += ", ";
    first = false;
  }
  void line(int indent) { out_.append(size_t(indent) * 2, ' '); }
  void body(const Statement& s, int indent);
  void block(const Statement& s, int indent);
  void statement(const Statement& s, int indent);
  void conditional(const char* word, const Statement& s, int indent);
  void branches(const Statement& s, int indent);
  void forLoop(const Statement& s, int indent);
  void declaration(const Statement& s);
  void clearArrays(const Statement& s);
  std::string zeroText(const Type& type) const;
  std::string variableName(const Variable& v) const;
  bool writes(const Function& f) const { return style_.writers && style_.writers->count(&f); }

  // Defined in PrintExpression.cpp.
  void expression(const Expression& e, int outer = 0);
  bool wraps(const Expression& e) const;
  void operand(const Expression& e, int outer, bool wrapping);
  void target(const Expression& e, bool wrapping);
  void number(const Expression& e);
  void call(const Expression& e);
  bool isConversion(const Expression& e) const;
  void construct(const Expression& e);
  void matrix(const Expression& e);
  std::string conversion(const Type& to) const;  // the start of a conversion, up to the parenthesis
  void convert(const Type& from, const Type& to, const Expression& e);
  void argument(const Expression& e, const Variable* parameter, bool& first);
  void sign(const Expression& e);
  void swizzle(const Expression& e);
  void index(const Expression& e);
  void binary(Operator op, const Expression& e);
  void assign(const Expression& e);
  const char* divisionHelper(Operator op, const Expression& divisor) const;
  void rightOperand(Operator op, const Expression& e, int outer, bool wrapping = false);
  void step(const Expression& e);
  int precedence(const Expression& e) const;
  // Whether the target has all operators of our language.
  bool isNative() const { return target_ == Target::Kernel || target_ == Target::GLSL; }
  // Whether the target needs no word for a conversion.
  bool isSilent(const Type& from, const Type& to) const {
    return target_ == Target::Kernel || typeText(from, target_) == typeText(to, target_);
  }
  void helper(const char* name) {
    if (style_.helpers) style_.helpers->insert(name);
    out_ += name;
  }

  const PrintStyle& style_;
  const Target target_;
  const Dialect& dialect_;
  std::string out_;
  bool inConstant_ = false;  // in the value of a program-scope constant, which can't call functions in every language
  const Expression* unsigned_ = nullptr;  // a variable or an element that is next written as if it were unsigned
};

}  // namespace quill
