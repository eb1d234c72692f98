// The graphs of a render as text in the log file, where VL_PRINT_TREE asks for them.
#pragma once
#include "render/prepare.h"

namespace VL {

class ProgramNode;
class TileTask;

bool print_tree_asks_for(const Context&);  // whether it and its frame are among those that the setting names

void print_initial_graph(const Context&, const Image*, const RegionMap&, const OutputRequest&);
void print_optimized_graph(Context&, Node*, const OutputRequest&, const char* suffix);  // of the request's name
void print_program_graph(const Context&, const ProgramNode*, const OutputRequest&, const LXRect& tile);
// In its place when timings are asked for: once the tile is done, with what each node took.
void print_timed_program_graph(Context&, const TileTask&, const OutputRequest&);

}  // namespace VL
