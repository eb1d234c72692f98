// Optimises modules and emits machine code. Every CPU of a level gets the same instructions, so that all give the same
// bits.
#include "Quarn/Compiler/Passes.h"
#include "Quarn/Compiler/Program.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/MC/TargetRegistry.h"
#include "llvm/Support/TargetSelect.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm/Target/TargetMachine.h"
#include "llvm/Transforms/IPO/AlwaysInliner.h"
#include "llvm/Transforms/IPO/GlobalDCE.h"
#include "llvm/Transforms/InstCombine/InstCombine.h"
#include "llvm/Transforms/Scalar/ADCE.h"
#include "llvm/Transforms/Scalar/EarlyCSE.h"
#include "llvm/Transforms/Scalar/LICM.h"
#include "llvm/Transforms/Scalar/LoopPassManager.h"
#include "llvm/Transforms/Scalar/SROA.h"
#include "llvm/Transforms/Scalar/SimplifyCFG.h"
#include "llvm/Transforms/Utils/Mem2Reg.h"

using namespace llvm;

namespace quarn {
namespace {

FunctionPassManager tidyFunction() {
  FunctionPassManager p;
  p.addPass(SROAPass(SROAOptions::ModifyCFG));
  p.addPass(EarlyCSEPass(true));
  p.addPass(InstCombinePass());
  p.addPass(SimplifyCFGPass());
  // Runs again, because the passes above turn selects between addresses into selects between values. More variables can
  // then leave the memory.
  p.addPass(SROAPass(SROAOptions::ModifyCFG));
  return p;
}

// Passes for vectorised code, which was simplified before. Uniform computations move out of the loop over the threads.
FunctionPassManager finishWide() {
  FunctionPassManager p;
  p.addPass(PromotePass());
  p.addPass(ADCEPass());  // first, or EarlyCSE would reuse unused values in rare paths, and keep them alive
  p.addPass(EarlyCSEPass());
  p.addPass(ADCEPass());
  p.addPass(SimplifyCFGPass());
  p.addPass(createFunctionToLoopPassAdaptor(LICMPass(LICMOptions()), true));
  p.addPass(EarlyCSEPass());
  return p;
}

}  // namespace

void tidy(Module& m) {
  Passes passes;
  ModulePassManager p;
  p.addPass(AlwaysInlinerPass());
  p.addPass(GlobalDCEPass());
  p.addPass(createModuleToFunctionPassAdaptor(tidyFunction()));
  passes.run(p, m);
}

// Registers the target when the module is loaded: the frontend looks it up, too, and must not find it half registered.
__attribute__((constructor)) static void registerTarget() {
  LLVMInitializeX86TargetInfo(), LLVMInitializeX86Target(), LLVMInitializeX86TargetMC(), LLVMInitializeX86AsmPrinter();
}

std::unique_ptr<TargetMachine> makeTarget(int level) {
  std::string error;
  const char* triple = "x86_64-unknown-linux-gnu";
  TargetOptions options;
  options.AllowFPOpFusion = FPOpFusion::Strict;
  return std::unique_ptr<TargetMachine>(TargetRegistry::lookupTarget(triple, error)
                                            ->createTargetMachine(triple, level == 4 ? "x86-64-v4" : "x86-64-v3", "",
                                                                  options, Reloc::PIC_, CodeModel::Small,
                                                                  CodeGenOptLevel::Default));
}

void optimise(Module& m, TargetMachine& target, bool wide) {
  for (auto& f : m) f.addFnAttr("prefer-vector-width", "512");
  Passes passes(&target);
  if (!wide)
    // This pipeline also splits coroutines.
    return passes.run(passes.builder.buildPerModuleDefaultPipeline(OptimizationLevel::O2), m);
  ModulePassManager p;
  p.addPass(GlobalDCEPass());
  p.addPass(createModuleToFunctionPassAdaptor(finishWide()));
  passes.run(p, m);
}

std::string emitObject(Module& m, TargetMachine& target) {
  SmallVector<char, 0> bytes;
  raw_svector_ostream out(bytes);
  legacy::PassManager passes;
  target.addPassesToEmitFile(passes, out, nullptr, CodeGenFileType::ObjectFile);
  passes.run(m);
  return {bytes.begin(), bytes.end()};
}

}  // namespace quarn
