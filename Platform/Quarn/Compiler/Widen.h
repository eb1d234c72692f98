// From a function of one thread to code for many threads side by side, as a graphics processor runs them: all go
// through the blocks in one order, each block under the mask of the threads that have come to it. Blocks to which none
// has come are passed over, and a loop goes on until the last thread has left it.
#pragma once
#include "Quarn/Compiler/Program.h"

namespace quarn {

// Not with jumps into loops, structures as values, or very large variables.
bool canWiden(llvm::Function& thread);

// Writes the function's work where the builder stands. Its last argument is given as lanes, the others are common to
// all threads. Returns the lanes of its result, if it has one.
llvm::Value* widen(Emitter&, llvm::IRBuilder<>&, llvm::Function& thread, llvm::ArrayRef<llvm::Value*> arguments,
                   llvm::Value* mask);

}  // namespace quarn
