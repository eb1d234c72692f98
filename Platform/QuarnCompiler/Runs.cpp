/*
 * Builds the functions that carry out a graph for a run of threads. RunBuilder sorts the calls
 * into phases, writes one function per phase that does the work of a single thread, and puts loops
 * over these into `run`. Phases that may run wide are cut at their texture calls: a loop leaves
 * the arguments of all threads in scratch memory, one call serves them all, and the next loop
 * picks up the results. Results that a later phase needs also go through scratch memory, so its
 * layout is shared by everything here.
 */
#include "QuarnCompiler/Stages.h"

using namespace llvm;

namespace quarn {
namespace {

// Texture functions for runs; the device has them under these names.
struct RunForm {
  // The first is called by one thread for itself, the second once for a run, with coordinates and
  // components in scratch memory.
  const char *one, *many;
};
constexpr RunForm kRunForms[] = {
    {"qrn_sample", "qrn_sample_run"}, {"qrn_read", "qrn_read_run"}, {"qrn_write", "qrn_write_run"}};

class RunBuilder {
 public:
  RunBuilder(Emitter& e, const Graph& g, const std::vector<Function*>& parts, Runs& r)
      : emit(e), graph(g), calls(e, g, parts), runs(r), phase(g.calls.size(), kNone), place(g.calls.size()) {}

  bool build() {
    orderPhases();
    for (uint32_t i = 0; i < graph.calls.size(); i++)
      if (phase[i] != kNone && neededLater(i)) {
        // Each thread's result takes a multiple of 16 bytes: 12 become 16, and 20 become 32. The
        // same rounding must be used in stored().
        place[i] = runs.scratch;
        runs.scratch += QRN_RUN * ((code(i).returnSize + 15) & ~15u);
      }
    // Dispatch, scratch, position of the first thread, number of the thread among the results, and in the grid.
    const std::vector<Type*> thread = {emit.pointer, emit.pointer, emit.pointer, emit.i32, emit.i32};
    const std::vector<Type*> run = {emit.pointer, emit.pointer, emit.pointer, emit.i32};
    std::vector<Function*> threads;
    for (int p = 0; p < phases; p++) {
      auto* f = emit.function(emit.nothing, thread, "phase", true);
      IRBuilder<> b(BasicBlock::Create(emit.context, "", f));
      // Argument 4 says which thread this is, argument 3 only where its results go. The two differ
      // for the threads that loop() adds at the end.
      CallEmitter::Thread t{f, f->getArg(0), f->getArg(2), f->getArg(4), std::vector<Value*>(graph.calls.size())};
      // Calls are emitted by ascending index, the order in which orderPhases found them ready, so
      // inputs from the same phase are there already.
      for (uint32_t i = 0; i < graph.calls.size(); i++)
        if (phase[i] == p) {
          provide(b, t, i);
          calls.call(b, t, i, neededLater(i) ? stored(b, t, i) : nullptr);
        }
      b.CreateRetVoid();
      threads.push_back(f);
    }
    Function* early = graph.earlyOut < 0 ? nullptr : earlyOut(thread);
    tidy(emit.module);
    for (auto* f : threads) f->setLinkage(GlobalValue::InternalLinkage);  // until now nothing has called them
    if (early) early->setLinkage(GlobalValue::InternalLinkage);

    runs.run = emit.function(emit.nothing, run, "run", true);
    IRBuilder<> b(BasicBlock::Create(emit.context, "", runs.run));
    for (int p = 0; p < phases; p++) addPhase(b, threads[p], !serial[p]);
    b.CreateRetVoid();
    // The result is one byte for each thread, written at the second argument. As the loop runs
    // whole groups, there must be room for the count rounded up to 16.
    if (early) {
      runs.dead = emit.function(emit.nothing, run, "dead", true);
      loop(runs.dead, early, true);
      runs.wide.push_back(runs.dead);
    }
    return true;
  }

 private:
  // Lower than any phase, so that neededLater passes over calls that have none of their own.
  static constexpr int kNone = -1;
  const FunctionCode& code(uint32_t call) const { return *graph.functions[graph.calls[call].function].code; }
  // Structures only gather values: each phase that needs one makes it anew.
  bool gathers(uint32_t call) const { return code(call).returnType == QRNDataTypeStruct && !code(call).serial; }

