#include "Quill/Prelude.h"

#include <span>

#include "Quill/OpenCLPixels.h"

namespace quill {
namespace {

#define SAMPLER_OPENCL "global const uchar* i, int4 s, float4 t0, float4 t1, float4 e"
#define SAMPLER_GLSL "sampler2D i, mat3 t, vec4 e"
#define SAMPLER_QUARN "texture2d<float> i, sampler s, float4x4 t"
// Whether a / b is undefined for integers: a division by zero, or an overflow.
#define BAD_DIVISOR "(b == 0 | (b == -1 & a == INT_MIN))"
// Defines r as the arc sine of x, or NaN if |x| is above 1.
#define ARC_SINE                                                                                                 \
  "  $T a = abs(x), steep = step(0.5, a), z = mix(a * a, (1.0 - a) * 0.5, steep), t = mix(a, sqrt(z), steep);\n" \
  "  $T r = 0.0241813119 + z * 0.0421632007;\n"                                                                  \
  "  r = t + t * z * (0.166667521 + z * (0.0749530248 + z * (0.0454700254 + z * r)));\n"                         \
  "  r = sign(x) * mix(r, 1.57079633 - 2.0 * r, steep);\n"

// The CPU has one instruction for each of these; the driver's functions take ten.
constexpr const char* kOpenCLRounding = R"(
#ifdef __has_builtin
#if __has_builtin(__builtin_elementwise_floor)
#define floor(x) __builtin_elementwise_floor(x)
#define ceil(x) __builtin_elementwise_ceil(x)
#endif
#endif
)";

// The same algorithm as the device's, which takes far fewer steps than the driver's. The relative error is at most
// 3e-7. It isn't inlined, since programs use powers in many places, and the driver would take twice as long to compile
// them. All vector types share one function: three lanes would be slower than four, because the driver preserves the
// fourth after each step.
constexpr const char* kOpenCLPower = R"(
__attribute__((overloadable, noinline)) static float4 _pow(float4 x, float4 y) {
  const float4 a = fabs(x);
  const uint4 b = as_uint4(a), e = (b - 0x3f3504f3u) & 0xff800000u;
  const float4 m = as_float4(b - e) - 1.0f;
  float4 whole = convert_float4(as_int4(e) >> 23), p = (float4)(-0.145811617f);
  whole = a <= 0x1p-126f ? (float4)(-INFINITY) : whole;
  whole = a <= 0x1.fffffep127f ? whole : a;
  p = fma(p, m, (float4)(0.234042332f));
  p = fma(p, m, (float4)(-0.24887687f));
  p = fma(p, m, (float4)(0.287098706f));
  p = fma(p, m, (float4)(-0.360239625f));
  p = fma(p, m, (float4)(0.480923235f));
  p = fma(p, m, (float4)(-0.721352816f));
  p = fma(p, m, (float4)(1.4426949f));
  float4 t = y == 0.0f ? (float4)(0.0f) : y * fma(m, p, whole);
  t = t < -127.0f ? (float4)(-127.0f) : t;
  t = t > 128.0f ? (float4)(128.0f) : t;
  const float4 n = t + (0x1.8p23f + 127), f = t - (n - (0x1.8p23f + 127));
  p = fma((float4)(0.00132647273f), f, (float4)(0.00967151299f));
  p = fma(p, f, (float4)(0.0555073358f));
  p = fma(p, f, (float4)(0.240222424f));
  p = fma(p, f, (float4)(0.693147004f));
  p = fma(p, f, (float4)(1.0f));
  const float4 r = p * as_float4(as_uint4(n) << 23), h = y * 0.5f;
  if (all(x >= 0.0f)) return r;
  return x >= 0.0f ? r : floor(h) == h ? r : floor(y) == y ? -r : (float4)(NAN);
}
@float _pow(float x, float y) { return _pow((float4)(x), (float4)(y)).x; }
@float2 _pow(float2 x, float2 y) { return _pow(x.xyxy, y.xyxy).xy; }
@float3 _pow(float3 x, float3 y) { return _pow(x.xyzz, y.xyzz).xyz; }
)";

// `@` begins a function. A text with `$T` is repeated for every vector type, with `$I` as the integer vector of that
// size. A text with `$N` is repeated for the sizes of matrices that are requested, as in "_mul3".
struct Helper {
  std::string_view name;
  const char *openCL, *glsl, *quarn;
};

