#pragma once
#include "gpu/quarn-utilities.h"
#include "render/texture-manager.h"

namespace VL {

class QuarnContext;

// The device's textures, as core objects carry them: by address, one for each plane. Whoever hands one on keeps it.
inline Texture texture_of(const Ref<QRNTexture>& plane, const Ref<QRNTexture>& second = nullptr) {
  return {reinterpret_cast<uint64_t>(plane.get()), reinterpret_cast<uint64_t>(second.get())};
}
inline Ref<QRNTexture> plane_of(const Texture& t, size_t plane = 0) {
  return Ref<QRNTexture>(reinterpret_cast<QRNTexture*>(plane ? t.target : t.id));
}

// Intermediates are textures over surfaces of the cache. What an earlier render left there is used again.
class QuarnTextureManager final : public TextureManager {
 public:
  explicit QuarnTextureManager(const QuarnContext& c) : context_(c) {}
  Intermediate create_intermediate(const Request&) override;
  Intermediate find_intermediate(const Request&) override;
  Texture decoding_texture(intermediate_t&) override;
  void retire(const intermediate_t&) override;

 private:
  Intermediate over(SurfaceUse, const Request&, bool needsRendering) const;
  Intermediate plain(const Request&) const;
  const QuarnContext& context_;
};

}  // namespace VL
