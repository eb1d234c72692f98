// The last program of a render often only copies what a processor has made. The library's own can write any format, so
// they may fill the destination themselves.
#pragma once
#include "graph/nodes/processors/processor-reading.h"
#include "graph/programs/program-node.h"

namespace VL {

struct DirectOutput {
  ProgramNode* program = nullptr;  // of the processor; null when the root has work of its own
  ProcessorWriting writing;
};
// Once the root has its region; it is final when all regions are recorded.
DirectOutput direct_output(const Context&, ProgramNode& root);

}  // namespace VL
