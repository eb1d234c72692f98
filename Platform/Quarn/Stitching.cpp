/*
 * Turns descriptions of calls that feed each other into a Graph, and wraps each Graph as a kernel
 * function of a new library. Node graphs go through Stitcher, which walks them depth first; the
 * older image filter records are already in running order, so they are checked and added one by
 * one. Both ways add calls with addCall(), finish with program(), and name a call's output by the
 * call's index in the graph. The first failure sets the error and drops the whole library.
 */
#include "Quarn/Stitching.h"

#include <map>

#include "Basework/Error.h"
#include "Quarn/Graphs.h"
#include "Quarn/Program.h"

using namespace quarn;

BW_CLASS_IMPLEMENT(QRNFunctionStitchingNode, BWObject)

using Node = QRNFunctionStitchingNode;

// The other factories start here; what they do not set afterwards keeps the defaults of the class,
// such as an offset of 0.
Ref<Node> Node::input(Kind kind, uint64_t bindIndex) {
  auto n = make<Node>();
  n->kind_ = kind, n->bindIndex_ = bindIndex;
  return n;
}
Ref<Node> Node::bufferAddress(uint64_t bindIndex, uint64_t byteOffset, bool dereferenced) {
  auto n = input(BufferAddress, bindIndex);
  n->byteOffset_ = byteOffset, n->dereferenced_ = dereferenced;
  return n;
}
Ref<Node> Node::function(std::string name, Nodes arguments, Nodes controlDependencies) {
  auto n = input(Function, 0);
  n->name_ = std::move(name), n->arguments_ = std::move(arguments);
  n->controlDependencies_ = std::move(controlDependencies);
  return n;
}
// The condition becomes arguments()[0], which is where Stitcher::add() looks for it.
Ref<Node> Node::earlyReturn(Ref<Node> condition) {
  auto n = input(EarlyReturn, 0);
  n->arguments_.push_back(std::move(condition));
  return n;
}

namespace {

// Turns nodes into calls. The arguments of a node come first.
class Stitcher {
 public:
  Stitcher(const std::vector<Ref<QRNFunction>>& functions, std::string& message)
      : functions(functions), message(message) {}

  // Plain inputs succeed without a call, as they matter only as arguments. A node that already has
  // its call is skipped, so a result used twice is computed once. Nodes are told apart by address:
  // two nodes with the same function name are two calls.
  bool add(const Node& n) {
    if (n.kind() == Node::EarlyReturn) {
      const Node& condition = *n.arguments()[0];
      if (condition.kind() != Node::Function || !add(condition)) return false;
      graph->earlyOut = static_cast<int32_t>(calls[&condition]);
      return true;
    }
    if (n.kind() != Node::Function || calls.contains(&n)) return true;
    // A node enters `calls` only after its arguments, so a cycle never meets a finished node and
    // recurses until this limit ends it. Depth falls again after each success, so it measures
    // nesting and not the number of calls.
    if (++depth > 1000) return message = "The graph refers to itself.", false;
    const QRNFunction* function = nullptr;
    // The search does not stop at a match: of several functions with the same name, the last is
    // used.
    for (auto& f : functions)
      if (f->name() == n.name()) function = f.get();
    if (!function) return message = bwFormat("Function '%s' does not exist in the library.", n.name()), false;
    std::vector<Input> inputs;
    for (auto& a : n.arguments()) {
      if (a->kind() == Node::Function && !add(*a)) return false;
      inputs.push_back(input(*a));
    }
    if (!addCall(*graph, {function->code(), function->constants()}, inputs, message)) return false;
    // The new call is the last in the graph, so with three calls its index is 2.
    calls[&n] = graph->calls.size() - 1;
    depth--;
    return true;
  }
  std::shared_ptr<Graph> graph = std::make_shared<Graph>();