constexpr Helper kHelpers[] = {
    {"_radians", nullptr, nullptr, "@$T _radians($T x) { return x * $T(M_PI_F / 180.0); }\n"},
    {"_degrees", nullptr, nullptr, "@$T _degrees($T x) { return x * $T(180.0 / M_PI_F); }\n"},
    // Also defined for negative x and whole y. x to the power of 0 is 1, even for 0, where drivers return 0.
    {"_pow", kOpenCLPower,
     "@float _pow(float x, float y) {\n"
     "  float p = pow(abs(x), abs(y)), r = y == 0.0 ? 1.0 : y < 0.0 ? 1.0 / p : p;\n"
     "  if (x >= 0.0 || y == 0.0) return r;\n"
     "  return x < 0.0 && fract(y) == 0.0 ? r * (1.0 - 4.0 * fract(y * 0.5)) : sqrt(x);\n}\n"
     "@vec2 _pow(vec2 x, vec2 y) { return vec2(_pow(x.x, y.x), _pow(x.y, y.y)); }\n"
     "@vec3 _pow(vec3 x, vec3 y) { return vec3(_pow(x.xy, y.xy), _pow(x.z, y.z)); }\n"
     "@vec4 _pow(vec4 x, vec4 y) { return vec4(_pow(x.xy, y.xy), _pow(x.zw, y.zw)); }\n"},
    // atan(0, 0) is 0; drivers leave it undefined.
    {"_atan2", nullptr, "@$T _atan2($T y, $T x) { return atan(y, x + step(abs(x) + abs(y), $T(0))); }\n"},
    // The driver's functions have errors of up to 0.0002, which moves pixels in lens distortions.
    {"_asin", nullptr, "@$T _asin($T x) {\n" ARC_SINE "  return r;\n}\n"},
    {"_acos", nullptr, "@$T _acos($T x) {\n" ARC_SINE "  return 1.57079633 - r;\n}\n"},
    // With equal edges, this is a step function.
    {"_smoothstep", nullptr,
     "@$T _smoothstep($T a, $T b, $T x) {\n"
     "  $T d = b - a, none = step(abs(d), $T(0));\n"
     "  $T t = mix(clamp((x - a) / (d + none), 0.0, 1.0), 1.0 - step(x, a), none);\n"
     "  return t * t * (3.0 - 2.0 * t);\n}\n"},
    {"_smoothstep", nullptr,
     "@vec2 _smoothstep(float a, float b, vec2 x) { return _smoothstep(vec2(a), vec2(b), x); }\n"
     "@vec3 _smoothstep(float a, float b, vec3 x) { return _smoothstep(vec3(a), vec3(b), x); }\n"
     "@vec4 _smoothstep(float a, float b, vec4 x) { return _smoothstep(vec4(a), vec4(b), x); }\n"},
    // Drivers add in the opposite order. Near the horizon of a perspective, where the sum is small, the different
    // rounding moves whole pixels.
    {"_dot", nullptr,
     "@float _dot(float a, float b) { return a * b; }\n"
     "@float _dot(vec2 a, vec2 b) { return a.x * b.x + a.y * b.y; }\n"
     "@float _dot(vec3 a, vec3 b) { return a.x * b.x + a.y * b.y + a.z * b.z; }\n"
     "@float _dot(vec4 a, vec4 b) { return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w; }\n"},
    // The zero vector stays as it is.
    {"_normalize", nullptr, "@$T _normalize($T x) {\n  float l = length(x);\n  return x / (l == 0.0 ? 1.0 : l);\n}\n"},
    {"_divisor", nullptr,
     "@int _divisor(int x) { return x == 0 ? 1 : x; }\n"
     "@ivec2 _divisor(ivec2 x) { return x + ivec2(equal(x, ivec2(0))); }\n"
     "@ivec3 _divisor(ivec3 x) { return x + ivec3(equal(x, ivec3(0))); }\n"
     "@ivec4 _divisor(ivec4 x) { return x + ivec4(equal(x, ivec4(0))); }\n",
     "template <class T> T _divisor(T x) { return x; }\n"},  // the device handles 0 itself
    {"_quotient", "@$I _quotient($I a, $I b) { return a / (" BAD_DIVISOR " ? ($I)(1) : b); }\n"},
    {"_remainder", "@$I _remainder($I a, $I b) { return a % (" BAD_DIVISOR " ? ($I)(1) : b); }\n",
     "@int _remainder(int a, int b) { return a - a / b * b; }\n"
     "@ivec2 _remainder(ivec2 a, ivec2 b) { return a - a / b * b; }\n"
     "@ivec2 _remainder(ivec2 a, int b) { return a - a / b * b; }\n"
     "@ivec2 _remainder(int a, ivec2 b) { return a - a / b * b; }\n"
     "@ivec3 _remainder(ivec3 a, ivec3 b) { return a - a / b * b; }\n"
     "@ivec3 _remainder(ivec3 a, int b) { return a - a / b * b; }\n"
     "@ivec3 _remainder(int a, ivec3 b) { return a - a / b * b; }\n"
     "@ivec4 _remainder(ivec4 a, ivec4 b) { return a - a / b * b; }\n"
     "@ivec4 _remainder(ivec4 a, int b) { return a - a / b * b; }\n"
     "@ivec4 _remainder(int a, ivec4 b) { return a - a / b * b; }\n"},
    {"_fract", "@$T _fract($T x) { return x - floor(x); }\n"},
    {"_mod", "@$T _mod($T x, $T y) { return x - y * floor(x / y); }\n", nullptr,
     "@$T _mod($T x, $T y) { return x - y * floor(x / y); }\n"},
    {"_lessThan", "@$T _lessThan($T x, $T y) { return 1.0f - step(y, x); }\n",
     "@$T _lessThan($T x, $T y) { return 1.0 - step(y, x); }\n",
     "@$T _lessThan($T x, $T y) { return $T(1) - step(y, x); }\n"},
    {"_reflect", "@$T _reflect($T i, $T n) { return i - 2.0f * dot(n, i) * n; }\n"},
    {"_refract",
     "@$T _refract($T i, $T n, float eta) {\n"
     "  float d = dot(n, i), k = 1.0f - eta * eta * (1.0f - d * d);\n"
     "  return k < 0.0f ? ($T)(0) : eta * i - (eta * d + sqrt(k)) * n;\n}\n"},
    // Without loops, because the driver would copy the matrices to memory for each pixel.
    {"_mul2",
     "@float2 _mul(mat2 m, float2 v) { return m.c[0] * v.x + m.c[1] * v.y; }\n"
     "@float2 _mul(float2 v, mat2 m) { return (float2)(dot(v, m.c[0]), dot(v, m.c[1])); }\n"},
    {"_mul3",
     "@float3 _mul(mat3 m, float3 v) { return m.c[0] * v.x + m.c[1] * v.y + m.c[2] * v.z; }\n"
     "@float3 _mul(float3 v, mat3 m) {\n"
     "  return v.x * (float3)(m.c[0].x, m.c[1].x, m.c[2].x) + v.y * (float3)(m.c[0].y, m.c[1].y, m.c[2].y) +\n"
     "         v.z * (float3)(m.c[0].z, m.c[1].z, m.c[2].z);\n}\n"},
    {"_mul4",
     "@float4 _mul(mat4 m, float4 v) { return m.c[0] * v.x + m.c[1] * v.y + m.c[2] * v.z + m.c[3] * v.w; }\n"
     "@float4 _mul(float4 v, mat4 m) {\n"
     "  return (float4)(dot(v, m.c[0]), dot(v, m.c[1]), dot(v, m.c[2]), dot(v, m.c[3]));\n}\n"},
    {"_mul",
     "@mat$N _mul(mat$N a, mat$N b) {\n"
     "  mat$N r;\n  for (int i = 0; i < $N; ++i) r.c[i] = _mul(a, b.c[i]);\n  return r;\n}\n"
     "@mat$N _mul(mat$N m, float f) {\n  for (int i = 0; i < $N; ++i) m.c[i] *= f;\n  return m;\n}\n"
     "@mat$N _mul(float f, mat$N m) { return _mul(m, f); }\n"},
    // Checks the position, because the driver would write to memory beside the image.
    {"_write",
     "@void _write(write_only image2d_t i, float2 point, float4 c) {\n"
     "  const int2 p = convert_int2_sat(point);\n"
     "  if (all(p >= 0 && p < get_image_dim(i))) write_imagef(i, p, c);\n}\n"},
    {"_texture2D", "@float4 _texture2D(global const uchar* i, int4 s, float2 p) { return _read(i, s, p); }\n", nullptr,
     "@float4 _texture2D(texture2d<float> i, sampler s, float2 p) { return i.sample(s, p); }\n"},
    // Samplers are read in the coordinates of the image that is being rendered, because the position of its pixels in
    // memory depends on the backend and the tile.
    {"_sample",
     "@float4 _sample(" SAMPLER_OPENCL ", float2 p) {\n"
     "  return _sampled(_read(i, s, p.x * (float2)(t0.x, t1.x) + p.y * (float2)(t0.y, t1.y) + "
     "(float2)(t0.z, t1.z)));\n}\n",
     "@vec4 _sample(" SAMPLER_GLSL ", vec2 p) { return _sampled(texture2D(i, (vec3(p, 1.0) * t).xy)); }\n",
     "@float4 _sample(" SAMPLER_QUARN ", float2 p) {\n"
     "  return _sampled(i.sample(s, float2(dot(float3(p, 1.0), t[0].xyz), dot(float3(p, 1.0), t[1].xyz))));\n}\n"},
    {"_samplerTransform", "@float2 _samplerTransform(" SAMPLER_OPENCL ", float2 p) { return p; }\n",
     "@vec2 _samplerTransform(" SAMPLER_GLSL ", vec2 p) { return p; }\n",
     "@float2 _samplerTransform(" SAMPLER_QUARN ", float2 p) { return p; }\n"},
    {"_samplerExtent", "@float4 _samplerExtent(" SAMPLER_OPENCL ") { return e; }\n",
     "@vec4 _samplerExtent(" SAMPLER_GLSL ") { return e; }\n",
     "@float4 _samplerExtent(" SAMPLER_QUARN ") { return t[3]; }\n"},
};

