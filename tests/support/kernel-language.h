// Kernels that use all features of the kernel language, each with the colour that it returns for kGivenColor. Kernels
// are translated into several languages, and the results must be the same in all.
#pragma once
#include <array>

inline constexpr std::array<float, 4> kGivenColor{0.25f, 0.5f, 0.75f, 1};

inline constexpr struct LanguageCase {
  const char* text;
  std::array<float, 4> color;
} kLanguageCases[] = {
    // Constants that use other constants.
    {"const vec3 a = vec3(1.0, 2.0, 3.0); const vec4 b = vec4(a, 4.0); const float c = b.y * 2.0;\n"
     "const mat2 m = mat2(2.0);\n"
     "kernel vec4 f(__sample s) { return b + vec4(c, m * s.rg, 0.0); }",
     {5, 2.5f, 4, 4}},
    // Names that mean something in the other languages, or in the standard library.
    {"const float M_PI = 3.0, FLT_MAX = 0.5, group = 0.25;\n"
     "float matrix(float all) { return all * group; } vec2 sincos(float x) { return vec2(x); }\n"
     "kernel vec4 main(__sample compl) {\n"
     "  bool all = compl.rg == compl.ba, any = compl.rg != compl.ba;\n"
     "  float INFINITY = matrix(M_PI), texture = sincos(FLT_MAX).y;\n"
     "  return vec4(INFINITY, texture, float(all), vec2(any).y);\n}",
     {0.75f, 0.5f, 0, 1}},
    {"const float gl_c = 3.0; float _fract(float gl_x) { return gl_x * gl_c; } float _Bool(float x) { return x; }\n"
     "kernel vec4 gl_f(__sample _dst) { return vec4(_fract(_dst.r), fract(_dst.g), _Bool(_dst.b), 1.0); }",
     {0.75f, 0.5f, 0.75f, 1}},
    {"float gl(float x) { float gl = x * 2.0; return gl; } kernel vec4 f(__sample s) { return vec4(gl(s.r), s.gba); }",
     {0.5f, 0.5f, 0.75f, 1}},
    // Scopes.
    {"kernel vec4 f(__sample s) {\n"
     "  float x = 1.0; { float x = x * 0.5; s *= x; }\n"
     "  for (int i = 0; i < 2; i++) { int k = i; for (int i = k; i < 2; i++) s.r += x; }\n"
     "  return s;\n}",
     {3.125f, 0.25f, 0.375f, 0.5f}},
    // Matrices, by columns.
    {"kernel vec4 f(__sample s) {\n"
     "  mat2 m = mat2(0.0, 1.0, s.a, s.a); m *= m; m *= 2.0; s.rg *= m;\n"
     "  mat3 t = mat3(mat4(1.0)); t[int(s.a)][2] = 3.0; s.ba = (t * vec3(1.0)).yz;\n"
     "  return s;\n}",
     {1.5f, 2.5f, 1, 4}},
    // Increment and decrement, also of vectors.
    {"kernel vec4 f(__sample s) { vec4 t = s++; --s.rg; ivec2 i = ivec2(1); i++; return t + s * float(i.y); }",
     {0.75f, 1.5f, 4.25f, 5}},
    // Arrays and loops of every kind. Indices are clamped to the array.
    {"kernel vec4 f(__sample s) {\n"
     "  float v[4]; int n = 0; do v[n] = s[n]; while (++n < 4);\n"
     "  for (int i = 0; i < 4; i++) for (int j = 3; j > i; j--) {\n"
     "    if (v[j] <= v[j - 1]) continue;\n"
     "    float t = v[j]; v[j] = v[j - 1]; v[j - 1] = t;\n  }\n"
     "  while (true) { if (v[n] > 0.6) break; n--; }\n"
     "  return vec4(v[n - 100], v[n], float(n), v[n + 100]);\n}",
     {1, 0.75f, 1, 0.25f}},
    // Arrays are initially zero, also long ones and those that a `for` declares.
    {"kernel vec4 f(__sample s) {\n"
     "  float v[400];\n"
     "  for (vec2 a[9]; a[0].x < 3.0; a[0].x += 1.0) { v[int(a[0].x) * 90] += s.a; a[5] += s.rg; s.b = a[5].y; }\n"
     "  return vec4(v[90], v[91], s.b, v[180] + v[399]);\n}",
     {1, 0, 1.5f, 1}},
    // Results through parameters, and overloads.
    {"void span(vec3 c, out float low, inout vec2 sum) { low = min(c.r, c.b); sum += c.gb; }\n"
     "float kind(int x) { return 1.0; } float kind(vec2 x) { return 2.0; } float kind(half x) { return 4.0; }\n"
     "kernel vec4 f(__sample s) {\n"
     "  float low; vec2 sum; span(s.rgb, low, sum); span(s.abg, low, sum);\n"
     "  return vec4(low, sum, kind(1) + kind(sum) + kind(half(low)));\n}",
     {0.5f, 1.25f, 1.25f, 7}},
    {"kernel vec4 f(__sample s) {\n"
     "  int i = 027, k = -7; i %= 9; i <<= 2; i |= 1; i ^= 3; i &= 30; i >>= 1; k %= 4;\n"
     "  return vec4(float(i), float(k), s.ba);\n}",
     {11, -3, 0.75f, 1}},
    // Integers.
    {"kernel vec4 f(__sample s) {\n"
     "  ivec4 i = ivec4(s * 200.0); i = (i >> 4 << 4) | 1; i.x = i.x % 10; i /= 2;\n"
     "  return vec4(i.xy, (i.z * 0xFFFFFFFF) >> 1, int(s) + int(bool(s)));\n}",
     {4, 48, -36, 1}},
    {"kernel vec4 f(__sample s) {\n"
     "  ivec2 i = ivec2(s.rg * 4.0) - 4;\n"
     "  return vec4(i / 2, i % 2) + vec4(7 % i, i.x % 2, 0.0);\n}",
     {0, 0, -2, 0}},
    {"kernel vec4 f(__sample s) {\n"
     "  int none = int(s.r), n = 7; n /= none; ivec2 i = ivec2(5, n) / ivec2(0, 2);\n"
     "  return vec4(1 % 0 == 2 ? s.rg : vec2(i), float(7 / (none * 2)), float(n % none + (1 << 33)));\n}",
     {5, 3, 7, 2}},
    {"void parts(inout ivec4 v) { v = v.wzyx / v.x % (v & 3).y; }\n"
     "kernel vec4 f(__sample s) { ivec4 v = ivec4(s * 100.0); parts(v); return vec4(v); }",
     {0, 1, 0, 1}},
    // Integers wrap around on overflow, whichever operator changes them.
    {"kernel vec4 f(__sample s) {\n"
     "  int m = int(s.a) * 2147483647, i = 0, a[2]; ivec2 v = ivec2(m);\n"
     "  a[i++] = m; a[0] += 2; v.x++; v.y *= 3;\n"
     "  return vec4(float(m + 1 > m), float(-v.x == v.x), float(a[0] >> 16), float(v.y >> 16));\n}",
     {0, 1, -32768, 32767}},
    {"kernel vec4 f(__sample s) {\n"
     "  int minus = -int(s.a), least = minus << 31, n = least; n /= minus; ivec2 v = least / ivec2(minus, 0);\n"
     "  return vec4(float(n == least), float(least % minus), float(v.x == v.y), float((ivec2(least, 9) % -4).y));\n}",
     {1, 0, 1, 1}},
    // Vector constructors that take expressions and vectors, as operands.
    {"kernel vec4 f(__sample s) { vec4 t = vec4(s + 1.0) * 2.0; return t - vec4(s.r > 0.5 ? t : s) * vec4(-s).wxyz; }",
     {2.75f, 3.125f, 3.875f, 4.75f}},
    {"vec4 half_of(vec4 s) { return s * 0.5; }\n"
     "kernel vec4 f(__sample s) { return vec4(vec3(1.0), half_of(s).r) + vec4(vec2(2.0), vec2((s + s).ba)); }",
     {3, 3, 2.5f, 2.125f}},
    // Half precision.
    {"kernel hvec4 f(__hsample s) {\n"
     "  s = clamp(unpremultiply(s) * 2.0, 0.0, 1.25); s.rg = hmat2(0.0, 1.0, 1.0, 0.0) * s.rg;\n"
     "  return premultiply(min(s, hvec4(2.0, 2.0, 2.0, 0.5)));\n}",
     {0.5f, 0.25f, 0.625f, 0.5f}},
    // Matrices of another precision, and corners of larger ones.
    {"kernel vec4 f(__sample s) { return vec4(vec3(hmat3(mat3(s.g)) * hvec3(s.rgb)), 1.0); }",
     {0.125f, 0.25f, 0.375f, 1}},
    {"kernel vec4 f(__sample s) {\n"
     "  mat3 m = mat3(hmat3(2.0));\n"
     "  return vec4(mat2(m) * s.rg, vec2(hmat2(mat4(s.g)) * hvec2(s.ba)));\n}",
     {0.5f, 1, 0.375f, 0.5f}},
    {"kernel vec4 f(__sample s) { return vec4(vec2(hmat2(s.rg, s.ba) * hvec2(1.0)), mat2(hvec2(s.rg), s.ba) * "
     "vec2(2.0)); }",
     {1, 1.5f, 2, 3}},
    // Matrices within the arguments of functions that are macros in some of the languages.
    {"kernel vec4 f(__sample s) {\n"
     "  vec3 none = radians(mat3(s.a) * vec3(0.0)) + degrees(mat3(s.a) * vec3(0.0));\n"
     "  return vec4(s.rgb + none, cossin(mat2(s.a)[0].y).x + sincos(mat2(s.a)[1].x).x);\n}",
     {0.25f, 0.5f, 0.75f, 1}},
    // Functions that some of the languages lack.
    {"kernel vec4 f(__sample s) {\n"
     "  return vec4(floor(degrees(radians(s.r * 100.0)) + 0.5), mod(-s.g, 2.0), fract(-s.b), lessThan(s.rg, "
     "s.gr).x);\n}",
     {25, 1.5f, 0.25f, 1}},
    // Zero is not negative.
    {"kernel vec4 f(__sample s) { return vec4(compare(s.rgb * -0.0, vec3(1.0), s.rgb), compare(s.a - 2.0, 2.0, 3.0)); "
     "}",
     {0.25f, 0.5f, 0.75f, 2}},
    // Geometric functions of scalars.
    {"kernel vec4 f(__sample s) { return vec4(dot(s.r, 2.0), normalize(-s.g), reflect(s.b, s.a), distance(s.r, s.a)); "
     "}",
     {0.5f, -1, -0.75f, 0.75f}},
    // The direction of a zero vector is 0, not NaN.
    {"kernel vec4 f(__sample s) { return vec4(normalize(s.rg * 0.0), normalize(s.rgb - s.rgb).b, 0.0 * s.a); }",
     {0, 0, 0, 0}},
    {"kernel vec4 f(__sample s) { vec2 o = s.rg - s.rg; return vec4(atan(o.x, o.y), atan(o, o), atan(o.x, s.a)); }",
     {0, 0, 0, 0}},
    // Negative numbers have integer powers. Anything to the power of 0 is 1.
    {"kernel vec4 f(__sample s) { return pow(-8.0 * s, vec4(2.0, 3.0, 0.0, -1.0)); }", {4, -64, 1, -0.125f}},
    {"kernel vec4 f(__sample s) {\n"
     "  float n = -2.0 * s.a;\n"
     "  return vec4(pow(n, 2.0), pow(n, 3.0), pow(s.r - 0.25, 0.0), pow(s.rg - s.rg, s.ba).y);\n}",
     {4, -8, 1, 0}},
    {"kernel vec4 f(__sample s) {\n"
     "  float o = s.r - 0.25, endless = s.a / o;\n"
     "  return vec4(min(pow(o, -1.0), 2.0), pow(endless, 0.0), min(pow(endless, 0.5), 3.0), 1.0 / pow(o, -2.0));\n}",
     {2, 1, 3, 0}},
    // A sum's colours are divided by all of its alpha, which gives their mean.
    {"kernel vec4 f(__sample s) { return unpremultiply(s + s); }", {0.25f, 0.5f, 0.75f, 2}},
    // Transparent pixels have no colour, even if their components are infinite or NaN.
    {"kernel vec4 f(__sample s) {\n"
     "  float o = s.r - 0.25;\n"
     "  return unpremultiply(vec4(s.a / o, -s.a / o, o / o, o));\n}",
     {0, 0, 0, 0}},
    // Limits that are equal, or in the wrong order.
    {"kernel vec4 f(__sample s) {\n"
     "  return vec4(smoothstep(s.g, 0.5, s.rb), smoothstep(s.a, 0.0, s.g), smoothstep(0.5, 0.5, s.a));\n}",
     {0, 1, 0.5f, 1}},
    {"kernel vec4 f(__sample s) { return vec4(clamp(s.rba, s.a, s.r), clamp(s.g, 1.0, -1.0)); }",
     {0.25f, 0.25f, 0.25f, -1}},
    // Functions of zero, and of infinity.
    {"kernel vec4 f(__sample s) {\n"
     "  float o = s.r - 0.25;\n"
     "  return vec4(sqrt(o) + sign(o), step(o, o), min(s.a / o, 2.0), max(log(o), -3.0) + min(inversesqrt(o), "
     "1.0));\n}",
     {0, 1, 2, -2}},
    // The sRGB curves accept infinity and very bright light.
    {"kernel vec4 f(__sample s) {\n"
     "  vec3 endless = s.aaa / (s.r - 0.25), bright = s.aaa * 1e30;\n"
     "  return vec4(linear_to_srgb(endless).r > 2.0, linear_to_srgb(-endless).g < -2.0,\n"
     "              srgb_to_linear(endless).b > 2.0, linear_to_srgb(bright).r > 2.0);\n}",
     {1, 1, 1, 1}},
    {"kernel vec4 f(__sample s) {\n"
     "  return vec4(mod(-s.r, -2.0), mod(s.a, -0.75), fract(-s.a), refract(s.rg, vec2(0.0, 1.0), 9.0).x);\n}",
     {-0.25f, -0.5f, 0, 0}},
};