 private:
  Input input(const Node& n) {
    switch (n.kind()) {
      case Node::Texture: return {Place::Texture, static_cast<uint32_t>(n.bindIndex()), 0};
      case Node::Sampler: return {Place::Sampler, static_cast<uint32_t>(n.bindIndex()), 0};
      case Node::BufferAddress: return {Place::Buffer, static_cast<uint32_t>(n.bindIndex()), n.byteOffset()};
      case Node::ThreadPositionInGrid: return {Place::PositionInGrid, 0, 0};
      case Node::ThreadPositionInThreadgroup: return {Place::PositionInGroup, 0, 0};
      // add() must have handled this node before, or the lookup would insert index 0 and quietly
      // name the first call.
      case Node::Function: return {Place::Output, static_cast<uint32_t>(calls[&n]), 0};
      default: return {};
    }
  }
  const std::vector<Ref<QRNFunction>>& functions;
  std::string& message;
  std::map<const Node*, size_t> calls;
  int depth = 0;
};

std::shared_ptr<const FunctionCode> program(std::string name, std::shared_ptr<const Graph> graph) {
  auto f = std::make_shared<FunctionCode>();
  f->name = std::move(name);
  f->type = QRNFunctionTypeKernel;
  f->graph = std::move(graph);
  return f;
}

Ref<QRNLibrary> fail(Ref<BWError>* error, std::string_view message) {
  BWError::set(error, kQRNErrorDomain, 1, message);
  return nullptr;
}

}  // namespace

Ref<QRNLibrary> QRNDevice::newLibraryWithDescriptor(const QRNStitchedLibraryDescriptor& d, Ref<BWError>* error) {
  if (isNil()) return nullptr;
  auto library = std::make_shared<LibraryCode>();
  std::string message;
  for (auto& g : d.functionGraphs) {
    // Indices count within one graph, so each graph needs its own Stitcher; a node used in two
    // graphs is added to both.
    Stitcher stitcher(d.functions, message);
    for (auto& n : g.nodes)
      if (!n || !stitcher.add(*n)) return fail(error, message.empty() ? "A node of the graph is missing." : message);
    // The digest has to be taken here, before the graph is moved into the library.
    if (d.options & QRNStitchedLibraryOptionFailOnBinaryArchiveMiss &&
        !findInArchives(digestOf(*stitcher.graph), d.binaryArchives))
      return fail(error, bwFormat("No compiled code for '%s' in the given binary archives.", g.functionName));
    library->functions.push_back(program(g.functionName, std::move(stitcher.graph)));
  }
  return make<QRNLibrary>(std::move(library));
}

Ref<QRNLibrary> QRNDevice::newLibraryWithImageFilterFunctionsSPI(const std::vector<Ref<QRNFunction>>& functions,
                                                                 const std::vector<QRNImageFilterFunctionInfo>& infos,
                                                                 Ref<BWError>* error) {
  using Argument = QRNImageFilterArgumentInfo;
  if (isNil()) return nullptr;
  if (functions.size() != infos.size()) return fail(error, "There must be one record for each function.");
  auto graph = std::make_shared<Graph>();
  std::string message;
  for (size_t i = 0; i < functions.size(); i++) {
    std::vector<Input> inputs;
    for (uint64_t k = 0; k < infos[i].argumentCount; k++) {
      const Argument& a = infos[i].arguments[k];
      // Indexed by the argument's kind, so the order must follow QRNImageFilterArgumentInfo::Kind:
      // kinds 0 and 1 are both textures, and 5 is the output of a call.
      constexpr Place kPlaces[] = {Place::Texture,        Place::Texture, Place::Sampler,         Place::Buffer,
                                   Place::PositionInGrid, Place::Output,  Place::PositionInGroup, Place::Value};
      // A larger kind would read past kPlaces. Outputs must come from earlier calls: call 2 may
      // use 0 and 1, but not 2. The index is compared in 64 bits, before the cast below shortens
      // it.
      if (a.kind > Argument::Imageblock || (a.kind == Argument::FunctionOutput && a.index >= i))
        return fail(error, bwFormat("Argument %d of call %d refers to nothing.", k, i));
      inputs.push_back({kPlaces[a.kind], static_cast<uint32_t>(a.index), a.offset});
    }
    if (!functions[i]) return fail(error, bwFormat("Function %d is missing.", i));
    if (!addCall(*graph, {functions[i]->code(), functions[i]->constants()}, inputs, message))
      return fail(error, message);
    // One call is added per record, so i is also its index in the graph. If several records set
    // earlyOut, the last one counts.
    if (infos[i].earlyOut) graph->earlyOut = static_cast<int32_t>(i);
  }
  auto library = std::make_shared<LibraryCode>();
  library->functions.push_back(program("vlKernelMain", std::move(graph)));
  return make<QRNLibrary>(std::move(library));
}
