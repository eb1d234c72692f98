// The steps of a colour conversion as nodes: curves, colour matrices, and kernels that read tables.
#pragma once
#include "color/color-conversion.h"
#include "graph/node.h"

namespace VL {

// ToHDR: the destination is an HDR space, and values outside its range are clamped.
enum class ConverterDirection { Normal = 0, ToHDR = 1 };

// Adds the nodes of all steps above the node. The image index goes to the nodes of tables.
Ref<Node> AppendConverterArray(Context&, Ref<Node>, ImageIndex, const ConverterArray&, ConverterDirection,
                               bool allow_reorder);

}  // namespace VL
