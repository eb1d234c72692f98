/*
 * Gives, for a pixel format index, the three values that glTexImage2D takes together: internal
 * format, format of the pixels and type of their components. It is a plain lookup without state
 * that makes no OpenGL call, so it needs no current context.
 */
#include "WrapGL/Module.h"

static GLFormatInfo infoOf(GLFormatIndex index) {
  using enum GLFormatIndex;
  switch (index) {
    // With an unsized internal format, the driver keeps the order of the bytes and copies them as they are.
    case BGRA8: return {GL_RGBA, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV};
    case RGBA8: return {GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE};
    case RGBA16: return {GL_RGBA16, GL_RGBA, GL_UNSIGNED_SHORT};
    case RGBAh: return {GL_RGBA16F, GL_RGBA, GL_HALF_FLOAT};
    case RGBAf: return {GL_RGBA32F, GL_RGBA, GL_FLOAT};
    // GL_BGRA with the reversed type puts blue in the lowest byte of a 32-bit word and alpha in
    // the highest, so on a little-endian machine the bytes lie in memory as B, G, R, A.
    case SRGB_BGRA8: return {GL_SRGB8_ALPHA8, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV};
    case SRGB_RGBA8: return {GL_SRGB8_ALPHA8, GL_RGBA, GL_UNSIGNED_BYTE};
    case A8: return {GL_ALPHA8, GL_ALPHA, GL_UNSIGNED_BYTE};
    case L8: return {GL_LUMINANCE8, GL_LUMINANCE, GL_UNSIGNED_BYTE};
    case LA8: return {GL_LUMINANCE8_ALPHA8, GL_LUMINANCE_ALPHA, GL_UNSIGNED_BYTE};
    case R8: return {GL_R8, GL_RED, GL_UNSIGNED_BYTE};
    case R16: return {GL_R16, GL_RED, GL_UNSIGNED_SHORT};
    case Rh: return {GL_R16F, GL_RED, GL_HALF_FLOAT};
    case Rf: return {GL_R32F, GL_RED, GL_FLOAT};
    case RG8: return {GL_RG8, GL_RG, GL_UNSIGNED_BYTE};
    case RG16: return {GL_RG16, GL_RG, GL_UNSIGNED_SHORT};
    case RGh: return {GL_RG16F, GL_RG, GL_HALF_FLOAT};
    case RGf: return {GL_RG32F, GL_RG, GL_FLOAT};
    case RGB8: return {GL_RGB8, GL_RGB, GL_UNSIGNED_BYTE};
    case RGB16: return {GL_RGB16, GL_RGB, GL_UNSIGNED_SHORT};
    case RGBh: return {GL_RGB16F, GL_RGB, GL_HALF_FLOAT};
    case RGBf: return {GL_RGB32F, GL_RGB, GL_FLOAT};
    // The reversed type fills the word from its lowest bits: here blue has bits 0 to 9, green 10
    // to 19, red 20 to 29 and alpha 30 and 31. The next case swaps red and blue.
    case A2RGB10: return {GL_RGB10_A2, GL_BGRA, GL_UNSIGNED_INT_2_10_10_10_REV};
    case A2BGR10: return {GL_RGB10_A2, GL_RGBA, GL_UNSIGNED_INT_2_10_10_10_REV};
    // An index without a case gives a value-initialised entry and no error, so callers have to
    // tell from the fields.
    default: return {};
  }
}

void wrapGetFormatInfo(GLFormatIndex index, GLFormatInfo* info) { *info = infoOf(index); }
