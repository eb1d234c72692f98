// The checked syntax tree of a kernel text. Names are resolved, every expression has its type and every implicit
// conversion is a node of its own, so that printers and analyses need to know nothing of the language's rules.
// Trees are at most kMaxDepth deep: walking one by recursion is safe for any text.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "Quill/Source.h"
#include "Quill/Type.h"

namespace quill {

inline constexpr int kMaxDepth = 400;

struct Builtin;
struct Expression;
struct Function;
struct Statement;
using ExpressionPtr = std::unique_ptr<Expression>;
using StatementPtr = std::unique_ptr<Statement>;

enum class Passing : uint8_t { In, Out, InOut };

// A parameter, a local variable or a constant of the program scope.
struct Variable {
  std::string name;  // empty for an unnamed parameter
  Type type;
  Position at;
  Passing passing = Passing::In;
  bool constant = false;  // declared const
  bool programScope = false;
  bool library = false;       // whether it is from the standard library
  uint8_t hides = 0;          // how many variables of its name are in outer scopes
  ExpressionPtr initializer;  // has the variable's type; null without an initial value
};

enum class Operator : uint8_t {
  None,
  Or,
  And,
  Equal,
  NotEqual,
  Less,
  Greater,
  LessEqual,
  GreaterEqual,
  BitOr,
  BitXor,
  BitAnd,
  ShiftLeft,
  ShiftRight,
  Add,
  Subtract,
  Multiply,
  Divide,
  Modulo,
  Negate,
  Plus,
  Not,
  Increment,
  Decrement,
};
const char* operatorText(Operator op);
inline bool dividesWhole(Operator op, const Type& t) {
  return (op == Operator::Divide || op == Operator::Modulo) && t.base == Base::Int;
}

struct Expression {
  enum class Kind : uint8_t {
    Number,     // text: the literal as written, "true" and "false" included; the type says what it has become
    Name,       // refers to `variable`
    DestCoord,  // the destination coordinate, `_dc`
    Call,       // calls `function` or `builtin` with the operands
    Construct,  // vec4(…): as many components as the type has, or one scalar for all, or one larger vector or matrix
    Convert,    // an implicit conversion of operands[0] to the type: int to float, half to float and back
    Unary,      // Negate, Plus, Not, Increment, Decrement before operands[0]
    Postfix,    // Increment, Decrement after operands[0]
    Binary,     // operands of one type, unless one is a scalar beside a vector, or a matrix is involved
    Assign,     // operands[0] = operands[1]; op None for plain "=", else the operation done first
    Swizzle,    // text: the components as written; lanes: their indices
    Index,      // operands[0][operands[1]]
    Select,     // operands[0] ? operands[1] : operands[2]
  };
  Kind kind;
  Operator op = Operator::None;
  uint16_t depth = 1;
  uint8_t lanes[4] = {};
  Type type;
  Position at;
  std::string text;
  const Variable* variable = nullptr;
  const Function* function = nullptr;
  const Builtin* builtin = nullptr;
  std::vector<ExpressionPtr> operands;
};

struct Statement {
  enum class Kind : uint8_t {
    Block,     // runs `body`, which may be empty
    Declare,   // declares `variables`, all of one base type
    Evaluate,  // computes `expression`, without using the result
    If,        // if (expression) body[0] else body[1], which may be missing
    For,       // for (initial; expression; step) body[0], where the first three may be null
    While,     // while (expression) body[0]
    DoWhile,   // do body[0] while (expression)
    Return,    // returns `expression`, which may be null
    Break,
    Continue,
  };
  Kind kind;
  Position at;
  ExpressionPtr expression, step;
  StatementPtr initial;
  std::vector<StatementPtr> body;
  std::vector<std::unique_ptr<Variable>> variables;
};

// __attribute__((keyword(arguments)))
struct Attribute {
  std::string keyword;
  std::string arguments;
  bool hasArguments = false;
};

struct Function {
  std::string name;
  Type result;
  std::vector<std::unique_ptr<Variable>> parameters;
  StatementPtr body;  // null when faulty
  std::vector<Attribute> attributes;
  Position at;
  bool kernel = false;
  bool library = false;  // whether it is from the standard library
  bool faulty = false;   // has errors, or uses something that has some

  // What the body uses, in order of first use and without repetition.
  std::vector<const Function*> calls;
  std::vector<const Variable*> constants;
  // These members also cover all functions that the body calls.
  bool usesDestCoord = false;
  bool samples = false;
  bool writes = false;  // whether it writes pixels by itself, besides the one that it may return

  const Attribute* attribute(std::string_view keyword) const;
};

// Everything that was compiled into one pool, in the order of the texts. Functions are defined before use, so a
// function's helpers always stand before it.
struct Program {
  std::vector<std::unique_ptr<Function>> functions;
  std::vector<std::unique_ptr<Variable>> constants;

  std::vector<const Function*> kernels() const;  // the kernels without errors
};

// The functions that the function needs, itself last, in the order of their definition.
std::vector<const Function*> withHelpers(const Program& program, const Function& function);
// The program-scope constants that these functions need, in the order of their definition.
std::vector<const Variable*> constantsOf(const Program& program, const std::vector<const Function*>& functions);

}  // namespace quill
