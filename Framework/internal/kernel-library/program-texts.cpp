#include "kernel-library/program-texts.h"

#include <iterator>

namespace VL {
namespace {

// "$" stands before the types that have a half-precision form.
constexpr const char* kReads[] = {
    "$vec4 _read_pixel($sampler2D image, vec2 c, mat3 m) { return texture2D(image, (vec3(c, 1.0) * m).xy); }",

    "$vec4 _read_pixel_420($sampler2D Y, $sampler2D cc, vec2 c, vec2 f, mat3 m) {\n"
    "  vec2 p = (vec3(c, 1.0) * m).xy;\n"
    "  return $vec4(texture2D(Y, p).r, texture2D(cc, f * p).rg, 1.0);\n"
    "}",

    // A texel of the luma plane holds three values, the last one first; three CbCr pairs take two texels. A pixel's
    // chroma is interpolated between two pairs, with more weight on its own.
    "$vec4 _chroma($sampler2D cc, float x, float y, vec2 f, mat3 m) {\n"
    "  return texture2D(cc, f * (vec3(2.0 * x, y, 1.0) * m).xy);\n"
    "}\n"
    "$vec4 _read_pixel_420_10p($sampler2D Y, $sampler2D cc, vec2 c, vec2 f, mat3 m) {\n"
    "  int x = int(c.x), lx = x / 3, place = x - 3 * lx, r = x - 6 * (x / 6);\n"
    "  $vec4 l = texture2D(Y, (vec3(float(lx) + 0.5, c.y, 1.0) * m).xy);\n"
    "  float cx = float(int(c.x * 0.5) / 3 * 2);\n"
    "  $vec4 t0 = _chroma(cc, cx + 0.5, c.y, f, m), t1 = _chroma(cc, cx + 1.5, c.y, f, m);\n"
    "  $vec2 a = _chroma(cc, cx - 0.5, c.y, f, m).yx, b = t0.zy, d = $vec2(t0.x, t1.z), e = t1.yx;\n"
    "  $vec2 g = _chroma(cc, cx + 2.5, c.y, f, m).zy;\n"
    "  $vec2 chroma = r == 0 ? mix(a, b, 0.75) : r == 1 ? mix(b, d, 0.25) : r == 2 ? mix(b, d, 0.75)\n"
    "                 : r == 3 ? mix(d, e, 0.25) : r == 4 ? mix(d, e, 0.75) : mix(e, g, 0.25);\n"
    "  return $vec4(place == 0 ? l.z : place == 1 ? l.y : l.x, chroma, 1.0);\n"
    "}",
};

// "_vl_constants" holds 1, 0 and the weights of the low and the high byte.
constexpr const char* kJoins[] = {
    "dot(s.rg, _vl_constants.zw) * _vl_constants.xyyy + _vl_constants.yyyx",
    "dot(s.rg, _vl_constants.zw) * _vl_constants.xxxy + _vl_constants.yyyx",
    "dot(s.rg, _vl_constants.zw) * _vl_constants.yyyx",
    "dot(s.rg, _vl_constants.zw) * _vl_constants.xxxx",
    "dot(s.ra, _vl_constants.zw) * _vl_constants.xyyy + _vl_constants.yyyx",
    "dot(s.ra, _vl_constants.zw) * _vl_constants.xxxy + _vl_constants.yyyx",
    "dot(s.ra, _vl_constants.zw) * _vl_constants.yyyx",
    "dot(s.ra, _vl_constants.zw) * _vl_constants.xxxx",
    ("dot(s.rg, _vl_constants.zw) * _vl_constants.xyyy + dot(s.ba, _vl_constants.zw) * _vl_constants.yxyy + "
     "_vl_constants.yyyx"),
    "dot(s.rg, _vl_constants.zw) * _vl_constants.xxxy + dot(s.ba, _vl_constants.zw) * _vl_constants.yyyx",
};

}  // namespace

std::string pixel_read_text(PixelRead read, bool half) {
  std::string text = kReads[static_cast<int>(read)];
  for (size_t i = 0; (i = text.find('$', i)) != text.npos;) text.replace(i, 1, half ? "h" : "");
  return text;
}

const char* swizzle_expression(SwizzleType t) {
  const uint32_t i = t - kSwizzle_rg_to_rr1;
  return i < std::size(kJoins) ? kJoins[i] : nullptr;
}

}  // namespace VL
