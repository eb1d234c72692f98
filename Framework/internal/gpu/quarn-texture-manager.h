#pragma once
#include "gpu/quarn-utilities.h"
#include "render/textures/device-texture-manager.h"

namespace VL {

class QuarnContext;

// Convert between the device's textures and a Texture, which has the address of each plane. It holds no reference, so
// somebody else must.
inline Texture texture_of(const Ref<QRNTexture>& plane, const Ref<QRNTexture>& second = nullptr) {
  return {reinterpret_cast<uint64_t>(plane.get()), reinterpret_cast<uint64_t>(second.get())};
}
inline Ref<QRNTexture> plane_of(const Texture& t, size_t plane = 0) {
  return Ref<QRNTexture>(reinterpret_cast<QRNTexture*>(plane ? t.target : t.id));
}

class QuarnTextureManager final : public DeviceTextureManager {
 public:
  explicit QuarnTextureManager(const QuarnContext&);
  Texture decoding_texture(intermediate_t&) override;
  void retire(const Intermediate&) override;

 private:
  Intermediate over(const Ref<Plexa>&, const IntermediateDescriptor&, ISize) override;
  Intermediate plain(const IntermediateDescriptor&, ISize) override;
  const QuarnContext& context_;
};

}  // namespace VL
