/*
 * Turns a graph with shared objects into boxes, in separate passes: collect the objects, number
 * them, make the boxes, and connect them. Labels are given the numbers, so these are complete
 * before the first box is made. Edges need both of their ends, so they wait until the objects'
 * boxes exist. The map `boxes` first serves as the set of visited objects and later finds the box
 * of each.
 */
#include "graphviz/representation.h"

#include "core/settings.h"
#include "graphviz/appearance.h"
#include "graphviz/node.h"
#include "image/image.h"

namespace VL {

namespace {

using Numbers = std::map<const GraphObject*, int64_t>;

// Calls `use` with the object as an image or as a render node.
auto as_its_kind(const GraphObject& object, auto&& use) {
  // The casts are unchecked: whatever isn't an image must be a render node. Both calls of `use`
  // must have results with a common type, as they are the branches of one expression.
  return is_any_TypeImage(object.type()) ? use(static_cast<const Image&>(object))
                                         : use(static_cast<const Node&>(object));
}

std::unique_ptr<VLPWNode> node_for_graphviz(const GraphObject& object, const Numbers& numbers, const NodeFacts& facts) {
  auto node = VLPWNodeCreateForNode(as_its_kind(object, [](const auto& o) { return o.extent(); }));
  VLPWNodeSetShape(*node, shape_for_graphviz(object));
  VLPWNodeSetColor(*node, color_for_graphviz(object));
  // An object without a number gets no title, and so no badge.
  if (const auto number = numbers.find(&object); number != numbers.end())
    VLPWNodeSetTitle(*node, std::to_string(number->second));
  const NodeText how{.compact = false, .numbers = &numbers};
  VLPWNodeSetLabel(*node, as_its_kind(object, [&](const auto& o) { return label_for_graphviz(o, how, facts); }));
  graphviz_add_images(object, *node);
  return node;
}

// With "VL_GRAPHVIZ_INTERNAL", every object shows its index. Programs and their inputs do so as well while their pixels
// are dumped, because the files are named after it.
Numbers numbers_of(const std::vector<const GraphObject*>& objects) {
  const bool dumped = VL_PRINT_TREE_dump_intermediates() || VL_PRINT_TREE_dump_outputs();
  // The root comes first in preorder, so its type tells whether this is a graph of programs.
  const bool serial = VL_GRAPHVIZ_INTERNAL() || (dumped && objects.front()->type() == Type::ProgramNode);
  Numbers numbers;
  // The size is read before the insertion, so numbers count up from 0, and a shared input keeps
  // its first one. If the root has the inputs A and B, and B has A and C, then A is 0, B is 1 and
  // C is 2.
  for (const GraphObject* object : objects)
    if (serial)
      numbers[object] = as_its_kind(*object, [](const auto& o) { return static_cast<int64_t>(o.index()); });
    else if (object->child_count() > 1)
      for (int32_t i = 0; i < object->child_count(); ++i)
        numbers.try_emplace(object->child(i), static_cast<int64_t>(numbers.size()));
  return numbers;
}

}  // namespace

std::unique_ptr<PWGraph> graphviz_representation(const GraphObject* root, std::string label, Ref<LXImage> image,
                                                 const NodeFacts& facts) {
  if (!root) return nullptr;
  std::vector<const GraphObject*> objects;
  std::unordered_map<const GraphObject*, const PWNode*> boxes;
  GraphObject::traverse_preorder_stoppable(root, [&](const GraphObject* object, const GraphObject*, int32_t, int32_t) {
    // True keeps the walk from going below an object that was met before. A shared object thus
    // gets a single box, however many paths lead to it.
    if (!boxes.try_emplace(object).second) return true;
    objects.push_back(object);
    return false;
  });

  auto graph = VLPWGraphCreate();
  const Numbers numbers = numbers_of(objects);
  std::unordered_set<uint64_t> digests;
  for (const GraphObject* object : objects) {
    auto node = node_for_graphviz(*object, numbers, facts);
    const uint64_t digest = as_its_kind(*object, [](const auto& o) -> uint64_t { return o.digest(); });
    // The first object with a digest keeps its colour, and later ones turn pink. A digest of zero
    // isn't compared.
    if (digest && !digests.insert(digest).second) VLPWNodeSetColor(*node, VLPWColor::Pink);
    // The graph owns the box from here on, and the map keeps only its address.
    boxes[object] = &VLPWGraphAddNode(*graph, std::move(node));
  }
  // Empty inputs are skipped. An input that is used twice by one object gets two arrows.
  for (const GraphObject* object : objects)
    for (int32_t i = 0; i < object->child_count(); ++i)
      if (const GraphObject* input = object->child(i)) VLPWGraphAddEdge(*graph, *boxes[input], *boxes[object]);

  auto output = VLPWNodeCreate();
  VLPWNodeSetColor(*output, VLPWColor::Cyan);
  VLPWNodeSetLabel(*output, std::move(label));
  VLPWNodeAddImage(*output, std::move(image));
  VLPWGraphAddEdge(*graph, *boxes[root], VLPWGraphAddNode(*graph, std::move(output)));
  return graph;
}

}  // namespace VL
