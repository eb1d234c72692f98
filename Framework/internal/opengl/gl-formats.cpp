/*
 * Looks pixel formats up in one constant table, whose rows give the GL format, its sRGB form if
 * there is one, and the destinations that may be written. A format without a row is neither read
 * nor written, and its description is an empty GLFormatInfo. Two more functions start from a
 * GLFormatInfo instead: one replaces 8-bit storage by 16-bit storage, the other computes the size
 * of a texel.
 */
#include "opengl/gl-formats.h"

#include <algorithm>

#include "WrapGL/Wrapper.h"

namespace VL {
namespace {

// Bit flags, so that one `&` tests a destination: kAlways is kBitmaps | kSurfaces, 1 + 2 = 3.
enum Writes : uint8_t { kNever = 0, kBitmaps = 1, kSurfaces = 2, kAlways = 3 };

struct Format {
  PixelFormat format;
  GLFormatIndex index;
  Writes writes;
  // With None, a request for sRGB falls back to `index`.
  GLFormatIndex srgb = GLFormatIndex::None;
};

using enum GLFormatIndex;
constexpr Format kFormats[] = {
    {kVLFormatBGRA8, BGRA8, kSurfaces, SRGB_BGRA8},
    {kVLFormatRGBA8, RGBA8, kBitmaps, SRGB_RGBA8},
    {kVLFormatRGBA16, RGBA16, kAlways},
    {kVLFormatRGBAh, RGBAh, kAlways},
    {kVLFormatRGBAf, RGBAf, kAlways},
    {kVLFormatA8, A8, kNever},
    {kVLFormatL8, L8, kNever},
    {kVLFormatLA8, LA8, kNever},
    {kVLFormatR8, R8, kAlways},
    {kVLFormatR16, R16, kAlways},
    {kVLFormatRh, Rh, kAlways},
    {kVLFormatRf, Rf, kAlways},
    {kVLFormatRG8, RG8, kAlways},
    {kVLFormatRG16, RG16, kAlways},
    {kVLFormatRGh, RGh, kAlways},
    {kVLFormatRGf, RGf, kAlways},
    {kVLFormatRGB8, RGB8, kBitmaps},
    {kVLFormatRGB16, RGB16, kBitmaps},
    {kVLFormatRGBh, RGBh, kBitmaps},
    {kVLFormatRGBf, RGBf, kBitmaps},
    {kVLFormatA2RGB10, A2RGB10, kAlways},
    {kVLFormatA2BGR10, A2BGR10, kBitmaps},
};

const Format* row_of(PixelFormat f) {
  const auto* row = std::ranges::find(kFormats, f, &Format::format);
  return row == std::end(kFormats) ? nullptr : row;
}

}  // namespace

GLFormatInfo gl_format_info_for_format(const TextureDescriptor& d) {
  const Format* row = row_of(d.format);
  // BGRA8 with `srgb` set gives SRGB_BGRA8; RGBA16 has no such form and stays RGBA16.
  return row ? VLGLGetFormatInfo(d.srgb && row->srgb != None ? row->srgb : row->index) : GLFormatInfo();
}

bool gl_reads(PixelFormat f) {
  // Each plane is read as a texture of its own, so both plane formats need a row.
  return format_is_ycc_biplanar(f) ? row_of(format_of_plane_old(f, 0)) && row_of(format_of_plane_old(f, 1))
                                   : row_of(f) != nullptr;
}

bool gl_writes(PixelFormat f, DestinationType type) {
  const Format* row = row_of(f);
  // `&` binds tighter than `&&`. For BGRA8, 2 & kSurfaces is 2, so surfaces are written; 2 &
  // kBitmaps is 0, so bitmaps aren't.
  return row && row->writes & (type == DestinationType::Surface ? kSurfaces : kBitmaps);
}

GLFormatInfo sampled_in_full(GLFormatInfo f, SampleMode mode) {
  if (mode == SampleMode::Nearest) return f;
  constexpr struct {
    GLenum narrow, wide;
  } kForms[] = {{GL_RGBA, GL_RGBA16},
                {GL_RGBA8, GL_RGBA16},
                {GL_RGB8, GL_RGB16},
                {GL_RG8, GL_RG16},
                {GL_R8, GL_R16},
                {GL_ALPHA8, GL_ALPHA16},
                {GL_LUMINANCE8, GL_LUMINANCE16},
                {GL_LUMINANCE8_ALPHA8, GL_LUMINANCE16_ALPHA16}};
  // A match keeps the channel order and the swizzle. Other formats, GL_RGBA16F for example, are
  // returned as they are.
  for (const auto& [narrow, wide] : kForms)
    if (f.internalFormat == narrow) return {wide, f.format, GL_UNSIGNED_SHORT, f.swizzle};
  return f;
}

size_t bytes_per_texel(const GLFormatInfo& f) {
  // A format that isn't named here counts as one channel. GL_RGBA in half floats takes 2 * 4 = 8
  // bytes.
  const size_t channels = f.format == GL_RGBA || f.format == GL_BGRA            ? 4
                          : f.format == GL_RGB                                  ? 3
                          : f.format == GL_RG || f.format == GL_LUMINANCE_ALPHA ? 2
                                                                                : 1;
  switch (f.type) {
    case GL_UNSIGNED_BYTE: return channels;
    case GL_UNSIGNED_SHORT:
    case GL_HALF_FLOAT: return 2 * channels;
    case GL_FLOAT: return 4 * channels;
    default: return 4;  // one word for all channels
  }
}

}  // namespace VL
