/*
 * Turns a graph of functions into an object file for one processor level. buildProgram links the
 * graph's parts into a fresh module, lets buildThread or buildRuns put the code around them, adds
 * the table "program" that describes the result, then verifies, optimises and emits. When optimise
 * reports failures, these are remembered in `plain` and the round starts again with a new context
 * and module.
 */
#include "QuarnCompiler/Build.h"

#include "QuarnCompiler/Program.h"
#include "llvm/IR/Verifier.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm/Target/TargetMachine.h"

using namespace llvm;

namespace quarn {
namespace {

// Whether a thread asks where it stands in its group.
bool knowsGroup(const Graph& g) {
  // Relies on the order of Place: everything from IndexInGroup to LaneGroupIndex counts as a
  // question about the group.
  for (auto& c : g.calls)
    for (auto& a : c.arguments)
      for (auto& in : a)
        if (in.place == Place::PositionInGroup || in.place == Place::GroupPosition ||
            (in.place >= Place::IndexInGroup && in.place <= Place::LaneGroupIndex))
          return true;
  return false;
}

// The table must match qrn_program field by field: three pointers and four 32-bit numbers, 3 * 8 +
// 4 * 4 = 40 bytes. Functions that were not built are null in it.
void describe(Emitter& emit, const Runs& runs, const Together& together, bool grouped, bool ordered) {
  auto* null = ConstantPointerNull::get(cast<PointerType>(emit.pointer));
  const auto function = [&](Function* f) -> llvm::Constant* { return f ? static_cast<llvm::Constant*>(f) : null; };
  const auto number = [&](uint32_t v) -> llvm::Constant* { return ConstantInt::get(emit.i32, v); };
  auto* value =
      ConstantStruct::getAnon({function(runs.run), function(runs.dead), function(together.thread), number(runs.scratch),
                               number(together.memory), number(grouped), number(ordered)});
  static_assert(sizeof(qrn_program) == 40);
  auto* table =
      new GlobalVariable(emit.module, value->getType(), false, GlobalValue::ExternalLinkage, value, "program");
  table->setAlignment(Align(8));
}

}  // namespace

bool buildProgram(const Graph& g, int level, std::string& object, std::string& messages) {
  bool waiting = false;
  for (auto& part : g.functions) waiting |= part.code->together;
  auto target = makeTarget(level);
  // A loop over threads that did not become wide is faster with the colours' own vectors: then everything is built
  // anew.
  for (std::set<std::string> plain;;) {
    LLVMContext context;
    context.setDiagnosticHandlerCallBack([](const DiagnosticInfo* d, void*) {});  // loops that stay narrow are no news
    Module m("", context);
    m.setTargetTriple(target->getTargetTriple().str());
    m.setDataLayout(target->createDataLayout());
    const auto parts = linkParts(m, g, messages);
    if (parts.size() != g.functions.size()) return false;
    Emitter emit{m};
    Runs runs;
    Together together;
    // A single function with `together` set decides for the whole graph: then only `together` is
    // filled, otherwise only `runs`.
    if (!(waiting ? buildThread(emit, g, parts, together, messages) : buildRuns(emit, g, parts, runs))) return false;
    bool ordered = false;
    // Calls of qrn_ordered are mere marks: they become a flag in the table and are erased before
    // the module is verified.
    if (auto* mark = m.getFunction("qrn_ordered")) {
      for (auto* u : make_early_inc_range(mark->users())) cast<Instruction>(u)->eraseFromParent(), ordered = true;
    }
    describe(emit, runs, together, knowsGroup(g), ordered);
    // verifyModule returns true when the module is broken, and its findings go to `messages`.
    if (raw_string_ostream out(messages); verifyModule(m, &out)) return false;
    std::set<std::string> failed;
    if (!optimise(m, *target, level, runs.wide, plain, failed)) {
      plain.insert(failed.begin(), failed.end());
      continue;
    }
    object = emitObject(m, *target);
    return true;
  }
}

}  // namespace quarn