  // Functions that must run thread by thread alternate with those that need not.
  void orderPhases() {
    // Example: 0 is fast, 1 is serial and takes 0, 2 is fast and takes 1, 3 is fast and takes 0.
    // Then 0 and 3 form phase 0, 1 is phase 1 and 2 is phase 2.
    std::vector<uint32_t> left;
    for (uint32_t i = 0; i < graph.calls.size(); i++)
      if (static_cast<int32_t>(i) != graph.earlyOut && !gathers(i)) left.push_back(i);
    // Ends only if every call becomes ready at some time: the graph must have no cycles, and no
    // call here may take the result of the early-out, which gets no phase.
    for (bool slow = false; !left.empty(); slow = !slow) {
      std::vector<uint32_t> rest;
      for (uint32_t i : left) {
        if (code(i).serial == slow && ready(i))
          phase[i] = phases;
        else
          rest.push_back(i);
      }
      // Nothing of this kind was ready: no phase is made, and the other kind has its turn. If all
      // calls are serial, phase 0 is thus a serial one.
      if (rest.size() == left.size()) continue;
      left = std::move(rest);
      serial.push_back(slow);
      phases++;
    }
  }
  bool ready(uint32_t call) const {
    // A structure has no phase to look at, so it is ready when all that it gathers is.
    for (auto& a : graph.calls[call].arguments)
      for (auto& in : a)
        if (in.place == Place::Output && (gathers(in.index) ? !ready(in.index) : phase[in.index] == kNone))
          return false;
    return true;
  }
  template <class F>
  void eachUse(uint32_t user, F f) const {
    for (auto& a : graph.calls[user].arguments)
      for (auto& in : a)
        if (in.place == Place::Output) {
          f(in.index);
          // Whoever uses a structure makes it anew and so uses its members too, in the user's
          // phase.
          if (gathers(in.index)) eachUse(in.index, f);
        }
  }
  bool neededLater(uint32_t call) const {
    bool needed = false;
    for (uint32_t i = 0; i < graph.calls.size(); i++)
      if (phase[i] > phase[call]) eachUse(i, [&](uint32_t used) { needed |= used == call; });
    return needed;
  }

  Value* stored(IRBuilder<>& b, CallEmitter::Thread& t, uint32_t call) {
    // For a result of 12 bytes, the thread with number 5 has its place 5 * 16 = 80 bytes after the
    // start.
    return b.CreateInBoundsGEP(ArrayType::get(emit.i8, (code(call).returnSize + 15) & ~15u),
                               emit.at(b, t.function->getArg(1), place[call]),
                               b.CreateZExt(t.function->getArg(3), emit.i64));
  }
  // Sees to it that what a call takes from others is there.
  void provide(IRBuilder<>& b, CallEmitter::Thread& t, uint32_t call) {
    for (auto& a : graph.calls[call].arguments)
      for (auto& in : a) {
        // A result that is set comes from this phase, or was provided for an earlier call in it.
        if (in.place != Place::Output || t.results[in.index]) continue;
        if (gathers(in.index)) {
          provide(b, t, in.index);
          calls.call(b, t, in.index);
        } else {
          t.results[in.index] = stored(b, t, in.index);
        }
      }
  }

  Function* earlyOut(const std::vector<Type*>& thread) {
    auto* f = emit.function(emit.nothing, thread, "early", true);
    IRBuilder<> b(BasicBlock::Create(emit.context, "", f));
    CallEmitter::Thread t{f, f->getArg(0), f->getArg(2), f->getArg(4), std::vector<Value*>(graph.calls.size())};
    // Nothing is provided first, so the early-out can't take results of other calls.
    calls.call(b, t, graph.earlyOut);
    b.CreateStore(b.CreateLoad(emit.i8, t.results[graph.earlyOut]),
                  b.CreateInBoundsGEP(emit.i8, f->getArg(1), b.CreateZExt(f->getArg(3), emit.i64)));
    b.CreateRetVoid();
    return f;
  }

  // Fills f(dispatch, scratch, position, count) with a loop over the threads. When several threads may do the same work
  // twice without harm, whole groups of 16 run, the last thread standing in for those beyond the end.
  void loop(Function* f, Function* thread, bool whole) {
    thread->addFnAttr(Attribute::AlwaysInline);
    auto *entry = BasicBlock::Create(emit.context, "", f), *body = BasicBlock::Create(emit.context, "", f),
         *exit = BasicBlock::Create(emit.context, "", f);
    IRBuilder<> b(entry);
    Value* count = f->getArg(3);
    // The body runs before the count is tested, so the count must be at least 1.
    Value* last = b.CreateSub(count, b.getInt32(1));
    if (whole) {
      // 13 threads become 16. A count that is known to be a multiple of 16 and not zero leaves no
      // remainder for loops of 8 or 16 lanes.
      count = b.CreateAnd(b.CreateAdd(count, b.getInt32(15)), b.getInt32(~15u));
      b.CreateAssumption(b.CreateICmpUGE(count, b.getInt32(16)));
    }
    b.CreateBr(body);
    b.SetInsertPoint(body);
    auto* i = b.CreatePHI(emit.i32, 2);
    i->addIncoming(b.getInt32(0), entry);
    // With 13 threads, numbers 13 to 15 repeat the work of thread 12 but store it in places of
    // their own.
    Value* stand = whole ? b.CreateBinaryIntrinsic(Intrinsic::umin, i, last) : i;
    b.CreateCall(thread, {f->getArg(0), f->getArg(1), f->getArg(2), i, stand});
    Value* next = b.CreateAdd(i, b.getInt32(1), "", true, true);
    i->addIncoming(next, body);
    b.CreateCondBr(b.CreateICmpNE(next, count), body, exit);
    ReturnInst::Create(emit.context, exit);
  }

