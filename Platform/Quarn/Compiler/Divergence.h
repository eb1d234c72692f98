#pragma once
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/Dominators.h"

namespace quarn {

// Divergence analysis: finds the values that may differ between threads that reach an instruction together, and the
// branches on which these threads part. All other values are uniform. Loops must be simplified and in LCSSA form.
class Divergence {
 public:
  Divergence(llvm::Function& thread, llvm::DominatorTree&, const llvm::PostDominatorTree&, const llvm::LoopInfo&);

  bool contains(const llvm::Value* v) const { return found.contains(v); }

 private:
  void add(llvm::Value* v) {
    if (found.insert(v).second) fresh.push_back(v);
  }
  void addDivergentPhis(llvm::BasicBlock& fork);

  llvm::DominatorTree& dominators;
  const llvm::PostDominatorTree& postDominators;
  const llvm::LoopInfo& loops;
  llvm::DenseSet<const llvm::Value*> found;
  llvm::SmallVector<llvm::Value*, 32> fresh;  // divergent values whose users are still to be added
};

}  // namespace quarn
