// Renders one tile: every input that a program reads before the program itself.
#pragma once
#include "Plexa/Plexa.h"
#include "render/texture-manager.h"
#include "render/tile-task.h"

namespace VL {

class SharedResults;

// The program graph has its regions recorded. Errors are on the task; what was issued may still be under way.
Ref<TileTask> render_tile(Context&, const Ref<ProgramNode>&, const LXRect& tile, SharedResults&);

// Runs the processor that the program node of the link stands for, if it does, on the inputs that were rendered for it.
bool render_processor_node(Context&, TileTask&, const parentROI&, const Ref<Plexa>& surface, const Texture&);

// Waits until the node has its program, if it can have one, and tells the task how long that took.
// Why a program has no code: "a kernel can't run" there, with the names of the client's.
std::string refusal_of_kernels(const ProgramNode&, const char* where);
MainProgram* program_of_pass(const Context&, TileTask&, const ProgramNode&);

}  // namespace VL
