// The vectors of kernels: plain floats, so that loops over them vectorise. All operations are inline, and give the same
// results in every form of a kernel.
#pragma once

#define VL_INLINE inline __attribute__((always_inline))

// Members have no default values, so a local `vec2 v;` is uninitialised. Comparison is exact: 0
// equals -0, and a vector with a NaN doesn't equal itself.
struct vec2 {
  float x, y;
  bool operator==(const vec2&) const = default;
};
struct vec3 {
  float x, y, z;
  bool operator==(const vec3&) const = default;
};
// The alignment lets a whole vector be loaded into a 16-byte register at once; `vec3` stays at 12
// bytes.
struct alignas(16) vec4 {
  float x, y, z, w;
  bool operator==(const vec4&) const = default;
};

// Assigning `v.y` in the constraint limits the compound operators to vectors that can be changed:
// a `float` has no `y`, and a const vector can't be assigned to.
#define VL_VEC_OPERATOR(op)                                                                               \
  VL_INLINE vec2 operator op(vec2 a, vec2 b) { return {a.x op b.x, a.y op b.y}; }                         \
  VL_INLINE vec2 operator op(vec2 a, float b) { return {a.x op b, a.y op b}; }                            \
  VL_INLINE vec2 operator op(float a, vec2 b) { return {a op b.x, a op b.y}; }                            \
  VL_INLINE vec3 operator op(vec3 a, vec3 b) { return {a.x op b.x, a.y op b.y, a.z op b.z}; }             \
  VL_INLINE vec3 operator op(vec3 a, float b) { return {a.x op b, a.y op b, a.z op b}; }                  \
  VL_INLINE vec3 operator op(float a, vec3 b) { return {a op b.x, a op b.y, a op b.z}; }                  \
  VL_INLINE vec4 operator op(vec4 a, vec4 b) { return {a.x op b.x, a.y op b.y, a.z op b.z, a.w op b.w}; } \
  VL_INLINE vec4 operator op(vec4 a, float b) { return {a.x op b, a.y op b, a.z op b, a.w op b}; }        \
  VL_INLINE vec4 operator op(float a, vec4 b) { return {a op b.x, a op b.y, a op b.z, a op b.w}; }        \
  template <class V, class W>                                                                             \
    requires requires(V v, W w) { v.y = v.x, v op w; }                                                    \
  VL_INLINE V& operator op##=(V & a, W b) {                                                               \
    return a = a op b;                                                                                    \
  }
// Products are taken by component, so (1, 2) * (3, 4) is (3, 8), while `dot` gives 11.
VL_VEC_OPERATOR(+)
VL_VEC_OPERATOR(-)
VL_VEC_OPERATOR(*)
VL_VEC_OPERATOR(/)
#undef VL_VEC_OPERATOR

VL_INLINE vec2 operator-(vec2 a) { return {-a.x, -a.y}; }
// Unlike 0 - a, this turns 0 into -0.
VL_INLINE vec3 operator-(vec3 a) { return {-a.x, -a.y, -a.z}; }
VL_INLINE vec4 operator-(vec4 a) { return {-a.x, -a.y, -a.z, -a.w}; }

VL_INLINE float dot(vec2 a, vec2 b) { return a.x * b.x + a.y * b.y; }
// The grouping fixes the rounding. For (1e8, -1e8, 1) and (1, 1, 1) it gives 1; adding the last
// two products first would lose the 1 and give 0.
VL_INLINE float dot(vec3 a, vec3 b) { return (a.x * b.x + a.y * b.y) + a.z * b.z; }
VL_INLINE float dot(vec4 a, vec4 b) { return ((a.x * b.x + a.y * b.y) + a.z * b.z) + a.w * b.w; }
