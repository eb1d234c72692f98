// The types of expressions: what fits together, and the conversions that make it fit.
#include <algorithm>

#include "Quill/OtherLanguages.h"
#include "Quill/Parser.h"

namespace quill {
namespace {

using Kind = Expression::Kind;

// The type's name leaves out the array, so an array of vec2 is shown as vec2[].
std::string quoted(const Type& t) { return quill::quoted(std::string(typeName(t)) + (t.length ? "[]" : "")); }

// Tested ahead of the other rules, since Unknown is no number and would fail them with a second
// message.
bool isUnknown(const ExpressionPtr& e) { return e->type.base == Base::Unknown; }

// A number as written, with its sign: it takes the precision of what stands beside it.
bool isLiteral(const Expression& e) {
  // The type test keeps out "true" and "false", which are Number nodes as well. Only one sign is
  // looked through: with two, the operand is itself a Unary.
  return (e.kind == Kind::Number && e.type.isNumber()) ||
         (e.kind == Kind::Unary && e.operands[0]->kind == Kind::Number && e.type.isNumber());
}

// The type that the expression shows to an operation with half-precision operands.
Type typeBesideHalf(const Expression& e) {
  // In h * 2.0 with a half h, the 2.0 counts as half and so does the product; a float variable in
  // its place would make it float. An int literal needs no help here, because commonBase already
  // turns int beside half into half.
  return e.type.base == Base::Float && isLiteral(e) ? Type{Base::Half} : e.type;
}

std::vector<Type> typesOf(const std::vector<ExpressionPtr>& arguments) {
  // One half argument is enough: f(h, 1.0) is looked up with (half, half), while f(1.0, 2.0) keeps
  // (float, float).
  const bool half = std::any_of(arguments.begin(), arguments.end(), [](auto& a) { return a->type.base == Base::Half; });
  std::vector<Type> types;
  for (const auto& a : arguments) types.push_back(half ? typeBesideHalf(*a) : a->type);
  return types;
}

// Float wins over half, and half over int. Both bases have to be those of numbers, since without
// float or half the first one is returned unseen.
Base commonBase(Base a, Base b) {
  if (a == Base::Float || b == Base::Float) return Base::Float;
  return a == Base::Half || b == Base::Half ? Base::Half : a;
}

Type withBase(Type t, Base base) {
  t.base = base;
  return t;
}

// Whether the expression has side effects, so that it can't be computed twice.
bool hasEffects(const Expression& e) {
  // A call of a Function counts whatever its body does; a builtin counts only through its
  // operands. The search covers the whole tree, so the i++ in a[i++] is found below the Index
  // node.
  return e.kind == Kind::Assign || e.function || e.op == Operator::Increment || e.op == Operator::Decrement ||
         std::any_of(e.operands.begin(), e.operands.end(), [](const ExpressionPtr& o) { return hasEffects(*o); });
}

// The types that the operands are converted to, and the result's. Void if the operands don't fit.
struct Combination {
  Type left, right, result;
};

// Expects two number types; combination has ruled out the others before.
Combination arithmetic(Operator op, const Type& l, const Type& r) {
  const Base base = commonBase(l.base, r.base);
  const Type left = withBase(l, base), right = withBase(r, base);
  // Matrices are multiplied, and nothing else.
  if ((l.matrix || r.matrix) && op != Operator::Multiply) return {};
  // The scalar keeps its size and the result takes the other side's shape: int * vec3 converts the
  // int to float and gives vec3. A scalar times a matrix is settled here too.
  if (l.isScalar() || r.isScalar()) return {left, right, l.isScalar() ? right : left};
  // Exactly one side is a matrix: mat3 * vec3 and vec3 * mat3 both give vec3. Two matrices go on
  // to the last line, which wants equal sizes.
  if (op == Operator::Multiply && l.matrix != r.matrix && l.size == r.size)
    return {left, right, vectorOf(base, l.size)};
  return left == right ? Combination{left, right, left} : Combination{};
}

Combination combination(Operator op, const Type& l, const Type& r) {
  // Bool is demanded whatever the operands are, so it is convert that reports a wrong one, by its
  // own type.
  if (op == Operator::Or || op == Operator::And) return {kBool, kBool, kBool};
  if (op == Operator::Equal || op == Operator::NotEqual) {
    // Numbers meet in their common base, so an int is compared with a float as float. Vectors of
    // one size may be compared as well, and the result is still a single bool.
    const Type common = l.isNumber() && r.isNumber() ? withBase(l, commonBase(l.base, r.base)) : l;
    const bool fits = l.size == r.size && !l.matrix && !r.matrix && !l.length && !r.length && !l.isImage() &&
                      l.base != Base::Void && (l.base == Base::Bool) == (r.base == Base::Bool);
    return fits ? Combination{common, common, kBool} : Combination{};
  }
  if (!l.isNumber() || !r.isNumber()) return {};
  Combination c = arithmetic(op, l, r);
  switch (op) {
    case Operator::Less:
    case Operator::Greater:
    case Operator::LessEqual:
    case Operator::GreaterEqual:
      return l.isScalar() && r.isScalar() ? Combination{c.left, c.right, kBool} : Combination{};
    case Operator::ShiftLeft:
    case Operator::ShiftRight:
      // The result has the shape of the shifted value: ivec2 << int passes, int << ivec2 doesn't.
      if (l.size < r.size) return {};
      [[fallthrough]];
    case Operator::BitOr:
    case Operator::BitXor:
    case Operator::BitAnd:
    // The operands' own bases are tested, not the common one, so an int beside a float is refused
    // rather than converted.
    case Operator::Modulo: return l.base == Base::Int && r.base == Base::Int ? c : Combination{};
    default: return c;
  }
}

// Takes up to three operands in order and drops null ones. They are moved in one by one, because a
// braced list of unique_ptr could only be copied from.
std::vector<ExpressionPtr> list(ExpressionPtr a, ExpressionPtr b = nullptr, ExpressionPtr c = nullptr) {
  std::vector<ExpressionPtr> out;
  for (ExpressionPtr* e : {&a, &b, &c})
    if (*e) out.push_back(std::move(*e));
  return out;
}

}  // namespace

// The one place where depth is counted: a leaf gets 1, any other node one more than its deepest
// operand. Nodes built around this method would escape the limit that recursive walks rely on.
ExpressionPtr Parser::make(Kind kind, const Position& at, Type type, std::vector<ExpressionPtr> operands) {
  int depth = 0;
  for (const auto& o : operands) depth = std::max<int>(depth, o->depth);
  if (depth >= kMaxDepth) fail(at, "the expression is too long");
  auto e = std::make_unique<Expression>(Expression{kind});
  e->depth = uint16_t(depth + 1);
  e->type = type;
  e->at = at;
  e->operands = std::move(operands);
  return e;
}

ExpressionPtr Parser::convert(ExpressionPtr e, const Type& to) {
  const Type from = e->type;
  // Equality ignores the role, so a sample or a colour passes as a plain vec4 without a Convert
  // node.
  if (from == to || from.base == Base::Unknown || to.base == Base::Unknown) return e;
  // Only the base may change, and only towards float or half: int to float fits, but float to int,
  // number to bool and scalar to vector don't.
  if (to.isFloating() && from.isNumber() && from.size == to.size && from.matrix == to.matrix) {
    if (!isLiteral(*e)) {
      // Read beforehand, because e is moved away in the same argument list, whose order of
      // evaluation isn't fixed.
      const Position at = e->at;
      return make(Kind::Convert, at, to.plain(), list(std::move(e)));
    }
    // A literal changes its type in place and needs no node. Behind a sign, the number and the
    // Unary have to change together; the text stays as written.
    if (e->kind == Kind::Unary) e->operands[0]->type = to.plain();
    e->type = to.plain();
    return e;
  }
  report(e->at, "cannot convert " + quoted(from) + " to " + quoted(to));
  return unknown(e->at);
}

ExpressionPtr Parser::combine(Operator op, const Position& at, ExpressionPtr left, ExpressionPtr right) {
  if (isUnknown(left) || isUnknown(right)) return unknown(at);
  const bool half = left->type.base == Base::Half || right->type.base == Base::Half;
  const Combination c =
      combination(op, half ? typeBesideHalf(*left) : left->type, half ? typeBesideHalf(*right) : right->type);
  if (c.result.base == Base::Void) {
    report(at, quoted(operatorText(op)) + " cannot take " + quoted(left->type) + " and " + quoted(right->type) +
                   advice(operatorText(op)));
    return unknown(at);
  }
  // A conversion may still fail here, as for the int in 1 || b. It then reports and leaves an
  // Unknown operand, while the node keeps its bool result, so no further message follows.
  left = convert(std::move(left), c.left);
  right = convert(std::move(right), c.right);
  ExpressionPtr e = make(Kind::Binary, at, c.result, list(std::move(left), std::move(right)));
  e->op = op;
  return e;
}

bool Parser::isAssignable(const Expression& target) {
  const Expression* e = &target;
  // Goes from the outside in, through v.xy[0] to the variable v.
  while (e->kind == Kind::Index || e->kind == Kind::Swizzle) {
    // A repeated component would be written twice: in v.xx, lane 1 holds the same index as lane 0
    // and the target is refused.
    if (e->kind == Kind::Swizzle)
      for (int i = 1; i < e->type.size; ++i)
        if (std::find(e->lanes, e->lanes + i, e->lanes[i]) != e->lanes + i) return false;
    e = e->operands[0].get();
  }
  return e->type.base == Base::Unknown || (e->kind == Kind::Name && !e->variable->constant && !e->type.isImage());
}

ExpressionPtr Parser::assign(Operator op, const Position& at, ExpressionPtr target, ExpressionPtr value) {
  if (isUnknown(target) || isUnknown(value)) return unknown(at);
  // A whole array is refused here, though isAssignable accepts its variable; its elements can be
  // assigned to one by one.
  if (!isAssignable(*target) || target->type.length) {
    report(target->at, "this cannot be assigned to");
    return unknown(at);
  }
  const Type type = target->type;
  if (op == Operator::None) {
    value = convert(std::move(value), type);
  } else {
    const Combination c = combination(op, type, type.base == Base::Half ? typeBesideHalf(*value) : value->type);
    // The result has to go back into the target unchanged. With a half h and a float variable f, h
    // += f is refused, since the sum is float, while h = f converts. Likewise vec3 *= float passes
    // and float *= vec3 doesn't.
    if (!(c.result == type) || !(c.left == type)) {
      report(at, quoted(operatorText(op) + std::string("=")) + " cannot take " + quoted(type) + " and " +
                     quoted(value->type));
      return unknown(at);
    }
    // Where a target language lacks the operator, `a op= b` is printed as `a = a op b`, which evaluates `a` twice.
    const bool matrices = type.matrix || value->type.matrix;
    // An index like the one in a[i++] /= 2, on an int array, would be stepped twice in the longer
    // form.
    if ((matrices || dividesWhole(op, type)) && hasEffects(*target))
      report(target->at, "beside " + quoted(operatorText(op) + std::string("=")) + (matrices ? " with a matrix" : "") +
                             " an index cannot call or change anything");
    value = convert(std::move(value), c.right);
  }
  ExpressionPtr e = make(Kind::Assign, at, type, list(std::move(target), std::move(value)));
  e->op = op;
  return e;
}

ExpressionPtr Parser::select(const Position& at, ExpressionPtr condition, ExpressionPtr yes, ExpressionPtr no) {
  // Nothing converts to bool, so any other condition is reported here and comes back as Unknown.
  condition = convert(std::move(condition), kBool);
  if (isUnknown(condition) || isUnknown(yes) || isUnknown(no)) return unknown(at);
  const bool half = yes->type.base == Base::Half || no->type.base == Base::Half;
  const Type a = half ? typeBesideHalf(*yes) : yes->type, b = half ? typeBesideHalf(*no) : no->type;
  // The branches meet in their common base, so c ? 1 : 2.0 is float. Their shapes have to agree
  // already: a scalar isn't spread to match a vector.
  const Type common = a.isNumber() && b.isNumber() ? withBase(a, commonBase(a.base, b.base)) : a;
  if (!(withBase(b, common.base) == common) || common.isImage() || common.length || common.base == Base::Void ||
      (a.base == Base::Bool) != (b.base == Base::Bool)) {
    report(at, "'?' cannot choose between " + quoted(yes->type) + " and " + quoted(no->type));
    return unknown(at);
  }
  yes = convert(std::move(yes), common);
  no = convert(std::move(no), common);
  return make(Kind::Select, at, common, list(std::move(condition), std::move(yes), std::move(no)));
}

ExpressionPtr Parser::negate(Operator op, const Position& at, ExpressionPtr operand) {
  if (isUnknown(operand)) return operand;
  const Type type = operand->type;
  // Not takes a single bool; the signs take scalars and vectors of numbers, but no matrix.
  if (op == Operator::Not ? type != kBool : !type.isNumber() || type.matrix) {
    report(at, quoted(operatorText(op)) + " cannot take " + quoted(type));
    return unknown(at);
  }
  ExpressionPtr e = make(Kind::Unary, at, type, list(std::move(operand)));
  e->op = op;
  return e;
}

// Serves both forms, with kind Unary for ++i and Postfix for i++. A vector may be stepped too, a
// matrix not.
ExpressionPtr Parser::step(Kind kind, Operator op, const Position& at, ExpressionPtr target) {
  if (isUnknown(target)) return target;
  const Type type = target->type;
  if (!isAssignable(*target) || !type.isNumber() || type.matrix) {
    report(at, quoted(operatorText(op)) + " needs a variable");
    return unknown(at);
  }
  ExpressionPtr e = make(kind, at, type, list(std::move(target)));
  e->op = op;
  return e;
}

ExpressionPtr Parser::swizzle(const Position& at, ExpressionPtr base, std::string_view components) {
  if (isUnknown(base)) return base;
  const std::string_view kSets[] = {"xyzw", "rgba", "stpq"};
  uint8_t lanes[4] = {};
  bool good = false;
  for (std::string_view set : kSets) {
    // The sets share no letter, so the first component picks at most one of them. The others have
    // to come from the same set: "xg" fails, because g isn't found in "xyzw".
    if (components.empty() || components.size() > 4 || set.find(components[0]) == set.npos) continue;
    good = true;
    for (size_t i = 0; i < components.size(); ++i) {
      const size_t lane = set.find(components[i]);
      good = good && lane < base->type.size;
      lanes[i] = uint8_t(lane);
    }
  }
  if (!good || !base->type.isVector()) {
    report(at, quoted("." + std::string(components)) + " is no part of " + quoted(base->type));
    return unknown(at);
  }
  std::string text(components);
  // A swizzle of a swizzle becomes a single one.
  if (base->kind == Kind::Swizzle) {
    // The new lanes count within the inner swizzle and are mapped through its own: for v.zyx.xy,
    // the lanes 0 and 1 become 2 and 1, and the text becomes "zy". The text is always rewritten in
    // the letters of the first set.
    for (size_t i = 0; i < components.size(); ++i) {
      lanes[i] = base->lanes[lanes[i]];
      text[i] = kSets[0][lanes[i]];
    }
    // The operand is taken out first, since the node that owns it is destroyed when base gets its
    // new value.
    ExpressionPtr inner = std::move(base->operands[0]);
    base = std::move(inner);
  }
  ExpressionPtr e = make(Kind::Swizzle, at, vectorOf(base->type.base, int(components.size())), list(std::move(base)));
  std::copy_n(lanes, 4, e->lanes);
  e->text = std::move(text);
  return e;
}

ExpressionPtr Parser::index(const Position& at, ExpressionPtr base, ExpressionPtr index) {
  if (isUnknown(base) || isUnknown(index)) return unknown(at);
  const Type type = base->type;
  // The length goes first, so indexing an array of vec3 is checked against its elements and not
  // against 3.
  const uint32_t count = type.length ? type.length : type.size;
  if (type.isScalar() || type.isImage() || index->type != kInt) {
    report(at, quoted(type) + " cannot be indexed with " + quoted(index->type));
    return unknown(at);
  }
  // Only a bare literal can be checked here: for a vec3, 3 is outside. Base 0 lets strtoul read
  // hexadecimal and octal forms too.
  if (index->kind == Kind::Number && std::strtoul(index->text.c_str(), nullptr, 0) >= count) {
    report(index->at, "index " + index->text + " is outside " + quoted(type));
    return unknown(at);
  }
  return make(Kind::Index, at, type.element(), list(std::move(base), std::move(index)));
}

// The arguments keep their own types; no Convert nodes are added, so whoever reads a Construct
// node has to expect mixed bases.
ExpressionPtr Parser::construct(const Position& at, const Type& type, std::vector<ExpressionPtr> arguments) {
  int given = 0;
  bool good = !type.isImage() && type.base != Base::Void, matrices = false;
  for (const auto& a : arguments) {
    if (isUnknown(a)) return unknown(at);
    good = good && (a->type.isNumber() || a->type == kBool);
    given += a->type.components();
    matrices |= a->type.matrix;
  }
  const bool single = arguments.size() == 1;
  // Three forms are accepted: one scalar for all components, as in vec4(1.0); one larger value cut
  // down, as in vec2(v) with a vec4 v; or parts that add up exactly, as in vec4(v3, 1.0) with 3 +
  // 1.
  const bool fill = single && given == 1;
  const bool cut = single && arguments[0]->type.size >= type.size && arguments[0]->type.matrix == type.matrix;
  // A matrix is made of its columns or of single numbers.
  const bool uniform = std::all_of(arguments.begin(), arguments.end(), [&](const ExpressionPtr& a) {
    // Three arguments for a mat3 have to be vec3 columns, and any other number of them has to be
    // scalars. So mat2(v2, 1.0, 1.0) is refused, although its components add up to 4.
    return a->type.size == (int(arguments.size()) == type.size ? type.size : 1);
  });
  if (!good || !(fill || cut || (given == type.components() && !matrices && (!type.matrix || uniform)))) {
    report(at, "these are not the components of " + quoted(type));
    return unknown(at);
  }
  return make(Kind::Construct, at, type, std::move(arguments));
}

ExpressionPtr Parser::destCoord(const Position& at) {
  // Without a current function, the expression belongs to a program-scope constant.
  if (function_)
    function_->usesDestCoord = true;
  else
    report(at, "a constant cannot depend on the position");
  return make(Kind::DestCoord, at, vectorOf(Base::Float, 2));
}

const Variable* Parser::lookUp(std::string_view name) const {
  // The innermost scope is searched first, so a local variable hides an outer one of its name.
  for (auto scope = scopes_.rbegin(); scope != scopes_.rend(); ++scope)
    if (const auto found = scope->find(name); found != scope->end()) return found->second;
  return nullptr;
}

std::string Parser::advice(std::string_view name) const {
  // A name that the text has declared itself gets no advice, since it doesn't mean the other
  // language's word there.
  const std::string_view own = functions_.contains(name) || lookUp(name) ? std::string_view() : inPlaceOf(name);
  return own.empty() ? std::string() : "; write " + std::string(own);
}

// The function that takes the arguments with the fewest conversions, later definitions first.
const Function* Parser::findFunction(std::string_view name, const std::vector<Type>& arguments, int& cost) const {
  const auto found = functions_.find(name);
  if (found == functions_.end()) return nullptr;
  const Function* best = nullptr;
  // From the last definition to the first, and only a smaller sum replaces the best so far, so the
  // later of two equal candidates stays.
  for (auto f = found->second.rbegin(); f != found->second.rend(); ++f) {
    const auto& parameters = (*f)->parameters;
    if (parameters.size() != arguments.size()) continue;
    int sum = 0;
    bool fits = true;
    for (size_t i = 0; i < arguments.size() && fits; ++i) {
      const Type &given = arguments[i], &wanted = parameters[i]->type;
      if (given == wanted) continue;
      fits = wanted.isFloating() && given.isNumber() && given.size == wanted.size && given.matrix == wanted.matrix;
      // An int argument costs 1 and a change between float and half 2. The cost is set only when a
      // function is found.
      sum += given.base == Base::Int ? 1 : 2;
    }
    if (fits && (!best || sum < cost)) best = *f, cost = sum;
  }
  return best;
}

ExpressionPtr Parser::call(const Position& at, std::string_view name, std::vector<ExpressionPtr> arguments) {
  const std::vector<Type> types = typesOf(arguments);
  if (std::any_of(arguments.begin(), arguments.end(), isUnknown)) return unknown(at);
  int cost = 0;
  const Function* function = findFunction(name, types, cost);
  // An exact match among the defined functions hides a builtin. One that needs conversions gives
  // way to a builtin that takes the arguments.
  const Resolved builtin = function && cost == 0 ? Resolved() : resolveBuiltin(name, types);
  // This has to come before the two calls below, as both write to function_ without testing it.
  if (!function_ && (function || builtin.builtin)) {
    report(at, "a constant of the program scope cannot call functions");
    return unknown(at);
  }
  if (builtin.builtin) return callBuiltin(at, builtin, std::move(arguments));
  if (function) return callFunction(at, *function, std::move(arguments));

  std::string given;
  for (const auto& a : arguments) given += (given.empty() ? "" : ", ") + std::string(typeName(a->type));
  if (function_ && name == function_->name)
    report(at, quoted(name) + " cannot call itself");
  else if (functions_.count(name) || isBuiltinName(name))
    report(at, quoted(name) + " cannot take (" + given + ")" + advice(name));
  else
    report(at, "unknown function " + quoted(name) + advice(name));
  return unknown(at);
}

ExpressionPtr Parser::callBuiltin(const Position& at, const Resolved& resolved, std::vector<ExpressionPtr> arguments) {
  // The conversions use the parameter types that were resolved for these very arguments, one for
  // each.
  for (size_t i = 0; i < arguments.size(); ++i) arguments[i] = convert(std::move(arguments[i]), resolved.parameters[i]);
  function_->samples |= resolved.builtin->signature[0] == 'C';
  function_->usesDestCoord |= resolved.builtin->usesDestCoord();
  ExpressionPtr e = make(Kind::Call, at, resolved.result, std::move(arguments));
  e->builtin = resolved.builtin;
  return e;
}

ExpressionPtr Parser::callFunction(const Position& at, const Function& f, std::vector<ExpressionPtr> arguments) {
  // This library function becomes a node of its own kind and never enters the list of calls.
  if (f.library && f.name == "destCoord") return destCoord(at);
  for (size_t i = 0; i < arguments.size(); ++i) {
    const Variable& p = *f.parameters[i];
    // An argument that is written back can't be converted, and it has to be a plain variable: v.x
    // or a[0] won't do, even with the right type.
    if (p.passing == Passing::In)
      arguments[i] = convert(std::move(arguments[i]), p.type);
    else if (arguments[i]->kind != Kind::Name || !isAssignable(*arguments[i]) || arguments[i]->type != p.type)
      report(arguments[i]->at, quoted(f.name) + " changes this argument, which has to be a variable of its type");
  }
  // What the callee does counts for the caller too. As the callee's flags already include those of
  // its own callees, one step is enough.
  function_->faulty |= f.faulty;
  function_->samples |= f.samples;
  function_->writes |= f.writes;
  function_->usesDestCoord |= f.usesDestCoord;
  // used_ keeps the list free of repetitions while the vector keeps the order of first use.
  // withHelpers follows this list.
  if (used_.insert(&f).second) function_->calls.push_back(&f);
  ExpressionPtr e = make(Kind::Call, at, f.result, std::move(arguments));
  e->function = &f;
  return e;
}

}  // namespace quill
