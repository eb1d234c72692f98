/*
 * Cuts the function of a thread into stages, so that texture accesses can be made between loops
 * for all threads at once. collect finds the calls and refuses what can't be moved; Cutter then
 * goes round by round, and Pending tells which reads do not hang on others still to come. Each
 * stage is a clone of the whole thread in which finished reads are loads from scratch memory and
 * the due ones are stores of their arguments. Stores to outside memory and texture writes are left
 * to the last stage.
 */
#include "QuarnCompiler/Stages.h"

#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/Transforms/Utils/Cloning.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace quarn {
namespace {

// Bytes of a plane, which has one 32-bit number for each thread of a run.
constexpr uint32_t kPlane = QRN_RUN * 4;

bool isWrite(const CallInst* c) { return c->getCalledFunction()->getName() == "qrn_write"; }
// The leading arguments, which must be the same for all threads. Two coordinates follow them, and
// in a write the four components after that.
unsigned fixedArguments(const CallInst* c) { return c->getCalledFunction()->getName() == "qrn_sample" ? 3 : 2; }

// Where a store or copy goes; null for anything else.
const Value* target(const Instruction& i) {
  // Atomic operations and ordinary calls are not covered and give null, which writesOutside relies
  // on.
  if (auto* s = dyn_cast<StoreInst>(&i)) return s->getPointerOperand();
  if (auto* m = dyn_cast<MemIntrinsic>(&i)) return m->getDest();
  return nullptr;
}
bool isTextureCall(const Instruction& i) {
  auto* c = dyn_cast<CallInst>(&i);
  return c && c->getCalledFunction() && c->getCalledFunction()->getName().starts_with("qrn_");
}

// The device's functions in the order in which a thread comes to them. Fails on anything that can't be put off.
bool collect(Function& f, std::vector<CallInst*>& calls) {
  DominatorTree dominators(f);
  LoopInfo loops(dominators);
  bool wrote = false;
  for (auto* block : ReversePostOrderTraversal<Function*>(&f))
    for (auto& i : *block) {
      if (isTextureCall(i)) {
        auto* c = cast<CallInst>(&i);
        const StringRef name = c->getCalledFunction()->getName();
        if (name != "qrn_sample" && name != "qrn_read" && name != "qrn_write") return false;
        // A call in a loop would need places for each time round, and there is one set per call. A
        // read after a write would be moved ahead of it, as all writes wait for the last stage.
        if (loops.getLoopFor(block) || (wrote && !isWrite(c))) return false;
        wrote |= isWrite(c);
        calls.push_back(c);
      } else if (writesOutside(i, f)) {
        wrote = true;  // no texture may be read after it
      }
    }
  return calls.size() <= 64;
}

// All that depends on calls which have not happened yet.
struct Pending {
  SmallPtrSet<const Value*, 32> values;
  SmallVector<Instruction*, 8> branches;  // that depend on them

  // Follows the uses of the calls' results to all that is computed from them.
  Pending(Function& f, ArrayRef<CallInst*> calls, const PostDominatorTree& after) {
    SmallVector<const Value*, 32> work(calls.begin(), calls.end());
    while (!work.empty()) {
      const Value* v = work.pop_back_val();
      if (!values.insert(v).second) continue;
      for (auto* u : v->users()) {
        auto* user = cast<Instruction>(u);
        work.push_back(user);
        if (const Value* to = target(*user)) {
          // Whatever is loaded from a local variable is unknown once something unknown was stored
          // in it. Other memory needs no tracking, since stores to it wait for the last stage.
          if (to = getUnderlyingObject(to); isa<AllocaInst>(to)) work.push_back(to);
        } else if (user->isTerminator() && user->getNumSuccessors() > 1 && !is_contained(branches, user)) {
          branches.push_back(const_cast<Instruction*>(user));
          // What later blocks choose between may hang on the branch.
          for (auto& block : f)
            if (block.hasNPredecessorsOrMore(2) && !after.dominates(user->getParent(), &block))
              for (auto& phi : block.phis()) work.push_back(&phi);
        }
      }
    }
  }
  // Branches that come later don't matter; `order` counts the blocks.
  bool ready(const CallInst* c, const PostDominatorTree& after, const DenseMap<const BasicBlock*, int>& order) const {
    for (auto& a : c->args())
      if (values.contains(a)) return false;
    // A call is held back if an earlier unknown branch decides whether it is reached. In "if
    // (read(a) > 0) read(b)" the second read waits, but one after the two paths have met does not.
    for (auto* b : branches)
      if (order.lookup(b->getParent()) < order.lookup(c->getParent()) &&
          !after.dominates(c->getParent(), b->getParent()))
        return false;
    return true;
  }
};

class Cutter {
 public:
  Cutter(Emitter& e, Function& f, std::vector<CallInst*> calls, uint32_t& scratch)
      : emit(e), thread(f), calls(std::move(calls)), after(f) {
    for (auto* block : ReversePostOrderTraversal<Function*>(&f)) order[block] = static_cast<int>(order.size());
    // The parameter of the same name has been moved from, hence this->calls.
    for (auto* c : this->calls) {
      places[c] = scratch;
      // Six planes for each call: 0 and 1 for the coordinates, 2 to 5 for the components read or
      // written.
      scratch += 6 * kPlane;
    }
  }

