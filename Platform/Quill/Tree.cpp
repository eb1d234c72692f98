/*
 * Looks up attributes and collects what a kernel depends on. withHelpers gathers the functions
 * that one function reaches through calls, and constantsOf takes such a list and gathers the
 * constants behind it. Both walk the program from its end and reverse the result, which works
 * because a definition stands before its uses. The pointers handed out belong to the program or
 * function and must not outlive it.
 */
#include "Quill/Tree.h"

#include <algorithm>
#include <unordered_set>

namespace quill {

const Attribute* Function::attribute(std::string_view keyword) const {
  for (const Attribute& a : attributes)
    if (a.keyword == keyword) return &a;
  return nullptr;
}

std::vector<const Function*> Program::kernels() const {
  std::vector<const Function*> out;
  for (const auto& f : functions)
    if (f->kernel && !f->faulty) out.push_back(f.get());
  return out;
}

std::vector<const Function*> withHelpers(const Program& program, const Function& function) {
  // Helpers stand before their callers, so one pass from the back finds them all.
  std::unordered_set<const Function*> needed{&function};
  std::vector<const Function*> out;
  // With a, b calling a, and c, a request for b skips c, takes b, marks a and then takes a;
  // reversed, that is a, b.
  for (auto f = program.functions.rbegin(); f != program.functions.rend(); ++f) {
    if (!needed.count(f->get())) continue;
    out.push_back(f->get());
    needed.insert((*f)->calls.begin(), (*f)->calls.end());
  }
  std::reverse(out.begin(), out.end());
  return out;
}

std::vector<const Variable*> constantsOf(const Program& program, const std::vector<const Function*>& functions) {
  std::unordered_set<const Variable*> needed;
  for (const Function* f : functions) needed.insert(f->constants.begin(), f->constants.end());
  std::vector<const Variable*> out;
  for (auto v = program.constants.rbegin(); v != program.constants.rend(); ++v) {
    if (!needed.count(v->get())) continue;
    out.push_back(v->get());
    // A constant's value may use other constants.
    std::vector<const Expression*> rest{(*v)->initializer.get()};
    // The null test below covers constants without an initial value.
    while (!rest.empty()) {
      const Expression* e = rest.back();
      rest.pop_back();
      if (!e) continue;
      if (e->variable) needed.insert(e->variable);
      for (const auto& o : e->operands) rest.push_back(o.get());
    }
  }
  std::reverse(out.begin(), out.end());
  return out;
}

}  // namespace quill
