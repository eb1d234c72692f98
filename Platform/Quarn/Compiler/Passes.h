/*
 * Bundles LLVM's pass builder with the four analysis managers, so that callers can run passes or
 * query analyses on a module or function. Results stay cached in the managers between calls.
 */
#pragma once
#include "llvm/Analysis/TargetTransformInfo.h"
#include "llvm/Passes/PassBuilder.h"

namespace quarn {

// LLVM's pass machinery with everything registered.
class Passes {
 public:
  explicit Passes(llvm::TargetMachine* target = nullptr) : builder(target) { registerAll(); }
  template <class A>
  typename A::Result& get(llvm::Function& f) {
    return functions.getResult<A>(f);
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
  void registerAll() {
    builder.registerModuleAnalyses(modules);
    builder.registerCGSCCAnalyses(components);
    builder.registerFunctionAnalyses(functions);
    builder.registerLoopAnalyses(loops);
    builder.crossRegisterProxies(loops, functions, components, modules);
  }

  // Members are destroyed in reverse order, so the outer managers, whose cached proxies refer to
  // the inner ones, go first.
  llvm::LoopAnalysisManager loops;
  llvm::FunctionAnalysisManager functions;
  llvm::CGSCCAnalysisManager components;
  llvm::ModuleAnalysisManager modules;
};

}  // namespace quarn
