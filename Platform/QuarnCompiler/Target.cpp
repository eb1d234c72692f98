// From a module to machine code. Every processor of a level gets the same instructions, so that all give the same bits.
#include "QuarnCompiler/Passes.h"
#include "QuarnCompiler/Program.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/IR/Verifier.h"
#include "llvm/MC/TargetRegistry.h"
#include "llvm/Support/TargetSelect.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm/Target/TargetMachine.h"
#include "llvm/Transforms/IPO/AlwaysInliner.h"
#include "llvm/Transforms/IPO/GlobalDCE.h"
#include "llvm/Transforms/InstCombine/InstCombine.h"
#include "llvm/Transforms/Scalar/EarlyCSE.h"
#include "llvm/Transforms/Scalar/LICM.h"
#include "llvm/Transforms/Scalar/LoopPassManager.h"
#include "llvm/Transforms/Scalar/SROA.h"
#include "llvm/Transforms/Scalar/Scalarizer.h"
#include "llvm/Transforms/Scalar/SimplifyCFG.h"
#include "llvm/Transforms/Utils/LowerSwitch.h"
#include "llvm/Transforms/Vectorize/LoopVectorize.h"

using namespace llvm;

namespace quarn {
namespace {

// SROA goes first because it turns stack variables into plain values, and only then can the passes
// after it see what is equal or can be folded.
FunctionPassManager tidyFunction() {
  FunctionPassManager p;
  p.addPass(SROAPass(SROAOptions::ModifyCFG));
  p.addPass(EarlyCSEPass(true));
  p.addPass(InstCombinePass());
  p.addPass(SimplifyCFGPass());
  return p;
}

// Colours become four numbers, so that a loop over threads can put the numbers of 16 threads side by side.
FunctionPassManager splitVectors() {
  FunctionPassManager p = tidyFunction();
  // The loop vectorizer refuses loops that still hold vector types, so loads, stores and inserts
  // or extracts at variable positions have to be split as well as the arithmetic.
  ScalarizerPassOptions options;
  options.ScalarizeLoadStore = true;
  options.ScalarizeVariableInsertExtract = true;
  p.addPass(ScalarizerPass(options));
  p.addPass(InstCombinePass());
  p.addPass(EarlyCSEPass(true));
  return p;
}

// What is the same for all threads leaves their loop, which then becomes wide where it can.
FunctionPassManager makeLoops() {
  FunctionPassManager p;
  p.addPass(LowerSwitchPass());  // a switch would keep the loop narrow
  LoopPassManager loops;
  loops.addPass(LICMPass(LICMOptions()));
  // The second argument asks for MemorySSA, without which LICM doesn't run under this pass
  // manager.
  p.addPass(createFunctionToLoopPassAdaptor(std::move(loops), true));
  p.addPass(LoopVectorizePass());
  p.addPass(InstCombinePass());
  p.addPass(EarlyCSEPass(true));
  // Comes after the vectorizer, since it may build switches and tables out of chains of
  // comparisons again.
  p.addPass(SimplifyCFGPass(SimplifyCFGOptions().convertSwitchToLookupTable(true).hoistCommonInsts(true)));
  return p;
}

// Says of the outer loop that its iterations are independent, as threads are.
void markIndependent(Function& f, unsigned width) {
  // Takes f to be a loop over threads whose header is the entry block's only successor. Each
  // instruction that may touch memory joins one access group, and the loop's note names that
  // group, which tells the vectorizer that accesses of different iterations don't conflict. The
  // note goes on each block that jumps back to the header.
  LLVMContext& c = f.getContext();
  MDNode* group = MDNode::getDistinct(c, {});
  for (auto& block : f)
    for (auto& i : block)
      if (i.mayReadOrWriteMemory()) i.setMetadata(LLVMContext::MD_access_group, group);
  const auto note = [&](const char* name, Type* type, unsigned value) {
    return MDNode::get(c, {MDString::get(c, name), ConstantAsMetadata::get(ConstantInt::get(type, value))});
  };
  BasicBlock* head = f.getEntryBlock().getSingleSuccessor();
  if (!head) return;
  for (auto* block : predecessors(head)) {
    if (block == &f.getEntryBlock()) continue;
    MDNode* loop =
        MDNode::getDistinct(c, {nullptr, MDNode::get(c, {MDString::get(c, "llvm.loop.parallel_accesses"), group}),
                                note("llvm.loop.vectorize.enable", Type::getInt1Ty(c), 1),
                                note("llvm.loop.vectorize.width", Type::getInt32Ty(c), width),
                                note("llvm.loop.interleave.count", Type::getInt32Ty(c), 1)});
    // A loop's note must have itself as its first operand. It can't refer to itself before it
    // exists, hence the null above.
    loop->replaceOperandWith(0, loop);
    block->getTerminator()->setMetadata(LLVMContext::MD_loop, loop);
  }
}

// The vectorizer marks the loops it is done with, and one mark anywhere in the function is enough
// here, on an inner loop too. The first operand of a loop's note is the note itself, whose own
// first operand is no string, so it is passed over.
bool isWide(const Function& f) {
  for (auto& block : f)
    if (auto* loop = block.getTerminator()->getMetadata(LLVMContext::MD_loop))
      for (auto& o : loop->operands())
        if (auto* n = dyn_cast<MDNode>(o); n && n->getNumOperands())
          if (auto* name = dyn_cast<MDString>(n->getOperand(0)); name && name->getString() == "llvm.loop.isvectorized")
            return true;
  return false;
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

std::unique_ptr<TargetMachine> makeTarget(int level) {
  static const bool once = (LLVMInitializeX86TargetInfo(), LLVMInitializeX86Target(), LLVMInitializeX86TargetMC(),
                            LLVMInitializeX86AsmPrinter(), true);
  (void)once;
  std::string error;
  const char* triple = "x86_64-unknown-linux-gnu";
  TargetOptions options;
  // A fused multiply-add rounds once where a multiplication and an addition round twice, so fusing
  // them would change the bits.
  options.AllowFPOpFusion = FPOpFusion::Strict;
  return std::unique_ptr<TargetMachine>(TargetRegistry::lookupTarget(triple, error)
                                            ->createTargetMachine(triple, level == 4 ? "x86-64-v4" : "x86-64-v3", "",
                                                                  options, Reloc::PIC_, CodeModel::Small,
                                                                  CodeGenOptLevel::Default));
}

bool optimise(Module& m, TargetMachine& target, int level, const std::vector<Function*>& wide,
              const std::set<std::string>& plain, std::set<std::string>& failed) {
  // Names are kept because GlobalDCE may delete functions, and a pointer to a deleted one must not
  // be used.
  std::vector<std::string> names;
  for (auto* f : wide) names.push_back(f->getName().str());
  // At level 4, 16 numbers of 32 bits fill 512 bits; without this attribute the code generator may
  // prefer vectors of 256. Otherwise 8 numbers fill 256 bits.
  for (auto& f : m) f.addFnAttr("prefer-vector-width", "512");
  Passes passes(&target);
  ModulePassManager first;
  first.addPass(AlwaysInlinerPass());
  first.addPass(GlobalDCEPass());
  passes.run(first, m);
  if (names.empty()) {  // threads one by one; this splits coroutines too
    passes.run(passes.builder.buildPerModuleDefaultPipeline(OptimizationLevel::O2), m);
    return true;
  }
  for (auto& name : names)
    if (!plain.contains(name)) {
      Function& f = *m.getFunction(name);
      passes.run(splitVectors(), f);
      markIndependent(f, level == 4 ? 16 : 8);
    }
  for (auto& f : m) {
    if (f.isDeclaration()) continue;
    // The functions skipped here have been through the same passes at the start of splitVectors.
    if (!is_contained(names, f.getName()) || plain.contains(f.getName().str())) passes.run(tidyFunction(), f);
    passes.run(makeLoops(), f);
  }
  // Only functions that were meant to be wide can fail. Names are added to the set and not
  // removed, so one that isn't empty on entry makes the result false.
  for (auto& name : names)
    if (auto* f = m.getFunction(name); f && !plain.contains(name) && !isWide(*f)) failed.insert(name);
  return failed.empty();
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
