// The shape and colour by which each kind of image and render node is known in a picture.
#pragma once
#include "graph/graph-object.h"
#include "graphviz/graphviz.h"

namespace VL {

VLPWShape shape_for_graphviz(const GraphObject&);
VLPWColor color_for_graphviz(const GraphObject&);
// What a source holds, where "dump-inputs" asks for it.
void graphviz_add_images(const GraphObject&, VLPWNode&);

}  // namespace VL
