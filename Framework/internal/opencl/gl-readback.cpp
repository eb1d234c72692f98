/*
 * Copies level 0 of an OpenGL texture into an RGBA bitmap that holds what a shader would read from
 * it. A Reading binds the texture and sets the packing state, and its destructor puts both back on
 * every way out of readBackTexture(). The pixels are fetched as OpenGL returns them and then
 * corrected in place: first sRGB values are decoded, then the channels are rearranged for
 * luminance, intensity and the texture's swizzle.
 */
#include "opencl/gl-readback.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "Lattix/ColorSpace.h"
#include "WrapGL/Wrapper.h"

namespace VL {
namespace {

// For each channel of a texel, the one that OpenGL returns it in. Luminance and intensity are returned as red alone,
// but shaders read them in several channels.
using Channels = std::array<GLint, 4>;
// GL_RED to GL_ALPHA are consecutive numbers, so subtracting GL_RED gives a channel's index in a
// pixel. GL_ZERO and GL_ONE are smaller than GL_RED, which is how swizzled() and arrange() tell
// constants from channels.
constexpr Channels kAsStored{GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA}, kLuminance{GL_RED, GL_RED, GL_RED, GL_ALPHA},
    kIntensity{GL_RED, GL_RED, GL_RED, GL_RED};

// Binds the texture and has pixels packed without gaps, for as long as it exists.
class Reading {
 public:
  // The old bindings are read in the initialisers, before the body replaces them.
  Reading(const MacroContext& gl, GLenum target, GLuint name)
      : gl_(gl),
        target_(target),
        texture_(gl.integer(target == GL_TEXTURE_2D ? GL_TEXTURE_BINDING_2D : GL_TEXTURE_BINDING_RECTANGLE)),
        buffer_(gl.integer(GL_PIXEL_PACK_BUFFER_BINDING)) {
    gl->BindTexture(target, name);
    // Binding a name that was created for another target fails and leaves the old texture bound.
    // Comparing the binding with the name shows that.
    isBound = gl.integer(target == GL_TEXTURE_2D ? GL_TEXTURE_BINDING_2D : GL_TEXTURE_BINDING_RECTANGLE) == GLint(name);
    // With a pack buffer bound, GetTexImage would take the bitmap's address for an offset into
    // that buffer.
    gl->BindBuffer(GL_PIXEL_PACK_BUFFER, 0);
    for (size_t i = 0; i < std::size(kPacking); ++i) {
      packing_[i] = gl.integer(kPacking[i]);
      // An alignment of 8 would pad a row of three RGBA8 pixels from 12 bytes to 16. Zero turns
      // off the other settings; a row length of 0 means the texture's own width.
      gl->PixelStorei(kPacking[i], kPacking[i] == GL_PACK_ALIGNMENT ? 1 : 0);
    }
  }
  ~Reading() {
    for (size_t i = 0; i < std::size(kPacking); ++i) gl_->PixelStorei(kPacking[i], packing_[i]);
    gl_->BindBuffer(GL_PIXEL_PACK_BUFFER, static_cast<GLuint>(buffer_));
    gl_->BindTexture(target_, static_cast<GLuint>(texture_));
  }
  uint64_t parameter(GLenum name) const {
    // Stays 0 if the query fails, which the callers read as a size or component that the texture
    // doesn't have.
    GLint value = 0;
    gl_->GetTexLevelParameteriv(target_, 0, name, &value);
    return static_cast<uint64_t>(value);
  }

  // Applies the texture's swizzle to the channels.
  Channels swizzled(const Channels& plain) const {
    Channels channels{};
    gl_->GetTexParameteriv(target_, GL_TEXTURE_SWIZZLE_RGBA, channels.data());
    for (GLint& c : channels)
      if (c >= GL_RED) c = plain[static_cast<size_t>(c - GL_RED)];
    return channels;
  }

  bool isBound = false;  // false if the texture has another target

