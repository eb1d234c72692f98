/*
 * Builds graphs of calls, checks them, and hashes code and graphs. A graph has a list of functions
 * and a list of calls. Calls refer by index to their function, and to other calls whose results
 * they take. addCall() only groups and counts the inputs; whether their types fit is checked by
 * graphOf(), which goes through all calls before it hands out a graph.
 */
#include "Quarn/Graphs.h"

#include <xxhash.h>

#include "Basework/Format.h"
#include "Quarn/Serial.h"

namespace quarn {
namespace {

Digest digestOfBytes(std::string_view bytes, uint64_t seed) {
  const XXH128_hash_t h = XXH3_128bits_withSeed(bytes.data(), bytes.size(), seed);
  return {h.low64, h.high64};
}

// Whether an input can be passed to a parameter of that type.
bool fits(const Graph& g, const Input& in, QRNDataType type) {
  // The index of such an input is that of a call, which must exist in the graph.
  if (in.place == Place::Output) {
    const auto& from = *g.functions[g.calls[in.index].function].code;
    return from.returnType == type || type == QRNDataTypeUnknown;
  }
  if (type == QRNDataTypeTexture || type == QRNDataTypeSampler)
    return in.place == (type == QRNDataTypeTexture ? Place::Texture : Place::Sampler);
  return in.place != Place::Texture && in.place != Place::Sampler;
}

}  // namespace

Digest digestOf(const Part& part, uint64_t seed) {
  if (part.code->graph) return digestOf(*part.code->graph);
  Writer w;
  w(part.code->bitcode);
  // Only constants that the code uses count, in the order in which the code lists them. Values
  // given for other names don't change the digest.
  for (auto& use : part.code->constants)
    for (auto& c : part.constants)
      if (c.name == use.constant.name) w(c);
  return digestOfBytes(w.bytes, seed);
}

Digest digestOf(const Graph& g) {
  Writer w;
  for (auto& part : g.functions)
    for (uint64_t half : digestOf(part)) w(half);
  // Calls hold indices of functions, so the same functions in another order give another digest.
  w(g.calls), w(g.earlyOut);
  return digestOfBytes(w.bytes, 0);
}

// On failure, the graph stays as it was.
bool addCall(Graph& g, const Part& part, const std::vector<Input>& inputs, std::string& message) {
  const FunctionCode& f = *part.code;
  if (f.graph) {
    message = bwFormat("Function '%s' is a whole program and can't be stitched.", f.name);
    return false;
  }
  Call call;
  size_t next = 0, wanted = 0;
  for (auto& p : f.parameters) {
    // Only the next input decides whether a structure is taken whole. For a structure of two
    // members and then a float, the inputs a, b, c become {a, b} and {c}. If a is the result of a
    // call that returns a structure, it fills the first parameter alone, b goes to the float, and
    // c is one too many.
    const bool whole = p.type != QRNDataTypeStruct || p.members.empty() ||
                       (next < inputs.size() && inputs[next].place == Place::Output &&
                        g.functions[g.calls[inputs[next].index].function].code->returnType == QRNDataTypeStruct);
    const size_t count = whole ? 1 : p.members.size();
    wanted += count;
    // With too few inputs, counting goes on without storing, so that the message can tell the full
    // number.
    if (next + count <= inputs.size())
      call.arguments.emplace_back(inputs.begin() + next, inputs.begin() + next + count);
    next += count;
  }
  if (wanted != inputs.size()) {
    message = bwFormat("Function '%s' takes %d arguments, the graph gives %d.", f.name, wanted, inputs.size());
    return false;
  }
  // The same code may occur several times with different constants, so the digests must match as
  // well. Comparing the pointers first avoids hashing where the code differs anyway.
  while (call.function < g.functions.size() &&
         (g.functions[call.function].code != part.code || digestOf(g.functions[call.function]) != digestOf(part)))
    call.function++;
  if (call.function == g.functions.size()) g.functions.push_back(part);
  g.calls.push_back(std::move(call));
  return true;
}

std::shared_ptr<const Graph> graphOf(const QRNFunction& function, std::string& message) {
  const auto& code = function.code();
  if (!code) return message = "There is no function.", nullptr;
  auto graph = std::make_shared<Graph>();
  if (code->graph) {
    *graph = *code->graph;
    // This changes the copy made above. The graph in the code is shared, and must not pick up the
    // constants of one function.
    for (auto& part : graph->functions)
      part.constants.insert(part.constants.begin(), function.constants().begin(), function.constants().end());
  } else if (code->type == QRNFunctionTypeKernel) {
    // A kernel becomes a graph of a single call, in which each parameter reads from its own place
    // and index.
    Call call;
    for (auto& p : code->parameters) call.arguments.push_back({{p.place, p.index, 0}});
    graph->functions.push_back({code, function.constants()});
    graph->calls.push_back(std::move(call));
  } else {
    message = bwFormat("Function '%s' is not a kernel.", function.name());
    return nullptr;
  }
  for (auto& call : graph->calls) {
    const auto& f = *graph->functions[call.function].code;
    for (size_t i = 0; i < call.arguments.size(); i++)
      for (size_t k = 0; k < call.arguments[i].size(); k++) {
        const Parameter& p = f.parameters[i];
        // A structure of one member may come as that member.
        const bool member =
            call.arguments[i].size() > 1 || (p.members.size() == 1 && call.arguments[i][k].place == Place::Output);
        // The second test lets a structure of one member also come whole, from a call that returns
        // a structure.
        if (fits(*graph, call.arguments[i][k], member ? p.members[k].type : p.type) ||
            fits(*graph, call.arguments[i][k], p.type))
          continue;
        message = bwFormat("Function '%s' can't take what it is given as argument %d.", f.name, i);
        return nullptr;
      }
  }
  return graph;
}

}  // namespace quarn
