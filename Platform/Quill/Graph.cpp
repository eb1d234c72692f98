/*
 * Compiles the texts of the nodes and links each node to the function that its text defines.
 * Library texts go first; each node's text then starts a unit of its own, so it sees the library
 * but not the functions of other nodes. describe() prints the tree below a node, with function
 * names once parse() has linked them.
 */
#include "Quill/Graph.h"

#include <cstdio>
#include <unordered_map>

namespace quill {

GraphNode* Graph::add(GraphNode node) {
  return nodes_.emplace_back(std::make_unique<GraphNode>(std::move(node))).get();
}

bool Graph::parse() {
  for (const std::string& text : libraries_) compiler_.addLibrary(text);
  libraries_.clear();
  const auto& functions = compiler_.program().functions;
  // The keys are views of the nodes' own texts, which stay in place meanwhile. Nodes with equal
  // text share one function once it has compiled.
  std::unordered_map<std::string_view, const Function*> known;
  for (const auto& node : nodes_) {
    if (node->text.empty()) continue;
    const Function*& function = known[node->text];
    if (!function) {
      const size_t first = functions.size(), messages = compiler_.diagnostics().size();
      compiler_.startUnit();
      compiler_.add(node->text);
      // The last function is the one that is meant; the others are its helpers.
      if (functions.size() > first && !functions.back()->faulty) function = functions.back().get();
      for (size_t i = messages; i < compiler_.diagnostics().size(); ++i) {
        const Diagnostic& d = compiler_.diagnostics()[i];
        if (d.severity >= Severity::Error)
          std::fprintf(stderr, "%u:%u: %s\nin %s\n", d.at.line, d.at.column, d.text.c_str(), node->text.c_str());
      }
    }
    node->function = function;
  }
  return !compiler_.hasErrors();
}

void Graph::describe(const GraphNode* node, int indent, std::string& out) const {
  // In the order of GraphNode::Kind, whose value is the index.
  static constexpr const char* kNames[] = {"kernel",  "coordinate", "sample",   "uniform",        "matrix",
                                           "sampler", "image",      "position", "position update"};
  if (!node) return;
  out.append(size_t(indent) * 2, ' ');
  out += kNames[int(node->kind)];
  if (node->function)
    out += " " + node->function->name;
  else if (node->kind >= GraphNode::Kind::Uniform && node->kind <= GraphNode::Kind::Image)
    out += " " + std::to_string(node->index);
  out += "\n";
  for (const GraphNode* child : node->children) describe(child, indent + 1, out);
}

}  // namespace quill
