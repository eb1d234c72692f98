#include "render/many-pictures.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "core/hash.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/noop-node.h"

namespace VL {

namespace {

// Of larger ones, storing the edited pixels soon takes longer than a compiler.
constexpr double kMostPixels = 256 * 256;
constexpr uint32_t kMostSources = 3;   // that belong to one picture, as a mask and a table of colours do
constexpr uint32_t kFewestOthers = 3;  // each unlike the rest costs one program at most

bool is_made_by_program(const Node& node) {
  return node.has_program() && node.type() != Type::ProcessorNode && node.type() != Type::ConvertNode;
}

struct Below {
  uint32_t sources = 0;  // each counts as often as it is read
  uint64_t code = 0;     // what decides the code that a program would have for it
};

std::unordered_map<const Node*, Below> all_below(Node* root) {
  std::unordered_map<const Node*, Below> all;
  GraphObject::traverse_unique(root, [&](Node* node, int32_t) {
    Below& own = all[node];
    if (!is_made_by_program(*node)) {
      own.sources = 1;
      return;
    }
    XXHashHelper code;
    node->add_to_kernel_hash(code);
    for (int32_t i = 0; i < node->child_count(); ++i) {
      const Below& child = all[node->child(i)];
      own.sources = std::min(own.sources + child.sources, 1U << 30);
      code.add(child.code);
    }
    own.code = code.digest();
  });
  return all;
}

bool is_small(const LXRect& r) { return !LXRectIsInfinite(r) && r.width * r.height <= kMostPixels; }

}  // namespace

void edit_pictures_apart(Node* root) {
  std::unordered_map<const Node*, Below> below = all_below(root);
  struct Place {
    Node *parent, *picture;
    int32_t index;
  };
  std::vector<Place> places;
  std::unordered_map<uint64_t, uint32_t> codes;  // and how many pictures have each
  uint32_t pictures = 0, alike = 0;
  std::unordered_set<const Node*> seen;
  GraphObject::traverse_preorder_stoppable(root, [&](Node* node, Node* parent, int32_t, int32_t i) {
    const uint32_t sources = below[node].sources;
    const bool isOneOfMany = parent && sources <= kMostSources && 2 * sources <= below[parent].sources;
    if (!isOneOfMany) return !seen.insert(node).second;
    if (!sources || !is_small(node->extent())) return true;
    // Wherever it is moved to, its edits stay. What lands between its pixels is left to one program.
    while (node->type() == Type::AffineNode) {
      if (!is_exact_affine(node)) return true;
      parent = std::exchange(node, node->child(i = 0));
    }
    alike = std::max(alike, ++codes[below[node].code]);
    pictures++;
    if (is_made_by_program(*node)) places.push_back({parent, node, i});
    return true;
  });
  if (pictures - alike < kFewestOthers) return;
  std::unordered_map<const Node*, Ref<Node>> apart;
  for (const Place& place : places) {
    Ref<Node>& edited = apart[place.picture];
    if (!edited)
      edited = NoopNode::append_to_tree_and_unref(Ref<Node>(place.picture), NoopReason::IntermediateUncached);
    place.parent->set_child(edited, place.index);
  }
}

}  // namespace VL
