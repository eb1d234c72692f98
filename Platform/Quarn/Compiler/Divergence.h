#pragma once
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/Dominators.h"

namespace quarn {

// What may differ between the threads that come to it together, and which branches part them. All else is the same for
// these. Expects loops with one way in and one way back, whose results go through a choice at each exit.
class Divergence {
 public:
  Divergence(llvm::Function& thread, llvm::DominatorTree&, const llvm::PostDominatorTree&, const llvm::LoopInfo&);

  bool contains(const llvm::Value* v) const { return found.contains(v); }

 private:
  void add(llvm::Value* v) {
    if (found.insert(v).second) fresh.push_back(v);
  }
  void addChoicesAfter(llvm::BasicBlock& fork);

  llvm::DominatorTree& before;
  const llvm::PostDominatorTree& after;
  const llvm::LoopInfo& loops;
  llvm::DenseSet<const llvm::Value*> found;
  llvm::SmallVector<llvm::Value*, 32> fresh;  // whose users are still to be added
};

}  // namespace quarn
