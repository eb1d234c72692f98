/*
 * Turns a function for one thread into code that runs many threads as lanes of vectors. canWiden
 * rejects what can't be converted; widen then simplifies the function and lets Widener walk its
 * blocks in reverse post-order. Each block takes its mask from a variable in `waiting`, emits its
 * instructions through `lanes`, and sends the threads on by adding them to the masks of its
 * successors. Phis travel the same way, through variables of their own. A loop is emitted as a
 * whole at the place of its header.
 */
#include "Quarn/Compiler/Widen.h"

#include "Quarn/Compiler/Lanes.h"
#include "Quarn/Compiler/Passes.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/Analysis/CFG.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/Transforms/InstCombine/InstCombine.h"
#include "llvm/Transforms/Scalar/EarlyCSE.h"
#include "llvm/Transforms/Scalar/Scalarizer.h"
#include "llvm/Transforms/Utils/LCSSA.h"
#include "llvm/Transforms/Utils/LoopSimplify.h"
#include "llvm/Transforms/Utils/LowerSwitch.h"

using namespace llvm;

namespace quarn {
namespace {

// Splits vectors into scalars and switches into branches, and brings loops into simplified and LCSSA form.
void simplify(Function& f) {
  ScalarizerPassOptions options;
  options.ScalarizeLoadStore = true;
  options.ScalarizeVariableInsertExtract = true;
  FunctionPassManager p;
  p.addPass(ScalarizerPass(options));
  p.addPass(EarlyCSEPass());
  p.addPass(InstCombinePass());
  // Needed because addInstructions passes threads on only at branches; LoopSimplify comes later,
  // since this pass changes the blocks.
  p.addPass(LowerSwitchPass());
  // Gives each loop a single latch and a preheader, which firstWithSameThreads and send rely on.
  p.addPass(LoopSimplifyPass());
  // Values that leave a loop now pass through phis, so send can keep each thread's value from the
  // iteration in which it left.
  p.addPass(LCSSAPass());
  Passes().run(p, f);
}

// Emits the vectorised function. Values that blocks pass on are stored in variables, which a later pass promotes to
// registers.
class Widener {
 public:
  Widener(Emitter& e, IRBuilder<>& b, Function& f, Value* mask)
      : emit(e),
        b(b),
        thread(f),
        maskType(cast<FixedVectorType>(mask->getType())),
        order(&f),
        dominators(f),
        postDominators(f),
        loops(dominators),
        divergence(f, dominators, postDominators, loops),
        lanes(e, b, divergence, loops, maskType->getNumElements()) {
    for (BasicBlock* block : order) {
      // All threads of the mask start at the entry block, and nobody waits elsewhere.
      waiting[block] = variable(block->isEntryBlock() ? mask : Constant::getNullValue(maskType));
      for (PHINode& phi : block->phis())
        for (Type* type : lanes.typesOf(&phi)) phiVariables[&phi].push_back(variable(PoisonValue::get(type)));
    }
    if (!f.getReturnType()->isVoidTy())
      result = variable(Constant::getNullValue(VectorType::get(f.getReturnType(), maskType)));
  }

  Value* run(ArrayRef<Value*> arguments) {
    for (Argument& a : thread.args()) lanes.partsOf(&a) = {arguments[a.getArgNo()]};
    addBlocksOf(nullptr);
    return result ? load(result) : nullptr;
  }

 private:
  AllocaInst* variable(Value* first) {
    auto* v = cast<AllocaInst>(lanes.variable(first->getType()));
    b.CreateStore(first, v);
    return v;
  }
  Value* load(AllocaInst* v) { return b.CreateLoad(v->getAllocatedType(), v); }
  // Reads a variable and resets it in one step, so that the next iteration of a loop doesn't find
  // threads or values of the last one.
  Value* exchange(AllocaInst* v, Value* next) {
    Value* old = load(v);
    b.CreateStore(next, v);
    return old;
  }

  // Emits the blocks that belong directly to `loop`, or to no loop if it is null. An inner loop is
  // emitted when its header comes up, and its other blocks are passed over here.
  void addBlocksOf(const Loop* loop) {
    for (BasicBlock* block : order) {
      const Loop* own = loops.getLoopFor(block);
      if (own == loop)
        addBlock(*block);
      else if (loops.isLoopHeader(block) && own->getParentLoop() == loop)
        addLoop(*own);
    }
  }

