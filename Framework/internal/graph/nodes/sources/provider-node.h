// Reads an image whose pixels a client's block writes when they are asked for.
#pragma once
#include "core/queue.h"
#include "graph/nodes/sources/leaf-node.h"

namespace VL {

struct SurfaceContent;

// Writes the pixels of a rectangle of one plane into memory.
using ProviderBlock = std::function<void(void* memory, uint64_t plane, uint64_t rowBytes, uint64_t x, uint64_t y,
                                         uint64_t width, uint64_t height)>;

class ProviderNode final : public LeafNode, public Tileable, InstanceCounted<Type::ProviderNode> {
 public:
  static constexpr Type kType = Type::ProviderNode;
  // Surfaces of a provider without a content digest serve one frame only, unless `sharesFrames` says that its content
  // stays the same.
  ProviderNode(ImageIndex, ImageLeafContentDigest, std::string name, ProviderBlock, Queue fillQueue, ISize, TileGrid,
               PixelFormat source, PixelFormat requested, const SourceModes&, bool sharesFrames);
  void set_provider(ImageIndex, ImageLeafContentDigest, ProviderBlock, Queue fillQueue);
  void set_memory(const PixelMemory& m) { memory_ = m; }
  PixelMemory memory() const override { return memory_; }
  // The format in which surfaces hold what a provider writes: three 16-bit channels get a fourth.
  static PixelFormat FormatConversion(PixelFormat f) { return f == kVLFormatRGB16 ? kVLFormatRGBA16 : f; }

  Type type() const override { return kType; }
  void add_args_to_hash(XXHashHelper&, uint64_t frame) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;
  int32_t plane_count() const override { return format_is_ycc_biplanar(sourceFormat_) ? 2 : 1; }
  bool may_be_extended_range() const override;
  bool output_is_rg() const override { return format_is_rg(sourceFormat_); }
  bool output_is_r() const override { return format_is_r(sourceFormat_); }
  bool output_is_luma() const override { return format_is_luminance(sourceFormat_) && alpha_one(); }
  bool output_is_packed() const override { return format_is_packed(sourceFormat_); }
  int32_t output_depth() const override { return format_is_deep(sourceFormat_) ? 1 : -1; }
  ISize roiAlignment() const override;
  // Whether all of its pixels are there for any part of them.
  bool is_whole(const Context& c) const { return is_made_whole() || view(c, {0, 0, 1, 1}); }
  void release_resources() override;
  vec2 chroma_scale_fix() const override;

  SurfaceUse surfaceForROI(Context&, const LXRect&, Stats&) override;
  uint32_t surfaceFormat() const override;
  SurfaceUse tileSurface(const IRect&, uint64_t frame, uint64_t& pixels) const override;
  SurfaceUse surfaceOfNewTiles(const Context&, const IRect&, uint64_t& pixels) const override;
  std::string cacheIdentity(uint64_t frame) const override;

 private:
  ~ProviderNode() override = default;
  bool needs_whole_source() const override { return plane_count() == 2; }
  SurfaceContent contentOf(uint64_t frame, const IRect&) const;
  bool lies_in_memory() const { return memory_.first; }  // where any part is at hand
  bool is_one_tile() const { return !grid().hasSeveral(); }
  // Whether a part takes all of the picture, which is then kept for the others.
  bool is_made_whole() const {
    return plane_count() == 1 && !lies_in_memory() && is_one_tile() &&
           std::max(size_.width, size_.height) <= kPlexaMaximumWidth;
  }
  std::string clientName() const { return name_.empty() ? "the image provider" : name_; }
  SurfaceUse surfaceOf(uint64_t frame, const IRect&, uint64_t& pixels) const;
  Ref<Plexa> view(const Context&, const IRect&) const;  // of the client's memory, where it can be read as it is

  const std::string name_;
  ProviderBlock provider_;
  Queue fillQueue_;
  const PixelFormat sourceFormat_;
  const bool sharesFrames_;
  PixelMemory memory_;
};

}  // namespace VL
