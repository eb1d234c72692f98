// Reads an image of the 2-D graphics layer. Images that deliver blocks come as surfaces, whole or tile by tile. The
// bytes of others are bound by the backend, and come as surfaces only to processors.
#pragma once
#include "Lattix/Image.h"
#include "core/queue.h"
#include "graph/nodes/sources/leaf-node.h"

namespace VL {

class LXNode final : public LeafNode, public Tileable, InstanceCounted<Type::LXNode> {
 public:
  static constexpr Type kType = Type::LXNode;
  LXNode(ImageIndex, Ref<LXImage>, ImageLeafContentDigest, Queue fillQueue, PixelFormat requested, const SourceModes&);
  void set_owner(ImageIndex i) { imageIndex_ = i; }  // the image with which the node's surfaces leave the cache
  void set_image(ImageIndex, Ref<LXImage>, ImageLeafContentDigest, Queue fillQueue);

  const Ref<LXImage>& image() const { return image_; }
  Ref<LXImage> lxImageForROI(const LXRect&) const;

  Type type() const override { return kType; }
  void add_args_to_hash(XXHashHelper&, uint64_t frame) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;
  ISize roiAlignment() const override { return {16, 16}; }
  void release_resources() override;

  SurfaceUse surfaceForROI(Context&, const LXRect&, Stats&) override;
  PixelMemory memory() const override { return memory_of(image_); }
  uint32_t surfaceFormat() const override;
  SurfaceUse tileSurface(const IRect&, uint64_t frame, uint64_t& pixels) const override;
  SurfaceUse surfaceOfNewTiles(const Context&, const IRect&, uint64_t& pixels) const override;

 private:
  ~LXNode() override = default;
  SurfaceContent contentOf(const IRect&) const;
  SurfaceUse surfaceOf(const IRect&, uint64_t& pixels) const;

  Ref<LXImage> image_;
  uint32_t pictureShown_;  // the image's identifier, kept after the image is released
  Queue fillQueue_;
};

}  // namespace VL
