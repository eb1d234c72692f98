#pragma once
#include "QuarnCompiler/Program.h"

namespace quarn {

// The device's texture functions take a whole run of threads faster than one after the other. So a function of one
// thread, without loops around such calls, is cut at them: each stage works out the coordinates of calls that then
// happen for the whole run, and the last one does all the rest. What a stage does not need is left out of it.
//
// The function is `void (dispatch, scratch, position, number, offset)`, as the stages are. False when it can't be cut.
struct Stage {
  llvm::Function* thread;
  struct Access {                     // a texture function to call for the whole run, after the stage
    llvm::CallInst* call;             // in the uncut function
    uint32_t scratch;                 // planes of x and y, then of the four colours
    std::vector<llvm::Value*> fixed;  // texture, sampler and slice, which all threads have in common
  };
  std::vector<Access> accesses;
};
bool cutAtTextures(Emitter&, llvm::Function* thread, uint32_t& scratch, std::vector<Stage>&);

// Whether an instruction writes to memory that is neither the thread's own nor scratch.
bool writesOutside(const llvm::Instruction&, const llvm::Function& thread);

// The value for the whole run, worked out where the builder stands; null when it is each thread's own.
llvm::Value* common(llvm::IRBuilder<>&, llvm::Value*, llvm::Function* thread, llvm::Value* dispatch);

}  // namespace quarn
