#pragma once
#include "graph/node.h"

namespace VL {

// If all readers of a source decode sRGB first, its texture does that instead.
void prune_input_srgb(const Context&, Node* root);
// Leaves a final encoding to the output texture, if that can do it. Returns the new root.
Ref<Node> prune_output_srgb(const Context&, Ref<Node> root, TextureDescriptor&);

}  // namespace VL
