// Functions whose threads wait for one another. Each thread becomes a coroutine that the device resumes, thread after
// thread, from barrier to barrier. Variables of the group move to the group's memory.
#include "Quarn/Compiler/Program.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace quarn {
namespace {

// Collects the calls before returning, so that callers can erase them without disturbing the walk
// over the instructions.
std::vector<CallInst*> callsTo(Function& f, StringRef name) {
  std::vector<CallInst*> calls;
  for (auto& block : f)
    for (auto& i : block)
      if (auto* c = dyn_cast<CallInst>(&i); c && c->getCalledFunction() && c->getCalledFunction()->getName() == name)
        calls.push_back(c);
  return calls;
}

// Replaces each annotated alloca by a place in the group's memory, whose address comes from the
// dispatch in argument 0. `used` is the number of bytes taken so far and grows with each variable.
// Returns false if an annotated address can't be traced to an alloca; variables handled before
// that have already moved.
bool moveGroupVariables(Emitter& emit, Function& f, uint32_t& used) {
  std::vector<CallInst*> marks;
  for (auto& block : f)
    for (auto& i : block)
      if (auto* c = dyn_cast<CallInst>(&i); c && c->getIntrinsicID() == Intrinsic::var_annotation) marks.push_back(c);
  for (auto* mark : marks) {
    auto* variable = dyn_cast<AllocaInst>(getUnderlyingObject(mark->getArgOperand(0)));
    mark->eraseFromParent();
    if (!variable) return false;
    // Rounds up to a multiple of 64: after a first variable of 40 bytes at offset 0, the next one
    // starts at 64.
    used = (used + 63) & ~63u;
    // At the start of the entry block, the address dominates all uses of the variable.
    IRBuilder<> b(&f.getEntryBlock(), f.getEntryBlock().begin());
    Value* memory = emit.load(b, emit.pointer, f.getArg(0), offsetof(qrn_dispatch, threadgroup_memory));
    Value* place = emit.at(b, memory, used);
    used += emit.module.getDataLayout().getTypeAllocSize(variable->getAllocatedType()) *
            cast<ConstantInt>(variable->getArraySize())->getZExtValue();
    // Lifetime markers describe stack variables, so they must not be carried over to the group's
    // memory.
    for (auto* u : make_early_inc_range(variable->users()))
      if (auto* i = dyn_cast<IntrinsicInst>(u); i && i->isLifetimeStartOrEnd()) i->eraseFromParent();
    variable->replaceAllUsesWith(place);
    variable->eraseFromParent();
  }
  return true;
}

// Turns the function into an LLVM coroutine with a suspend point at each barrier and a final one
// at each return. The caller gets the coroutine's handle, or null if there was no memory for the
// frame.
void makeCoroutine(Emitter& emit, Function& f, const std::vector<CallInst*>& barriers) {
  f.setPresplitCoroutine();
  const auto intrinsic = [&](Intrinsic::ID id, ArrayRef<Type*> types = {}) {
    return Intrinsic::getDeclaration(&emit.module, id, types);
  };
  // Collected before the returns below are added, because only the thread's own returns become
  // final suspend points.
  std::vector<ReturnInst*> returns;
  for (auto& block : f)
    if (auto* r = dyn_cast<ReturnInst>(block.getTerminator())) returns.push_back(r);

  IRBuilder<> b(&*f.getEntryBlock().getFirstNonPHIOrDbgOrAlloca());
  auto* null = ConstantPointerNull::get(cast<PointerType>(emit.pointer));
  auto* none = ConstantTokenNone::get(emit.context);
  // The 64 promises LLVM the alignment of the frame, so qrn_frame has to return memory aligned to
  // 64 bytes.
  auto* id = b.CreateCall(intrinsic(Intrinsic::coro_id), {b.getInt32(64), null, null, null});
  // The size is an intrinsic because it is known only when LLVM splits the coroutine and sees
  // which values live across a suspend point.
  auto* frame = b.CreateCall(
      emit.module.getOrInsertFunction("qrn_frame", FunctionType::get(emit.pointer, {emit.pointer, emit.i32}, false)),
      {f.getArg(0), b.CreateCall(intrinsic(Intrinsic::coro_size, {emit.i32}))});
  // A thread that gets no memory ends here.
  auto* isNull = b.CreateIsNull(frame);
  Instruction* start = &*b.GetInsertPoint();
  // The split ends the new block with an unreachable instruction, which gives way to the return of
  // null. `start` is then in the block after the branch, where the coroutine begins.
  Instruction* ending = SplitBlockAndInsertIfThen(isNull, start, true);
  ReturnInst::Create(emit.context, null, ending);
  ending->eraseFromParent();
  b.SetInsertPoint(start);
  auto* handle = b.CreateCall(intrinsic(Intrinsic::coro_begin), {id, frame});

  // Every suspension and the destruction of the coroutine go through `leave`. It doesn't free the
  // frame, so that memory remains the business of whoever provided it.
  auto *leave = BasicBlock::Create(emit.context, "", &f), *never = BasicBlock::Create(emit.context, "", &f);
  IRBuilder<> l(leave);
  l.CreateCall(intrinsic(Intrinsic::coro_end), {handle, l.getFalse(), none});
  l.CreateRet(handle);
  IRBuilder<>(never).CreateUnreachable();

  // Splits the block before `at` and puts a switch on the result of coro.suspend between the
  // halves: 0 means resumed, 1 destroyed, and the default is taken when the thread pauses. After a
  // final suspend point nothing may resume, so 0 leads to `never`, and the old return is cut off.
  const auto suspend = [&](Instruction* at, bool final) {
    BasicBlock* block = at->getParent();
    BasicBlock* rest = block->splitBasicBlock(at);
    block->getTerminator()->eraseFromParent();
    IRBuilder<> s(block);
    auto* choice = s.CreateSwitch(s.CreateCall(intrinsic(Intrinsic::coro_suspend), {none, s.getInt1(final)}), leave, 2);
    choice->addCase(s.getInt8(0), final ? never : rest);
    choice->addCase(s.getInt8(1), leave);
    if (!final) return;
    rest->getTerminator()->eraseFromParent();
    IRBuilder<>(rest).CreateUnreachable();
  };
  for (auto* barrier : barriers) {
    // Taken before the barrier is erased. A call never ends a block, so there is a next
    // instruction.
    Instruction* next = barrier->getNextNode();
    barrier->eraseFromParent();
    suspend(next, false);
  }
  for (auto* r : returns) suspend(r, true);
}

}  // namespace

