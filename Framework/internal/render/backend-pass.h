// Shared by all backends, for rendering the pass of a program node.
#pragma once
#include "Plexa/Plexa.h"
#include "render/textures/texture-manager.h"
#include "render/tiles/tile-task.h"

namespace VL {

// Waits until the node's program is compiled, and adds the time to the task. Null if there is none.
MainProgram* program_of_pass(const Context&, TileTask&, const ProgramNode&);
// The error of a program without code: "a kernel can't run <where>", with the names of the application's kernels.
std::string refusal_of_kernels(const ProgramNode&, const char* where);

// If the link's program node stands for a processor, runs it on its rendered inputs. Returns whether it does.
bool render_processor_node(Context&, TileTask&, const parentROI&, const Ref<Plexa>& surface, const Texture&);

}  // namespace VL
