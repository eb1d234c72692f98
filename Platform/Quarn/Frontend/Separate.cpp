/*
 * Turns one LLVM module that holds a whole library into separate bitcode for each of its
 * functions. Everything is first inlined into the thunks, the functions whose names end in "$t",
 * which alone keep their linkage. The module is then cloned once per function, and dead code
 * elimination strips each clone down to what its one thunk reaches. What is left tells which
 * constants the function uses and whether its threads must run together, so both are read only
 * after inlining and stripping.
 */
#include "Quarn/Frontend/Separate.h"

#include "Quarn/Compiler/Passes.h"
#include "Quarn/Frontend/Sound.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Bitcode/BitcodeWriter.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm/Transforms/IPO/AlwaysInliner.h"
#include "llvm/Transforms/IPO/GlobalDCE.h"
#include "llvm/Transforms/InstCombine/InstCombine.h"
#include "llvm/Transforms/Scalar/EarlyCSE.h"
#include "llvm/Transforms/Scalar/IndVarSimplify.h"
#include "llvm/Transforms/Scalar/LoopPassManager.h"
#include "llvm/Transforms/Scalar/LoopRotation.h"
#include "llvm/Transforms/Scalar/LoopUnrollPass.h"
#include "llvm/Transforms/Scalar/SROA.h"
#include "llvm/Transforms/Scalar/SimplifyCFG.h"
#include "llvm/Transforms/Utils/Cloning.h"

using namespace llvm;

namespace quarn {
namespace {

// Keeps loops that read textures from being unrolled. Only a program's first few reads become inline instructions, and
// each copy of a loop's body would count. Loops that index arrays gain more from unrolling.
struct KeepLoopsOfReads : PassInfoMixin<KeepLoopsOfReads> {
  PreservedAnalyses run(Loop& loop, LoopAnalysisManager&, LoopStandardAnalysisResults& known, LPMUpdater&) {
    constexpr unsigned kFewRounds = 4;
    bool reads = false, indexes = false;
    for (BasicBlock* block : loop.blocks())
      for (Instruction& i : *block) {
        if (auto* call = dyn_cast<CallInst>(&i))
          reads |= is_contained({"qrn_sample", "qrn_read"}, call->getCalledOperand()->getName());
        if (auto* address = dyn_cast<GetElementPtrInst>(&i)) indexes |= !address->hasAllConstantIndices();
      }
    // The trip count is 0 if it isn't a known constant, so such loops stay unmarked, as do those
    // of up to 4 rounds; a loop of 5 is marked.
    if (reads && !indexes && known.SE.getSmallConstantTripCount(&loop) > kFewRounds) loop.setLoopAlreadyUnrolled();
    return PreservedAnalyses::all();
  }
};

void inlineAll(Module& m) {
  // This list would keep its entries alive through GlobalDCE.
  if (auto* used = m.getNamedGlobal("llvm.compiler.used")) used->eraseFromParent();
  for (auto& f : m) {
    for (auto* a : {"target-cpu", "target-features", "tune-cpu", "min-legal-vector-width",
                    "stack-protector-buffer-size", "no-trapping-math", "frame-pointer"})
      f.removeFnAttr(a);
    // With this attribute LLVM may assume that loops without side effects end, and delete them.
    f.removeFnAttr(Attribute::MustProgress);
    if (f.isDeclaration()) continue;
    f.setComdat(nullptr);
    // Thunks are the roots for GlobalDCE. The other functions become internal and vanish once
    // inlined.
    if (isThunk(f)) continue;
    f.setLinkage(GlobalValue::InternalLinkage);
    // LLVM's verifier rejects AlwaysInline beside NoInline, and OptimizeNone without NoInline, so
    // both go.
    f.removeFnAttr(Attribute::NoInline);
    f.removeFnAttr(Attribute::OptimizeNone);
    f.addFnAttr(Attribute::AlwaysInline);
  }
  ModulePassManager passes;
  passes.addPass(AlwaysInlinerPass());
  passes.addPass(GlobalDCEPass());
  FunctionPassManager each;
  const auto tidy = [&] {
    each.addPass(SROAPass(SROAOptions::ModifyCFG));
    each.addPass(EarlyCSEPass());
    each.addPass(InstCombinePass());
    each.addPass(SimplifyCFGPass());
  };
  // SROA must put loop counters into registers before the loop passes can analyse them; the second
  // round folds what unrolling made constant.
  tidy();
  // Short loops are unrolled, so that their counters become constants.
  LoopPassManager loops;
  loops.addPass(LoopRotatePass());
  loops.addPass(IndVarSimplifyPass());
  // Must come before the unrolling, which heeds the mark.
  loops.addPass(KeepLoopsOfReads());
  loops.addPass(LoopFullUnrollPass(3));
  each.addPass(createFunctionToLoopPassAdaptor(std::move(loops)));
  tidy();
  passes.addPass(createModuleToFunctionPassAdaptor(std::move(each)));
  Passes().run(passes, m);
}

// Finds out whether the threads of a function must run together, as they use barriers or shared memory.
void inspect(Function& thunk, FunctionCode& f) {
  // Only calls in the thunk's own body are seen, so helpers must have been inlined by now.
  for (auto& block : thunk)
    for (auto& i : block) {
      auto* call = dyn_cast<CallInst>(&i);
      if (!call || !call->getCalledFunction()) continue;
      const StringRef name = call->getCalledFunction()->getName();
      if (call->getIntrinsicID() == Intrinsic::var_annotation || name == "qrn_barrier" || name == "qrn_exchange")
        f.together = true;
    }
  for (auto& p : f.parameters) f.together |= p.place == Place::ThreadgroupMemory;
}

}  // namespace

bool isThunk(const GlobalValue& v) { return v.getName().ends_with("$t"); }

bool separate(Module& m, const std::vector<ConstantUse>& constants, LibraryCode& library, std::string& messages) {
  const std::vector<std::string> computed = callInitialisers(m);
  if (!canBeInlined(m, messages)) return false;
  guardDivisions(m);
  inlineAll(m);
  if (!computed.empty()) {
    makeLocal(m, computed);
    inlineAll(m);
  }
  if (!isSelfContained(m, messages)) return false;
  // Clones inherit both names, so they are cleared before the loop.
  m.setModuleIdentifier("");
  m.setSourceFileName("");
  for (auto& shared : library.functions) {
    auto& f = const_cast<FunctionCode&>(*shared);
    const std::string name = f.name + "$t";
    ValueToValueMapTy map;
    // For "blur", "blur$t" keeps its body while "edge$t" becomes a mere declaration, which
    // GlobalDCE then drops.
    auto one = CloneModule(m, map, [&](const GlobalValue* v) { return !isThunk(*v) || v->getName() == name; });
    auto* thunk = one->getFunction(name);
    if (!thunk || thunk->isDeclaration()) {
      messages += "program_source: error: function '" + f.name + "' has no code\n";
      // Functions earlier in the list have been filled in by then.
      return false;
    }
    thunk->setName("t");
    ModulePassManager passes;
    passes.addPass(GlobalDCEPass());
    Passes().run(passes, *one);
    inspect(*thunk, f);
    // A constant that only other functions use has lost its global or its uses by now.
    for (auto& c : constants)
      if (auto* g = one->getNamedGlobal(c.symbol); g && !g->use_empty()) f.constants.push_back(c);
    raw_string_ostream out(f.bitcode);
    WriteBitcodeToFile(*one, out);
  }
  return true;
}

}  // namespace quarn
