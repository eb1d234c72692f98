/*
 * Prints expression trees by recursion, appending to out_. expression() is the centre: it compares
 * the precedence of a node with the loosest one its surroundings accept, adds parentheses if
 * needed, and hands over to a method for that kind of node, which calls it again for the operands.
 * Where a target lacks an operator or leaves a result undefined, the methods print a cast, a clamp
 * or a call of a helper instead, and helpers are noted so that their definitions can be added to
 * the program. One piece of state links two methods: target() sets unsigned_, and expression()
 * clears it when it reaches that node.
 */
#include <algorithm>
#include <cstdlib>

#include "Quill/Printer.h"

namespace quill {
namespace {

using Kind = Expression::Kind;

// Precedences, loosest first.
enum : int { kAssign, kSelect, kBinary, kUnary = kBinary + 10, kPostfix };

// Follows the order of C, where the bit operators bind more loosely than comparisons. The levels
// run from kBinary to kBinary + 9, so kUnary at kBinary + 10 stays above them all; a further level
// would need a larger gap.
int precedenceOf(Operator op) {
  switch (op) {
    case Operator::Or: return kBinary;
    case Operator::And: return kBinary + 1;
    case Operator::BitOr: return kBinary + 2;
    case Operator::BitXor: return kBinary + 3;
    case Operator::BitAnd: return kBinary + 4;
    case Operator::Equal:
    case Operator::NotEqual: return kBinary + 5;
    case Operator::Less:
    case Operator::Greater:
    case Operator::LessEqual:
    case Operator::GreaterEqual: return kBinary + 6;
    case Operator::ShiftLeft:
    case Operator::ShiftRight: return kBinary + 7;
    case Operator::Add:
    case Operator::Subtract: return kBinary + 8;
    default: return kBinary + 9;
  }
}

// The value of a literal; 0 for other expressions.
unsigned long numberIn(const Expression& e) {
  // Base 0 accepts decimal, octal and hexadecimal digits. Callers can't tell a literal 0 from an
  // unknown value, and needn't: both call for the guarded form of a division.
  return e.kind == Kind::Number ? std::strtoul(e.text.c_str(), nullptr, 0) : 0;
}

}  // namespace

int Printer::precedence(const Expression& e) const {
  switch (e.kind) {
    case Kind::Assign: return kAssign;
    case Kind::Select: return kSelect;
    case Kind::Binary: return precedenceOf(e.op);
    case Kind::Unary: return kUnary;
    // A silent conversion prints nothing but its operand, so the operand's precedence counts. If
    // half(a + b) becomes a + b, a product around it still needs the parentheses.
    case Kind::Convert: return isSilent(e.operands[0]->type, e.type) ? precedence(*e.operands[0]) : kPostfix;
    case Kind::Construct:
      return isConversion(e) && isSilent(e.operands[0]->type, e.type) ? precedence(*e.operands[0]) : kPostfix;
    default: return kPostfix;
  }
}

// Whether an operation must be computed with unsigned integers: in our language integers wrap around, and in OpenCL
// only unsigned ones do.
bool Printer::wraps(const Expression& e) const {
  static constexpr Operator kOperators[] = {Operator::Add,    Operator::Subtract,  Operator::Multiply,
                                            Operator::Negate, Operator::Increment, Operator::Decrement};
  // Assignments and steps are covered too, since they carry the same operators. Division and
  // comparisons aren't in the list, because their results depend on the sign.
  return target_ == Target::OpenCL && e.type.base == Base::Int &&
         std::find(std::begin(kOperators), std::end(kOperators), e.op) != std::end(kOperators);
}

// Reinterprets the bits of an operand as unsigned. Together with the cast in expression(), a + b
// becomes "as_int(as_uint(a) + as_uint(b))" in OpenCL. The cast brings its own parentheses, so
// `outer` matters only without it.
void Printer::operand(const Expression& e, int outer, bool wrapping) {
  if (!wrapping) return expression(e, outer);
  out_ += "as_u" + typeText(e.type, target_) + "(";
  expression(e);
  out_ += ")";
}

// Prints what an operation changes: a variable, an element of an array, or components of these.
void Printer::target(const Expression& e, bool wrapping) {
  if (wrapping) {
    unsigned_ = &e;
    // OpenCL doesn't allow the address of a vector's component, so the cast goes on the whole
    // vector below the swizzles and component indices. An element of an array has an address, so
    // the search stops there. With an int4 v, the target v.x becomes "(*(uint4 *)&v).x".
    while (unsigned_->kind == Kind::Swizzle || (unsigned_->kind == Kind::Index && !unsigned_->operands[0]->type.length))
      unsigned_ = unsigned_->operands[0].get();
  }
  expression(e, kPostfix);
}

void Printer::expression(const Expression& e, int outer) {
  if (unsigned_ == &e) {
    // Cleared before the node is printed again, or the recursion wouldn't end.
    unsigned_ = nullptr;
    out_ += "(*(u" + typeText({e.type.base, e.type.size}, target_) + " *)&";
    expression(e, kUnary);
    out_ += ")";
    return;
  }
  // A wrapped operation stands inside "as_int(...)" and needs no further parentheses.
  const bool wrapping = wraps(e), parentheses = !wrapping && precedence(e) < outer;
  if (wrapping) out_ += "as_" + typeText(e.type, target_) + "(";
  if (parentheses) out_ += "(";
  switch (e.kind) {
    case Kind::Number: number(e); break;
    case Kind::Name: {
      // In OpenCL, parameters that a function changes are pointers, so each use of the name reads
      // through the pointer.
      const bool pointer = dialect_.convertFunctions && e.variable->passing != Passing::In;
      out_ += pointer ? "(*" + variableName(*e.variable) + ")" : variableName(*e.variable);
      // OpenCL programs get at such a variable through a call, hence the empty argument list.
      if (e.variable->programScope && target_ == Target::OpenCL) out_ += "()";
      break;
    }
    case Kind::DestCoord: out_ += dialect_.destCoord; break;
    case Kind::Call: call(e); break;
    case Kind::Construct: construct(e); break;
    case Kind::Convert: convert(e.operands[0]->type, e.type, *e.operands[0]); break;
    case Kind::Unary: sign(e); break;
    case Kind::Postfix: step(e); break;
    case Kind::Binary: binary(e.op, e); break;
    case Kind::Assign: assign(e); break;
    case Kind::Swizzle: swizzle(e); break;
    case Kind::Index: index(e); break;
    case Kind::Select:
      // The condition must bind tighter than a selection, so a nested one gets parentheses there.
      // In the two branches only an assignment does.
      expression(*e.operands[0], kBinary);
      out_ += " ? ";
      expression(*e.operands[1], kSelect);
      out_ += " : ";
      expression(*e.operands[2], kSelect);
      break;
  }
  if (wrapping || parentheses) out_ += ")";
}

void Printer::number(const Expression& e) {
  if (!e.type.isFloating()) {
    // All 32 bits may be written in hexadecimal; other languages would make the number unsigned.
    const unsigned long value = std::strtoul(e.text.c_str(), nullptr, 0);
    // Builds the negative number with the same bits: 0xFFFFFFFF gives "(-0 - 1)", and 0x80000000
    // gives "(-2147483647 - 1)". The last 1 is subtracted separately because 2147483648 doesn't
    // fit in an int.
    out_ +=
        value <= INT32_MAX || target_ == Target::Kernel ? e.text : "(-" + std::to_string(UINT32_MAX - value) + " - 1)";
    return;
  }
  std::string text = e.text;
  const bool hex = text.size() > 1 && (text[1] | 0x20) == 'x';
  // In a hexadecimal number, a final F is a digit and not a suffix.
  const bool suffix = !hex && std::string_view("fFhH").find(text.back()) != std::string_view::npos;
  if (suffix) text.pop_back();
  // Written as a whole number, perhaps in another base.
  if (hex || text.find_first_of(".eE") == text.npos)
    text = std::to_string(std::strtoul(text.c_str(), nullptr, suffix ? 10 : 0)) + ".0";
  else if (text.back() == '.')
    text += '0';
  // The suffix of the target replaces the one removed above. "10f" ends as "10.0f" in OpenCL and
  // "10.0" in GLSL, and a floating "0x10" as "16.0f" and "16.0".
  out_ += text + (e.type.base == Base::Half ? dialect_.halfSuffix : dialect_.floatSuffix);
}

std::string Printer::conversion(const Type& to) const {
  const std::string type = typeText(to, target_);
  // A cast in OpenCL can't convert the components of a vector, so vectors need the convert
  // functions: "(float)" for a scalar, but "convert_float3" for three components.
  return !dialect_.convertFunctions ? type : to.isScalar() ? "(" + type + ")" : "convert_" + type;
}

// Prints a vector or scalar as one with another type of components.
void Printer::convert(const Type& from, const Type& to, const Expression& e) {
  // No parentheses are needed here, because precedence() has already looked through the silent
  // conversion.
  if (isSilent(from, to)) return expression(e);
  out_ += conversion(to) + "(";
  expression(e);
  out_ += ")";
}

// Whether a constructor only converts a vector to another one of the same length.
bool Printer::isConversion(const Expression& e) const {
  const Type& first = e.operands[0]->type;
  return !isNative() && e.operands.size() == 1 && first.isVector() && e.type.isVector() && first.size == e.type.size;
}

void Printer::construct(const Expression& e) {
  const std::string type = typeText(e.type, target_);
  const Type& first = e.operands[0]->type;
  const bool native = isNative();
  if (!native && e.type.matrix) return matrix(e);
  if (isConversion(e)) return convert(first, e.type, *e.operands[0]);
  if (!native && e.operands.size() == 1 && first.size > 1) {
    // Takes the first components of a longer vector.
    if (first.base != e.type.base) out_ += conversion(e.type) + "(";
    expression(*e.operands[0], kPostfix);
    // The dot takes one character, hence the 1: two components give ".xy". In OpenCL, an int2 made
    // from a float4 v is "convert_int2(v.xy)".
    out_ += std::string(".xyzw").substr(0, e.type.size + 1);
    if (first.base != e.type.base) out_ += ")";
    return;
  }
  out_ += dialect_.convertFunctions ? "(" + type + ")(" : type + "(";
  bool separate = true;
  for (const auto& o : e.operands) {
    separator(separate);
    // The base of the result with the size of the operand, so that a float4 of an int2 and two
    // scalars converts the first part to float2.
    const Type component = {e.type.base, o->type.size};
    // The usual OpenCL compiler crashes on a part of a result, as in (float4)((float3)(1), f().x). A plus sign avoids
    // that.
    const Expression* written = o.get();
    // Silent conversions leave no trace in the text, so the check must look at the operand inside
    // them to find a swizzle.
    while ((written->kind == Kind::Convert || (written->kind == Kind::Construct && isConversion(*written))) &&
           isSilent(written->operands[0]->type, written->type))
      written = written->operands[0].get();
    if (target_ == Target::OpenCL && written->kind == Kind::Swizzle) out_ += "+";
    // OpenCL would fill a vector with -1 for "true".
    if (!native && (o->type.size > 1 || o->type == kBool) && o->type.base != e.type.base)
      convert(o->type, component, *o);
    else
      expression(*o);
  }
  out_ += ")";
}

// Column by column. One scalar fills the diagonal; a larger matrix gives its upper left corner.
void Printer::matrix(const Expression& e) {
  // Outside the native targets, a matrix is a list of columns in braces. OpenCL has it as a struct
  // with an array `c`, hence the second pair of braces: a mat2 from the scalar 2.0 is
  // "(mat2){{(float2)(2.0f, 0), (float2)(0, 2.0f)}}".
  const int n = e.type.size;
  const Type column = {e.type.base, uint8_t(n)};
  const std::string columnText =
      dialect_.convertFunctions ? "(" + typeText(column, target_) + ")" : typeText(column, target_);
  out_ += dialect_.convertFunctions ? "(" + typeText(e.type, target_) + "){{" : typeText(e.type, target_) + "{";
  const bool columns = int(e.operands.size()) == n && e.operands[0]->type.isVector();
  bool first = true;
  for (int c = 0; c < n; ++c) {
    separator(first);
    if (columns) {
      convert(e.operands[c]->type, column, *e.operands[c]);
    } else if (e.operands[0]->type.matrix) {
      const bool converted = e.operands[0]->type.base != column.base;
      if (converted) out_ += conversion(column) + "(";
      expression(*e.operands[0], kPostfix);
      out_ += std::string(dialect_.convertFunctions ? ".c[" : "[") + std::to_string(c) + "]";
      // Shortens a column of a larger matrix to n rows. For a mat3 from a mat4 m, the first column
      // in OpenCL is "m.c[0].xyz".
      if (e.operands[0]->type.size > n) out_ += std::string(".xyzw").substr(0, n + 1);
      if (converted) out_ += ")";
    } else {
      out_ += columnText + "(";
      bool firstRow = true;
      for (int r = 0; r < n; ++r) {
        separator(firstRow);
        if (e.operands.size() > 1)
          expression(*e.operands[c * n + r]);
        else if (r == c)
          expression(*e.operands[0]);
        else
          out_ += "0";
      }
      out_ += ")";
    }
  }
  out_ += dialect_.convertFunctions ? "}}" : "}";
}

void Printer::index(const Expression& e) {
  const Type& type = e.operands[0]->type;
  const Expression& i = *e.operands[1];
  expression(*e.operands[0], kPostfix);
  if (dialect_.convertFunctions && type.isMatrix()) out_ += ".c";
  out_ += "[";
  const bool known = i.kind == Kind::Number || target_ == Target::Kernel;
  // An index known only at run time is limited to the valid range, since reading or writing beside
  // the array is undefined. For a vector of three, i becomes "clamp(i, 0, 2)", so a negative index
  // selects the first element.
  if (!known) out_ += "clamp(";
  expression(i);
  if (!known) out_ += ", 0, " + std::to_string((type.length ? type.length : type.size) - 1) + ")";
  out_ += "]";
}

void Printer::assign(const Expression& e) {
  const bool wrapping = wraps(e);
  target(*e.operands[0], wrapping);
  const bool matrices = (e.type.matrix || e.operands[1]->type.matrix) && !isNative();
  // Without a suitable operator, the assignment is spelled out, and binary() reads the same two
  // operands from this node: in OpenCL, a %= b becomes "a = _remainder(a, b)". These operators
  // never wrap, so the target has no unsigned cast here.
  if (e.op != Operator::None && (matrices || divisionHelper(e.op, *e.operands[1]))) {
    out_ += " = ";
    return binary(e.op, e);
  }
  out_ += " " + std::string(operatorText(e.op)) + "= ";
  rightOperand(e.op, *e.operands[1], kAssign, wrapping);
}

// The helper that divides integers in place of the operator, or null. GLSL doesn't define the remainder of negative
// numbers. In OpenCL, a division by 0, or of the least integer by -1, raises a signal that ends the process.
const char* Printer::divisionHelper(Operator op, const Expression& divisor) const {
  if (!dividesWhole(op, divisor.type)) return nullptr;
  // Division in GLSL keeps its operator, and rightOperand() guards the divisor. A constant's
  // initializer can't call a function that the program defines, so it keeps both operators.
  if (target_ == Target::GLSL) return op == Operator::Modulo && !inConstant_ ? "_remainder" : nullptr;
  // A single comparison finds the literals that need no helper. The subtraction is unsigned: 7
  // gives 6 and passes, while 0 wraps to the largest value and 0xFFFFFFFF, which is -1, stays too
  // large. Both go to the helper, as does a divisor that isn't a literal.
  if (target_ != Target::OpenCL || numberIn(divisor) - 1 < INT32_MAX) return nullptr;
  return op == Operator::Modulo ? "_remainder" : "_quotient";
}

// Integers are divided by 1 instead of 0, and shifted by the lowest five bits of a number. Anything else is undefined
// behaviour in the target languages, whose compilers could then leave out the code that follows.
void Printer::rightOperand(Operator op, const Expression& e, int outer, bool wrapping) {
  const bool shifts = op == Operator::ShiftLeft || op == Operator::ShiftRight;
  const bool divides = dividesWhole(op, e.type);
  const unsigned long number = numberIn(e);
  // Prints the operand unguarded if it is a literal that can't do harm, which is a divisor other
  // than 0 or a shift by 1 to 31. Divisions in OpenCL need nothing here either, because
  // divisionHelper() deals with them.
  if (target_ == Target::Kernel || !(shifts || divides) || (number && (divides || number < 32)) ||
      (divides && (target_ == Target::OpenCL || (inConstant_ && target_ == Target::GLSL))))
    return operand(e, outer, wrapping);
  if (divides) helper("_divisor");
  out_ += "(";
  // "&" binds tighter than "|", so a count of a | b is printed as "((a | b) & 31)". A shift by 35
  // becomes one by 3.
  expression(e, shifts ? precedenceOf(Operator::BitAnd) : kAssign);
  out_ += shifts ? " & 31)" : ")";
}

void Printer::sign(const Expression& e) {
  // The parser's unary nodes include ++ and --, which change their operand and so need target().
  if (e.op == Operator::Increment || e.op == Operator::Decrement) return step(e);
  out_ += operatorText(e.op);
  const size_t start = out_.size();
  operand(*e.operands[0], kUnary, wraps(e));
  // "- -x" is not "--x".
  if (out_[start] == out_[start - 1]) out_.insert(start, " ");
}

void Printer::swizzle(const Expression& e) {
  expression(*e.operands[0], kPostfix);
  out_ += ".";
  if (target_ == Target::Kernel)
    out_ += e.text;
  else
    for (int i = 0; i < e.type.size; ++i) out_ += "xyzw"[e.lanes[i]];
}

// Not all languages have ++ and -- for vectors.
void Printer::step(const Expression& e) {
  const bool after = e.kind == Kind::Postfix, up = e.op == Operator::Increment;
  // Vectors are stepped by a compound assignment. For an ivec2 v, ++v is "((v += 1))" and v++ is
  // "((v += 1) - 1)", which takes the step back to yield the old value.
  const bool spelled = e.type.isVector() && !isNative();
  out_ += spelled ? "((" : after ? "" : operatorText(e.op);
  target(*e.operands[0], wraps(e));
  if (spelled)
    out_ += std::string(up ? " += 1)" : " -= 1)") + (!after ? ")" : up ? " - 1)" : " + 1)");
  else if (after)
    out_ += operatorText(e.op);
}

void Printer::binary(Operator op, const Expression& e) {
  const Type &left = e.operands[0]->type, &right = e.operands[1]->type;
  if (dialect_.convertFunctions && (left.matrix || right.matrix)) {
    static constexpr std::string_view kBySize[] = {"_mul2", "_mul3", "_mul4"};
    // The name noted has the size, while the call below uses the overloaded `_mul`. helperTexts
    // needs the size to select the definitions: a mat3 times a vec3 notes "_mul3". The larger size
    // counts, because one side may be a scalar.
    if (style_.helpers) style_.helpers->insert(kBySize[std::max(left.size, right.size) - 2]);
    out_ += "_mul(";
    expression(*e.operands[0]);
    out_ += ", ";
    expression(*e.operands[1]);
    out_ += ")";
    return;
  }
  if (const char* division = divisionHelper(op, *e.operands[1])) {
    // In parentheses: to OpenCL, "(int4)(a | b).x" is a part of a vector.
    const auto widened = [&](const Type& t, const auto& print) {
      // The OpenCL helpers take two operands of the same type, so a scalar beside a vector is
      // spread over all components. The GLSL ones have overloads for mixed sizes.
      const bool narrow = target_ == Target::OpenCL && t.size < e.type.size;
      if (narrow) out_ += "(" + typeText(e.type, target_) + ")(";
      print();
      if (narrow) out_ += ")";
    };
    helper(division);
    out_ += "(";
    widened(left, [&] { expression(*e.operands[0]); });
    out_ += ", ";
    widened(right, [&] { rightOperand(op, *e.operands[1], kAssign); });
    out_ += ")";
    return;
  }
  // In our language, comparing vectors gives a single result.
  const bool reduce = left.isVector() && e.type == kBool && !isNative();
  // Vectors are equal if all components are, and unequal if any component differs.
  if (reduce) out_ += op == Operator::Equal ? "all(" : "any(";
  const int p = precedenceOf(op);
  const bool wrapping = wraps(e);
  operand(*e.operands[0], p, wrapping);
  out_ += std::string(" ") + operatorText(op) + " ";
  // One level tighter than on the left, because operators group from the left: a - (b - c) keeps
  // its parentheses, and (a - b) - c loses them.
  rightOperand(op, *e.operands[1], p + 1, wrapping);
  if (reduce) out_ += ")";
}

void Printer::argument(const Expression& e, const Variable* parameter, bool& first) {
  // An image must be given as a plain name, since each part is that name with a suffix. In OpenCL,
  // a sampler `src` is passed as "src, src_sampler, src_transform0, src_transform1, src_extent".
  const std::vector<ImagePart> parts = imageParts(e.type, target_);
  for (const ImagePart& part : parts) {
    separator(first);
    out_ += variableName(*e.variable) + part.suffix;
  }
  if (!parts.empty()) return;
  separator(first);
  // The counterpart of the pointers in expression(): the function changes the caller's variable,
  // so it gets the address. Built-in functions have no parameter list here and take values.
  const bool pointer = dialect_.convertFunctions && parameter && parameter->passing != Passing::In;
  if (pointer) out_ += "&";
  expression(e, pointer ? kPostfix : kAssign);
}

void Printer::call(const Expression& e) {
  const char* last = dialect_.lastArgument;
  // Generated programs read every texture in full precision.
  const bool narrow =
      target_ == Target::Quarn && e.builtin && e.builtin->signature[0] == 'C' && e.type.base == Base::Half;
  if (narrow) out_ += "half4(";
  if (e.builtin) {
    const char* spelling = e.builtin->spelling[int(target_)];
    // A leading underscore marks a function of Prelude.h, which must be noted as needed. Other
    // spellings are the target's own functions, and without one the built-in keeps its name.
    if (spelling && spelling[0] == '_')
      helper(spelling);
    else
      out_ += spelling ? std::string_view(spelling) : e.builtin->name;
    // Built-in functions don't get the destination that client functions pass on, except those
    // that depend on the coordinate.
    last = spelling && e.builtin->usesDestCoord() ? "_dc" : nullptr;
  } else {
    out_ += functionName(*e.function, style_);
    // The runtime's functions don't take the destination as their last argument.
    if (target_ == Target::Library && isInRuntime(*e.function)) last = nullptr;
  }
  out_ += "(";
  bool first = true;
  for (size_t i = 0; i < e.operands.size(); ++i)
    argument(*e.operands[i], e.function ? e.function->parameters[i].get() : nullptr, first);
  if (last) {
    separator(first);
    out_ += last;
  }
  if (e.function && writes(*e.function)) {
    separator(first);
    // Inserted as it stands after a separator, so the style must give a complete list without a
    // leading comma.
    out_ += style_.writerArguments;
  }
  out_ += narrow ? "))" : ")";
}

}  // namespace quill
