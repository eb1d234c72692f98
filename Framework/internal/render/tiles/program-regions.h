// Decides which regions each program of a tile computes, in how many pieces, and which regions each piece reads.
#pragma once
#include "graph/programs/program-node.h"

namespace VL {

struct ProgramLoad {
  uint64_t bytes = 0;  // the most that any program needs at once
  uint64_t path = 0;   // the most that stays from one piece to the next
};

// Thrown if the render is aborted while its regions are being recorded, which may take long.
struct RecordingAborted {};

// Records the regions of interest on all programs below the root. The root's own must be recorded already.
ProgramLoad record_program_regions(Context&, ProgramNode& root);

}  // namespace VL
