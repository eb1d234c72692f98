// Writes the results of a render to files in VL_TEMP_DIR, if VL_PRINT_TREE asks for it.
#pragma once
#include <functional>

#include "Lattix/Image.h"
#include "render/render-task.h"
#include "render/textures/texture-manager.h"

namespace VL {

// Waits until the render is complete, and then calls `show` for the destination's pixels.
void dump_output(const Context&, RenderTask&, const std::function<Ref<LXImage>()>& show);
// Call this once the program is done. File names have the number of the program's node, and the region. Those of
// texture files also have the program's name, which must be asked for beforehand.
void dump_intermediate(const Context&, const intermediate_t&, NodeIndex, const std::string& programName);
std::string name_for_dumps(const ProgramNode&);

}  // namespace VL
