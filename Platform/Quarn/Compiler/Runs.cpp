#include "Quarn/Compiler/Widen.h"

using namespace llvm;

namespace quarn {
namespace {

// Selects the call that decides whether a thread ends early or, if not `early`, all other calls; and the calls whose
// results these use.
std::vector<bool> callsOf(const Graph& g, bool early) {
  std::vector<bool> needed(g.calls.size(), !early);
  if (g.earlyOut >= 0) needed[g.earlyOut] = early;
  for (size_t i = g.calls.size(); i--;)
    for (auto& argument : g.calls[i].arguments)
      for (const Input& in : argument)
        if (needed[i] && in.place == Place::Output) needed[in.index] = true;
  return needed;
}

// Emits f(dispatch, position of the run's first thread, number of the thread in the run). If `early`, f returns whether
// the thread ends.
Function* threadFunction(Emitter& emit, const Graph& g, const std::vector<Function*>& parts, bool early) {
  auto* f = emit.function(early ? Type::getInt1Ty(emit.context) : emit.nothing, {emit.pointer, emit.pointer, emit.i32},
                          "thread", true);
  IRBuilder<> b(BasicBlock::Create(emit.context, "", f));
  CallEmitter calls(emit, g, parts);
  CallEmitter::Thread t{f, f->getArg(0), f->getArg(1), f->getArg(2), std::vector<Value*>(g.calls.size())};
  const std::vector<bool> needed = callsOf(g, early);
  for (uint32_t i = 0; i < g.calls.size(); i++)
    if (needed[i]) calls.call(b, t, i);
  b.CreateRet(early ? b.CreateIsNotNull(b.CreateLoad(emit.i8, t.results[g.earlyOut])) : nullptr);
  return f;
}

// Fills a run function with a loop over its threads, `step` at a time.
void loopOverThreads(Emitter& emit, Function& run, unsigned step, function_ref<void(IRBuilder<>&, Value*)> threads) {
  IRBuilder<> b(BasicBlock::Create(emit.context, "", &run));
  BasicBlock *body = emit.block(b), *done = emit.block(b);
  b.CreateBr(body);
  b.SetInsertPoint(body);
  PHINode* first = b.CreatePHI(emit.i32, 2);
  first->addIncoming(b.getInt32(0), &run.getEntryBlock());
  threads(b, first);
  Value* next = b.CreateAdd(first, b.getInt32(step));
  first->addIncoming(next, b.GetInsertBlock());
  b.CreateCondBr(b.CreateICmpULT(next, run.getArg(2)), body, done);
  IRBuilder<>(done).CreateRetVoid();
}

void runSideBySide(Emitter& emit, Function& run, Function& thread, Function* early, unsigned lanes) {
  loopOverThreads(emit, run, lanes, [&](IRBuilder<>& b, Value* first) {
    Value* numbers = b.CreateVectorSplat(lanes, first);
    numbers = b.CreateAdd(numbers, b.CreateStepVector(numbers->getType()));
    Value* const arguments[] = {run.getArg(0), run.getArg(1), numbers};
    Value* mask = b.CreateICmpULT(numbers, b.CreateVectorSplat(lanes, run.getArg(2)));
    if (early) mask = b.CreateAnd(mask, b.CreateNot(widen(emit, b, *early, arguments, mask)));
    widen(emit, b, thread, arguments, mask);
  });
}

void runOneByOne(Emitter& emit, Function& run, Function& thread, Function* early) {
  loopOverThreads(emit, run, 1, [&](IRBuilder<>& b, Value* number) {
    Value* const arguments[] = {run.getArg(0), run.getArg(1), number};
    BasicBlock *live = emit.block(b), *next = emit.block(b);
    b.CreateCondBr(early ? static_cast<Value*>(b.CreateCall(early, arguments)) : b.getFalse(), next, live);
    b.SetInsertPoint(live);
    b.CreateCall(&thread, arguments);
    b.CreateBr(next);
    b.SetInsertPoint(next);
  });
}

}  // namespace

Run buildRun(Emitter& emit, const Graph& g, const std::vector<Function*>& parts, unsigned lanes) {
  Function* thread = threadFunction(emit, g, parts, false);
  Function* early = g.earlyOut < 0 ? nullptr : threadFunction(emit, g, parts, true);
  tidy(emit.module);
  const Run run{emit.function(emit.nothing, {emit.pointer, emit.pointer, emit.i32}, "run", true),
                lanes > 1 && canWiden(*thread) && (!early || canWiden(*early))};
  if (run.wide)
    runSideBySide(emit, *run.function, *thread, early, lanes);
  else
    runOneByOne(emit, *run.function, *thread, early);
  for (Function* f : {thread, early})
    if (f) f->setLinkage(GlobalValue::InternalLinkage);  // functions that are called now needn't be exported any more
  return run;
}

}  // namespace quarn
