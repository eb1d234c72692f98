#pragma once
#include "Quarn/Code.h"

namespace quarn {

// Compiles a graph to an object file that exports "program", a qrn_program.
bool buildProgram(const Graph&, int level, std::string& object, std::string& messages);

}  // namespace quarn
