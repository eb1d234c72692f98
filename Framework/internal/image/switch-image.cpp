/*
 * Puts one child into the graph, picked by a chooser that sees the context's options. Nothing is
 * chosen yet when the switch is made, so the constructor joins the extents of all children, and
 * the switch is opaque only if all of them are. Colour space, headroom and the like come from the
 * first child. choice keeps the result in the context under the switch's index and asks the
 * chooser only if there is none.
 */
#include "image/switch-image.h"

#include <algorithm>

#include "core/hash.h"
#include "device/context.h"
#include "graph/node.h"
#include "image/image-to-node-map.h"

namespace VL {

SwitchImage::SwitchImage(std::vector<Ref<Image>> children, Chooser chooser, const char* name)
    : ImageWithChildren(std::move(children)),
      chooser_(std::move(chooser)),
      name_(name),
      space_(child(0) ? child(0)->colorspace() : nullptr) {
  for (const Ref<Image>& child : children_) {
    extent_ = LXRectUnion(extent_, child->extent());
    extentUnclamped_ = LXRectUnion(extentUnclamped_, child->extent_unclamped());
    allOpaque_ &= child->alpha_one();
  }
  if (const Image* first = child(0)) {
    extent_ = pixels_around(extent_);
    headroom_ = first->headroom();
    picture_ = first->picture();
    fadesAtEdge_ = first->fades_at_edge();
    coveredArea_ = first->whole_pixels();
  }
  // On the CPU, named switches use their first child. What an application's chooser returns isn't known beforehand.
  const auto onProcessor = [](const Ref<Image>& c) { return c->cpu_renderable(); };
  // front() needs at least one child, so the empty list is tested first.
  cpuRenderable_ = name_.empty() ? std::ranges::all_of(children_, onProcessor)
                                 : !children_.empty() && onProcessor(children_.front());
  make_digests();
}

void SwitchImage::add_args_to_hash(XXHashHelper& hash) const { hash.addstr(name_); }

// Two switches over the same images may choose differently.
void SwitchImage::add_identity_to_hash(XXHashHelper& hash) const {
  if (name_.empty()) hash.add(index());
}

int32_t SwitchImage::choice(Context& context) const {
  auto& known = context.choices;
  if (const auto found = known.find(index()); found != known.end()) return found->second;
  // The entry is made only after the chooser has returned; if it throws, no choice is remembered.
  const int32_t chosen = chooser_(context.switch_dictionary());
  return known[index()] = chosen;
}

void SwitchImage::print_for_graph_core(FILE* f, const NodeText&) const { fprintf(f, "switch"); }

Ref<Node> SwitchImage::render_graph_core(Context& context, const ImageToNodeMap& nodes, const RegionMap& regions,
                                         int32_t) const {
  return node_of_child(nodes, regions, choice(context));
}

}  // namespace VL
