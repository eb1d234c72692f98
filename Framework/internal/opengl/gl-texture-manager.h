// The textures of a render: intermediates, and copies of sources. OpenGL textures can't share a surface's memory, so
// pixels are copied in and out. Textures for later renders are kept by the surface cache: each has a surface there.
#pragma once
#include <map>
#include <mutex>

#include "Plexa/SurfaceLock.h"
#include "opengl/gl-device.h"
#include "render/textures/device-texture-manager.h"

class LXImage;

namespace VL {

// An intermediate of the OpenGL backend. Its `texture` member holds its own address.
struct GLIntermediate final : intermediate_t {
  GLFormatInfo format;
  ISize size;
  GLTextureRef pixels;  // nil while the pixels are only in the surface

  static GLIntermediate& of(const Texture& t) { return *reinterpret_cast<GLIntermediate*>(t.id); }
};

class GLTextureManager final : public DeviceTextureManager {
 public:
  GLTextureManager(const Context&, std::shared_ptr<GLDevice>);
  ~GLTextureManager() override;

  // All return null on failure.
  GLTextureRef texture_for_intermediate(GLIntermediate&);
  GLTextureRef texture_to_draw(GLIntermediate&);
  GLTextureRef attach_Plexa(const Ref<Plexa>&, const TextureDescriptor&, size_t plane, bool stays, SampleMode);
  GLTextureRef texture_for_LXImage(const Ref<LXImage>&, const TextureDescriptor&, SampleMode);
  GLTextureRef copy_of(const Texture& clients);  // as it was when the render first read it

  void clear();
  void end_tile() { sourcesInUse_.clear(); }
  void end_render();

 private:
  Intermediate over(const Ref<Plexa>&, const IntermediateDescriptor&, ISize) override;
  Intermediate plain(const IntermediateDescriptor&, ISize) override;
  bool keeps_textures() const override { return true; }
  SurfaceUse part_of_kept(const SurfaceContent&) override;

  GLTextureRef kept(const Ref<Plexa>& place);
  // Keeps a texture as long as the cache keeps the surface `place`; null releases it.
  void keep(const Ref<Plexa>& place, GLTextureRef);
  // Returns the texture with a source's pixels, which are uploaded only once.
  GLTextureRef copy(std::string identifier, const TextureDescriptor&, ISize, const std::function<GLTextureRef()>& make);
  GLTextureRef upload(const Ref<Plexa>&, size_t plane, const GLFormatInfo&, ISize, SampleMode = SampleMode::Linear);

  const Context& context_;
  const std::shared_ptr<GLDevice> device_;
  std::vector<SurfaceUse> sourcesInUse_;  // used by the current tile
  // Sources with kVLImageCacheHint, the most recently used first. The surface cache doesn't evict them.
  std::list<std::pair<std::string, SurfaceUse>> inputCache_;
  std::map<uint64_t, GLTextureRef> copies_;  // by the name of the original texture

  const Queue released_;  // on which the surface cache reports the surfaces that it has freed
  std::mutex lock_;
  struct Kept {
    Ref<Plexa> place;
    GLTextureRef pixels;
  };
  std::map<const Plexa*, Kept> kept_;
};

// The rows of a plane. The surface is locked for as long as this exists.
struct LockedRows : SurfaceLock, MemoryRows {
  LockedRows(const Ref<Plexa>& s, size_t plane, uint32_t options)
      : SurfaceLock(s, options),
        MemoryRows{static_cast<uint8_t*>(PlexaGetBaseAddressOfPlane(s, plane)), PlexaGetPlane(s, plane).bytesPerRow} {}
};

}  // namespace VL
