// Adds the conversion to the format in which a processor reads its input, and from its output format to one that the
// context can read.
#pragma once
#include "graph/node.h"

namespace VL {

Ref<Node> append_input_format(Ref<Node>, PixelFormat, Context&);
Ref<Node> append_output_format(Ref<Node>, PixelFormat, Context&);

}  // namespace VL
