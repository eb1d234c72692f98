// How the result of a program is stored.
#pragma once
#include "graph/programs/program-node.h"

namespace VL {

// Sets the program's descriptor. A processor also decides how the programs that it reads store theirs, which are made
// before it.
void describe_output(ProgramNode&, Context&, bool output);

// Once the regions are recorded: a format without alpha can't hold the clear border of a picture, so the programs of
// the graph that are read beyond their extent get all four channels. True when there was one.
bool widen_for_clear_borders(ProgramNode& root, const Context&);

}  // namespace VL