// Emits the graph's calls in order into one function for a thread, then rewrites what needs the
// whole body: the thread's index, the exchange memory, the group's variables and finally the
// barriers.
bool buildThread(Emitter& emit, const Graph& g, const std::vector<Function*>& parts, Together& out,
                 std::string& messages) {
  CallEmitter calls(emit, g, parts);
  auto* f = emit.function(emit.pointer, {emit.pointer, emit.pointer}, "thread", true);
  // Other threads run while this one waits and use the same memory, so the arguments are not noalias.
  for (unsigned i = 0; i < 2; i++) f->removeParamAttr(i, Attribute::NoAlias);
  auto* null = ConstantPointerNull::get(cast<PointerType>(emit.pointer));
  IRBuilder<> b(BasicBlock::Create(emit.context, "", f));
  CallEmitter::Thread t{f, f->getArg(0), f->getArg(1), nullptr, std::vector<Value*>(g.calls.size())};
  for (uint32_t i = 0; i < g.calls.size(); i++) {
    calls.call(b, t, i);
    // A negative earlyOut matches no call.
    if (static_cast<int32_t>(i) != g.earlyOut) continue;
    auto *live = BasicBlock::Create(emit.context, "", f), *dead = BasicBlock::Create(emit.context, "", f);
    // A result other than 0 ends the thread before the remaining calls.
    b.CreateCondBr(b.CreateICmpNE(b.CreateLoad(emit.i8, t.results[i]), b.getInt8(0)), dead, live);
    IRBuilder<>(dead).CreateRet(null);
    b.SetInsertPoint(live);
  }
  b.CreateRet(null);
  // Has to come before the searches below: they look only into this function, and calls inside
  // other functions get here by inlining.
  tidy(emit.module);
  for (auto* c : callsTo(*f, "qrn_thread_index")) {
    // The number is computed in the entry block, where it dominates the call wherever that is.
    IRBuilder<> at(&*f->getEntryBlock().getFirstNonPHIOrDbgOrAlloca());
    CallEmitter::Thread here{f, f->getArg(0), f->getArg(1), nullptr, {}};
    c->replaceAllUsesWith(calls.number(at, here, Place::IndexInGroup, 0));
    c->eraseFromParent();
  }
  for (auto* c : callsTo(*f, "qrn_exchange")) {
    IRBuilder<> at(&*f->getEntryBlock().getFirstNonPHIOrDbgOrAlloca());
    c->replaceAllUsesWith(emit.load(at, emit.pointer, f->getArg(0), offsetof(qrn_dispatch, exchange)));
    c->eraseFromParent();
  }
  if (!moveGroupVariables(emit, *f, out.memory)) {
    messages = "A threadgroup variable has no place of its own.";
    return false;
  }
  // Without a barrier the function stays an ordinary one, which runs to its end in one call and
  // returns null.
  if (auto barriers = callsTo(*f, "qrn_barrier"); !barriers.empty()) makeCoroutine(emit, *f, barriers);
  out.thread = f;
  return true;
}

}  // namespace quarn
