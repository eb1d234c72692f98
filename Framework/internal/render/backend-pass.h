// What all backends need when they render the pass of a program node.
#pragma once
#include "Plexa/Plexa.h"
#include "render/texture-manager.h"
#include "render/tile-task.h"

namespace VL {

// Waits until the node has its program, if it can have one, and tells the task how long that took.
MainProgram* program_of_pass(const Context&, TileTask&, const ProgramNode&);
// Why a program has no code: "a kernel can't run" there, with the names of the client's.
std::string refusal_of_kernels(const ProgramNode&, const char* where);

// Runs the processor that the program node of the link stands for, if it does, on the inputs that were rendered for it.
bool render_processor_node(Context&, TileTask&, const parentROI&, const Ref<Plexa>& surface, const Texture&);

}  // namespace VL
