/*
 * Joins a PassBuilder with the four analysis managers and links them, so that passes over a module
 * also get at the analyses of its functions and loops.
 */
#pragma once
#include "llvm/Passes/PassBuilder.h"

namespace quarn {

// LLVM's pass machinery with everything registered.
class Passes {
 public:
  explicit Passes(llvm::TargetMachine* target = nullptr, llvm::PipelineTuningOptions tuning = {})
      : builder(target, tuning) {
    builder.registerModuleAnalyses(modules);
    builder.registerCGSCCAnalyses(components);
    builder.registerFunctionAnalyses(functions);
    builder.registerLoopAnalyses(loops);
    builder.crossRegisterProxies(loops, functions, components, modules);
  }
  template <class P>
  void run(P&& passes, llvm::Module& m) {
    passes.run(m, modules);
  }
  template <class P>
  void run(P&& passes, llvm::Function& f) {
    passes.run(f, functions);
  }
  llvm::PassBuilder builder;

 private:
  // Declared from the inner level to the outer, so that the outer managers, whose results can
  // refer to inner ones, are destroyed first.
  llvm::LoopAnalysisManager loops;
  llvm::FunctionAnalysisManager functions;
  llvm::CGSCCAnalysisManager components;
  llvm::ModuleAnalysisManager modules;
};

}  // namespace quarn
