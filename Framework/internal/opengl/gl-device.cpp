/*
 * Owns the samplers, the framebuffer and the reusable textures of the backend's context, and moves
 * pixels between memory, application textures and rectangle textures. Methods that call OpenGL
 * first make the context current with a MacroContext and give up if that fails. A texture from
 * new_texture() returns to the idle list when its last reference goes, and purge() later deletes
 * what exceeds the limits. Copies read from a texture attached by GLAttachment and write to one
 * bound by BoundTexture, so both must live until the copy is issued.
 */
#include "opengl/gl-device.h"

#include <algorithm>

#include "Work/OutOfMemory.h"
#include "core/settings.h"
#include "opengl/gl-formats.h"

namespace VL {
namespace {

GLuint name_of(const Texture& t) { return static_cast<GLuint>(t.id); }
GLenum target_of(const Texture& t) { return static_cast<GLenum>(t.target); }

// Unbinds the texture at the end: a bound texture would survive its deletion by the application.
class BoundTexture {
 public:
  // Keeps a reference to the MacroContext, which must outlive this object because the destructor
  // uses it.
  BoundTexture(const MacroContext& gl, const Texture& t) : gl_(gl), target_(target_of(t)) {
    gl->BindTexture(target_, name_of(t));
  }
  ~BoundTexture() { gl_->BindTexture(target_, 0); }
  GLint parameter(GLenum name) const {
    GLint value = 0;
    gl_->GetTexLevelParameteriv(target_, 0, name, &value);
    return value;
  }
  // The format of the texture's texels, with the swizzle that shaders see.
  GLFormatInfo format() const {
    // The transfer type follows the size of the red channel: 8 bits give GL_UNSIGNED_BYTE, while
    // 10 or 16 bits give GL_FLOAT, so values finer than a byte aren't rounded.
    GLFormatInfo format{static_cast<GLenum>(parameter(GL_TEXTURE_INTERNAL_FORMAT)), GL_RGBA,
                        static_cast<GLenum>(parameter(GL_TEXTURE_RED_SIZE) > 8 ? GL_FLOAT : GL_UNSIGNED_BYTE)};
    gl_->GetTexParameteriv(target_, GL_TEXTURE_SWIZZLE_RGBA, format.swizzle.data());
    return format;
  }