  bool cut(std::vector<Stage>& stages) {
    SmallPtrSet<CallInst*, 16> done;
    // Example: a read, a sample at the place it gave, and a write make three stages. The first
    // stores the read's coordinates, the second loads its result and stores those of the sample,
    // and the third loads both results and stores the write. Each round finishes at least one
    // read, so this ends. A thread without texture calls gives a single stage.
    for (;;) {
      SmallVector<CallInst*, 16> reads, now;
      for (auto* c : calls)
        if (!isWrite(c) && !done.contains(c)) reads.push_back(c);
      const Pending pending(thread, reads, after);
      for (auto* c : calls)
        if (reads.empty() ? isWrite(c) : is_contained(reads, c) && pending.ready(c, after, order)) now.push_back(c);
      // The remaining reads wait for one another, and no order of stages would help.
      if (!reads.empty() && now.empty()) return false;
      if (!add(stages, done, now, pending, reads.empty())) return false;
      if (reads.empty()) return true;
      done.insert(now.begin(), now.end());
    }
  }

 private:
  bool add(std::vector<Stage>& stages, const SmallPtrSet<CallInst*, 16>& done, ArrayRef<CallInst*> now,
           const Pending& pending, bool last) {
    ValueToValueMapTy map;
    // The original stays untouched, so the block order and the post-dominators computed from it
    // hold for every round.
    Function* f = CloneFunction(&thread, map);
    f->setName("stage");
    Value *scratch = f->getArg(1), *number = f->getArg(3);
    const auto plane = [&](IRBuilder<>& b, CallInst* c, int k) {
      return b.CreateInBoundsGEP(emit.f32, emit.at(b, scratch, places[c] + k * kPlane), b.CreateZExt(number, emit.i64));
    };
    if (!last) {
      // Nothing may come of what is not known yet: branches on it are passed by, and results are kept for the last
      // stage.
      for (auto* branch : pending.branches) {
        // The nearest block that all paths from the branch come to. There is none when the paths
        // end apart, and then the thread can't be cut.
        auto* next = after.getNode(branch->getParent())->getIDom();
        if (!next || !next->getBlock()) return f->eraseFromParent(), false;
        passBy(cast<Instruction>(&*map[branch]), cast<BasicBlock>(&*map[next->getBlock()]));
      }
      for (auto& block : *f)
        for (auto& i : make_early_inc_range(block))
          if (const Value* to = target(i); to ? !isa<AllocaInst>(getUnderlyingObject(to)) : writesOutside(i, *f)) {
            if (!i.use_empty()) i.replaceAllUsesWith(Constant::getNullValue(i.getType()));
            i.eraseFromParent();
          }
    }
    Stage stage{f, {}};
    // The blocks passed by must still exist here, because `map` leads to the calls in them. They
    // are removed after this loop.
    for (auto* original : calls) {
      auto* c = cast<CallInst>(&*map[original]);
      IRBuilder<> b(c);
      // A read that is due now or later gives zeroes in this stage; Pending has made sure that no
      // access made now depends on them.
      Value* result = c->getType()->isVoidTy() ? nullptr : Constant::getNullValue(c->getType());
      if (done.contains(original)) {
        for (int k = 0; k < 4; k++)
          result = b.CreateInsertElement(result, b.CreateLoad(emit.f32, plane(b, original, 2 + k)), k);
      } else if (is_contained(now, original)) {
        const unsigned fixed = fixedArguments(c);
        // A thread that does not come to a read leaves these places as they were, and never looks
        // at the result.
        for (int k = 0; k < 2; k++) b.CreateStore(c->getArgOperand(fixed + k), plane(b, original, k));
        if (isWrite(c)) {
          for (int k = 0; k < 4; k++)
            b.CreateStore(b.CreateExtractElement(c->getArgOperand(4), k), plane(b, original, 2 + k));
          // Threads that do not come here write outside the texture, which is nowhere.
          if (c->getParent() != &f->getEntryBlock()) {
            // The store stands at the very start, so a thread that does come to the write replaces
            // the number with its real coordinate.
            IRBuilder<> first(&f->getEntryBlock(), f->getEntryBlock().getFirstNonPHIOrDbgOrAlloca());
            first.CreateStore(first.getInt32(~0u), plane(first, original, 0));
          }
        }
        // Call and fixed arguments are those of the uncut thread, which must therefore live until
        // the accesses have been built. common() later turns the arguments into values of the run.
        stage.accesses.push_back({original, places[original], {}});
        for (unsigned k = 0; k < fixed; k++) stage.accesses.back().fixed.push_back(original->getArgOperand(k));
      }
      if (result) c->replaceAllUsesWith(result);
      c->eraseFromParent();
    }
    removeUnreachableBlocks(*f);
    f->addFnAttr(Attribute::AlwaysInline);
    stages.push_back(std::move(stage));
    return true;
  }

