#pragma once
#include "Quarn/Compiler/Lanes.h"

namespace quarn {

// Finds values that change by the same stride from each thread of a run to the next, as most positions do: sums and
// products of the thread's number with uniform values. The stride is uniform, and computed once for the whole run.
class Strides {
 public:
  Strides(Lanes& lanes, llvm::IRBuilder<>& b) : lanes(lanes), b(b) {}

  // Returns a uniform value that says whether the strides are exactly 1 for x and 0 for y. Null if one of them has no
  // stride.
  llvm::Value* goAlongRow(llvm::Value* x, llvm::Value* y);
  // Emits the lanes of a value with a stride at the builder's position, so that only paths that need them compute them.
  llvm::Value* lanesHere(llvm::Value*);

 private:
  llvm::Value* strideOf(llvm::Value*);
  llvm::Value* strideOfResult(llvm::Instruction&);
  llvm::Value* magnitude(llvm::Value* v) { return b.CreateUnaryIntrinsic(llvm::Intrinsic::fabs, v); }

  Lanes& lanes;
  llvm::IRBuilder<>& b;
  llvm::DenseMap<llvm::Value*, llvm::Value*> strides, made;
  llvm::SmallVector<llvm::Value*, 16> exact;  // conditions: if all are true, nothing was rounded
};

}  // namespace quarn
