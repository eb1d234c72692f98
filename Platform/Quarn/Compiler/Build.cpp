#include "Quarn/Compiler/Build.h"

#include "Quarn/Compiler/Program.h"
#include "llvm/IR/Verifier.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm/Target/TargetMachine.h"

using namespace llvm;

namespace quarn {
namespace {

// Whether the program uses the position of its threads in their group.
bool knowsGroup(const Graph& g) {
  for (auto& c : g.calls)
    for (auto& a : c.arguments)
      for (auto& in : a)
        if (in.place == Place::PositionInGroup || in.place == Place::GroupPosition ||
            (in.place >= Place::IndexInGroup && in.place <= Place::LaneGroupIndex))
          return true;
  return false;
}

void describe(Emitter& emit, const Run& run, const Together& together, bool grouped, bool ordered) {
  auto* null = ConstantPointerNull::get(cast<PointerType>(emit.pointer));
  const auto function = [&](Function* f) -> llvm::Constant* { return f ? static_cast<llvm::Constant*>(f) : null; };
  const auto number = [&](uint32_t v) -> llvm::Constant* { return ConstantInt::get(emit.i32, v); };
  auto* value = ConstantStruct::getAnon(
      {function(run.function), function(together.thread), number(together.memory), number(grouped), number(ordered)});
  static_assert(sizeof(qrn_program) == 32);
  auto* table =
      new GlobalVariable(emit.module, value->getType(), false, GlobalValue::ExternalLinkage, value, "program");
  table->setAlignment(Align(8));
}

// Removes the calls of qrn_ordered(), which mark functions whose result depends on the order of threads. Returns
// whether there were any.
bool removeOrderMarks(Module& m) {
  Function* mark = m.getFunction("qrn_ordered");
  if (!mark || mark->use_empty()) return false;
  for (auto* u : make_early_inc_range(mark->users())) cast<Instruction>(u)->eraseFromParent();
  return true;
}

}  // namespace

bool buildProgram(const Graph& g, int level, std::string& object, std::string& messages) {
  bool waiting = false;
  for (auto& part : g.functions) waiting |= part.code->together;
  auto target = makeTarget(level);
  LLVMContext context;
  context.setDiscardValueNames(true);
  Module m("", context);
  m.setTargetTriple(target->getTargetTriple().str());
  m.setDataLayout(target->createDataLayout());
  const auto parts = linkParts(m, g, messages);
  if (parts.size() != g.functions.size()) return false;
  const bool ordered = removeOrderMarks(m);
  // Each value takes two vector registers: with a single one, the CPU would mostly wait for results.
  const unsigned lanes = ordered ? 1 : level == 4 ? QRN_LANES : QRN_LANES / 2;

  Emitter emit{m};
  Run run;
  Together together;
  if (!waiting)
    run = buildRun(emit, g, parts, lanes);
  else if (!buildThread(emit, g, parts, together, messages))
    return false;
  describe(emit, run, together, knowsGroup(g), ordered);
  if (raw_string_ostream out(messages); verifyModule(m, &out)) return false;
  optimise(m, *target, run.wide);
  object = emitObject(m, *target);
  return true;
}

}  // namespace quarn
