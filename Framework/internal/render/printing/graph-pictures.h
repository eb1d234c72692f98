// Draws the graphs of a render: to files for VL_PRINT_TREE, and to previews in memory. Nothing else may render in the
// task's context meanwhile.
#pragma once
#include <string>
#include <vector>

#include "Basework/Data.h"
#include "Lattix/Image.h"
#include "format/pixel-format.h"
#include "image/image.h"

namespace VL {

class RenderTask;

// "Quarn context 3:name frame 7"
std::string describe_frame(const Context&, uint64_t frame);
// Lines for the box on top of a graph.
std::string describe_destination(const std::string& label);  // empty without a label
std::string describe_device(const Context&);
std::string describe_working_format(const Context&);
std::string describe_output(PixelFormat, const LXRect&);  // without a line end

// Writes a drawn graph to VL_TEMP_DIR, in the format that VL_PRINT_TREE names, and with its extension.
void dump_for_graphviz(const GraphObject* root, const std::string& label, const std::string& name,
                       const RegionMap* regions);
// Draws the programs of every tile with their cost: in one document, or in a file for each tile. Returns the names.
std::vector<std::string> dump_for_graphviz(const RenderTask&, const std::string& name);

inline constexpr double kGlimpseSide = 512;  // the longest side of a preview, in pixels

// Nil when nothing can be drawn.
Ref<BWData> glimpseDataForGraph(const GraphObject* root, const std::string& label, Ref<LXImage> result);
Ref<LXImage> glimpseImageForGraph(const GraphObject* root, const std::string& label);
Ref<BWData> glimpseDataForRenderTask(const RenderTask&);  // draws the task's render graph
Ref<BWData> glimpseDataForRenderInfo(const RenderTask&);  // a page for each tile

}  // namespace VL