  // Threads that take the back edge wait at the header again, so the loop runs while that mask has
  // a thread. If four threads need 1, 3, 2 and 3 iterations, the body runs three times.
  void addLoop(const Loop& loop) {
    BasicBlock *head = emit.block(b), *body = emit.block(b), *done = emit.block(b);
    b.CreateBr(head);
    b.SetInsertPoint(head);
    b.CreateCondBr(lanes.any(load(waiting[loop.getHeader()])), body, done);
    b.SetInsertPoint(body);
    addBlocksOf(&loop);
    b.CreateBr(head);
    b.SetInsertPoint(done);
  }

  void addBlock(BasicBlock& block) {
    const BasicBlock* first = firstWithSameThreads(block);
    Value* arrived = exchange(waiting[&block], Constant::getNullValue(maskType));
    // If an earlier block has the same threads, its mask is reused and `arrived` goes unused. The
    // exchange above is still needed to empty the variable.
    Value* mask = masks.try_emplace(first, arrived).first->second;
    if (block.isEntryBlock()) lanes.everyone = mask;
    for (PHINode& phi : block.phis())
      for (AllocaInst* v : phiVariables[&phi])
        lanes.partsOf(&phi).push_back(exchange(v, PoisonValue::get(v->getAllocatedType())));
    // Blocks with the threads of a loop header need no test, as addLoop has just found one there.
    if (first->isEntryBlock() || loops.isLoopHeader(first) || isCheap(block)) return addInstructions(block, mask);

    BasicBlock *test = b.GetInsertBlock(), *body = emit.block(b), *done = emit.block(b);
    b.CreateCondBr(lanes.any(mask), body, done);
    b.SetInsertPoint(body);
    addInstructions(block, mask);
    // Fetched again, because adding instructions may have moved the builder to another block than
    // `body`.
    BasicBlock* last = b.GetInsertBlock();
    b.CreateBr(done);
    b.SetInsertPoint(done);
    for (Instruction& i : block)
      if (!isa<PHINode>(i) && i.isUsedOutsideOfBlock(&block))
        for (Value*& part : lanes.partsOf(&i)) {
          PHINode* phi = b.CreatePHI(part->getType(), 2);
          phi->addIncoming(part, last);
          // Poison does no harm: if no thread ran this block, none reaches a use of its values
          // either.
          phi->addIncoming(PoisonValue::get(part->getType()), test);
          part = phi;
        }
  }

  // The earliest block whose threads all reach this one, in the same iteration of the same loop.
  const BasicBlock* firstWithSameThreads(const BasicBlock& block) const {
    const Loop* loop = loops.getLoopFor(&block);
    const BasicBlock* first = &block;
    if (loop) {
      SmallVector<BasicBlock*, 4> ends = {loop->getLoopLatch()};
      loop->getExitingBlocks(ends);
      // In a loop, post-dominance isn't enough: a thread could pass this block only in a later
      // iteration. If it dominates the latch and all exits, no iteration ends without it.
      if (!all_of(ends, [&](BasicBlock* end) { return dominators.dominates(&block, end); })) return first;
    }
    // Climbs the dominator tree while this block is certain to follow. In "if (c) A; B", B takes
    // the mask of the block that tests c, but A keeps its own.
    for (auto* node = dominators.getNode(&block); node && postDominators.dominates(&block, node->getBlock());
         node = node->getIDom())
      if (loops.getLoopFor(node->getBlock()) == loop) first = node->getBlock();
    return first;
  }

  // Whether a block is better run for no thread at all than skipped: it is harmless, and faster than a mispredicted
  // branch. Divisions aren't, because most later instructions wait for their result.
  static bool isCheap(const BasicBlock& block) {
    constexpr size_t kMost = 24;
    return block.size() <= kMost && all_of(block, [](const Instruction& i) {
             return isa<PHINode>(i) || i.isTerminator() ||
                    (i.getOpcode() != Instruction::FDiv && isSafeToSpeculativelyExecute(&i));
           });
  }

  void addInstructions(BasicBlock& block, Value* mask) {
    for (Instruction& i : make_range(block.getFirstNonPHIIt(), std::prev(block.end()))) lanes.add(i, mask);
    // Changes only the lanes that return here, so that several returns can each add their own.
    if (auto* end = dyn_cast<ReturnInst>(block.getTerminator()); end && result)
      b.CreateStore(b.CreateSelect(mask, lanes.wide(end->getReturnValue()), load(result)), result);
    auto* branch = dyn_cast<BranchInst>(block.getTerminator());
    if (!branch) return;
    if (branch->isUnconditional()) return send(block, *branch->getSuccessor(0), mask);
    Value* yes = b.CreateFreeze(lanes.wide(branch->getCondition()));  // inactive lanes may hold undefined values
    // With mask 1110 and condition 1010, the first successor gets 1010 and the second 0100. No
    // thread is lost or sent twice.
    send(block, *branch->getSuccessor(0), b.CreateAnd(mask, yes));
    send(block, *branch->getSuccessor(1), b.CreateAnd(mask, b.CreateNot(yes)));
  }

