// The textures of a render: intermediates, and copies of sources. OpenGL can't show a surface's memory, so pixels are
// copied in and out, and only intermediates that a processor reads or writes have a surface at all.
#pragma once
#include <map>

#include "Plexa/SurfaceLock.h"
#include "opengl/gl-device.h"
#include "render/device-texture-manager.h"

class LXImage;

namespace VL {

// Its `texture` is its own address.
struct GLIntermediate final : intermediate_t {
  GLFormatInfo format;
  ISize size;
  GLTextureRef pixels;  // none while they are only in the surface

  static GLIntermediate& of(const Texture& t) { return *reinterpret_cast<GLIntermediate*>(t.id); }
};

class GLTextureManager final : public DeviceTextureManager {
 public:
  GLTextureManager(const Context&, std::shared_ptr<GLDevice>);

  // All are null when there can be none. What is to be kept stays for later renders too.
  GLTextureRef texture_for_intermediate(GLIntermediate&);
  GLTextureRef attach_Plexa(const Ref<Plexa>&, const TextureDescriptor&, size_t plane, bool keep);
  GLTextureRef texture_for_LXImage(const Ref<LXImage>&, const TextureDescriptor&);
  GLTextureRef copy_of(const Texture& clients);  // as it was when the render first read it

  void end_tile();
  void end_render() { copies_.clear(); }

 private:
  Intermediate over(const Ref<Plexa>&, const IntermediateDescriptor&, ISize) override;
  Intermediate plain(const IntermediateDescriptor&, ISize) override;
  bool prefers_surfaces() const override { return false; }

  GLTextureRef upload(const Ref<Plexa>&, size_t plane, const GLFormatInfo&, ISize);
  GLTextureRef remember(const SourceKey&, Ref<BWObject> source, uint32_t seed, GLTextureRef, bool keep);

  const Context& context_;
  const std::shared_ptr<GLDevice> device_;
  std::vector<SourceKey> ofThisTile_;
  std::map<uint64_t, GLTextureRef> copies_;  // by the name of the original
};

// The rows of a plane, whose surface is locked for so long.
struct LockedRows : SurfaceLock, MemoryRows {
  LockedRows(const Ref<Plexa>& s, size_t plane, uint32_t options)
      : SurfaceLock(s, options),
        MemoryRows{static_cast<uint8_t*>(PlexaGetBaseAddressOfPlane(s, plane)), PlexaGetPlane(s, plane).bytesPerRow} {}
};

}  // namespace VL
