// What the backends with textures share: where an intermediate gets its memory, and which sources have a texture
// already. A backend says only how it makes a texture. All of it is used in the context's turn.
#pragma once
#include <list>

#include "render/texture-manager.h"

namespace VL {

// The texture of a source. Backends add what keeps it alive, the source among that, so that its address stays its own.
struct source_info_t {
  virtual ~source_info_t() = default;
  Texture texture;
};

class DeviceTextureManager : public TextureManager {
 public:
  // Over a surface of the cache, where what an earlier render left is used again; or else in a plain texture.
  Intermediate create_intermediate(const Request&) final;
  Intermediate find_intermediate(const Request&) final;
  // The device works in order, so its memory can serve the next one.
  void retire(const Intermediate&) override;
  uint64_t wiredBytes() const final;
  void purge_intermediates(uint64_t keep) final;

  // Sources, the most recently used first.
  struct SourceKey {
    const void* source;
    uint64_t form = 0;  // where one source has several textures: a plane, a format
    bool operator==(const SourceKey&) const = default;
  };
  using Source = std::shared_ptr<source_info_t>;
  Source lookup_texture(const SourceKey&);  // null when it has none
  void append_to_lru(const SourceKey&, Source);
  void remove_lru(const SourceKey&);
  void remove_all();

 protected:
  explicit DeviceTextureManager(const Context& c) : owner_(c) {}

  // Each gives an intermediate with a texture of exactly that size, or null. The surface may be larger.
  virtual Intermediate over(const Ref<Plexa>&, const IntermediateDescriptor&, ISize) = 0;
  virtual Intermediate plain(const IntermediateDescriptor&, ISize) = 0;
  // Another format, where the device can't keep the one that is asked for.
  virtual PixelFormat stored_format(const IntermediateDescriptor& d) const { return d.format; }
  // Whether the device can't show a surface's memory. The surface cache then keeps textures, of which its surfaces only
  // take the place, unless a processor reads or writes the pixels.
  virtual bool keeps_textures() const { return false; }
  // Of kept content that has more around this.
  virtual SurfaceUse part_of_kept(const SurfaceContent&);

 private:
  IntermediateDescriptor as_stored(IntermediateDescriptor) const;
  bool gets_surface(const IntermediateDescriptor&) const;
  SurfaceContent content(const Request&) const;
  bool may_be_part(const IntermediateDescriptor&) const;
  Intermediate in_surface(SurfaceUse, const Request&, bool needsRendering);
  Intermediate in_plain_texture(const Request&);
  void count_lookup(bool found, size_t among);

  const Context& owner_;
  std::list<Intermediate> idle_;  // plain ones that nobody reads any more, the most recent first
  std::list<std::pair<SourceKey, Source>> sources_;
  size_t hits_ = 0, misses_ = 0;
};

}  // namespace VL
