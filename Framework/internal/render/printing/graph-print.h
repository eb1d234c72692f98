// Prints the graphs of a render if VL_PRINT_TREE asks for it: as text in the log file, or as drawings in files that the
// log names.
#pragma once
#include "render/prepare.h"

namespace VL {

class ProgramNode;
class RenderTask;
class TileTask;

bool print_tree_asks_for(const Context&);  // whether the setting includes the context and its current frame

void print_initial_graph(const Context&, const Image*, const RegionMap&, const OutputRequest&);
// `suffix` is appended to the request's name.
void print_optimized_graph(Context&, Node*, const OutputRequest&, const char* suffix);
void print_program_graph(const Context&, const ProgramNode*, const OutputRequest&, const LXRect& tile);
// Takes the place of print_program_graph if timings are wanted: prints once the tile is done, with the time of each
// node.
void print_timed_program_graph(const RenderTask&, const TileTask&, const OutputRequest&);
// Takes the place of print_program_graph if drawings have timings or dumped pixels: draws once all tiles are done.
void dump_program_graph_post(const RenderTask&);

}  // namespace VL
