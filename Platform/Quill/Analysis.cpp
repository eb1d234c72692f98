/*
 * Sorts kernels by their signature and works out from their code whether they keep the first
 * image's alpha and the range from 0 to 1. For the latter, preservedBy gives each image parameter
 * four origins of its own, sends them through the kernel's tree with a fresh Tracer and reads the
 * answer off the four lanes of the result. Inside the Tracer, evaluate passes values up from
 * expressions, while run and branch carry the variables of the current frame from statement to
 * statement. Functions called on the way get a frame of their own but share one budget, and when
 * that is spent the result is unknown.
 */
#include "Quill/Analysis.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdlib>
#include <unordered_map>

#include "Quill/Builtins.h"

namespace quill {
namespace {

using Kind = Expression::Kind;

// What is known of a number: nothing, that it lies between 0 and 1, or that it is a coordinate of the destination or a
// component of an image input's colour there.
using Origin = uint16_t;
enum : Origin { kNothing, kWithinOne, kDestX, kDestY, kFirstPart };
// Each parameter owns four origins in a row: the alpha of parameter 2 is 4 + 2 * 4 + 3 = 15. As
// kFirstPart comes last in the enum, whatever is not below it is a component of an image.
Origin partOf(size_t parameter, int component) { return Origin(kFirstPart + parameter * 4 + component); }
bool isWithinOne(Origin o) { return o == kWithinOne || o >= kFirstPart; }
bool isWithinOne(const Expression& literal) {
  const std::string& s = literal.text;
  // Stays at -1, and so out of range, when nothing is parsed. Hexadecimal is left out because
  // from_chars would read the 0 of 0x10 and stop at the x.
  float value = -1;
  if (literal.type.isNumber() && s.find_first_of("xX") == s.npos) std::from_chars(s.data(), s.data() + s.size(), value);
  return value >= 0 && value <= 1;
}
bool isNumber(const Expression& e, float n) {
  return e.kind == Kind::Number && std::strtof(e.text.c_str(), nullptr) == n;
}
// The alphas of parameters 0 and 1, which are 7 and 11, give kWithinOne; 7 and kDestX give
// kNothing.
Origin either(Origin a, Origin b) { return a == b ? a : isWithinOne(a) && isWithinOne(b) ? kWithinOne : kNothing; }

struct Value {
  std::array<Origin, 4> lanes{};

  static Value all(Origin o) { return {{o, o, o, o}}; }
  static Value input(size_t parameter) {
    return {{partOf(parameter, 0), partOf(parameter, 1), partOf(parameter, 2), partOf(parameter, 3)}};
  }
  Value merged(const Value& o) const {
    Value out;
    for (int i = 0; i < 4; ++i) out.lanes[i] = either(lanes[i], o.lanes[i]);
    return out;
  }
};

// Abstract interpretation: runs a function over origins instead of numbers. Both sides of every branch are followed;
// what a loop changes is unknown. Calls are followed into the function, within a budget that no ordinary kernel
// reaches.
class Tracer {
 public:
  Value call(const Function& f, const std::vector<Value>& arguments) {
    // This ends recursion too. The budget is never refilled, so the whole trace stops and not just
    // this call.
    if (++depth_ > 12) budget_ = 0;
    Frame outer = std::move(frame_);
    frame_ = {};
    for (size_t i = 0; i < arguments.size(); ++i) frame_.variables[f.parameters[i].get()] = arguments[i];
    if (f.body) run(*f.body);
    // A trace that was cut short may have missed a return statement, so its result is dropped.
    const Value result = frame_.returned && budget_ > 0 ? frame_.result : Value();
    frame_ = std::move(outer);
    --depth_;
    return result;
  }

 private:
  using Variables = std::unordered_map<const Variable*, Value>;
  struct Frame {
    Variables variables;
    Value result;
    bool returned = false;
    int conditional = 0;  // above 0 where an assignment may not happen
  };

  bool run(const Statement& s);  // returns whether the next statement is reached
  bool branch(const Statement& s);
  Value evaluate(const Expression& e);
  Value callBuiltin(const Expression& e);
  Value callFunction(const Expression& e);
  Value construct(const Expression& e);
  Value binary(const Expression& e);
  void assign(const Expression& target, const Value& value);
  void forgetAssigned(const Statement& s);
  void forgetAssigned(const Expression& e);

