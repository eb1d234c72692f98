#include "Quill/Print.h"

#include <algorithm>
#include <cstdlib>

#include "Quill/Names.h"

namespace quill {
namespace {

using Kind = Expression::Kind;

// How one language writes things. GLSL and OpenCL know no half precision: floats take its place.
struct Dialect {
  const char* vector[3];  // the names of int, float and half vectors, without the size
  const char* constant;   // before a constant of the program scope
  const char* floatSuffix;
  const char* halfSuffix;
  bool half;
  bool convertFunctions;      // vectors convert by convert_float4(v) and are made by (float4)(…)
  const char* reference[2];   // around the name of a parameter that the function changes
  const char* lastParameter;  // what every function takes besides
  const char* lastArgument;
  const char* destCoord;
};

constexpr Dialect kDialects[kTargets] = {
    {{"ivec", "vec", "hvec"}, "const", "", "", true, false, {}, nullptr, nullptr, "_dc"},
    {{"int", "float", "float"}, "constant", "f", "f", false, true, {"*", ""}, "float2 _dc", "_dc", "_dc"},
    {{"ivec", "vec", "vec"}, "const", "", "", false, false, {}, nullptr, nullptr, "_dc"},
    {{"int", "float", "half"}, "constant", "", "h", true, false, {"&", ""}, "float2 _dc", "_dc", "_dc"},
    {{"int", "float", "half"}, "constant", "", "h", true, false, {"&", ""}, " _dst", "_dst", "_dst.coord()"},
};

const Dialect& dialectOf(Target t) { return kDialects[int(t)]; }

// Precedences, loosest first.
enum : int { kAssign, kSelect, kBinary, kUnary = kBinary + 10, kPostfix };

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

class Printer {
 public:
  explicit Printer(const PrintStyle& style) : style_(style), target_(style.target), dialect_(dialectOf(style.target)) {}

  void function(const Function& f);
  void constant(const Variable& v);
  std::string take() { return std::move(out_); }

 private:
  // Print.cpp: functions and statements
  void parameter(const Variable& p, size_t index);
  void separator(bool& first) {
    if (!first) out_ += ", ";
    first = false;
  }
  void line(int indent) { out_.append(size_t(indent) * 2, ' '); }
  void body(const Statement& s, int indent);
  void statement(const Statement& s, int indent);
  void declaration(const Statement& s);
  std::string zeroText(const Type& type) const;
  std::string variableName(const Variable& v) const;
  bool writes(const Function& f) const { return style_.writers && style_.writers->count(&f); }

