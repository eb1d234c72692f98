// Turns a graph of images, render nodes or programs into boxes and arrows.
#pragma once
#include "graphviz/graphviz.h"
#include "graphviz/labels.h"

namespace VL {

// A box for each object, an arrow from each of its inputs, and on top a box with the label and the image. Inputs are
// numbered if an object has several. Objects are pink if another one has the same digest. Nil if there is no root.
std::unique_ptr<PWGraph> graphviz_representation(const GraphObject* root, std::string label, Ref<LXImage> = nullptr,
                                                 const NodeFacts& = {});

}  // namespace VL
