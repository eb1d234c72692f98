#pragma once
#include "graph/node.h"

namespace VL {

// Sources whose every reader decodes sRGB first are bound as textures that decode it.
void prune_input_srgb(const Context&, Node* root);
// A final encoding is left to the output texture, where it can do that. Returns the new root.
Ref<Node> prune_output_srgb(const Context&, Ref<Node> root, TextureDescriptor&);

}  // namespace VL
