// The shape and colour of images and render nodes in drawings of graphs.
#pragma once
#include "graph/graph-object.h"
#include "graphviz/graphviz.h"

namespace VL {

VLPWShape shape_for_graphviz(const GraphObject&);
VLPWColor color_for_graphviz(const GraphObject&);
// Adds the image of a source, if "dump-inputs" is set.
void graphviz_add_images(const GraphObject&, VLPWNode&);

}  // namespace VL
