/*
 * Decides whether a kernel's samples are fixed enough to be counted beforehand. A Tracer does all
 * its work while constructed: it walks the kernel's tree in the order of execution, marking
 * variables that hold pixel values, and enters called functions with the marks of their arguments.
 * Each sampling call met adds to its image parameter's count, or clears good_ if its position
 * depends on pixels or it may not run. tapsOf then turns good_ and the counts into an answer.
 */
#include "taps.h"

#include <numeric>
#include <set>
#include <unordered_map>

#include "Quill/Builtins.h"

using namespace quill;
using Kind = Expression::Kind;

namespace {

constexpr int kMostTaps = 64;  // their points and colours lie on the stack

// Follows which values come from sampled pixels, through statements and into calls.
class Tracer {
 public:
  explicit Tracer(const Function& kernel) : counts_(kernel.parameters.size()) {
    for (size_t i = 0; i < counts_.size(); i++)
      if (kernel.parameters[i]->type.isImage()) images_[kernel.parameters[i].get()] = i;
    run(*kernel.body);
  }
  bool good() const { return good_; }
  const std::vector<int>& counts() const { return counts_; }

 private:
  using Variables = std::set<const Variable*>;

  void run(const Statement&);
  void branches(const Statement&);
  bool read(const Expression&);  // whether the value comes from pixels
  bool call(const Expression&);
  void assign(const Expression& to, bool fromPixels);

  std::unordered_map<const Variable*, size_t> images_;  // to the kernel's parameter
  std::vector<int> counts_;
  // Marks outlast later assignments, and only a new call of a function clears those of its
  // parameters.
  Variables fromPixels_;
  int depth_ = 0;             // of what may or may not run
  bool conditional_ = false;  // the condition for it comes from pixels
  bool returned_ = false;     // some pixels are done
  bool resultFromPixels_ = false;
  bool good_ = true;
};

void Tracer::run(const Statement& s) {
  using S = Statement::Kind;
  switch (s.kind) {
    case S::Block:
      for (const auto& b : s.body) run(*b);
      break;
    case S::Declare:
      for (const auto& v : s.variables)
        if (v->initializer && (read(*v->initializer) || conditional_)) fromPixels_.insert(v.get());
      break;
    case S::Evaluate: read(*s.expression); break;
    case S::Return:
      if (s.expression && (read(*s.expression) || conditional_)) resultFromPixels_ = true;
      // After if (a) return b; only some pixels go on, so a later sample isn't taken at every one.
      if (depth_ > 0) returned_ = true;
      break;
    case S::Break:
    case S::Continue: break;
    default: branches(s);
  }
}

void Tracer::branches(const Statement& s) {
  if (s.initial) run(*s.initial);
  const bool outer = conditional_;
  depth_++;
  // Twice, so that what a loop's end makes of its variables is known at its beginning.
  for (int pass = 0; pass < (s.kind == Statement::Kind::If ? 1 : 2); pass++) {
    if (s.expression && read(*s.expression)) conditional_ = true;
    for (const auto& b : s.body) run(*b);
    if (s.step) read(*s.step);
  }
  depth_--;
  // Conditions nest, so leaving an inner branch must bring back the outer one's state instead of
  // false.
  conditional_ = outer;
}

void Tracer::assign(const Expression& to, bool fromPixels) {
  const Expression* place = &to;
  while (place->kind == Kind::Swizzle || place->kind == Kind::Index) place = place->operands[0].get();
  if (fromPixels || conditional_) fromPixels_.insert(place->variable);
}

bool Tracer::read(const Expression& e) {
  if (e.kind == Kind::Name) return fromPixels_.contains(e.variable);
  if (e.kind == Kind::Call) return call(e);
  // Of these, not every operand is computed at every pixel.
  const bool maybe = e.kind == Kind::Select || e.op == Operator::And || e.op == Operator::Or;
  bool fromPixels = false;
  // The condition and the left operand count as uncertain too, so a sample in them is refused as
  // well.
  depth_ += maybe;
  for (const auto& o : e.operands) fromPixels |= read(*o);
  depth_ -= maybe;
  if (e.kind == Kind::Assign) assign(*e.operands[0], fromPixels);
  return fromPixels;
}

bool Tracer::call(const Expression& e) {
  std::vector<bool> arguments;
  bool any = false;
  for (const auto& o : e.operands) {
    // Images get false, which keeps the indices in step with the parameters.
    arguments.push_back(!o->type.isImage() && read(*o));
    any |= arguments.back();
  }
  if (e.builtin) {
    if (e.builtin->name != "sample" && e.builtin->name != "texture2D") return any;
    if (any || depth_ > 0 || returned_) good_ = false;
    if (const auto image = images_.find(e.operands[0]->variable); image != images_.end()) counts_[image->second]++;
    return true;
  }
  const Function& f = *e.function;
  if (!f.samples && !any) return false;
  // Calls of one function share its parameter variables, so a mark left by an earlier call must be
  // erased. As the body is walked anew for each call, a helper with 3 samples called twice counts
  // 6.
  for (size_t i = 0; i < arguments.size(); i++) {
    const Variable* p = f.parameters[i].get();
    if (p->type.isImage())
      images_[p] = images_[e.operands[i]->variable];
    else if (arguments[i])
      fromPixels_.insert(p);
    else
      fromPixels_.erase(p);
  }
  const bool returned = returned_, result = resultFromPixels_;
  resultFromPixels_ = false;
  run(*f.body);
  const bool fromPixels = resultFromPixels_;
  // A return in the callee ends only the callee, so the caller's state comes back.
  returned_ = returned, resultFromPixels_ = result;
  // What the callee leaves in its other than In parameters flows back to the caller's variables.
  for (size_t i = 0; i < arguments.size(); i++)
    if (f.parameters[i]->passing != Passing::In) assign(*e.operands[i], fromPixels_.contains(f.parameters[i].get()));
  return fromPixels;
}

}  // namespace

std::optional<std::vector<int>> tapsOf(const Function& kernel) {
  if (!kernel.samples) return {};
  const Tracer tracer(kernel);
  const int taps = std::accumulate(tracer.counts().begin(), tracer.counts().end(), 0);
  // The limit is on the sum: counts of 40 and 30 make 70 and are refused, though each is below 64.
  if (!tracer.good() || taps == 0 || taps > kMostTaps) return {};
  return tracer.counts();
}
