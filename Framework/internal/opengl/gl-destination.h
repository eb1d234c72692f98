// A destination that is an application's OpenGL texture.
#pragma once
#include "core/geometry.h"
#include "render/render-destination.h"

namespace VL {

class RenderToGLTexture final : public RenderDestination, InstanceCounted<Type::RenderToGLTexture> {
 public:
  static constexpr Type kType = Type::RenderToGLTexture;
  RenderToGLTexture(uint32_t name, uint32_t target, ISize size) : texture{name, target}, size_(size) {}
  Type type() const override { return kType; }
  std::string description() const override;
  uint64_t width() const override { return size_.width; }
  uint64_t height() const override { return size_.height; }
  Ref<RenderTask> render(const Ref<Image>&, const LXRect&, const Ref<Context>&) const override;

  const Texture texture;

 private:
  const ISize size_;
};

// Whether a destination's texture may have this target; logs an error if not.
bool check_gl_target(uint32_t target, const char* method);

}  // namespace VL
