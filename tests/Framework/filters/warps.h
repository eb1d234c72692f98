// Checks filters that only move pixels. A formula tells the source position of each position in the result.
#pragma once
#include <complex>

#include "Velorin/VLVector.h"
#include "support/pictures.h"

namespace VL::warps {

using Place = std::complex<double>;
inline Ref<VLVector> vector(Place p) { return VLVector::vectorWithValues({p.real(), p.imag()}); }

// An image away from the origin. Its red and green are the coordinates, also between pixels.
inline constexpr LXRect kExtent{-20, 10, 120, 90};
inline vec4 placeColor(Place p) { return {float(p.real() + 20) / 128, float(p.imag() - 10) / 128, 0.5f, 1}; }
inline Ref<VLImage> places() {
  return picture(120, 90, [](int x, int y) { return placeColor({x - 19.5, y + 10.5}); })
      ->imageByApplyingTransform(LXAffineTransformMakeTranslation(kExtent.x, kExtent.y));
}
inline Place clamped(Place p) { return {std::clamp(p.real(), -19.5, 99.5), std::clamp(p.imag(), 10.5, 99.5)}; }
// The colour at a position, including the image's soft edge.
inline vec4 colorAt(Place p) {
  const Place inside = clamped(p), beyond = p - inside;
  return placeColor(inside) *
         float(std::max(1 - std::abs(beyond.real()), 0.) * std::max(1 - std::abs(beyond.imag()), 0.));
}

struct Warp {
  const char* name;
  Ref<BWDictionary> inputs;
  std::function<Place(Place)> source;
  // The part of the colour that remains, for filters that darken, crop or make transparent.
  std::function<vec4(Place)> share = [](Place) { return vec4{1, 1, 1, 1}; };
};
inline vec4 withinExtent(Place p) {
  return vec4{1, 1, 1, 1} * float(LXRectContainsPoint(kExtent, {p.real(), p.imag()}));
}

inline constexpr LXRect kShown{-90, -60, 260, 230};

// The region of interest of each tile must contain all pixels that the tile shows. The extent must contain all tiles'
// visible pixels.
inline void expectRegionsToHold(const Warp& warp, const Ref<VLImage>& input, const Ref<VLImage>& output) {
  int missed = 0, cut = 0;
  for (const int size : {5, 23, 65})
    for (int top = int(kShown.y); top < LXRectGetMaxY(kShown); top += size)
      for (int left = int(kShown.x); left < LXRectGetMaxX(kShown); left += size) {
        const LXRect region =
            output->regionOfInterestForImage(input, {double(left), double(top), double(size), double(size)});
        for (int y = top; y < top + size; ++y)
          for (int x = left; x < left + size; ++x) {
            const Place p{x + 0.5, y + 0.5}, from = warp.source(p);
            const LXPoint read{from.real(), from.imag()};
            if (!LXRectContainsPoint(LXRectInset(kExtent, 0.5, 0.5), read) || warp.share(p).w == 0) continue;
            if (!LXRectContainsPoint(output->extent(), {p.real(), p.imag()}))
              cut++;
            else
              missed += !LXRectContainsPoint(LXRectInset(region, -0.01, -0.01), read);
          }
      }
  EXPECT_EQ(cut, 0) << "pixels lie outside the extent";
  EXPECT_EQ(missed, 0) << "pixels read outside their tile's region";
}

inline uint64_t passesBelowColorFilter(const Warp& warp) {
  const auto image = places()->imageByApplyingFilter(warp.name, warp.inputs)->imageByApplyingFilter("VLSepiaTone");
  const Picture p = blankPicture(kShown);
  const auto task =
      image_render_to_bitmap(plainContext(Renderer::GPU), image->_internalRepresentation(), kShown, p.bitmap, nullptr);
  task->waitUntilCompleted();
  return task->totals().passes;
}

inline void expectWarp(const Warp& warp) {
  SCOPED_TRACE(std::string(warp.name) + " " + warp.inputs->description());
  const auto input = places(), output = input->imageByApplyingFilter(warp.name, warp.inputs);
  ASSERT_TRUE(output);
  // Only pixels that lie in the extent entirely, because a crop makes the others soft.
  const LXRect whole = LXRectInset(output->extent(), 1, 1);
  for (const Renderer renderer : kRenderers) {
    const Picture p = rendered(renderer, output, kShown);
    const auto expected = [&](int x, int y) {
      const Place at{x + 0.5, y + 0.5};
      if (LXRectContainsPoint(whole, {at.real(), at.imag()})) return colorAt(warp.source(at)) * warp.share(at);
      return LXRectIntersectsRect(output->extent(), {double(x), double(y), 1, 1}) ? p.at(x, y) : vec4{};
    };
    // The tolerance is a quarter of a pixel. A few pixels on the borders of a pattern may fall on either side.
    const Differences d = differences(p, expected, 2e-3f);
    EXPECT_LE(d.count, 5) << nameOf(renderer) << " " << d.first;
  }
  expectRegionsToHold(warp, input, output);
  EXPECT_EQ(passesBelowColorFilter(warp), 1u);
}

}  // namespace VL::warps
