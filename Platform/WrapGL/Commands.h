// The OpenGL commands that the wrapper hands out, with the types that OpenGL's own headers give them.
#pragma once
#ifndef GL_GLEXT_PROTOTYPES
#define GL_GLEXT_PROTOTYPES
#endif
#include <GL/gl.h>
#include <GL/glext.h>

#include <array>
#include <cstdint>

// clang-format off
#define WRAPGL_COMMANDS(X) \
  X(ActiveTexture) X(AttachShader) X(BindBuffer) X(BindFramebuffer) X(BindSampler) X(BindTexture) X(BlendFunc) \
  X(CheckFramebufferStatus) X(CompileShader) X(CopyTexSubImage2D) X(CreateProgram) X(CreateShader) \
  X(DebugMessageInsert) X(DeleteFramebuffers) X(DeleteProgram) X(DeleteSamplers) X(DeleteShader) X(DeleteTextures) \
  X(Disable) X(DrawArrays) X(DrawBuffers) X(Enable) X(Finish) X(Flush) X(FramebufferTexture2D) X(GenFramebuffers) \
  X(GenSamplers) X(GenTextures) X(GetError) X(GetFloatv) X(GetFramebufferAttachmentParameteriv) X(GetIntegerv) \
  X(GetProgramInfoLog) X(GetProgramiv) X(GetShaderInfoLog) X(GetShaderiv) X(GetString) X(GetTexImage) \
  X(GetTexLevelParameteriv) X(GetTexParameteriv) X(GetUniformLocation) X(IsEnabled) X(IsTexture) X(LinkProgram) \
  X(PixelStorei) X(ReadPixels) X(SamplerParameteri) X(Scissor) X(ShaderSource) X(TexImage2D) X(TexParameteriv) \
  X(TexSubImage2D) X(Uniform1fv) X(Uniform1iv) X(Uniform2fv) X(Uniform2iv) X(Uniform3fv) X(Uniform3iv) X(Uniform4fv) \
  X(Uniform4iv) X(UniformMatrix2fv) X(UniformMatrix3fv) X(UniformMatrix4fv) X(UseProgram) X(Viewport)
// clang-format on

struct GLCommands {
#define WRAPGL_COMMAND(name) decltype(&::gl##name) name;
  WRAPGL_COMMANDS(WRAPGL_COMMAND)
#undef WRAPGL_COMMAND
};

// OpenGL's names of a pixel format, in textures and in memory, and the channels that shaders read as red, green, blue
// and alpha. The first three are 0 for formats that OpenGL doesn't have.
struct GLFormatInfo {
  GLenum internalFormat = 0, format = 0, type = 0;
  std::array<GLint, 4> swizzle{GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA};
  explicit operator bool() const { return internalFormat; }
  bool operator==(const GLFormatInfo&) const = default;
};

// Whether shaders read linear values from a texture of this internal format, which stores sRGB.
constexpr bool is_srgb(GLenum internalFormat) {
  return internalFormat >= GL_SRGB && internalFormat <= GL_COMPRESSED_SRGB_ALPHA_S3TC_DXT5_EXT;
}

// The rows of the wrapper's table of GLFormatInfo.
enum class GLFormatIndex : uint32_t {
  None,
  BGRA8,
  RGBA8,
  RGBA16,
  RGBAh,
  RGBAf,
  SRGB_BGRA8,
  SRGB_RGBA8,
  A8 = 9,
  L8,
  LA8,
  R8,
  R16,
  Rh,
  Rf,
  RG8,
  RG16,
  RGh,
  RGf,
  RGB8,
  RGB16,
  RGBh,
  RGBf,
  A2RGB10 = 27,
  A2BGR10,
};
