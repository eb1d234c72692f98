// The last program of a render often only copies what a processor has computed. The library's own processors can write
// any format, so they fill the destination themselves then.
#pragma once
#include "graph/nodes/processors/processor-reading.h"
#include "graph/programs/program-node.h"

namespace VL {

struct DirectOutput {
  ProgramNode* program = nullptr;  // the processor's program node; null if the root does more than copy
  ProcessorWriting writing;
};
// Call this once the root has its region. The result may change until all regions are recorded.
DirectOutput direct_output(const Context&, ProgramNode& root);

}  // namespace VL