  Frame frame_;
  int depth_ = 0;
  int budget_ = 20000;
};

bool Tracer::branch(const Statement& s) {
  evaluate(*s.expression);
  // Copied after the condition, whose assignments both sides see. The copy is charged by its size,
  // so that kernels with many variables and branches stay within the budget too.
  const Variables before = frame_.variables;
  budget_ -= int(before.size());
  const bool first = run(*s.body[0]);
  const Variables one = std::move(frame_.variables);
  frame_.variables = before;
  const bool second = s.body.size() < 2 || run(*s.body[1]);
  // A side that ends in a return, break or continue has no say in what follows, so the variables
  // of the other one stand alone. A missing else reaches the end with the variables unchanged.
  if (!first) return second;
  if (!second) {
    frame_.variables = one;
    return true;
  }
  for (auto& [variable, value] : frame_.variables) {
    const auto other = one.find(variable);
    value = other == one.end() ? Value() : value.merged(other->second);
  }
  return true;
}

bool Tracer::run(const Statement& s) {
  using S = Statement::Kind;
  if (--budget_ <= 0) return false;
  switch (s.kind) {
    case S::Block: return std::all_of(s.body.begin(), s.body.end(), [&](const StatementPtr& b) { return run(*b); });
    case S::Declare:
      for (const auto& v : s.variables)
        frame_.variables[v.get()] = v->initializer ? evaluate(*v->initializer) : Value();
      return true;
    case S::Evaluate: evaluate(*s.expression); return true;
    case S::If: return branch(s);
    case S::Return: {
      if (!s.expression) return false;
      const Value v = evaluate(*s.expression);
      // Any of the return statements may be the one taken, so only what holds for all of them is
      // kept.
      frame_.result = frame_.returned ? frame_.result.merged(v) : v;
      frame_.returned = true;
      return false;
    }
    case S::Break:
    case S::Continue: return false;
    default: {
      // The order matters: once the initial statement has run, what the loop assigns is forgotten,
      // so that the single pass over the body starts from what holds in each iteration. Going back
      // to that state afterwards also covers a loop that runs zero times.
      if (s.initial) run(*s.initial);
      forgetAssigned(s);
      const Variables after = frame_.variables;
      budget_ -= int(after.size());
      run(*s.body[0]);  // only to find its return statements
      frame_.variables = after;
      return true;
    }
  }
}

void Tracer::forgetAssigned(const Expression& e) {
  --budget_;
  // Operand 0 is what an assignment, ++ or -- writes; a call writes the operands whose parameters
  // aren't In. Writing just a part, as in c.a = x, forgets all of c.
  const bool changes = e.kind == Kind::Assign || e.op == Operator::Increment || e.op == Operator::Decrement;
  for (size_t i = 0; i < e.operands.size(); ++i) {
    const Expression* target = e.operands[i].get();
    forgetAssigned(*target);
    if (!(changes && i == 0) && !(e.function && e.function->parameters[i]->passing != Passing::In)) continue;
    while (target->kind == Kind::Swizzle || target->kind == Kind::Index) target = target->operands[0].get();
    if (target->variable) frame_.variables[target->variable] = Value();
  }
}

void Tracer::forgetAssigned(const Statement& s) {
  for (const auto* e : {&s.expression, &s.step})
    if (*e) forgetAssigned(**e);
  for (const auto& v : s.variables)
    if (v->initializer) forgetAssigned(*v->initializer);
  if (s.initial) forgetAssigned(*s.initial);
  for (const auto& b : s.body) forgetAssigned(*b);
}

void Tracer::assign(const Expression& target, const Value& value) {
  if (target.kind == Kind::Name) {
    // Where the assignment may not happen, the old value may remain, so nothing is known of the
    // variable.
    frame_.variables[target.variable] = frame_.conditional ? Value() : value;
  } else if (target.kind == Kind::Swizzle && target.operands[0]->kind == Kind::Name) {
    Value& v = frame_.variables[target.operands[0]->variable];
    // For c.ar = v, lanes 3 and 0 take lanes 0 and 1 of v, and the other two keep what is known of
    // them.
    for (int i = 0; i < target.type.size; ++i)
      v.lanes[target.lanes[i]] = frame_.conditional ? kNothing : value.lanes[i];
  } else {
    forgetAssigned(target);
    const Expression* e = &target;
    while (!e->variable && !e->operands.empty()) e = e->operands[0].get();
    if (e->variable) frame_.variables[e->variable] = Value();
  }
}

Value Tracer::callBuiltin(const Expression& e) {
  std::vector<Value> a;
  for (const auto& o : e.operands) {
    Value v = evaluate(*o);
    // A scalar is spread so that it can be compared lane by lane with wider operands. The lanes of
    // an image are its four components and must stay apart.
    if (o->type.isScalar() && !o->type.isImage()) v = Value::all(v.lanes[0]);
    a.push_back(v);
  }
  const std::string_view name = e.builtin->name;
  Value out;
  // Colours lie between 0 and 1, which such limits don't change.
  const bool keepsColors = (name == "max" && isNumber(*e.operands[1], 0)) ||
                           (name == "clamp" && isNumber(*e.operands[1], 0) && isNumber(*e.operands[2], 1));
  if (!keepsColors && (name == "min" || name == "max")) return a[0].merged(a[1]);
  if (name == "fract" || name == "step" || name == "smoothstep") return Value::all(kWithinOne);
  if (e.builtin->signature[1] == 'S' && a[0].lanes[0] < kFirstPart) return out;
  if (name == "samplerCoord") return {{kDestX, kDestY}};
  // Passes the position's origin through, so sample(s, samplerTransform(s, destCoord())) still has
  // kDestX and kDestY in its coordinates and gives the components of s itself. With an offset
  // added to the position they are lost, and the colour is only known to be within one.
  if (name == "samplerTransform") return a[1];
  if (name == "sample" && a[1].lanes[0] == kDestX && a[1].lanes[1] == kDestY) return a[0];
  if (name == "sample" || name == "texture2D") return Value::all(kWithinOne);
  for (int i = 0; i < 4; ++i) {
    const Origin x = a[0].lanes[i];
    if (name == "clamp" && isWithinOne(a[1].lanes[i]) && isWithinOne(a[2].lanes[i])) out.lanes[i] = kWithinOne;
    // Comes after the line above so that clamp(c, 0, 1) keeps the component itself, such as 7 for
    // alpha, and not just kWithinOne.
    if ((name == "abs" || keepsColors) && isWithinOne(x)) out.lanes[i] = x;
    if (name == "mix") {
      const Origin y = a[1].lanes[i];
      out.lanes[i] = x == y || isWithinOne(a[2].lanes[i]) ? either(x, y) : kNothing;
    }
  }
  return out;
}

Value Tracer::callFunction(const Expression& e) {
  std::vector<Value> arguments;
  for (const auto& o : e.operands) arguments.push_back(evaluate(*o));
  const Value out = call(*e.function, arguments);
  // The trace doesn't hand back what the function wrote to such parameters, so they become unknown
  // in the caller's frame.
  for (size_t i = 0; i < e.operands.size(); ++i)
    if (e.function->parameters[i]->passing != Passing::In) assign(*e.operands[i], {});
  return out;
}

Value Tracer::construct(const Expression& e) {
  Value out;
  size_t lane = 0;
  for (const auto& o : e.operands) {
    const Value v = evaluate(*o);
    if (e.type.matrix || o->type.matrix) continue;
    if (e.operands.size() == 1 && o->type.isScalar()) return Value::all(v.lanes[0]);
    // vec4(c.rgb, 1.0) takes lanes 0 to 2 from c and gets kWithinOne in lane 3.
    for (int i = 0; i < o->type.size && lane < 4; ++i) out.lanes[lane++] = v.lanes[i];
  }
  return out;
}

// Only products are known to stay between 0 and 1.
Value Tracer::binary(const Expression& e) {
  const Type &left = e.operands[0]->type, &right = e.operands[1]->type;
  const bool maybe = e.op == Operator::And || e.op == Operator::Or;
  Value a = evaluate(*e.operands[0]);
  // The right side of && and || may be skipped, so assignments in it count as conditional. It is a
  // counter because such expressions nest.
  frame_.conditional += maybe;
  Value b = evaluate(*e.operands[1]);
  frame_.conditional -= maybe;
  Value out;
  if (e.op != Operator::Multiply || left.matrix || right.matrix) return out;
  if (left.isScalar()) a = Value::all(a.lanes[0]);
  if (right.isScalar()) b = Value::all(b.lanes[0]);
  for (int i = 0; i < 4; ++i) out.lanes[i] = isWithinOne(a.lanes[i]) && isWithinOne(b.lanes[i]) ? kWithinOne : kNothing;
  return out;
}

Value Tracer::evaluate(const Expression& e) {
  if (--budget_ <= 0) return {};
  Value out;
  switch (e.kind) {
    case Kind::Number: return isWithinOne(e) ? Value::all(kWithinOne) : out;
    case Kind::Name: {
      const auto found = frame_.variables.find(e.variable);
      if (found != frame_.variables.end()) return found->second;
      return e.variable->programScope && e.variable->initializer ? evaluate(*e.variable->initializer) : out;
    }
    case Kind::DestCoord: return {{kDestX, kDestY}};
    case Kind::Call: return e.builtin ? callBuiltin(e) : callFunction(e);
    case Kind::Construct: return construct(e);
    case Kind::Convert: return evaluate(*e.operands[0]);
    case Kind::Unary:
    case Kind::Postfix: {
      evaluate(*e.operands[0]);
      if (e.op == Operator::Increment || e.op == Operator::Decrement) assign(*e.operands[0], {});
      return out;
    }
    case Kind::Binary: return binary(e);
    case Kind::Assign: {
      const Value value = evaluate(*e.operands[1]);
      assign(*e.operands[0], e.op == Operator::None ? value : out);
      return e.op == Operator::None ? value : out;
    }
    case Kind::Swizzle: {
      const Value v = evaluate(*e.operands[0]);
      for (int i = 0; i < e.type.size; ++i) out.lanes[i] = v.lanes[e.lanes[i]];
      return out;
    }
    case Kind::Index:
      for (const auto& o : e.operands) evaluate(*o);
      return out;
    case Kind::Select: {
      evaluate(*e.operands[0]);
      ++frame_.conditional;
      const Value yes = evaluate(*e.operands[1]), no = evaluate(*e.operands[2]);
      --frame_.conditional;
      return yes.merged(no);
    }
  }
  return out;
}

bool isImageInput(const Variable& p) { return p.type.isSampler() || p.type.role == Role::Sample; }

}  // namespace

KernelKind kindOf(const Function& kernel) {
  // Tested first: a kernel that returns two floats is a Warp even when it has samplers.
  if (kernel.result == vectorOf(Base::Float, 2)) return KernelKind::Warp;
  const bool samples = std::any_of(kernel.parameters.begin(), kernel.parameters.end(),
                                   [](const auto& p) { return p->type.isSampler(); });
  return samples ? KernelKind::General : KernelKind::Color;
}

bool isPositionInvariant(const Function& kernel) { return !kernel.usesDestCoord; }

Preserved preservedBy(const Function& kernel) {
  std::vector<Value> arguments;
  int first = -1;
  for (size_t i = 0; i < kernel.parameters.size(); ++i) {
    const bool image = isImageInput(*kernel.parameters[i]);
    if (image && first < 0) first = int(i);
    arguments.push_back(image ? Value::input(i) : Value());
  }
  if (first < 0 || kernel.result.size != 4) return {};
  const Value result = Tracer().call(kernel, arguments);
  // With one image parameter c, vec4(c.rgb * 0.5, c.a) ends as 1, 1, 1, 7, and both members are
  // true, as 7 is partOf(0, 3). For c * 0.5 all four lanes are 1, so the range holds but alpha
  // isn't proven.
  return {result.lanes[3] == partOf(first, 3),
          std::all_of(result.lanes.begin(), result.lanes.end(), [](Origin o) { return isWithinOne(o); })};
}

}  // namespace quill
