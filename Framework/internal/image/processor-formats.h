// Nodes that bring pixels into the format in which a processor reads them, and back into one that the context reads.
#pragma once
#include "graph/node.h"

namespace VL {

Ref<Node> append_input_format(Ref<Node>, PixelFormat, Context&);
Ref<Node> append_output_format(Ref<Node>, PixelFormat, Context&);

}  // namespace VL
