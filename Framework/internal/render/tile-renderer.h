// Renders one tile: every input that a program reads before the program itself.
#pragma once
#include "Plexa/Plexa.h"
#include "render/texture-manager.h"
#include "render/tile-task.h"

namespace VL {

class SharedResults;

// The program graph has its regions recorded. Errors are on the task; what was issued may still be under way.
Ref<TileTask> render_tile(Context&, const Ref<ProgramNode>&, const LXRect& tile, SharedResults&);

}  // namespace VL
