#include "Quill/OpenCLPixels.h"

namespace quill {

// Most kernels read at the centres of pixels, even if they ask for bilinear sampling. That path is inlined; all others
// are calls.
const char* const kReadOpenCLPixels = R"(
@float4 _four(global const uchar* row, int x, int way) {
  switch (way & 3) {
    case 0: return vload_half4(x, (global const half*)row);
    case 1: return vload4(x, (global const float*)row);
    case 2: return convert_float4(vload4(x, row)) * (1.0f / 255.0f);
    default: return convert_float4(vload4(x, (global const ushort*)row)) * (1.0f / 65535.0f);
  }
}
@float _one(global const uchar* row, int x, int way) {
  switch (way & 3) {
    case 0: return vload_half(x, (global const half*)row);
    case 1: return ((global const float*)row)[x];
    case 2: return row[x] * (1.0f / 255.0f);
    default: return ((global const ushort*)row)[x] * (1.0f / 65535.0f);
  }
}
@float4 _pixel(global const uchar* i, int4 s, int2 p) {
  const int2 q = clamp(p, (int2)(0), s.xy - 1);
  if (!(s.w & 64) && any(p != q)) return 0.0f;
  global const uchar* row = i + (long)q.y * s.z;
  switch (s.w >> 2 & 7) {
    case 0: return _four(row, q.x, s.w);
    case 1: return _four(row, q.x, s.w).zyxw;
    case 2: return (float4)(_one(row, q.x, s.w), 0.0f, 0.0f, 1.0f);
    case 3: return (float4)(_one(row, 2 * q.x, s.w), _one(row, 2 * q.x + 1, s.w), 0.0f, 1.0f);
    default: return (float4)(0.0f, 0.0f, 0.0f, _one(row, q.x, s.w));
  }
}
__attribute__((noinline)) static float4 _mixedAnywhere(global const uchar* i, int4 s, int2 p, float4 share) {
  float4 sum = 0.0f;
  for (int k = 0; k < 4; ++k) sum += share[k] * _pixel(i, s, p + (int2)(k & 1, k >> 1));
  return sum;
}
__attribute__((noinline)) static float4 _mixed(global const uchar* i, int4 s, int2 p, float2 b) {
  b = min(b, 0x1.fffffep-1f);
  const float2 a = 1.0f - b;
  const float4 share = (float4)(a.y * a.x, a.y * b.x, b.y * a.x, b.y * b.x);
  const bool within = (uint)p.x < (uint)(s.x - 1) && (uint)p.y < (uint)(s.y - 1);
  if ((s.w & 31) || !within) return _mixedAnywhere(i, s, p, share);
  global const half* row = (global const half*)(i + (long)p.y * s.z);
  global const half* next = (global const half*)(i + (long)(p.y + 1) * s.z);
  return share.x * vload_half4(p.x, row) + share.y * vload_half4(p.x + 1, row) + share.z * vload_half4(p.x, next) +
         share.w * vload_half4(p.x + 1, next);
}
@float4 _read(global const uchar* i, int4 s, float2 p) {
  if (!(s.w & 32)) return _pixel(i, s, convert_int2(floor(min(max(p, -1e9f), 1e9f))));
  const float2 at = min(max(p - 0.5f, -1e9f), 1e9f), whole = floor(at), beyond = at - whole;
  const int2 first = convert_int2(whole);
  return all(beyond == 0.0f) ? _pixel(i, s, first) : _mixed(i, s, first, beyond);
}
)";

}  // namespace quill
