#pragma once
#include "Quarn/Compiler/Lanes.h"

namespace quarn {

// Numbers that go on evenly from each thread of a run to the next, as most positions do: sums of the thread's number
// and of what is uniform, times what is uniform. How far they go is worked out once for the whole run.
class Strides {
 public:
  Strides(Lanes& lanes, llvm::IRBuilder<>& b) : lanes(lanes), b(b) {}

  // Whether x goes on by exactly 1 while y stays, as a uniform value. Null if they are no such numbers.
  llvm::Value* goAlongRow(llvm::Value* x, llvm::Value* y);
  // The lanes of such a number, worked out where the builder stands. So only those who need them pay for them.
  llvm::Value* lanesHere(llvm::Value*);

 private:
  llvm::Value* strideOf(llvm::Value*);
  llvm::Value* strideOfResult(llvm::Instruction&);
  llvm::Value* magnitude(llvm::Value* v) { return b.CreateUnaryIntrinsic(llvm::Intrinsic::fabs, v); }

  Lanes& lanes;
  llvm::IRBuilder<>& b;
  llvm::DenseMap<llvm::Value*, llvm::Value*> strides, made;
  llvm::SmallVector<llvm::Value*, 16> exact;  // where all of these hold, no step rounds
};

}  // namespace quarn
