// Renders one tile: every input that a program reads before the program itself.
#pragma once
#include "Plexa/Plexa.h"
#include "render/textures/texture-manager.h"
#include "render/tiles/tile-task.h"

namespace VL {

class SharedResults;

// The regions of the program graph must be recorded. Errors are on the task. The device may still be working
// afterwards.
Ref<TileTask> render_tile(Context&, const Ref<ProgramNode>&, const LXRect& tile, SharedResults&);

}  // namespace VL