 private:
  const MacroContext& gl_;
  const GLenum target_;
};

// OpenGL takes the stride in pixels. If it isn't a whole number of pixels, each row is transferred by itself.
template <class Transfer>
void transfer_rows(const MacroContext& gl, GLenum rowLength, const GLFormatInfo& format, MemoryRows rows,
                   uint64_t height, const Transfer& transfer) {
  const size_t texel = bytes_per_texel(format);
  // With texels of 4 bytes, a stride of 1024 becomes a row length of 256 and one transfer. A
  // stride of 1026 leaves a remainder of 2, so each row is its own transfer and the row length 0
  // lets OpenGL use the width instead.
  const bool atOnce = rows.rowBytes % texel == 0;
  gl->PixelStorei(rowLength, atOnce ? static_cast<GLint>(rows.rowBytes / texel) : 0);
  const uint64_t step = atOnce ? height : 1;
  for (uint64_t y = 0; y < height; y += step)
    transfer(static_cast<GLint>(y), static_cast<GLsizei>(step), rows.first + y * rows.rowBytes);
}

}  // namespace

uint64_t GLTexture::bytes() const { return size.width * size.height * bytes_per_texel(format); }

// With a stride of 64 and texels of 4 bytes, the corner (2, 3) lies 3 * 64 + 2 * 4 = 200 bytes
// after the first pixel.
MemoryRows MemoryRows::from(const IRect& corner, const GLFormatInfo& format) const {
  return {
      first + static_cast<uint64_t>(corner.y) * rowBytes + static_cast<uint64_t>(corner.x) * bytes_per_texel(format),
      rowBytes};
}

std::shared_ptr<GLDevice> GLDevice::create(Ref<LXLContext> context, uint64_t idleBytes) {
  if (!context) return nullptr;
  const MacroContext gl(*context);
  return gl ? std::make_shared<GLDevice>(context, idleBytes, gl) : nullptr;
}

GLDevice::GLDevice(Ref<LXLContext> own, uint64_t idleBytes, const MacroContext& gl)
    : context(std::move(own)), idleBytes_(idleBytes) {
  // These settings are state of the context and are made once for all later passes. The blend
  // function expects colours that are already multiplied by their alpha.
  gl->Disable(GL_DITHER);
  gl->Enable(GL_SCISSOR_TEST);
  gl->BlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
  // The default alignment of 4 would pad rows: 5 texels of one byte would take 8 bytes in memory,
  // not 5.
  gl->PixelStorei(GL_PACK_ALIGNMENT, 1);
  gl->PixelStorei(GL_UNPACK_ALIGNMENT, 1);
  gl->GenFramebuffers(1, &framebuffer_);
  // The framebuffer stays bound, since GLAttachment, ReadPixels and CopyTexSubImage2D act on
  // whichever one is bound.
  gl->BindFramebuffer(GL_FRAMEBUFFER, framebuffer_);
  for (const bool asStored : {false, true})
    for (const bool linear : {false, true})
      for (const bool clamped : {false, true}) {
        GLuint& sampler = samplers_[asStored][linear][clamped];
        gl->GenSamplers(1, &sampler);
        for (const GLenum filter : {GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MAG_FILTER})
          gl->SamplerParameteri(sampler, filter, linear ? GL_LINEAR : GL_NEAREST);
        // Outside the texture, clamped samplers repeat the edge, and the others read the border
        // colour, which is transparent black by default.
        for (const GLenum wrap : {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T})
          gl->SamplerParameteri(sampler, wrap, clamped ? GL_CLAMP_TO_EDGE : GL_CLAMP_TO_BORDER);
        if (asStored) gl->SamplerParameteri(sampler, GL_TEXTURE_SRGB_DECODE_EXT, GL_SKIP_DECODE_EXT);
      }
  gl.hadError();  // drivers without GL_SKIP_DECODE_EXT set an error, which the next render would report as its own
}

// Without this, contexts that share with this one would keep the objects.
GLDevice::~GLDevice() {
  const MacroContext gl(*context);
  if (!gl) return;
  // Keeping 0 empties the idle list. No texture from new_texture() can still be in use here,
  // because the deleter of each one holds a reference to the device.
  purge(0);
  gl->DeleteSamplers(sizeof samplers_ / sizeof(GLuint), &samplers_[0][0][0]);
  gl->DeleteFramebuffers(1, &framebuffer_);
}

GLTextureRef GLDevice::new_texture(const GLFormatInfo& format, ISize size) {
  // OpenGL takes sizes as signed 32-bit numbers, so a larger side would be cut off by the casts
  // below.
  if (!format || !size.width || !size.height || std::max(size.width, size.height) > INT32_MAX) return nullptr;
  // The deleter queues the name for reuse instead of deleting it. A name of 0 means that no
  // texture was made, so nothing is queued when a path below fails.
  const std::shared_ptr<GLTexture> made(new GLTexture{0, format, size}, [self = shared_from_this()](GLTexture* t) {
    if (t->name) self->release_texture(*t);
    delete t;
  });
  {
    const std::lock_guard guard(lock_);
    // Only an exact match of format and size is reused, and it still holds its old pixels.
    const auto fitting = std::ranges::find_if(idle_, [&](auto& t) { return t.format == format && t.size == size; });
    if (fitting != idle_.end() && VL_RECYCLE_OPENGL_TEXTURES()) {
      made->name = fitting->name;
      idle_.erase(fitting);
      return made;
    }
  }
  const MacroContext gl(*context);
  if (!gl) return nullptr;
  // Idle textures are deleted before the allocation, so their memory can serve the new one.
  purge(VL_INTERMEDIATE_CACHE_SIZE());
  // Clears errors of earlier calls, so the check below reports this allocation alone.
  gl.hadError();
  gl->GenTextures(1, &made->name);
  const BoundTexture bound(gl, made->texture());
  gl->TexImage2D(GL_TEXTURE_RECTANGLE, 0, static_cast<GLint>(format.internalFormat), static_cast<GLsizei>(size.width),
                 static_cast<GLsizei>(size.height), 0, format.format, format.type, nullptr);
  gl->TexParameteriv(GL_TEXTURE_RECTANGLE, GL_TEXTURE_SWIZZLE_RGBA, format.swizzle.data());
  if (!gl.hadError()) return made;
  gl->DeleteTextures(1, &made->name);
  // Stops the deleter from queueing a name that has just been deleted.
  made->name = 0;
  return nullptr;
}

GLTextureRef GLDevice::upload_texture(const GLFormatInfo& format, ISize size, MemoryRows rows, SampleMode mode) {
  const MacroContext gl(*context);
  // Rows may be longer than the image but not shorter: 100 pixels of 4 bytes need a stride of at
  // least 400.
  if (!gl || !rows.first || rows.rowBytes < size.width * bytes_per_texel(format)) return nullptr;
  // The texture may get another format than the rows have. The transfer below describes the memory
  // with `format`, and OpenGL converts.
  const GLTextureRef made = new_texture(sampled_in_full(format, mode), size);
  if (!made) return nullptr;
  const BoundTexture bound(gl, made->texture());
  transfer_rows(gl, GL_UNPACK_ROW_LENGTH, format, rows, size.height, [&](GLint y, GLsizei count, const uint8_t* from) {
    gl->TexSubImage2D(GL_TEXTURE_RECTANGLE, 0, 0, y, static_cast<GLsizei>(size.width), count, format.format,
                      format.type, from);
  });
  return gl.hadError() ? nullptr : made;
}

GLTextureRef GLDevice::rectTexture(const Texture& original) {
  const MacroContext gl(*context);
  if (!gl || !is_texture_of_target(gl, original)) return nullptr;
  const BoundTexture source(gl, original);
  const GLint width = source.parameter(GL_TEXTURE_WIDTH), height = source.parameter(GL_TEXTURE_HEIGHT);
  const ISize size{static_cast<uint64_t>(width), static_cast<uint64_t>(height)};
  const GLFormatInfo stored = source.format();
  const GLAttachment attachment(gl, original);
  if (!attachment.is_complete()) {  // compressed textures can't be attached, for example
    // Encoded texels stay in an sRGB format, so they are still decoded when sampled. Others go
    // through floats, which keep values outside 0 to 1.
    const GLFormatInfo format = is_srgb(stored.internalFormat)
                                    ? GLFormatInfo{GL_SRGB8_ALPHA8, GL_RGBA, GL_UNSIGNED_BYTE, stored.swizzle}
                                    : GLFormatInfo{GL_RGBA32F, GL_RGBA, GL_FLOAT, stored.swizzle};
    const size_t rowBytes = size.width * bytes_per_texel(format);
    std::vector<uint8_t> pixels(size.height * rowBytes);
    // An earlier read_pixels() may have left its row length set, which would space the rows
    // wrongly in this tightly packed buffer.
    gl->PixelStorei(GL_PACK_ROW_LENGTH, 0);
    gl->GetTexImage(target_of(original), 0, format.format, format.type, pixels.data());
    return gl.hadError() ? nullptr : upload_texture(format, size, {pixels.data(), rowBytes});
  }
  const GLTextureRef copy = new_texture(sampled_in_full(stored), size);
  if (!copy) return nullptr;
  // new_texture() doesn't leave its result bound. The copy below reads from the attached original
  // and writes to the texture bound here.
  const BoundTexture bound(gl, copy->texture());
  gl->CopyTexSubImage2D(GL_TEXTURE_RECTANGLE, 0, 0, 0, 0, 0, width, height);
  return gl.hadError() ? nullptr : copy;
}

GLTextureRef GLDevice::copy_of_part(const GLTexture& from, const IRect& r) {
  const MacroContext gl(*context);
  const GLTextureRef copy = gl ? new_texture(from.format, {r.width, r.height}) : nullptr;
  if (!copy) return nullptr;
  const GLAttachment attachment(gl, from.texture());
  const BoundTexture bound(gl, copy->texture());
  // The part lands at the origin: for a rectangle of 16 by 16 at (8, 4), texel (8, 4) becomes
  // texel (0, 0).
  gl->CopyTexSubImage2D(GL_TEXTURE_RECTANGLE, 0, 0, 0, r.x, r.y, static_cast<GLsizei>(r.width),
                        static_cast<GLsizei>(r.height));
  return gl.hadError() ? nullptr : copy;
}

bool GLDevice::read_pixels(const GLTexture& from, const IRect& r, MemoryRows rows) {
  const MacroContext gl(*context);
  if (!gl || !rows.first) return false;
  const GLAttachment attachment(gl, from.texture());
  // `y` counts from the top of the rectangle, so its first row goes to the first row in memory,
  // wherever it lies in the texture.
  transfer_rows(gl, GL_PACK_ROW_LENGTH, from.format, rows, r.height, [&](GLint y, GLsizei count, uint8_t* to) {
    gl->ReadPixels(r.x, r.y + y, static_cast<GLsizei>(r.width), count, from.format.format, from.format.type, to);
  });
  return !gl.hadError();
}

// If there is no memory to queue a released object, it stays until its context ends.

void GLDevice::release_texture(const GLTexture& texture) {
  const std::lock_guard guard(lock_);
  // purge() relies on this order: it keeps textures from the front and deletes the rest.
  work::tryAllocating([&] { idle_.push_front(texture); });
}

void GLDevice::release_program(GLuint name) {
  const std::lock_guard guard(lock_);
  work::tryAllocating([&] { programs_.push_back(name); });
}

void GLDevice::purge(uint64_t keep) {
  std::list<GLTexture> textures;
  std::vector<GLuint> programs;
  {
    // The queues are emptied under the lock but deleted after it, so a thread that releases
    // something doesn't wait for the driver.
    const std::lock_guard guard(lock_);
    auto first = idle_.begin();
    // Stops at the count or the byte limit, whichever comes first. With a limit of 100 bytes,
    // `keep` 3 and textures of 40, 50 and 30, the sums are 40, 90 and 120, so the third is deleted
    // along with all after it.
    for (uint64_t bytes = 0; first != idle_.end() && keep && VL_RECYCLE_OPENGL_TEXTURES(); ++first, --keep)
      if ((bytes += first->bytes()) > idleBytes_) break;
    textures.splice(textures.end(), idle_, first, idle_.end());
    programs.swap(programs_);
  }
  if (textures.empty() && programs.empty()) return;
  const MacroContext gl(*context);
  if (!gl) return;
  for (const GLTexture& texture : textures) gl->DeleteTextures(1, &texture.name);
  for (const GLuint program : programs) gl->DeleteProgram(program);
}

GLAttachment::GLAttachment(const MacroContext& gl, std::span<const Texture> textures)
    : gl_(gl), count_(static_cast<GLenum>(textures.size())) {
  // At most two textures can be attached at once; output i of a program goes to texture i.
  constexpr GLenum kAttachments[] = {GL_COLOR_ATTACHMENT0, GL_COLOR_ATTACHMENT1};
  for (GLenum i = 0; i < count_; ++i)
    gl->FramebufferTexture2D(GL_FRAMEBUFFER, kAttachments[i], target_of(textures[i]), name_of(textures[i]), 0);
  gl->DrawBuffers(static_cast<GLsizei>(count_), kAttachments);
}

GLAttachment::~GLAttachment() {
  // A second texture left attached would still count in a later pass that attaches only one.
  for (GLenum i = 0; i < count_; ++i)
    gl_->FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0 + i, GL_TEXTURE_RECTANGLE, 0, 0);
}

