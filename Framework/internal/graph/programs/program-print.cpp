// Prints programs for debugging.
#include "core/print.h"
#include "core/settings.h"
#include "device/context.h"
#include "device/main-program.h"
#include "graph/print-tree.h"
#include "graph/programs/program-node.h"

namespace VL {

void ProgramNode::print_for_graph_core(FILE* f, const NodeText&) const {
  // Waiting comes first, because kernelDigest_ and createdHere_ are written on the node's queue
  // and are read below.
  const MainProgram* program = mainProgram().program;
  fprintf(f, "program");
  if (kernelDigest_) fprintf(f, "=%08X", static_cast<uint32_t>(kernelDigest_));
  fprintf(f, " ");
  if (program) {
    fprintf(f, "type=%s ", program->get_type_name());
    if (createdHere_) fprintf(f, "compileTime=%0.1fms ", (program->compileTime + program->creationTime) * 1e3);
  }
  // The tree as calls: node(node(0),1), with numbers for the inputs.
  int32_t open = 0;
  // Keeps a comma from being printed before the root, whatever index the walk gives it.
  bool first = true;
  traverse_graph_preorder_stoppable([&](const TreeVisit& v) {
    // `open` counts the parentheses not yet closed. For a(b(0),1), it is 2 after "a(b(". Input 0
    // opens none, so when input 1 comes at depth 1, one parenthesis is closed before the comma,
    // and the loop after the walk closes the last.
    for (; open > v.depth; --open) fprintf(f, ")");
    if (!first && v.index > 0) fprintf(f, ",");
    first = false;
    if (v.input >= 0) {
      fprintf(f, "%d", v.input);
      return true;
    }
    v.node->print_for_graph_short(f);
    fprintf(f, "(");
    ++open;
    return false;
  });
  for (; open > 0; --open) fprintf(f, ")");
  if (descriptor.format != kVLFormatNil)
    fprintf(f, " format=%s%s", name_for_format(descriptor.format),
            descriptor.srgb == kSRGBEncode    ? "s"
            : descriptor.srgb == kSRGBTexture ? "s'"
                                              : "");
  if (const NodeContentDigest d = digest()) fprintf(f, " digest=%08X", static_cast<uint32_t>(d));
}

void ProgramNode::print_for_graphviz(FILE* f, const NodeText& how) const {
  // As above, this wait must come before kernelDigest_ is read.
  const MainProgram* program = mainProgram().program;
  std::unordered_set<const Node*> seen, printed;
  std::unordered_map<const Node*, size_t> shared;
  // A first walk finds the nodes that occur more than once and numbers them from 0 in the order of
  // their second occurrence. It doesn't go below a repeated node again, so the nodes under it
  // don't count as shared merely because their parent is.
  traverse_graph_preorder_stoppable([&](const TreeVisit& v) {
    if (seen.insert(v.node).second) return false;
    shared.try_emplace(v.node, shared.size());
    return true;
  });

  fprintf(f, "program");
  if (kernelDigest_) fprintf(f, "=%016llX", kernelDigest_);
  TreeBranches branches;
  traverse_graph_preorder_stoppable([&](const TreeVisit& v) {
    fprintf(f, "\n%s", branches.prefix(v.depth, v.index, v.node->child_count()));
    // A repeated node is printed in full once, then only as its number. Both walks stop at the
    // same places, so each node that comes here a second time already has an entry in `shared`.
    if (!printed.insert(v.node).second) {
      fprintf(f, "<%d>", shared.at(v.node));
      return true;
    }
    // For a node of the program, v.input is -1 and this is null.
    const Input* in = input(v.input);
    const Node* shown = in ? in->node.get() : v.node;
    if (shown->type() == Type::ProgramNode)
      fprintf(f, "program");  // the program's own box shows the rest
    else
      shown->print_for_graph_core(f, {.numbers = how.numbers});
    if (in && how.numbers && how.numbers->contains(shown)) fprintf(f, " (%d)", how.numbers->at(shown));
    if (shared.contains(v.node)) fprintf(f, " <%d>", shared.at(v.node));
    // stopReason may be empty but not null, since its first character is read.
    if (in && *in->stopReason) fprintf(f, " // stopped concat because %s", in->stopReason);
    return false;
  });
  if (program) fprintf(f, "\ntype=%s", program->get_type_name());
}

void ProgramNode::print_arguments(FILE* f) const {
  for (size_t i = 0; i < arguments_.size(); ++i) {
    const Object* argument = arguments_[i].get();
    fprintf(f, "[%i] = %p <%s> ", i, argument, argument ? name_for_type(argument->type()) : "Nil");
    if (argument) argument->print(f, 0);
    fprintf(f, "\n");
  }
}

// Reads program_ and arguments_ directly, without the wait in mainProgram(), so the program must
// be set and its arguments filled before the call.
void ProgramNode::print_program(const Context& context, const std::string& name) const {
  stream_to_file(VL_LOG_FILE(), [&](FILE* f) {
    fprintf(f, "VL_PRINT_PROGRAM %s (%s context %d%s%s frame %lu) node:%d digest:%016llX = \n", name, context.name(),
            context.index(), context.clientName().empty() ? "" : ":", context.clientName(), context.frameNumber,
            index(), kernelDigest_);
    fprintf(f, "// Argument Names\n");
    program_->print_argument_names(f);
    fprintf(f, "\n// Argument Types\n");
    program_->print_argument_types(f);
    fprintf(f, "\n// Arguments\n");
    print_arguments(f);
    fprintf(f, "\n");
    program_->print_program(f);
  });
}

}  // namespace VL
