// The OpenGL context that a backend works in, and the objects that it has there.
#pragma once
#include <list>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "WrapGL/Wrapper.h"
#include "core/geometry.h"
#include "core/modes.h"
#include "device/render-types.h"

namespace VL {

// A rectangle texture, which is addressed in pixels.
struct GLTexture {
  GLuint name = 0;
  GLFormatInfo format;
  ISize size;

  Texture texture() const { return {name, GL_TEXTURE_RECTANGLE}; }
  IRect whole() const { return {0, 0, size.width, size.height}; }
  uint64_t bytes() const;
};
using GLTextureRef = std::shared_ptr<const GLTexture>;

// Pixels in memory, row by row.
struct MemoryRows {
  uint8_t* first = nullptr;
  uint64_t rowBytes = 0;

  MemoryRows from(const IRect& corner, const GLFormatInfo&) const;
};

// Textures and programs may be released on any thread, even on one that a render waits for. So releasing only queues
// them; they are deleted by the next call that makes the context current.
class GLDevice : public std::enable_shared_from_this<GLDevice> {
 public:
  // Null if the context can't be used. Released textures are reused; up to `idleBytes` of them are kept.
  static std::shared_ptr<GLDevice> create(Ref<LXLContext>, uint64_t idleBytes);
  GLDevice(Ref<LXLContext>, uint64_t idleBytes, const MacroContext&);
  ~GLDevice();

  const Ref<LXLContext> context;
  // Sampler objects are used because they leave the parameters of an application's texture as they are.
  GLuint sampler(SampleMode s, EdgeMode e, bool asStored = false) const {
    return samplers_[asStored][s != SampleMode::Nearest][e == EdgeMode::Clamp];
  }

  // Null if the driver has no such texture or no memory for it. The pixels of new_texture() are undefined.
  GLTextureRef new_texture(const GLFormatInfo&, ISize);
  GLTextureRef upload_texture(const GLFormatInfo&, ISize, MemoryRows, SampleMode = SampleMode::Linear);
  GLTextureRef rectTexture(const Texture&);  // copies an application's texture
  GLTextureRef copy_of_part(const GLTexture&, const IRect&);
  bool read_pixels(const GLTexture&, const IRect&, MemoryRows to);
  bool holds_floats(const Texture&) const;
  GLFormatInfo format_of(const Texture&) const;  // empty if there is no such texture

  void release_program(GLuint);
  void purge(uint64_t keep);  // deletes released programs, and released textures but for the last `keep`

 private:
  void release_texture(const GLTexture&);

  const uint64_t idleBytes_;
  GLuint framebuffer_ = 0, samplers_[2][2][2] = {};  // [as stored][linear][clamped]

  std::mutex lock_;            // guards the members below
  std::list<GLTexture> idle_;  // the most recent first
  std::vector<GLuint> programs_;
};

// Attaches the textures to the device's framebuffer for as long as it exists. Pixels are read from the first one.
class GLAttachment {
 public:
  GLAttachment(const MacroContext&, std::span<const Texture>);
  GLAttachment(const MacroContext& gl, const Texture& one) : GLAttachment(gl, {&one, 1}) {}
  ~GLAttachment();
  bool is_complete() const;

 private:
  const MacroContext& gl_;
  const GLenum count_;
};

// Whether the name is that of a texture of the target.
bool is_texture_of_target(const MacroContext&, const Texture&);

}  // namespace VL
