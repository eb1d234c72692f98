// How the result of a program is stored.
#pragma once
#include "graph/programs/program-node.h"

namespace VL {

// Sets the program's descriptor. A processor also decides how the programs that it reads store theirs, which are made
// before it.
void describe_output(ProgramNode&, Context&, bool output);

}  // namespace VL
