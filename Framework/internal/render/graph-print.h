// The graphs of a render as text in the log file, where VL_PRINT_TREE asks for them.
#pragma once
#include "render/prepare.h"

namespace VL {

class ProgramNode;

void print_initial_graph(const Context&, const Image*, const RegionMap&, const OutputRequest&);
void print_optimized_graph(Context&, Node*, const OutputRequest&, const char* suffix);  // of the request's name
void print_program_graph(const Context&, const ProgramNode*, const OutputRequest&, const LXRect& tile);

}  // namespace VL
