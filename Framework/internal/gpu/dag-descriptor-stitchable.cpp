// Functions that are stitched: a graph whose nodes call them by their names.
#include <algorithm>

#include "Basework/Error.h"
#include "core/log.h"
#include "core/print.h"
#include "core/settings.h"
#include "gpu/dag-descriptor.h"

namespace VL {
namespace {

using StitchingNode = QRNFunctionStitchingNode;

// Turns each call into a graph node at once and uses the node's place in nodes_ as the call's
// number. A node takes its inputs as finished nodes, so a call has to be added after those whose
// results it uses. functions_ is not parallel to nodes_: nodes that call the same function share
// one entry there.
class StitchableFunctionDAGDescriptor final : public ConcatenatedDAGDescriptor {
 public:
  // Takes two numbers: as the first call, the function becomes #0 and the return #1, so the next
  // call is #2. The function's own node is built while earlyOut_ is still empty.
  void add_early_out(Ref<QRNFunction> f, DAGArguments arguments) override {
    earlyOut_ = {nodes_[add_call(std::move(f), std::move(arguments))]};
    nodes_.push_back(StitchingNode::earlyReturn(earlyOut_[0]));
  }
  uint64_t add_call(Ref<QRNFunction> f, DAGArguments arguments) override {
    StitchingNode::Nodes inputs;
    for (const DAGArgument& a : arguments) inputs.push_back(node(a));
    nodes_.push_back(StitchingNode::function(unique_name(f), std::move(inputs), earlyOut_));
    return nodes_.size() - 1;
  }
  // The members become inputs of one more call, which takes a number of its own, and its single
  // result stands for the whole structure.
  DAGArguments structure(Ref<QRNFunction> builder, DAGArguments members) override {
    return {result_of(add_call(std::move(builder), std::move(members)))};
  }

  Ref<QRNLibrary> library(const Ref<QRNDevice>&, const std::string& name, const QRNBinaryArchives&) const override;
  const char* get_type_name(bool fromArchive) const override {
    return fromArchive ? "quarnlibV2-from_archive" : "quarnlibV2";
  }

 private:
  Ref<StitchingNode> node(const DAGArgument&) const;
  std::string unique_name(const Ref<QRNFunction>&);
  std::string text(const Ref<StitchingNode>& input) const;
  void print_calls(FILE*) const override;

  StitchingNode::Nodes nodes_, earlyOut_;
};

// The index of a FunctionOutput has to be a number that was already given out, since it indexes
// nodes_ directly. Both kinds of texture give the same kind of node, so text() can't tell them
// apart later.
Ref<StitchingNode> StitchableFunctionDAGDescriptor::node(const DAGArgument& a) const {
  switch (a.kind) {
    case DAGArgument::Texture2D:
    case DAGArgument::Texture2DWrite: return StitchingNode::texture(a.index);
    case DAGArgument::Sampler: return StitchingNode::sampler(a.index);
    case DAGArgument::Buffer: return StitchingNode::bufferAddress(a.index, a.offset, true);
    case DAGArgument::FunctionOutput: return nodes_[a.index];
    default: return StitchingNode::threadPositionInGrid();
  }
}

// Functions of a program may share a name: applications choose the names of theirs, and may use one function with
// several sets of constants. Later ones get a number.
std::string StitchableFunctionDAGDescriptor::unique_name(const Ref<QRNFunction>& f) {
  // Three functions named "blur" that differ in bitCodeHash() become "blur", "blur_0" and
  // "blur_1". If the first comes again, its hash matches at once and "blur" is returned without a
  // new entry.
  std::string name = f->name();
  for (int number = 0;; name = bwFormat("%s_%d", f->name(), number++)) {
    const auto taken = std::find_if(functions_.begin(), functions_.end(), [&](auto& g) { return g->name() == name; });
    if (taken == functions_.end()) break;
    if ((*taken)->bitCodeHash() == f->bitCodeHash()) return name;
  }
  // Nodes refer to functions by name, so a renamed function must be stored under its new name; the
  // search above relies on that too.
  functions_.push_back(name == f->name() ? f : f->withName(name));
  return name;
}

Ref<QRNLibrary> StitchableFunctionDAGDescriptor::library(const Ref<QRNDevice>& device, const std::string& name,
                                                         const QRNBinaryArchives& archives) const {
  constexpr int32_t kLogsLibraries = 2;
  QRNStitchedLibraryDescriptor d{{{name, nodes_}}, functions_, archives};
  // With this bit set, as in 2 or 3, a first attempt may only use the archives. A miss is logged
  // and the option cleared, without which the second attempt would fail the same way.
  if (VL_LOG_BIN_ARCHIVE_MISS() & kLogsLibraries) {
    d.options = QRNStitchedLibraryOptionFailOnBinaryArchiveMiss;
    Ref<BWError> ignored;
    if (Ref<QRNLibrary> found = device->newLibraryWithDescriptor(d, &ignored)) return found;
    vl_logger_compile().log(BWLog::Error, "Failed finding stitched program for %{public}s function in the archives",
                            name);
    d.options = 0;
  }
  Ref<BWError> error;
  Ref<QRNLibrary> made = device->newLibraryWithDescriptor(d, &error);
  if (!made)
    vl_logger_compile().log(BWLog::Error, "Quarn library creation failed: %{public}@\n", error->localizedDescription());
  return made;
}

std::string StitchableFunctionDAGDescriptor::text(const Ref<StitchingNode>& input) const {
  switch (input->kind()) {
    case StitchingNode::Texture: return bwFormat("Texture%zu", input->bindIndex());
    case StitchingNode::Sampler: return bwFormat("Sampler%zu", input->bindIndex());
    case StitchingNode::BufferAddress: return bwFormat("Buffer%zu+%zu", input->bindIndex(), input->byteOffset());
    case StitchingNode::Function:
      // The place in nodes_ is the number that add_call() returned, so this text matches the line
      // that print_calls() prints for the node.
      return bwFormat("#%zu", std::find(nodes_.begin(), nodes_.end(), input) - nodes_.begin());
    default: return "ThreadPositionInGrid";
  }
}

void StitchableFunctionDAGDescriptor::print_calls(FILE* f) const {
  fprintf(f, "// Stitched DAG Functions\n");
  for (size_t i = 0; i < nodes_.size(); ++i) {
    const StitchingNode& n = *nodes_[i];
    std::string list;
    for (const auto& input : n.arguments()) list += (list.empty() ? " " : ", ") + text(input);
    fprintf(f, "#%zu = %s(%s)\n", i, n.kind() == StitchingNode::EarlyReturn ? "return if" : n.name(), list);
  }
}

}  // namespace

std::unique_ptr<ConcatenatedDAGDescriptor> ConcatenatedDAGDescriptor::stitchable() {
  return std::make_unique<StitchableFunctionDAGDescriptor>();
}

}  // namespace VL
