// Where the picture is that an endless image shows.
#include <algorithm>
#include <cmath>

#include "image/image.h"

namespace VL {

// Nothing is known of a kernel but which regions it reads. One that reads around its own place leaves a picture where
// it is, or scales it about the origin. By how much shows where regions are so large that what is read around them is
// little.
static LXRect place_after(const Image& reader, const LXRect& place, int32_t i) {
  constexpr double kFar = 1 << 22;  // floats count such pixels exactly
  const LXRect here{-kFar / 2, -kFar / 2, kFar, kFar}, around{-kFar, -kFar, 2 * kFar, 2 * kFar},
      beside{kFar / 2, 3 * kFar / 2, kFar, kFar};
  const LXRect read = reader.roi_of_child(here, i), more = reader.roi_of_child(around, i);
  const auto scale = [](double farther) {
    const double s = farther / kFar;
    return std::fabs(s - 1) < 1e-4 ? 1 : s;  // regions may be widened to whole cells
  };
  const double sx = scale(more.width - read.width), sy = scale(more.height - read.height);
  const auto reads = [&](const LXRect& from, const LXRect& r) {
    return LXRectContainsRect(LXRectInset(from, -1, -1), {r.x * sx, r.y * sy, r.width * sx, r.height * sy});
  };
  if (!(sx > 0 && sy > 0) || !reads(read, here) || !reads(reader.roi_of_child(beside, i), beside))
    return LXRectInfinite;
  return {place.x / sx, place.y / sy, place.width / sx, place.height / sy};
}

void Image::place_like(const std::vector<int32_t>& children) {
  // Clients' callbacks are asked for regions of millions of pixels only where it matters.
  const auto endless = [&](int32_t i) { return child(i) && LXRectIsInfinite(child(i)->extent()); };
  if (std::ranges::none_of(children, endless)) return;
  LXRect all = LXRectNull;
  bool goesOn = false;
  for (const int32_t i : children) {
    const Image* c = child(i);
    if (!c || LXRectIsInfinite(c->place()) || LXRectIsEmpty(c->place())) continue;
    // The edge of a picture that ends within an endless one isn't what goes on for ever.
    const LXRect place = place_after(*this, endless(i) ? c->place() : LXRectInset(c->place(), -1, -1), i);
    if (LXRectIsInfinite(place)) continue;
    all = LXRectUnion(all, place);
    goesOn |= endless(i);
  }
  if (goesOn) endlessPlace_ = all;
}

}  // namespace VL