// Converts a sampled colour `s` from sRGB to linear values. `$3` is the type of a vector of three.
constexpr std::string_view kToLinear =
    "  $3 a = abs(s.xyz);\n"
    "  s.xyz = sign(s.xyz) * mix(a * 0.077399380804954, pow(a * 0.947867298578199 + 0.052132701421801, $3(2.4)), "
    "step($3(0.04045), a));\n";
constexpr std::string_view kToLinearOpenCL =
    "  float3 a = fabs(s.xyz);\n"
    "  s.xyz = sign(s.xyz) * mix(a * 0.07739938f, exp2(log2(a * 0.9478673f + 0.0521327f) * 2.4f), "
    "step((float3)(0.04045f), a));\n";

std::string replaced(std::string text, std::string_view from, std::string_view to) {
  for (size_t i = 0; (i = text.find(from, i)) != text.npos; i += to.size()) text.replace(i, from.size(), to);
  return text;
}

std::string sampledText(Target target, const SampledColor& sampled) {
  const std::string vec4 = target == Target::GLSL ? "vec4" : "float4";
  std::string text = "@" + vec4 + " _sampled(" + vec4 + " s) {\n";
  if (!sampled.expression.empty()) text += "  s = " + sampled.expression + ";\n";
  if (sampled.srgbToLinear)
    text += target == Target::OpenCL
                ? std::string(kToLinearOpenCL)
                : replaced(std::string(kToLinear), "$3", target == Target::GLSL ? "vec3" : "float3");
  return text + "  return s;\n}\n";
}

}  // namespace