  // Sends the threads of the mask to another block, with their values for its phis.
  void send(BasicBlock& from, BasicBlock& to, Value* mask) {
    b.CreateStore(b.CreateOr(load(waiting[&to]), mask), waiting[&to]);
    // Whether threads from another edge or iteration may have left values that must survive. A
    // header has none: the preheader sends once, and the latch sends after the header has read its
    // variables.
    const bool othersWait = !loops.isLoopHeader(&to) && !leaveTogether(from, to);
    for (PHINode& phi : to.phis())
      for (auto [k, choice] : enumerate(phiVariables[&phi])) {
        Value* given = phi.getIncomingValueForBlock(&from);
        const bool uniform = lanes.isUniform(&phi);
        Value* v = uniform ? lanes.asItIs(given) : lanes.wide(given, static_cast<unsigned>(k));
        // A uniform phi has one value for all lanes, so it changes if any thread comes this way.
        // An edge without threads must not overwrite the value from the edge that was taken.
        b.CreateStore(othersWait ? b.CreateSelect(uniform ? lanes.any(mask) : mask, v, load(choice)) : v, choice);
      }
  }

  // Whether all threads leave a loop here, and in the same iteration.
  bool leaveTogether(BasicBlock& from, const BasicBlock& to) {
    const Loop* loop = loops.getLoopFor(&from);
    // The branch has to be the loop's only way out, be passed in every iteration, and decide alike
    // for all threads. Otherwise some threads would leave earlier, and their values would have to
    // be kept.
    return loop && loop->getExitingBlock() == &from && loop->getExitBlock() == &to && to.getSinglePredecessor() &&
           loop->getParentLoop() == loops.getLoopFor(&to) && dominators.dominates(&from, loop->getLoopLatch()) &&
           !divergence.contains(from.getTerminator());
  }

  Emitter& emit;
  IRBuilder<>& b;
  Function& thread;
  FixedVectorType* const maskType;
  ReversePostOrderTraversal<Function*> order;
  // The analyses are built from one another in the order of declaration, so these members must not
  // be reordered.
  DominatorTree dominators;
  const PostDominatorTree postDominators;
  const LoopInfo loops;
  const Divergence divergence;
  Lanes lanes;
  DenseMap<const BasicBlock*, AllocaInst*> waiting;  // for each block, the mask of the threads that have come to it
  // Keyed by the block that firstWithSameThreads returns.
  DenseMap<const BasicBlock*, Value*> masks;
  DenseMap<const PHINode*, SmallVector<AllocaInst*, 1>> phiVariables;
  AllocaInst* result = nullptr;
};

}  // namespace

bool canWiden(Function& f) {
  constexpr uint64_t kMostVariables = 4096;  // bytes for one thread's variables; each lane has its own on the stack
  uint64_t variables = 0;
  for (BasicBlock& block : f) {
    if (!isa<BranchInst, SwitchInst, ReturnInst, UnreachableInst>(block.getTerminator())) return false;
    for (Instruction& i : block) {
      if (!Lanes::canHold(i.getType())) return false;
      // The test for a static alloca comes first, because only then is the size known. The sum
      // counts: 4000 and 128 bytes together are too many.
      if (auto* own = dyn_cast<AllocaInst>(&i))
        if (!own->isStaticAlloca() || (variables += *own->getAllocationSize(f.getDataLayout())) > kMostVariables)
          return false;
    }
  }
  ReversePostOrderTraversal<const Function*> order(&f);
  // LoopInfo finds only loops with a single entry. Any other cycle would be emitted once and never
  // repeated.
  return !containsIrreducibleCFG<const BasicBlock*>(order, LoopInfo(DominatorTree(f)));
}

// Changes `thread` itself. That has to be finished before Widener is made, as its analyses refer
// to the blocks.
Value* widen(Emitter& e, IRBuilder<>& b, Function& thread, ArrayRef<Value*> arguments, Value* mask) {
  simplify(thread);
  return Widener(e, b, thread, mask).run(arguments);
}

}  // namespace quarn
