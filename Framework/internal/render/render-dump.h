// What a render makes, as files in VL_TEMP_DIR, where VL_PRINT_TREE asks for them.
#pragma once
#include <functional>

#include "Lattix/Image.h"
#include "render/render-task.h"
#include "render/texture-manager.h"

namespace VL {

// Once the render is complete; `show` is asked for the destination's pixels only then.
void dump_output(const Context&, RenderTask&, const std::function<Ref<LXImage>()>& show);
// Once its program is done. The names hold the number of the program's node and the region; that of a texture file also
// the program's name, which is asked for beforehand.
void dump_intermediate(const Context&, const intermediate_t&, NodeIndex, const std::string& programName);
std::string name_for_dumps(const ProgramNode&);

}  // namespace VL
