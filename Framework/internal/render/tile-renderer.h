// Renders one tile: every input that a program reads before the program itself.
#pragma once
#include "Plexa/Plexa.h"
#include "render/tile-task.h"

namespace VL {

// The program graph has its regions recorded. Errors are on the task; what was issued may still be under way.
Ref<TileTask> render_tile(Context&, const Ref<ProgramNode>&, const LXRect& tile);

// Runs the processor that the program node of the link stands for, if it does, on the inputs that were rendered for it.
bool render_processor_node(Context&, TileTask&, const parentROI&, const Ref<Plexa>& surface, const Texture&);

}  // namespace VL
