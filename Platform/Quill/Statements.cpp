// The syntax of statements.
#include <algorithm>
#include <iterator>
#include <optional>

#include "Quill/Parser.h"

namespace quill {

// Reads on after a faulty statement, so that one run can report several errors. Without its own
// scope, the block's variables join the scope that the caller has opened.
StatementPtr Parser::block(bool ownScope) {
  const Nested nested(*this);
  std::optional<Scope> scope;
  if (ownScope) scope.emplace(*this);
  auto s = std::make_unique<Statement>(Statement{Statement::Kind::Block, peek().at});
  expect("{");
  while (!accept("}")) {
    if (peek().kind == Token::Kind::End) failExpected("'}'");
    // A Fault leaves loopBody() before it counts down again. Without the old value, a `break`
    // after the broken loop would pass as one inside a loop.
    const int loops = loops_;
    try {
      s->body.push_back(statement());
    } catch (Fault&) {
      // The same test holds in the enclosing blocks, so the Fault passes through all of them.
      if (errors_ >= kMaxErrors || peek().kind == Token::Kind::End) throw;
      loops_ = loops;
      skipToStatement();
    }
  }
  return s;
}

StatementPtr Parser::statement() {
  const Nested nested(*this);
  if (at("{")) return block();
  // The kind is a block until something else is recognized, which makes a lone `;` an empty block.
  auto s = std::make_unique<Statement>(Statement{Statement::Kind::Block, peek().at});
  if (accept(";")) return s;
  if (atDeclaration()) {
    s->kind = Statement::Kind::Declare;
    skipPrecision();
    const bool constant = accept("const");
    try {
      variables(s->variables, constant);
    } catch (Fault&) {
      // The scope still refers to these variables.
      std::move(s->variables.begin(), s->variables.end(), std::back_inserter(lost_));
      // The statement dies as the Fault leaves, but the variables read so far live on in lost_.
      throw;
    }
    // This leaves before the common expect(";"), so variables() has to take the semicolon itself.
    return s;
  }
  if (at("if") || at("while") || at("do")) return loopOrBranch();
  if (at("for")) return forLoop();
  if (at("return")) return returnStatement();
  if (at("break") || at("continue")) {
    s->kind = at("break") ? Statement::Kind::Break : Statement::Kind::Continue;
    if (!loops_) report(peek().at, quoted(peek().text) + " outside a loop");
    ++next_;
  } else {
    s->kind = Statement::Kind::Evaluate;
    s->expression = expression();
  }
  expect(";");
  return s;
}

// For `if`, `while` and `do`. A `for` converts its condition itself, because there it has no
// parentheses of its own and may be absent.
ExpressionPtr Parser::condition() {
  expect("(");
  ExpressionPtr e = expression();
  expect(")");
  return convert(std::move(e), kBool);
}

// The block of a for loop shares the loop's scope: not every target lets it hide the loop's variables.
StatementPtr Parser::loopBody(bool ownScope) {
  // A count and not a flag: after an inner loop ends, `break` is still valid in the outer one.
  ++loops_;
  std::optional<Scope> scope;
  if (ownScope) scope.emplace(*this);
  StatementPtr s = at("{") ? block(ownScope) : statement();
  --loops_;
  return s;
}

StatementPtr Parser::loopOrBranch() {
  auto s = std::make_unique<Statement>(Statement{Statement::Kind::If, peek().at});
  if (accept("while")) {
    s->kind = Statement::Kind::While;
    s->expression = condition();
    s->body.push_back(loopBody());
  } else if (accept("do")) {
    s->kind = Statement::Kind::DoWhile;
    s->body.push_back(loopBody());
    expect("while");
    s->expression = condition();
    expect(";");
  } else {
    expect("if");
    s->expression = condition();
    // Runs once for the `if` and a second time after an `else`; two bodies end it. An `else if` is
    // simply an If as the second body, which Printer::branches() unfolds again. Each branch has
    // its own scope, even without braces.
    do {
      const Scope scope(*this);
      s->body.push_back(statement());
    } while (s->body.size() == 1 && accept("else"));
  }
  return s;
}

StatementPtr Parser::forLoop() {
  auto s = std::make_unique<Statement>(Statement{Statement::Kind::For, peek().at});
  expect("for");
  expect("(");
  // Opened before the initial statement and kept until the method returns, so the condition, the
  // step and the body all see the loop's variables.
  const Scope scope(*this);
  if (atDeclaration()) {
    // statement() also takes the semicolon, so only the other branch expects one.
    s->initial = statement();
  } else {
    if (!at(";")) {
      s->initial = std::make_unique<Statement>(Statement{Statement::Kind::Evaluate, peek().at});
      s->initial->expression = expression();
    }
    expect(";");
  }
  // An absent condition stays null, and the printer then leaves its place empty.
  if (!at(";")) s->expression = convert(expression(), kBool);
  expect(";");
  if (!at(")")) s->step = expression();
  expect(")");
  s->body.push_back(loopBody(false));
  return s;
}

StatementPtr Parser::returnStatement() {
  auto s = std::make_unique<Statement>(Statement{Statement::Kind::Return, peek().at});
  expect("return");
  // function_ must be set to the function being read, since its result type decides what may
  // follow.
  const bool isVoid = function_->result.base == Base::Void;
  if (!at(";")) {
    s->expression = expression();
    if (isVoid)
      report(s->at, quoted(function_->name) + " returns nothing");
    else
      s->expression = convert(std::move(s->expression), function_->result);
  } else if (!isVoid) {
    report(s->at, quoted(function_->name) + " returns a value");
  }
  expect(";");
  return s;
}

}  // namespace quill