  static bool storesOutside(Function& f) {
    for (auto& block : f)
      for (auto& i : block)
        if (writesOutside(i, f)) return true;
    return false;
  }

  void addPhase(IRBuilder<>& b, Function* thread, bool cut) {
    Function* run = runs.run;
    std::vector<Stage> stages;
    std::vector<std::vector<Value*>> fixed;
    // On failure `stages` is still empty and the scratch memory is as before.
    if (cut) cut = cutAtTextures(emit, thread, runs.scratch, stages);
    // What all threads have in common stands before the first stage.
    for (auto& s : stages)
      for (auto& a : s.accesses)
        for (auto*& v : a.fixed)
          if (!(v = common(b, v, thread, run->getArg(0)))) cut = false;
    // Serial threads, and those that can't be cut, run in one plain loop that calls the texture
    // functions itself.
    if (!cut) {
      for (auto& s : stages) s.thread->eraseFromParent();
      stages = {{thread, {}}};
    }
    for (auto& s : stages) {
      auto* f = emit.function(emit.nothing, {emit.pointer, emit.pointer, emit.pointer, emit.i32},
                              "wide" + Twine(runs.wide.size()));
      // Keeps each loop a function of its own, which runs.wide can point to.
      f->addFnAttr(Attribute::NoInline);
      // A thread that stands in for others would repeat its stores to outside memory, so such
      // loops keep to the exact count.
      const bool whole = cut && !storesOutside(*s.thread);
      loop(f, s.thread, whole);
      if (cut) runs.wide.push_back(f);
      b.CreateCall(f, {run->getArg(0), run->getArg(1), run->getArg(2), run->getArg(3)});
      // Must come between the loops: this stage has stored the arguments, and the next one loads
      // the results.
      for (auto& a : s.accesses) access(b, a);
    }
  }

  void access(IRBuilder<>& b, const Stage::Access& a) {
    const StringRef name = a.call->getCalledFunction()->getName();
    // The search can't fail, since collect() in Stages.cpp lets only these three names pass.
    const RunForm& form = *find_if(kRunForms, [&](const RunForm& f) { return name == f.one; });
    std::vector<Value*> arguments = a.fixed;
    Value* count = runs.run->getArg(3);
    // Stages before a read have lost their stores to outside memory, so their loops were whole and
    // filled these places. Writes keep the exact count, so that no thread's pixel is written again
    // by those standing in for it.
    if (name != "qrn_write") count = b.CreateAnd(b.CreateAdd(count, b.getInt32(15)), b.getInt32(~15u));
    for (int k = 0; k < 2; k++) arguments.push_back(emit.at(b, runs.run->getArg(1), a.scratch + k * QRN_RUN * 4));
    arguments.push_back(count);
    arguments.push_back(emit.at(b, runs.run->getArg(1), a.scratch + 2 * QRN_RUN * 4));
    std::vector<Type*> types;
    for (auto* v : arguments) types.push_back(v->getType());
    b.CreateCall(emit.module.getOrInsertFunction(form.many, FunctionType::get(emit.nothing, types, false)), arguments);
  }

  Emitter& emit;
  const Graph& graph;
  CallEmitter calls;
  Runs& runs;
  // By call; kNone for structures and the early-out.
  std::vector<int> phase;
  // By call: where its results begin in scratch memory. Means something only if neededLater()
  // holds.
  std::vector<uint32_t> place;
  // By phase: whether its threads must run one by one.
  std::vector<bool> serial;
  int phases = 0;
};

}  // namespace

bool buildRuns(Emitter& e, const Graph& g, const std::vector<Function*>& parts, Runs& runs) {
  return RunBuilder(e, g, parts, runs).build();
}

}  // namespace quarn
