#include "Quarn/Compiler/Divergence.h"

#include "llvm/Analysis/IteratedDominanceFrontier.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace quarn {

// Divergence begins at the function's last argument, which is the thread's number, at variables on the stack, and at
// all instructions that write to memory. It spreads to all users of divergent values.
Divergence::Divergence(Function& thread, DominatorTree& dominators, const PostDominatorTree& postDominators,
                       const LoopInfo& loops)
    : dominators(dominators), postDominators(postDominators), loops(loops) {
  if (!thread.arg_empty()) add(std::prev(thread.arg_end()));
  for (Instruction& i : instructions(thread))
    if (isa<AllocaInst>(i) || i.mayWriteToMemory()) add(&i);
  while (!fresh.empty()) {
    Value* v = fresh.pop_back_val();
    if (auto* branch = dyn_cast<BranchInst>(v)) addDivergentPhis(*branch->getParent());
    for (User* user : v->users()) add(user);
  }
}

// Finds the phis that a divergent branch makes divergent: threads reach them on different paths, or leave a loop in
// different iterations.
void Divergence::addDivergentPhis(BasicBlock& fork) {
  const auto* end = postDominators.getNode(&fork)->getIDom();
  const BasicBlock* reunion = end ? end->getBlock() : nullptr;  // null if they don't meet again before they return
  const SmallPtrSet<BasicBlock*, 2> ways(succ_begin(&fork), succ_end(&fork));
  SmallPtrSet<BasicBlock*, 16> passed;
  SmallVector<BasicBlock*, 16> next(ways.begin(), ways.end());
  while (!next.empty()) {
    BasicBlock* block = next.pop_back_val();
    if (passed.insert(block).second && block != reunion) append_range(next, successors(block));
  }

  ForwardIDFCalculator frontier(dominators);
  frontier.setDefiningBlocks(ways);
  frontier.setLiveInBlocks(passed);
  SmallVector<BasicBlock*, 8> joins;
  frontier.calculate(joins);
  for (BasicBlock* join : joins)
    if (!loops.isLoopHeader(join))  // all threads enter a loop from the same block
      for (PHINode& phi : join->phis())
        if (!phi.hasConstantValue()) add(&phi);

  for (const Loop* loop = loops.getLoopFor(&fork); loop; loop = loop->getParentLoop()) {
    if (!passed.contains(loop->getHeader())) continue;
    SmallVector<BasicBlock*, 4> exits;
    loop->getUniqueExitBlocks(exits);
    for (BasicBlock* exit : exits)
      for (PHINode& phi : exit->phis())
        if (!all_of(phi.incoming_values(), [&](Value* v) { return loop->isLoopInvariant(v); })) add(&phi);
  }
}

}  // namespace quarn
