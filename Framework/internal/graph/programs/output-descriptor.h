// How the result of a program is stored.
#pragma once
#include "graph/programs/program-node.h"

namespace VL {

// Sets the program's descriptor. If the program is a processor, also sets those of its inputs, which were made before.
void describe_output(ProgramNode&, Context&, bool output);

// Call this after the regions were recorded. A format without alpha can't hold the transparent surroundings of an
// image, so programs that are read beyond their extent get all four channels. Returns whether there were any.
bool widen_for_clear_borders(ProgramNode& root, const Context&);

}  // namespace VL
