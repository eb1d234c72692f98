#pragma once
#include "render/textures/texture-manager.h"

namespace VL {

class Context;

// Intermediates are surfaces of the surface cache, which keeps their content for later renders.
class SWTextureManager final : public TextureManager {
 public:
  explicit SWTextureManager(const Context& c) : context_(c) {}
  Intermediate create_intermediate(const Request&) override;

 private:
  const Context& context_;
};

}  // namespace VL