  static void passBy(Instruction* branch, BasicBlock* next) {
    BasicBlock* block = branch->getParent();
    // Must be asked before the edges are removed below.
    const bool edge = is_contained(successors(block), next);
    SmallPtrSet<BasicBlock*, 4> left;
    // A switch can lead to `next` several times. One edge is kept, as the single jump made below
    // allows only one entry in each phi.
    for (auto* s : successors(block))
      if (s != next || left.contains(s))
        s->removePredecessor(block, true);
      else
        left.insert(s);
    // A new edge needs an entry in each phi. Where paths meet after an unknown branch, Pending
    // counts the phis as unknown, so the zero reaches no access of this stage.
    if (!edge)
      for (auto& phi : next->phis()) phi.addIncoming(Constant::getNullValue(phi.getType()), block);
    IRBuilder<>(branch).CreateBr(next);
    branch->eraseFromParent();
  }

  Emitter& emit;
  Function& thread;
  const std::vector<CallInst*> calls;
  const PostDominatorTree after;
  DenseMap<const BasicBlock*, int> order;
  DenseMap<CallInst*, uint32_t> places;
};

}  // namespace

bool writesOutside(const Instruction& i, const Function& f) {
  if (!i.mayWriteToMemory() || isTextureCall(i)) return false;
  // The second argument of `f` must be the scratch memory, which, like local variables, belongs to
  // the threads themselves.
  if (const Value* to = target(i)) return to = getUnderlyingObject(to), !isa<AllocaInst>(to) && to != f.getArg(1);
  return !isa<IntrinsicInst>(&i);  // the others only tell the optimiser something
}

bool cutAtTextures(Emitter& e, Function* thread, uint32_t& scratch, std::vector<Stage>& stages) {
  std::vector<CallInst*> calls;
  if (!collect(*thread, calls)) return false;
  std::vector<Stage> made;
  // All or nothing: if the cut fails, the clones go and the scratch memory reserved for the calls
  // is given back.
  const uint32_t before = scratch;
  if (Cutter(e, *thread, std::move(calls), scratch).cut(made)) {
    for (auto& s : made) stages.push_back(std::move(s));
    return true;
  }
  for (auto& s : made) s.thread->eraseFromParent();
  scratch = before;
  return false;
}

// Copies the computation of `v` to where `b` stands, operands first. Only what follows from
// constants and the dispatch is common: other arguments, phis, calls and local variables give
// null. Without phis there are no cycles, so the recursion ends. Loads are copied too and then
// happen once, ahead of all stages.
Value* common(IRBuilder<>& b, Value* v, Function* thread, Value* dispatch) {
  if (isa<Constant>(v)) return v;
  if (v == thread->getArg(0)) return dispatch;
  auto* i = dyn_cast<Instruction>(v);
  if (!i || !(isa<LoadInst>(i) || isa<GetElementPtrInst>(i) || isa<CastInst>(i) || isa<BinaryOperator>(i) ||
              isa<CmpInst>(i) || isa<SelectInst>(i) || isa<ExtractElementInst>(i)))
    return nullptr;
  SmallVector<Value*, 4> operands;
  for (auto& o : i->operands()) {
    operands.push_back(common(b, o, thread, dispatch));
    if (!operands.back()) return nullptr;
  }
  Instruction* copy = i->clone();
  for (unsigned k = 0; k < operands.size(); k++) copy->setOperand(k, operands[k]);
  b.Insert(copy);
  return copy;
}

}  // namespace quarn
