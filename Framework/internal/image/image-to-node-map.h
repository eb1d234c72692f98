// The render nodes already made for the images of one graph.
#pragma once
#include "graph/node.h"
#include "image/image.h"
#include "image/smaller-sources.h"

namespace VL {

class ImageToNodeMap {
 public:
  void add(const RenderGraphDigestMap&, const Image&, const Ref<Node>&);
  // If the digest has a node already, that one stays.
  void add_ImageDigest_to_node(ImageDigest d, const Ref<Node>& n) { byDigest_.try_emplace(d, n); }
  void add_ImageDigestForRG_to_node(ImageDigestForRenderGraphCache d, const Ref<Node>& n) {
    byRenderGraphDigest_.try_emplace(d, n);
  }
  bool contains(ImageDigest d) const { return byDigest_.contains(d); }
  Ref<Node> findAndRef(ImageDigest d) const {
    const auto found = byDigest_.find(d);
    return found == byDigest_.end() ? nullptr : found->second;
  }
  Ref<Node> node_of(const Image&) const;     // an empty fill when there is none
  Halvings halvings_of(const Image&) const;  // see image/smaller-sources.h
  // Needed only while nodes are made.
  void set_halvings(const HalvingsMap* halvings) { halvings_ = halvings; }
  using Map = std::map<uint64_t, Ref<Node>>;
  const Map& borrowing() const { return byRenderGraphDigest_; }

 private:
  Map byDigest_, byRenderGraphDigest_;
  const HalvingsMap* halvings_ = nullptr;
};

}  // namespace VL