  void expression(const Expression& e, int outer = kAssign);
  void number(const Expression& e);
  void call(const Expression& e);
  void construct(const Expression& e);
  void matrix(const Expression& e);
  void convert(const Type& from, const Type& to, const Expression& e);
  void argument(const Expression& e, const Variable* parameter, bool& first);
  void index(const Expression& e);
  void binary(const Expression& e);
  int precedence(const Expression& e) const;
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
  const Function* function_ = nullptr;
  std::string out_;
};

std::string Printer::variableName(const Variable& v) const {
  if (target_ == Target::Kernel) return v.name;
  if (style_.names && v.programScope)
    if (const auto found = style_.names->find(&v); found != style_.names->end()) return found->second;
  bool clash = isReserved(v.name);
  // A variable would hide the function that it shares its name with.
  if (function_)
    for (const Function* f : function_->calls) clash |= f->name == v.name;
  return clash ? v.name + "_v" : v.name;
}

void Printer::parameter(const Variable& p, size_t index) {
  std::string name = variableName(p);
  if (name.empty() && target_ != Target::Kernel) name = "_p" + std::to_string(index);
  const std::vector<ImagePart> parts = imageParts(p.type, target_);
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
  } else if (dialect_.reference[0]) {
    out_ +=
        (dialect_.convertFunctions ? "" : "thread ") + typeText(p.type, target_) + dialect_.reference[0] + " " + name;
  } else {
    out_ += (p.passing == Passing::Out ? "out " : "inout ") + typeText(p.type, target_) + " " + name;
  }
}

void Printer::function(const Function& f) {
  function_ = &f;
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
  function_ = nullptr;
}

void Printer::constant(const Variable& v) {
  out_ += std::string(dialect_.constant) + " " + typeText(v.type, target_) + " " + variableName(v) + " = ";
  expression(*v.initializer);
  out_ += ";\n";
}

// The statement's contents, to stand between braces of the caller.
void Printer::body(const Statement& s, int indent) {
  if (s.kind != Statement::Kind::Block) return statement(s, indent);
  for (const auto& b : s.body) statement(*b, indent);
}

// The value of a variable that the text gives none: memory of the process must not show in a picture.
std::string Printer::zeroText(const Type& type) const {
  switch (target_) {
    case Target::Kernel: return "";
    case Target::GLSL: return type.length ? "" : " = " + typeText(type, target_) + "(0)";
    case Target::OpenCL: {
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

void Printer::declaration(const Statement& s) {
  const Type base = {s.variables[0]->type.base, s.variables[0]->type.size, s.variables[0]->type.matrix};
  if (s.variables[0]->constant) out_ += "const ";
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

void Printer::statement(const Statement& s, int indent) {
  using S = Statement::Kind;
  const auto condition = [&](const char* word) {
    out_ += word;
    expression(*s.expression);
  };
  const auto block = [&](const Statement& inner) {
    out_ += ") {\n";
    body(inner, indent + 1);
    line(indent);
    out_ += "}";
  };
  line(indent);
  switch (s.kind) {
    case S::Block:
      out_ += "{\n";
      body(s, indent + 1);
      line(indent);
      out_ += "}";
      break;
    case S::Declare:
      declaration(s);
      out_ += ";";
      break;
    case S::Evaluate:
      expression(*s.expression);
      out_ += ";";
      break;
    case S::If:
      condition("if (");
      block(*s.body[0]);
      for (const Statement* rest = &s; rest->body.size() == 2;) {
        rest = rest->body[1].get();
        out_ += " else ";
        const bool chain = rest->kind == S::If;
        if (chain) {
          out_ += "if (";
          expression(*rest->expression);
          out_ += ")";
        }
        out_ += chain ? " {\n" : "{\n";
        body(chain ? *rest->body[0] : *rest, indent + 1);
        line(indent);
        out_ += "}";
        if (!chain) break;
      }
      break;
    case S::While:
      condition("while (");
      block(*s.body[0]);
      break;
    case S::DoWhile:
      out_ += "do {\n";
      body(*s.body[0], indent + 1);
      line(indent);
      condition("} while (");
      out_ += ");";
      break;
    case S::For:
      out_ += "for (";
      if (s.initial && s.initial->kind == S::Declare) declaration(*s.initial);
      if (s.initial && s.initial->expression) expression(*s.initial->expression);
      out_ += "; ";
      if (s.expression) expression(*s.expression);
      out_ += "; ";
      if (s.step) expression(*s.step);
      block(*s.body[0]);
      break;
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

int Printer::precedence(const Expression& e) const {
  switch (e.kind) {
    case Kind::Assign: return kAssign;
    case Kind::Select: return kSelect;
    case Kind::Binary: return precedenceOf(e.op);
    case Kind::Unary: return kUnary;
    case Kind::Convert: return isSilent(e.operands[0]->type, e.type) ? precedence(*e.operands[0]) : kPostfix;
    default: return kPostfix;
  }
}

void Printer::expression(const Expression& e, int outer) {
  const bool parentheses = precedence(e) < outer;
  if (parentheses) out_ += "(";
  switch (e.kind) {
    case Kind::Number: number(e); break;
    case Kind::Name: {
      const bool pointer = dialect_.convertFunctions && e.variable->passing != Passing::In;
      out_ += pointer ? "(*" + variableName(*e.variable) + ")" : variableName(*e.variable);
      break;
    }
    case Kind::DestCoord: out_ += dialect_.destCoord; break;
    case Kind::Call: call(e); break;
    case Kind::Construct: construct(e); break;
    case Kind::Convert: convert(e.operands[0]->type, e.type, *e.operands[0]); break;
    case Kind::Unary: {
      out_ += operatorText(e.op);
      const size_t start = out_.size();
      expression(*e.operands[0], kUnary);
      // "- -x" is not "--x".
      if (out_[start] == out_[start - 1]) out_.insert(start, " ");
      break;
    }
    case Kind::Postfix:
      expression(*e.operands[0], kPostfix);
      out_ += operatorText(e.op);
      break;
    case Kind::Binary: binary(e); break;
    case Kind::Assign:
      expression(*e.operands[0], kPostfix);
      out_ += " " + std::string(e.op == Operator::None ? "" : operatorText(e.op)) + "= ";
      expression(*e.operands[1], kAssign);
      break;
    case Kind::Swizzle:
      expression(*e.operands[0], kPostfix);
      out_ += ".";
      if (target_ == Target::Kernel)
        out_ += e.text;
      else
        for (int i = 0; i < e.type.size; ++i) out_ += "xyzw"[e.lanes[i]];
      break;
    case Kind::Index: index(e); break;
    case Kind::Select:
      expression(*e.operands[0], kBinary);
      out_ += " ? ";
      expression(*e.operands[1], kSelect);
      out_ += " : ";
      expression(*e.operands[2], kSelect);
      break;
  }
  if (parentheses) out_ += ")";
}

void Printer::number(const Expression& e) {
  if (!e.type.isFloating()) {
    out_ += e.text;
    return;
  }
  std::string text = e.text;
  const bool hex = text.size() > 1 && (text[1] | 0x20) == 'x';
  const bool suffix = !hex && std::string_view("fFhH").find(text.back()) != std::string_view::npos;
  if (suffix) text.pop_back();
  // Written as a whole number, perhaps in another base.
  if (hex || text.find_first_of(".eE") == text.npos)
    text = std::to_string(std::strtoul(text.c_str(), nullptr, suffix ? 10 : 0)) + ".0";
  else if (text.back() == '.')
    text += '0';
  out_ += text + (e.type.base == Base::Half ? dialect_.halfSuffix : dialect_.floatSuffix);
}

// A vector or scalar with another kind of components.
void Printer::convert(const Type& from, const Type& to, const Expression& e) {
  if (isSilent(from, to)) return expression(e);
  const std::string type = typeText(to, target_);
  out_ += !dialect_.convertFunctions ? type : to.isScalar() ? "(" + type + ")" : "convert_" + type;
  out_ += "(";
  expression(e);
  out_ += ")";
}

void Printer::construct(const Expression& e) {
  const std::string type = typeText(e.type, target_);
  const Type& first = e.operands[0]->type;
  const bool native = target_ == Target::Kernel || target_ == Target::GLSL;
  if (!native && e.type.matrix) return matrix(e);
  if (!native && e.operands.size() == 1 && first.size > 1) {
    // From a vector of the same length, or the start of a longer one.
    if (first.size == e.type.size) return convert(first, e.type, *e.operands[0]);
    if (first.base != e.type.base) out_ += (dialect_.convertFunctions ? "convert_" : "") + type + "(";
    expression(*e.operands[0], kPostfix);
    out_ += std::string(".xyzw").substr(0, e.type.size + 1);
    if (first.base != e.type.base) out_ += ")";
    return;
  }
  out_ += dialect_.convertFunctions ? "(" + type + ")(" : type + "(";
  bool separate = true;
  for (const auto& o : e.operands) {
    separator(separate);
    const Type component = {e.type.base, o->type.size};
    if (!native && o->type.size > 1 && o->type.base != e.type.base)
      convert(o->type, component, *o);
    else
      expression(*o);
  }
  out_ += ")";
}

// Column by column. One scalar fills the diagonal; a larger matrix gives its upper left corner.
void Printer::matrix(const Expression& e) {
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
      expression(*e.operands[c]);
    } else if (e.operands[0]->type.matrix) {
      expression(*e.operands[0], kPostfix);
      out_ += std::string(dialect_.convertFunctions ? ".c[" : "[") + std::to_string(c) + "]";
      if (e.operands[0]->type.size > n) out_ += std::string(".xyzw").substr(0, n + 1);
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
  if (!known) out_ += "clamp(";
  expression(i);
  if (!known) out_ += ", 0, " + std::to_string((type.length ? type.length : type.size) - 1) + ")";
  out_ += "]";
}

void Printer::binary(const Expression& e) {
  const Type &left = e.operands[0]->type, &right = e.operands[1]->type;
  if (dialect_.convertFunctions && (left.matrix || right.matrix)) {
    helper("_mul");
    out_ += "(";
    expression(*e.operands[0]);
    out_ += ", ";
    expression(*e.operands[1]);
    out_ += ")";
    return;
  }
  // Vectors compare to one answer.
  const bool reduce = left.isVector() && e.type == kBool && target_ != Target::Kernel && target_ != Target::GLSL;
  if (reduce) out_ += e.op == Operator::Equal ? "all(" : "any(";
  const int p = precedenceOf(e.op);
  expression(*e.operands[0], p);
  out_ += std::string(" ") + operatorText(e.op) + " ";
  expression(*e.operands[1], p + 1);
  if (reduce) out_ += ")";
}

void Printer::argument(const Expression& e, const Variable* parameter, bool& first) {
  const std::vector<ImagePart> parts = imageParts(e.type, target_);
  for (const ImagePart& part : parts) {
    separator(first);
    out_ += variableName(*e.variable) + part.suffix;
  }
  if (!parts.empty()) return;
  separator(first);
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
    if (spelling && spelling[0] == '_')
      helper(spelling);
    else
      out_ += spelling ? std::string_view(spelling) : e.builtin->name;
    last = spelling && e.builtin->usesDestCoord() ? "_dc" : nullptr;
  } else {
    out_ += functionName(*e.function, style_);
    // The runtime header's functions know nothing of the destination.
    if (target_ == Target::Library && e.function->library) last = nullptr;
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
    out_ += style_.writerArguments;
  }
  out_ += narrow ? "))" : ")";
}

}  // namespace

std::string typeText(const Type& type, Target target) {
  const Dialect& d = dialectOf(target);
  if (target == Target::Kernel || type.base == Base::Void || type.base == Base::Bool || type.isImage())
    return std::string(typeName(type));
  const std::string size = std::to_string(type.size);
  if (type.matrix) {
    if (target == Target::Quarn || target == Target::Library)
      return (type.base == Base::Half ? "half" : "float") + size + "x" + size;
    return "mat" + size;
  }
  if (type.size == 1) return type.base == Base::Int ? "int" : type.base == Base::Half && d.half ? "half" : "float";
  return d.vector[int(type.base) - int(Base::Int)] + size;
}

std::vector<ImagePart> imageParts(const Type& type, Target target) {
  if (!type.isImage()) return {};
  std::vector<ImagePart> parts;
  switch (target) {
    case Target::OpenCL:
      parts = {{"read_only image2d_t", ""}, {"sampler_t", "_sampler"}};
      if (type.isSampler())
        parts.insert(parts.end(), {{"float4", "_transform0"}, {"float4", "_transform1"}, {"float4", "_extent"}});
      break;
    case Target::GLSL:
      parts = {{"sampler2D", ""}};
      if (type.isSampler()) parts.insert(parts.end(), {{"mat3", "_transform"}, {"vec4", "_extent"}});
      break;
    case Target::Quarn:
      parts = {{"texture2d<float>", ""}, {"sampler", "_sampler"}};
      if (type.isSampler()) parts.push_back({"float4x4", "_transform"});
      break;
    default: break;
  }
  return parts;
}

std::string functionName(const Function& f, const PrintStyle& style) {
  if (style.names)
    if (const auto found = style.names->find(&f); found != style.names->end()) return found->second;
  if (style.target == Target::Kernel || f.kernel) return f.name;
  const auto isHalf = [](const auto& p) {
    return p->type.base == Base::Half || p->type.base == Base::HalfSampler || p->type.base == Base::HalfSampler2D;
  };
  if (!dialectOf(style.target).half && std::any_of(f.parameters.begin(), f.parameters.end(), isHalf))
    return f.name + "_h";
  return !f.library && isReserved(f.name) ? f.name + "_f" : f.name;
}

std::string printFunction(const Function& function, const PrintStyle& style) {
  Printer printer(style);
  printer.function(function);
  return printer.take();
}

std::string printConstant(const Variable& constant, const PrintStyle& style) {
  Printer printer(style);
  printer.constant(constant);
  return printer.take();
}

std::string printKernel(const Program& program, const Function& kernel) {
  std::vector<const Function*> functions = withHelpers(program, kernel);
  std::erase_if(functions, [](const Function* f) { return f->library; });
  std::string out;
  for (const Variable* c : constantsOf(program, functions)) out += printConstant(*c, {});
  for (const Function* f : functions) out += printFunction(*f, {});
  return out;
}

std::string printLibrary(const Program& program, const std::vector<const Function*>& kernels,
                         std::string_view destination) {
  std::vector<const Function*> functions;
  for (const Function* kernel : kernels)
    for (const Function* f : withHelpers(program, *kernel))
      if (!f->library && std::find(functions.begin(), functions.end(), f) == functions.end()) functions.push_back(f);
  PrintStyle style{Target::Library};
  style.destination = destination;
  std::string out;
  for (const Variable* c : constantsOf(program, functions)) out += printConstant(*c, style);
  for (const Function* f : functions) out += (f->kernel ? "[[stitchable]] " : "") + printFunction(*f, style);
  return out;
}

}  // namespace quill
