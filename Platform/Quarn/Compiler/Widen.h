// Vectorises a function of one thread for many threads, as GPUs do: all threads go through the blocks in one order, and
// each block runs under the mask of the threads that have reached it. Blocks that no thread has reached are skipped,
// and a loop runs until the last thread has left it.
#pragma once
#include "Quarn/Compiler/Program.h"

namespace quarn {

// Returns false for irreducible control flow, for structures as values, and for very large variables.
bool canWiden(llvm::Function& thread);

// Emits the vectorised function at the builder's position. Its last argument must be a vector of lanes; the others are
// uniform. Returns the lanes of its result, if it has one.
llvm::Value* widen(Emitter&, llvm::IRBuilder<>&, llvm::Function& thread, llvm::ArrayRef<llvm::Value*> arguments,
                   llvm::Value* mask);

}  // namespace quarn
