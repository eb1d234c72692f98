#include "render/tiles/many-pictures.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "core/hash.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/noop-node.h"

namespace VL {

namespace {

// The largest image to store. For larger ones that soon takes longer than compiling.
constexpr double kMostPixels = 256 * 256;
constexpr uint32_t kMostSources = 3;  // sources of one image, such as its mask and a table of colours
// Each image with edits of its own changes the program of every group in which it lies, and the more images a program
// has, the longer it takes to compile. Nothing is stored if the number of images with edits of their own, multiplied by
// the number of all images, is less than this.
constexpr uint32_t kWorthwhile = 12;

bool is_made_by_program(const Node& node) {
  return node.has_program() && node.type() != Type::ProcessorNode && node.type() != Type::ConvertNode;
}

struct Below {
  uint32_t sources = 0;  // each source counts as often as it is read
  uint64_t code = 0;     // the digest of the code that a program would have for the node
};

using AllBelow = std::unordered_map<const Node*, Below>;

AllBelow all_below(Node* root) {
  AllBelow all;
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

// The child that has all sources of a node, while the others are only a plain background. -1 if there is none.
int32_t only_picture(const Node& node, const AllBelow& below) {
  if (is_exact_affine(&node)) return 0;
  for (int32_t i = 0; node.child_count() > 1 && i < node.child_count(); ++i)
    if (below.at(node.child(i)).sources == below.at(&node).sources) return node.keeps_pixels(i) ? i : -1;
  return -1;
}

bool is_small(const LXRect& r) { return !LXRectIsInfinite(r) && r.width * r.height <= kMostPixels; }

}  // namespace

void edit_pictures_apart(Node* root) {
  AllBelow below = all_below(root);
  struct Place {
    Node *parent, *picture;
    int32_t index;
  };
  std::vector<Place> places;
  std::unordered_map<uint64_t, uint32_t> codes;  // the number of images with each code
  uint32_t pictures = 0, alike = 0;
  uint64_t lowest = 0;  // the code of the bottom image
  std::unordered_set<const Node*> seen;
  GraphObject::traverse_preorder_stoppable(root, [&](Node* node, Node* parent, int32_t, int32_t i) {
    const uint32_t sources = below[node].sources;
    const bool isOneOfMany = parent && sources <= kMostSources && 2 * sources <= below[parent].sources;
    if (!isOneOfMany) return !seen.insert(node).second;
    if (!sources) return true;
    // An image that is only moved keeps its program, so it is stored before that. One that is rotated or scaled is
    // stored afterwards, so that its pixels are resampled only once.
    while (is_exact_affine(node) || !is_small(node->extent())) {
      if ((i = only_picture(*node, below)) < 0) return true;
      parent = std::exchange(node, node->child(i));
    }
    lowest = below[node].code;
    alike = std::max(alike, ++codes[lowest]);
    pictures++;
    if (is_made_by_program(*node)) places.push_back({parent, node, i});
    return true;
  });
  // A photo below all others is at the same position in every group, so it changes no program.
  const bool isGround = !lowest && codes[0] < alike;
  if ((pictures - alike - isGround) * pictures < kWorthwhile) return;
  std::unordered_map<const Node*, Ref<Node>> apart;
  for (const Place& place : places) {
    Ref<Node>& edited = apart[place.picture];
    if (!edited)
      edited = NoopNode::append_to_tree_and_unref(Ref<Node>(place.picture), NoopReason::IntermediateUncached);
    place.parent->set_child(edited, place.index);
  }
}

}  // namespace VL
