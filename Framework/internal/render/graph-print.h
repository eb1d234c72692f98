// The graphs of a render where VL_PRINT_TREE asks for them: as text in the log file, or as pictures in files that it
// names.
#pragma once
#include "render/prepare.h"

namespace VL {

class ProgramNode;
class RenderTask;
class TileTask;

bool print_tree_asks_for(const Context&);  // whether it and its frame are among those that the setting names

void print_initial_graph(const Context&, const Image*, const RegionMap&, const OutputRequest&);
void print_optimized_graph(Context&, Node*, const OutputRequest&, const char* suffix);  // of the request's name
void print_program_graph(const Context&, const ProgramNode*, const OutputRequest&, const LXRect& tile);
// In its place when timings are asked for: once the tile is done, with what each node took.
void print_timed_program_graph(const RenderTask&, const TileTask&, const OutputRequest&);
// In its place when pictures are to show timings or go with dumped pixels: once all tiles are done.
void dump_program_graph_post(const RenderTask&);

}  // namespace VL