bool GLAttachment::is_complete() const {
  return gl_->CheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
}

// Binding an unused name would create a texture. Integer textures are refused, since programs can't read or write them.
bool is_texture_of_target(const MacroContext& gl, const Texture& texture) {
  if (!gl->IsTexture(name_of(texture))) return false;
  // Binding a texture to a target other than its own sets an error, so older errors are cleared
  // first. A width of 0 means that level 0 has no image.
  gl.hadError();
  const BoundTexture bound(gl, texture);
  if (gl.hadError() || bound.parameter(GL_TEXTURE_WIDTH) <= 0) return false;
  const GLint kind = bound.parameter(GL_TEXTURE_RED_TYPE);
  return kind != GL_INT && kind != GL_UNSIGNED_INT;
}

bool GLDevice::holds_floats(const Texture& texture) const {
  const MacroContext gl(*context);
  // Asks for the component type itself, as format() also gives GL_FLOAT for 16-bit normalized
  // texels.
  return gl && is_texture_of_target(gl, texture) &&
         BoundTexture(gl, texture).parameter(GL_TEXTURE_RED_TYPE) == GL_FLOAT;
}

GLFormatInfo GLDevice::format_of(const Texture& texture) const {
  const MacroContext gl(*context);
  return gl && is_texture_of_target(gl, texture) ? BoundTexture(gl, texture).format() : GLFormatInfo();
}

}  // namespace VL
