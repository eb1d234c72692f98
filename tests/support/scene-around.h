// Returns several images that are arranged around a point. Their pixels must not depend on the point.
#pragma once
#include "Velorin/Velorin.h"
#include "support/pixels.h"

// Holds the whole scene when the point is the origin; for another point, move it by that point.
// The leftmost edge is that of the repeated card, at -54.5 × 1.1 = -59.95, so larger shapes need a
// larger rectangle.
inline constexpr LXRect kSceneAroundOrigin{-60, -50, 130, 110};

inline Ref<VLImage> sceneAround(LXPoint p) {
  Pixels board(90, 70, kVLFormatRGBA8);
  // Here x counts bytes, not pixels: x / 20 changes every five pixels, which with y / 5 gives
  // squares of 5 × 5. Alpha is 255 throughout.
  for (size_t y = 0; y < board.height; ++y)
    for (size_t x = 0; x < 4 * board.width; ++x)
      board.row<uint8_t>(y)[x] = x % 4 == 3 ? 255 : uint8_t((x / 20 + y / 5) % 2 ? 250 - y : 10 + x / 4);
  const auto to = LXAffineTransformMakeTranslation(p.x, p.y), from = LXAffineTransformMakeTranslation(-p.x, -p.y);
  const auto card = board.image({{kVLImageColorSpace, LXColorSpaceCreateWithName(kLXColorSpaceSRGB)}})
                        ->imageByApplyingTransform({1, 0, 0, 1, p.x - 45, p.y - 35});
  // Takes the point to the origin, applies the transform there and goes back. Without this, a
  // rotation or scale would move the shapes by an amount that depends on the point.
  const auto about = [&](const Ref<VLImage>& image, const LXAffineTransform& m) {
    return image->imageByApplyingTransform(LXAffineTransformConcat(LXAffineTransformConcat(from, m), to));
  };
  const auto corner = [&](double x, double y) { return VLVector::vectorWithX(p.x + x, p.y + y); };
  const auto tilted = card->imageByApplyingFilter("VLPerspectiveTransform", {{"inputTopLeft", corner(-40.5, 45)},
                                                                             {"inputTopRight", corner(50, 30.25)},
                                                                             {"inputBottomRight", corner(45, -30)},
                                                                             {"inputBottomLeft", corner(-30, -44)}});
  // Clamping continues the edge pixels without end, and the crop makes the image finite again. It
  // leaves 9.5 pixels of repeated edge at the left and half a pixel at the right.
  const auto repeated = card->imageByClampingToExtent()->imageByCroppingToRect({p.x - 54.5, p.y - 40, 100, 80.25});
  return about(about(card, LXAffineTransformMakeRotation(0.4))->imageByCroppingToRect({p.x - 20.5, p.y - 20, 38, 41}),
               {1.5, 0.2, -0.3, 0.9, 0.25, 0})
      ->imageByCompositingOverImage(tilted)
      ->imageByCompositingOverImage(about(repeated, LXAffineTransformMakeScale(1.1, 1.1)));
}
