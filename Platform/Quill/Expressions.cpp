// The syntax of expressions.
#include <cstdio>
#include <cstdlib>

#include "Quill/Parser.h"

namespace quill {
namespace {

struct BinaryOperator {
  const char* text;
  Operator op;
  int level;  // 0 binds loosest
};
constexpr BinaryOperator kBinary[] = {
    {"||", Operator::Or, 0},         {"&&", Operator::And, 1},          {"|", Operator::BitOr, 2},
    {"^", Operator::BitXor, 3},      {"&", Operator::BitAnd, 4},        {"==", Operator::Equal, 5},
    {"!=", Operator::NotEqual, 5},   {"<", Operator::Less, 6},          {">", Operator::Greater, 6},
    {"<=", Operator::LessEqual, 6},  {">=", Operator::GreaterEqual, 6}, {"<<", Operator::ShiftLeft, 7},
    {">>", Operator::ShiftRight, 7}, {"+", Operator::Add, 8},           {"-", Operator::Subtract, 8},
    {"*", Operator::Multiply, 9},    {"/", Operator::Divide, 9},        {"%", Operator::Modulo, 9},
};

struct NamedOperator {
  const char* text;
  Operator op;
};
// A compound assignment names the operator that it applies, so '+=' and '+' share Add, and plain
// '=' has None.
constexpr NamedOperator kAssign[] = {
    {"=", Operator::None},    {"+=", Operator::Add},        {"-=", Operator::Subtract},   {"*=", Operator::Multiply},
    {"/=", Operator::Divide}, {"%=", Operator::Modulo},     {"&=", Operator::BitAnd},     {"|=", Operator::BitOr},
    {"^=", Operator::BitXor}, {"<<=", Operator::ShiftLeft}, {">>=", Operator::ShiftRight}};
constexpr NamedOperator kUnary[] = {{"-", Operator::Negate}, {"+", Operator::Plus}, {"!", Operator::Not}};
constexpr NamedOperator kSteps[] = {{"++", Operator::Increment}, {"--", Operator::Decrement}};

// Gives a pointer into the table, or null when the token isn't punctuation or has no entry.
template <class Table>
auto find(const Table& table, const Token& token) -> decltype(&table[0]) {
  if (token.kind == Token::Kind::Punctuation)
    for (const auto& entry : table)
      if (token.text == entry.text) return &entry;
  return nullptr;
}

// Digits and a suffix as the language allows them; whole numbers fit 32 bits.
bool isLiteral(std::string_view text, bool& floating) {
  // Setting bit 0x20 makes 'X' an 'x'. A bare '0x' is too short to count as hexadecimal; it is
  // then read as the digit 0 with an 'x' left over, and fails at the last test.
  const bool hex = text.size() > 2 && text[0] == '0' && (text[1] | 0x20) == 'x';
  // At most 10 characters leave 8 digits after the prefix, which is 32 bits.
  if (hex) return text.size() <= 10 && text.find_first_not_of("0123456789abcdefABCDEF", 2) == text.npos;
  size_t i = 0, digits = 0;
  const auto skipDigits = [&] {
    const size_t start = i;
    while (i < text.size() && text[i] >= '0' && text[i] <= '9') ++i;
    return i - start;
  };
  digits = skipDigits();
  const size_t whole = digits;
  // Digits on both sides add up, so '1.' and '.5' pass, while a lone '.' has none and fails.
  if (i < text.size() && text[i] == '.') ++i, digits += skipDigits(), floating = true;
  if (i < text.size() && (text[i] | 0x20) == 'e') {
    ++i, floating = true;
    if (i < text.size() && (text[i] == '+' || text[i] == '-')) ++i;
    if (!skipDigits()) return false;
  }
  if (i < text.size() && (text[i] == 'f' || text[i] == 'F' || text[i] == 'h' || text[i] == 'H')) ++i, floating = true;
  // A zero before other digits begins an octal number.
  if (!floating && whole > 1 && text[0] == '0' && text.find_first_of("89") != text.npos) return false;
  // Ten digits may be compared as text, since for equal lengths that is the order of their values:
  // 2147483647 passes and 2147483648 doesn't.
  return i == text.size() && digits && (floating || whole < 10 || (whole == 10 && text <= "2147483647"));
}

}  // namespace

const char* operatorText(Operator op) {
  for (const BinaryOperator& b : kBinary)
    if (b.op == op) return b.text;
  for (const NamedOperator& u : kUnary)
    if (u.op == op) return u.text;
  for (const NamedOperator& s : kSteps)
    if (s.op == op) return s.text;
  return "";
}

// The right side is a whole expression again, so assignments group from the right: in a = b += c,
// b += c is read first and becomes the value.
ExpressionPtr Parser::expression() {
  const Nested nested(*this);
  ExpressionPtr left = selection();
  const Position at = peek().at;
  const NamedOperator* op = find(kAssign, peek());
  if (!op) return left;
  ++next_;
  ExpressionPtr value = expression();
  return assign(op->op, at, std::move(left), std::move(value));
}

// Both branches are whole expressions, so a ? b : c = d assigns to c inside the second branch, and
// a ? b : c ? d : e nests to the right.
ExpressionPtr Parser::selection() {
  ExpressionPtr condition = binary(0);
  const Position at = peek().at;
  if (!accept("?")) return condition;
  ExpressionPtr yes = expression();
  expect(":");
  ExpressionPtr no = expression();
  return select(at, std::move(condition), std::move(yes), std::move(no));
}

// Takes operators of at least this level. The right operand starts one level higher, which makes
// equal operators group from the left: in a - b - c, it reads b and stops at the second '-', and
// the loop then makes (a - b) - c. In a + b * c, level 9 lets the right operand take b * c.
ExpressionPtr Parser::binary(int level) {
  ExpressionPtr left = unary();
  for (const BinaryOperator* op; (op = find(kBinary, peek())) && op->level >= level;) {
    const Position at = peek().at;
    ++next_;
    ExpressionPtr right = binary(op->level + 1);
    left = combine(op->op, at, std::move(left), std::move(right));
  }
  return left;
}

ExpressionPtr Parser::unary() {
  const Position at = peek().at;
  if (const NamedOperator* op = find(kSteps, peek())) {
    const Nested nested(*this);
    ++next_;
    return step(Expression::Kind::Unary, op->op, at, unary());
  }
  const NamedOperator* op = find(kUnary, peek());
  if (!op) return postfix();
  const Nested nested(*this);
  ++next_;
  return negate(op->op, at, unary());
}

// Each turn wraps what was read so far, so suffixes apply from left to right: a[1].x takes
// component x of element 1.
ExpressionPtr Parser::postfix() {
  ExpressionPtr e = primary();
  for (;;) {
    const Position at = peek().at;
    if (accept(".")) {
      e = swizzle(at, std::move(e), expectName("components"));
    } else if (accept("[")) {
      ExpressionPtr i = expression();
      expect("]");
      e = index(at, std::move(e), std::move(i));
    } else if (const NamedOperator* op = find(kSteps, peek())) {
      ++next_;
      e = step(Expression::Kind::Postfix, op->op, at, std::move(e));
    } else {
      return e;
    }
  }
}

ExpressionPtr Parser::primary() {
  switch (peek().kind) {
    case Token::Kind::Number: return number();
    case Token::Kind::Name: return name();
    default: break;
  }
  if (!accept("(")) failExpected("an expression");
  ExpressionPtr e = expression();
  expect(")");
  return e;
}

// Suggests how to write a wrong number. Hash functions have unsigned 32-bit constants, which this language only allows
// in hexadecimal.
static std::string adviceOn(std::string_view number) {
  std::string digits(number);
  if (digits.back() == 'u' || digits.back() == 'U') digits.pop_back();
  bool floating = false;
  if (isLiteral(digits, floating)) return floating ? "" : "; write " + digits;
  if (digits.empty() || digits[0] == '0' || digits.find_first_not_of("0123456789") != digits.npos) return "";
  // On overflow strtoull gives its largest value, which is above UINT32_MAX too and so brings no
  // advice. For 4294967295 the advice is '; write 0xFFFFFFFF'.
  const unsigned long long value = std::strtoull(digits.c_str(), nullptr, 10);
  char text[24];
  std::snprintf(text, sizeof text, "; write 0x%llX", value);
  return value > UINT32_MAX ? "" : text;
}

ExpressionPtr Parser::number() {
  const Token& t = tokens_[next_++];
  bool floating = false;
  if (!isLiteral(t.text, floating)) {
    report(t.at, "'" + std::string(t.text) + "' is not a number" + adviceOn(t.text));
    return unknown(t.at);
  }
  ExpressionPtr e = make(Expression::Kind::Number, t.at, floating ? kFloat : kInt);
  e->text = t.text;
  return e;
}

std::vector<ExpressionPtr> Parser::arguments() {
  std::vector<ExpressionPtr> out;
  expect("(");
  if (accept(")")) return out;
  do out.push_back(expression());
  while (accept(","));
  expect(")");
  return out;
}

// The order of the tests decides what a name means: a type's name must be followed by arguments,
// and any other name before '(' is a call, even if a variable has that name.
ExpressionPtr Parser::name() {
  const Token& t = tokens_[next_++];
  if (t.is("true") || t.is("false")) {
    ExpressionPtr e = make(Expression::Kind::Number, t.at, kBool);
    e->text = t.text;
    return e;
  }
  if (const Type* type = typeNamed(t.text)) {
    if (!at("(")) failExpected("'('");
    return construct(t.at, type->plain(), arguments());
  }
  if (at("(")) return call(t.at, t.text, arguments());
  if (t.is("_dc")) return destCoord(t.at);
  const Variable* variable = lookUp(t.text);
  if (!variable) {
    report(t.at, "unknown name " + quoted(t.text) + advice(t.text));
    return unknown(t.at);
  }
  ExpressionPtr e = make(Expression::Kind::Name, t.at, variable->type.plain());
  e->variable = variable;
  if (function_) {
    function_->faulty |= variable->type.base == Base::Unknown;
    // used_ keeps a constant from entering the function's list twice; the list is in the order of
    // first use.
    if (variable->programScope && used_.insert(variable).second) function_->constants.push_back(variable);
  }
  return e;
}

}  // namespace quill