std::string helperTexts(Target target, const std::set<std::string_view>& names, const SampledColor& sampled) {
  static constexpr std::string_view kOpenCL[] = {"float", "float2", "float3", "float4"};
  static constexpr std::string_view kGLSL[] = {"float", "vec2", "vec3", "vec4"};
  static constexpr std::string_view kQuarn[] = {"float", "float2", "float3", "float4",
                                                "half",  "half2",  "half3",  "half4"};
  const std::span<const std::string_view> types = target == Target::OpenCL ? std::span<const std::string_view>(kOpenCL)
                                                  : target == Target::GLSL ? std::span<const std::string_view>(kGLSL)
                                                                           : std::span<const std::string_view>(kQuarn);
  std::string out;
  if (target == Target::OpenCL) out += kOpenCLRounding;
  if (target == Target::OpenCL)
    for (const char* n : {"2", "3", "4"})
      out += "typedef struct { float" + std::string(n) + " c[" + n + "]; } mat" + n + ";\n";
  if (target == Target::OpenCL && (names.count("_sample") || names.count("_texture2D"))) out += kReadOpenCLPixels;
  if (names.count("_sample")) out += sampledText(target, sampled);
  for (const Helper& h : kHelpers) {
    const char* text = target == Target::OpenCL ? h.openCL : target == Target::GLSL ? h.glsl : h.quarn;
    if (!text) continue;
    const std::string once = text;
    if (once.find("$N") != once.npos) {
      for (const char* n : {"2", "3", "4"})
        if (names.count(std::string(h.name) + n)) out += replaced(once, "$N", n);
    } else if (names.count(h.name)) {
      if (once.find('$') == once.npos)
        out += once;
      else
        for (const std::string_view type : types)
          out += replaced(replaced(once, "$I", "int" + std::string(type.substr(type.find_last_not_of("234") + 1))),
                          "$T", type);
    }
  }
  return replaced(std::move(out), "@", target == Target::OpenCL ? "__attribute__((overloadable)) static inline " : "");
}

}  // namespace quill
