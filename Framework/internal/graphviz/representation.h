// A graph of images, render nodes or programs as boxes and arrows.
#pragma once
#include "graphviz/graphviz.h"
#include "graphviz/labels.h"

namespace VL {

// A box for each object and an arrow from each of its inputs; on top, a box with the label and the image. The inputs of
// objects that have several are numbered. An object is pink when another one makes the same pixels. None for no root.
std::unique_ptr<PWGraph> graphviz_representation(const GraphObject* root, std::string label, Ref<LXImage> = nullptr,
                                                 const NodeFacts& = {});

}  // namespace VL