 private:
  static constexpr GLenum kPacking[] = {GL_PACK_ALIGNMENT, GL_PACK_ROW_LENGTH, GL_PACK_SKIP_ROWS, GL_PACK_SKIP_PIXELS,
                                        GL_PACK_SWAP_BYTES};
  const MacroContext& gl_;
  const GLenum target_;
  const GLint texture_, buffer_;
  GLint packing_[std::size(kPacking)];
};

// `one` is full intensity in the type of the pixels: 1 for floats, 255 for bytes. The loop runs
// through all rows as one array, so they must have no gaps.
template <class T>
void arrange(const Bitmap& b, const Channels& channels, T one) {
  auto* pixel = static_cast<T*>(b.pixels);
  for (uint64_t i = 0; i < b.width * b.height; ++i, pixel += 4) {
    // The copy is needed because a channel may be read after it was overwritten, as when red and
    // blue change places.
    const T stored[] = {pixel[0], pixel[1], pixel[2], pixel[3]};
    for (size_t c = 0; c < 4; ++c)
      pixel[c] = channels[c] >= GL_RED ? stored[channels[c] - GL_RED] : channels[c] == GL_ONE ? one : T{};
  }
}

// Shaders read decoded values from sRGB textures.
void decode_srgb(const Bitmap& b) {
  static const auto kLight = [] {
    std::array<float, 256> light;
    for (size_t i = 0; i < light.size(); ++i) {
      const double s = double(i) / 255;
      light[i] = static_cast<float>(s < 0.04045 ? s / 12.92 : std::pow((s + 0.055) / 1.055, 2.4));
    }
    return light;
  }();
  auto* pixel = static_cast<float*>(b.pixels);
  // The floats are still multiples of 1/255, so rounding recovers the stored byte as the table's
  // index: 0.50196 becomes 128, which decodes to about 0.216. Alpha is linear in sRGB textures and
  // is left alone.
  for (uint64_t i = 0; i < b.width * b.height; ++i, pixel += 4)
    for (int c = 0; c < 3; ++c) pixel[c] = kLight[static_cast<uint8_t>(std::lround(255 * pixel[c]))];
}

}  // namespace

Ref<Bitmap> readBackTexture(const ClientTexture& texture) {
  const auto target = static_cast<GLenum>(texture.id.target);
  const Ref<LXLContext> current = LXLGetCurrentContext();
  if (!current || (target != GL_TEXTURE_2D && target != GL_TEXTURE_RECTANGLE)) return nullptr;
  const MacroContext gl(*current);
  if (!gl || !gl->IsTexture(static_cast<GLuint>(texture.id.id))) return nullptr;
  const Reading reading(gl, target, static_cast<GLuint>(texture.id.id));
  const uint64_t width = reading.parameter(GL_TEXTURE_WIDTH), height = reading.parameter(GL_TEXTURE_HEIGHT);
  // If binding failed, the sizes above are those of whatever texture is bound, so they mustn't be
  // used. A size of zero means that level 0 has no pixels.
  if (!reading.isBound || !width || !height) return nullptr;
  // Reading colours from integer or depth textures is an OpenGL error, which the application would see.
  const uint64_t kind = reading.parameter(GL_TEXTURE_RED_TYPE);
  if (kind == GL_INT || kind == GL_UNSIGNED_INT || reading.parameter(GL_TEXTURE_DEPTH_SIZE)) return nullptr;

  const uint64_t intensity = reading.parameter(GL_TEXTURE_INTENSITY_SIZE);
  const uint64_t luminance = reading.parameter(GL_TEXTURE_LUMINANCE_SIZE);
  const bool srgb = !texture.asStored && is_srgb(static_cast<GLenum>(reading.parameter(GL_TEXTURE_INTERNAL_FORMAT)));
  // Decoded sRGB needs floats, because in bytes the stored values 1 to 6 would all round to 0.
  // Otherwise bytes are enough up to 8 bits per channel; a texture with 10 bits of red is read as
  // floats.
  const bool deep = srgb || std::max({intensity, luminance, reading.parameter(GL_TEXTURE_RED_SIZE),
                                      reading.parameter(GL_TEXTURE_ALPHA_SIZE)}) > 8;
  const PixelFormat format = deep ? kVLFormatRGBAf : kVLFormatRGBA8;
  const auto bitmap = make<Bitmap>(width, height, format, true, nullptr, format_bytes_per_row(format, width));
  if (!bitmap->pixels) return nullptr;
  gl->GetTexImage(target, 0, GL_RGBA, deep ? GL_FLOAT : GL_UNSIGNED_BYTE, bitmap->pixels);
  // Has to come before the swizzle, which can move alpha into a colour channel, where it would be
  // decoded by mistake.
  if (srgb) decode_srgb(*bitmap);
  const Channels channels = reading.swizzled(intensity ? kIntensity : luminance ? kLuminance : kAsStored);
  if (channels != kAsStored) deep ? arrange<float>(*bitmap, channels, 1) : arrange<uint8_t>(*bitmap, channels, 255);
  return bitmap;
}

}  // namespace VL
