/*
 * Checks LLVM modules and rewrites them in place. The two checks leave the module as it is: they
 * stop at the first function they can't accept, append a message that names it and return false.
 * isSelfContained() ends with canBeInlined(), so it is the stricter of the two. The names that
 * callInitialisers() returns are the only link to makeLocal(), which needs them once the
 * initialisers have been inlined into the exported functions.
 */
#include "Quarn/Frontend/Sound.h"

#include <set>

#include "Quarn/Frontend/Separate.h"
#include "llvm/ADT/SCCIterator.h"
#include "llvm/Analysis/CallGraph.h"
#include "llvm/Demangle/Demangle.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/ReplaceConstant.h"

using namespace llvm;

namespace quarn {
namespace {

constexpr uint64_t kMostInstructions = 2'000'000, kMostInAll = 20'000'000, kMostStack = 512 << 10;

// Returns false in every case, so that a check can report and fail in one statement. The suffix
// isn't part of the mangled name and would keep it from being demangled: "_Z3foov$t" is reported
// as 'foo()'.
bool refuse(const Function& f, const char* why, std::string& messages) {
  StringRef name = f.getName();
  name.consume_back("$t");
  messages += "program_source: error: function '" + demangle(name) + "' " + why + "\n";
  return false;
}

}  // namespace

// A function's size is its own instructions plus, for each call, the full size of the callee. With
// 10 instructions and two calls of a function of size 5, it counts as 20.
bool canBeInlined(Module& m, std::string& messages) {
  CallGraph graph(m);
  DenseMap<const Function*, uint64_t> sizes;
  uint64_t all = 0;
  for (auto scc = scc_begin(&graph); !scc.isAtEnd(); ++scc)  // callees come first
    for (auto* node : *scc) {
      const Function* f = node->getFunction();
      if (!f || f->isDeclaration()) continue;
      if (scc.hasCycle()) return refuse(*f, "calls itself, which programs for the device can't do", messages);
      uint64_t size = f->getInstructionCount();
      // The order of the walk ensures that callees with a body are in the map already.
      // Declarations and unknown callees aren't, and count as 0.
      for (auto& [call, callee] : *node) size += sizes.lookup(callee->getFunction());
      // The second limit is for the sum over the functions: ten of 2,000,000 instructions just
      // pass, but no eleventh.
      if (size > kMostInstructions || (all += size) > kMostInAll)
        return refuse(*f, "is too long with all that it calls", messages);
      sizes[f] = size;
    }
  return true;
}

bool isSelfContained(Module& m, std::string& messages) {
  for (Function& f : m) {
    uint64_t stack = 0;
    for (Instruction& i : instructions(f)) {
      if (auto* call = dyn_cast<CallBase>(&i); call && !call->getCalledFunction())
        return refuse(f, "calls through a pointer, which programs for the device can't do", messages);
      auto* variable = dyn_cast<AllocaInst>(&i);
      if (!variable) continue;
      if (!variable->isStaticAlloca()) return refuse(f, "has an array whose length is no constant", messages);
      // This adds up the variables of one function, not those of its callees. Exactly 524,288
      // bytes still pass.
      stack += variable->getAllocationSize(m.getDataLayout())->getFixedValue();
      if (stack > kMostStack) return refuse(f, "has variables of more than 512 KB", messages);
    }
  }
  return canBeInlined(m, messages);  // after inlining, calls through pointers may have become recursive calls
}

void guardDivisions(Module& m) {
  for (Function& f : m)
    for (Instruction& i : instructions(f)) {
      if (!i.isIntDivRem()) continue;
      // LLVM removes the checks that constant operands make unnecessary.
      IRBuilder<> b(&i);
      Type* type = i.getType();
      // Freezing gives an undefined divisor one fixed value, so that the tests and the division
      // see the same number.
      Value* divisor = b.CreateFreeze(i.getOperand(1));
      Value* bad = b.CreateIsNull(divisor);
      if (i.getOpcode() == Instruction::SDiv || i.getOpcode() == Instruction::SRem) {
        Value* least = ConstantInt::get(type, APInt::getSignedMinValue(type->getScalarSizeInBits()));
        // In 8 bits, -128 / -1 would be 128, which doesn't fit. Divided by 1 instead, the quotient
        // is -128 and the remainder 0.
        bad = b.CreateOr(bad, b.CreateLogicalAnd(b.CreateICmpEQ(divisor, Constant::getAllOnesValue(type)),
                                                 b.CreateICmpEQ(i.getOperand(0), least)));
      }
      i.setOperand(1, b.CreateSelect(bad, ConstantInt::get(type, 1), divisor));
    }
}

std::vector<std::string> callInitialisers(Module& m) {
  GlobalVariable* list = m.getNamedGlobal("llvm.global_ctors");
  if (!list) return {};
  for (Function& f : m) {
    if (!isThunk(f) || f.isDeclaration()) continue;
    // Each call is inserted ahead of the same instruction, so the initialisers run in the order of
    // the list, before the function's own code.
    IRBuilder<> b(&*f.getEntryBlock().getFirstNonPHIOrDbgOrAlloca());
    for (Value* entry : list->getInitializer()->operands())
      b.CreateCall(cast<Function>(cast<Constant>(entry)->getOperand(1)));
  }
  list->eraseFromParent();

  // Clang marks the point where the value of each constant is complete. Collect the names, and remove the marks.
  std::set<std::string> names;
  for (Function& f : m)
    for (Instruction& i : make_early_inc_range(instructions(f)))
      if (auto* mark = dyn_cast<IntrinsicInst>(&i); mark && mark->getIntrinsicID() == Intrinsic::invariant_start) {
        // Marks outside the initialisers of globals are removed, too, but yield no name.
        if (f.getName().starts_with("__cxx_global_var_init")) names.insert(mark->getArgOperand(1)->getName().str());
        mark->eraseFromParent();
      }
  return {names.begin(), names.end()};
}

void makeLocal(Module& m, const std::vector<std::string>& constants) {
  for (const std::string& name : constants) {
    GlobalVariable* global = m.getNamedGlobal(name);
    if (!global) continue;
    // A constant expression, such as the address of an element, belongs to no function, so the
    // replacement below would pass over it. As an instruction it is found.
    convertUsersOfConstantsToInstructions({global});
    for (Function& f : m) {
      if (!isThunk(f) || f.isDeclaration()) continue;
      AllocaInst* local = IRBuilder<>(&f.getEntryBlock().front()).CreateAlloca(global->getValueType());
      local->setAlignment(global->getAlign().valueOrOne());
      global->replaceUsesWithIf(local, [&](Use& use) {
        auto* user = dyn_cast<Instruction>(use.getUser());
        return user && user->getFunction() == &f;
      });
    }
  }
}

}  // namespace quarn
