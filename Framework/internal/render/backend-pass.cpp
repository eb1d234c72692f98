/*
 * Helps backends with the pass of a program node: gets the compiled program, words the error for
 * kernels that can't run, and runs a processor where the node stands for one. When
 * render_processor_node() returns false it has done nothing, so the pass can still be rendered
 * with the program.
 */
#include "render/backend-pass.h"

#include "core/timer.h"
#include "device/context.h"
#include "graph/nodes/processors/processor-node.h"
#include "kernel/kernel.h"

namespace VL {

std::string refusal_of_kernels(const ProgramNode& program, const char* where) {
  std::string names;
  // Kernels a and b with `where` "here" give "a kernel can't run here: 'a', 'b'". Without kernels
  // the colon is left out, too.
  for (const Kernel* kernel : program.clients_kernels())
    names += (names.empty() ? ": '" : ", '") + std::string(kernel->name()) + "'";
  return "a kernel can't run " + std::string(where) + names;
}

MainProgram* program_of_pass(const Context& context, TileTask& task, const ProgramNode& node) {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), context.index(), node.index(), "render_node_mainProgram",
                                   0);
  const ProgramNode::Waited waited = node.mainProgram();
  task.incrementCompileWaitTimeForNode(node, waited.seconds);
  return waited.program;
}

bool render_processor_node(Context& context, TileTask& task, const parentROI& self, const Ref<Plexa>& surface,
                           const Texture& texture) {
  auto* program = object_cast<ProgramNode>(self.node);
  ProcessorNode* processor = program ? ProcessorNode::from(program->root()) : nullptr;
  if (!processor) return false;
  // One input for each child, in order. A child without a matching link leaves its input empty, so
  // that the others keep their index.
  std::vector<ProcessorInput> inputs(static_cast<size_t>(program->child_count()));
  for (int32_t c = 0; c < program->child_count(); ++c) {
    Node* child = program->child(c);
    parentROI wanted = self;
    wanted.childIndex = c;
    child->rois().findParentROI(wanted, [&](const parentROI& link, int32_t entry) {
      // A child can be linked to this node for several regions; only the one of this pass counts.
      if (link.regionIndex != self.regionIndex) return;
      ProcessorInput& input = inputs[static_cast<size_t>(c)];
      input.rect = child->roi(entry);
      if (const Intermediate made = context.texture_manager().get_intermediate_for_node({child, entry})) {
        input.surface = made->surface.surface();
        input.texture = made->texture;
      }
    });
  }
  processor->render(&task, context, inputs, surface, texture, self.roi(), self.regionIndex);
  return true;
}

}  // namespace VL
