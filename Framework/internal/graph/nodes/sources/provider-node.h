// Reads an image whose pixels an application's callback writes on demand.
#pragma once
#include "core/queue.h"
#include "graph/nodes/sources/leaf-node.h"

namespace VL {

struct SurfaceContent;

// Writes the pixels of a rectangle of one plane into memory.
using ProviderBlock = std::function<void(void* memory, uint64_t plane, uint64_t rowBytes, uint64_t x, uint64_t y,
                                         uint64_t width, uint64_t height)>;

// What an application tells of an image whose pixels it provides.
struct Provider {
  std::string name;  // in logs
  ProviderBlock write;
  ISize size;
  TileGrid grid;
  PixelFormat format = kVLFormatNil;
  // Whether the content stays the same from frame to frame. If not, and without a content digest, cached surfaces serve
  // one frame only.
  bool sharesFrames = false;
  PixelMemory memory;  // the memory from which it copies, if that is known
  Queue fillQueue;
};

class ProviderNode final : public LeafNode, public Tileable, InstanceCounted<Type::ProviderNode> {
 public:
  static constexpr Type kType = Type::ProviderNode;
  ProviderNode(ImageIndex, ImageLeafContentDigest, const Provider&, PixelFormat requested, const SourceModes&);
  void set_provider(ImageIndex, ImageLeafContentDigest, const Provider&);
  PixelMemory memory() const override { return provider_.memory; }
  // The format in which surfaces hold what a provider writes: three 16-bit channels get a fourth.
  static PixelFormat FormatConversion(PixelFormat f) { return f == kVLFormatRGB16 ? kVLFormatRGBA16 : f; }

  Type type() const override { return kType; }
  void add_args_to_hash(XXHashHelper&, uint64_t frame) const override;
  void print_for_graph_core(FILE*, const NodeText&) const override;
  int32_t plane_count() const override { return format_is_ycc_biplanar(provider_.format) ? 2 : 1; }
  ISize roiAlignment() const override;
  // Whether any part makes the whole image available.
  bool is_whole(const Context& c) const { return is_made_whole() || view(c, {0, 0, 1, 1}); }
  void release_resources() override;
  vec2 chroma_scale_fix() const override;

  SurfaceUse surfaceForROI(Context&, const LXRect&, Stats&) override;
  uint32_t surfaceFormat() const override;
  SurfaceUse tileSurface(const IRect&, uint64_t frame, uint64_t& pixels) const override;
  std::string cacheIdentity(uint64_t frame) const override;

 private:
  ~ProviderNode() override = default;
  bool needs_whole_source() const override { return plane_count() == 2; }
  SurfaceContent contentOf(uint64_t frame, const IRect&) const;
  bool lies_in_memory() const { return provider_.memory.first; }  // so any part can be read directly
  bool is_one_tile() const { return !grid().hasSeveral(); }
  // Whether even a part needs the whole image, which is then kept for other parts.
  bool is_made_whole() const {
    return plane_count() == 1 && !lies_in_memory() && is_one_tile() &&
           std::max(size_.width, size_.height) <= kPlexaMaximumWidth;
  }
  std::string clientName() const { return provider_.name.empty() ? "the image provider" : provider_.name; }
  SurfaceUse surfaceOf(uint64_t frame, const IRect&, uint64_t& pixels) const;
  // A view of the application's memory; null if that can't be read directly.
  Ref<Plexa> view(const Context&, const IRect&) const;

  Provider provider_;
};

}  // namespace VL
