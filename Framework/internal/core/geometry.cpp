#include "core/geometry.h"

#include <algorithm>

static int32_t clamped(double v) { return static_cast<int32_t>(std::clamp<double>(v, -INT32_MAX, INT32_MAX)); }

IRect IRectFromLXRect(const LXRect& r) {
  if (LXRectIsNull(r)) return IRectNull;
  if (LXRectIsInfinite(r)) return IRectInfinite;
  const LXRect whole = LXRectIntegral(LXRectInset(r, 1e-6, 1e-6));
  if (LXRectIsNull(whole)) return IRectNull;
  const auto size = [](double v) { return static_cast<uint64_t>(std::min<double>(v, UINT32_MAX)); };
  return {clamped(whole.x), clamped(whole.y), size(whole.width), size(whole.height)};
}

LXRect LXRectFromIRect(const IRect& r) {
  if (r == IRectNull) return LXRectNull;
  if (r == IRectInfinite) return LXRectInfinite;
  return {static_cast<double>(r.x), static_cast<double>(r.y), static_cast<double>(r.width), static_cast<double>(r.height)};
}
