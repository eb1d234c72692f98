// The base for backends with textures: gives intermediates their memory, and finds the textures of sources again. A
// backend implements only how a texture is created. A context's renders take turns, and only the current one uses this.
#pragma once
#include <list>

#include "render/textures/texture-manager.h"

namespace VL {

// The texture of a source. Backends add references that keep it and the source alive, so that no other source gets the
// same address.
struct source_info_t {
  virtual ~source_info_t() = default;
  Texture texture;
};

class DeviceTextureManager : public TextureManager {
 public:
  // Uses a surface of the cache, perhaps with the pixels of an earlier render, or else a plain texture.
  Intermediate create_intermediate(const Request&) final;
  Intermediate find_intermediate(const Request&) final;
  // The memory can be reused at once, because the device works in order.
  void retire(const Intermediate&) override;
  uint64_t wiredBytes() const final;
  void purge_intermediates(uint64_t keep) final;

  // Identifies a source's texture in a list of the most recently used ones.
  struct SourceKey {
    const void* source;
    uint64_t form = 0;  // tells several textures of one source apart, such as those of its planes
    bool operator==(const SourceKey&) const = default;
  };
  using Source = std::shared_ptr<source_info_t>;
  Source lookup_texture(const SourceKey&);  // null if the source has no texture
  void append_to_lru(const SourceKey&, Source);
  void remove_lru(const SourceKey&);
  void remove_all();

 protected:
  explicit DeviceTextureManager(const Context& c) : owner_(c) {}

  // over() and plain() return an intermediate with a texture of exactly that size, or null. The surface may be larger.
  virtual Intermediate over(const Ref<Plexa>&, const IntermediateDescriptor&, ISize) = 0;
  virtual Intermediate plain(const IntermediateDescriptor&, ISize) = 0;
  // Returns another format if the device can't store the requested one.
  virtual PixelFormat stored_format(const IntermediateDescriptor& d) const { return d.format; }
  // Whether the device can't use a surface's memory. The surface cache then keeps textures, and its surfaces are only
  // placeholders, unless a processor reads or writes the pixels.
  virtual bool keeps_textures() const { return false; }
  // Returns the content as a part of a larger surface in the cache.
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
  std::list<Intermediate> idle_;  // plain textures that nobody reads any more, the most recent first
  std::list<std::pair<SourceKey, Source>> sources_;
  size_t hits_ = 0, misses_ = 0;
};

}  // namespace VL
