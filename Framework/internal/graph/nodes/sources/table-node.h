// Tables that the kernels of colour conversion read. They lie in surfaces that all renders share.
#pragma once
#include <span>
#include <string>

#include "device/surface-cache.h"
#include "graph/nodes/sources/surface-node.h"

namespace VL {

uint64_t calc_hash(const void* bytes, size_t count);

// Keeps its surface between renders, and the cache's use of it for as long as it lives.
class CachedSurfaceNode final : public SurfaceNode {
 public:
  CachedSurfaceNode(ImageIndex, SurfaceUse, NodeContentDigest, bool nearest);
  void release_resources() override {}

 private:
  ~CachedSurfaceNode() override = default;
  const SurfaceUse use_;
};

// A table with four floats for each entry, row by row. Tables with equal identifiers share one surface, which is filled
// once. Kernels interpolate between entries, or read single ones if `nearest` is set. Null if there is no memory.
Ref<Node> make_table_node(Context&, ImageIndex, std::string identifier, uint64_t hash, ISize,
                          std::span<const float> samples, bool nearest = false);

}  // namespace VL
