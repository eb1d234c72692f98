// Renders recipes over small images in any context, and compares the pixels.
#pragma once
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "device/context.h"
#include "format/pixel-format-type.h"
#include "image/source-images.h"
#include "render/render-task.h"
#include "render/render.h"
#include "software/bitmap-sampler.h"
#include "surface/surface.h"
#include "values/bitmap.h"

namespace VL {

// Returns a surface whose pixels have these colours.
inline Ref<Plexa> surfaceOf(int width, int height, PixelFormat format, const std::function<vec4(int, int)>& color) {
  const Ref<Plexa> s = CreateSurface(uint64_t(width), uint64_t(height), 0, PixelFormatType_from_format(format), true);
  // Colours go in as floats through the sampler, so a test can give the same function for surfaces
  // of different formats.
  const auto pixels = make<BitmapSampler>(s, 0);
  for (int y = 0; y < height; y++)
    for (int x = 0; x < width; x++) pixels->write({x, y}, color(x, y));
  return s;
}
inline Ref<Image> imageOf(const Ref<Plexa>& s, PixelFormat format, SourceModes modes = {}) {
  return make<SurfaceImage>(s, 0, format, 0, 0, nullptr, modes);
}
inline Ref<Image> blankPicture(size_t width, size_t height) {
  return imageOf(CreateSurface(width, height, 0, PixelFormatType_from_format(kVLFormatRGBA8), true), kVLFormatRGBA8);
}

struct Rendering {
  Ref<Bitmap> bitmap;
  Ref<RenderTask> task;
  // Counts from the first pixel in the bitmap's memory, not from the image's origin. After a
  // render of a rectangle that begins at (-3, -3), the first pixel is still at(0, 0).
  vec4 at(int x, int y) const {
    return reinterpret_cast<const vec4*>(static_cast<const uint8_t*>(bitmap->pixels) + size_t(y) * bitmap->rowBytes)[x];
  }
};
// Renders to 32-bit floats. If the render fails, the task has the error.
inline Rendering tryToRender(const Ref<Context>& context, const Ref<Image>& image, const LXRect& rect) {
  Rendering r;
  const auto w = uint64_t(rect.width), h = uint64_t(rect.height);
  r.bitmap = make<Bitmap>(w, h, kVLFormatRGBAf, true, nullptr, w * 16);
  // Bits that are all ones make each float a NaN. A pixel that the render leaves out therefore
  // differs from any expected number, even from transparent black.
  memset(r.bitmap->pixels, 0xff, w * h * 16);
  context->frameNumber++;
  context->renderRect = rect;
  r.task = image_render_to_bitmap(context, image, rect, r.bitmap, nullptr);
  // Callers read the bitmap as soon as this returns, so it waits here. A failed expectation does
  // not end the function, and the caller still gets the task to look at.
  EXPECT_FALSE(r.task->waitUntilCompleted());
  return r;
}
inline Rendering renderImage(const Ref<Context>& context, const Ref<Image>& image, const LXRect& rect) {
  Rendering r = tryToRender(context, image, rect);
  EXPECT_EQ(r.task->error(), "");
  return r;
}

// Compares with a tolerance, which is relative for values above 1. Reports the first pixel that differs.
inline void expectRendering(const Rendering& r, const LXRect& rect, const std::function<vec4(int, int)>& expected,
                            float tolerance, const std::string& what = "") {
  // Counts all pixels that differ, but describes only the first, so that a picture that is wrong
  // everywhere gives two failures and not thousands.
  int wrong = 0;
  for (int y = 0; y < int(rect.height); y++)
    for (int x = 0; x < int(rect.width); x++) {
      const vec4 got = r.at(x, y), want = expected(x, y);
      // With a tolerance of 0.01, a wanted 0.2 may be off by 0.01 and a wanted 4 by 0.04. The
      // comparison is negated so that a NaN on one side counts as a difference, while two NaNs
      // match. The last test lets equal infinities match, since their difference is NaN.
      const auto differs = [&](float a, float b) {
        return !(std::fabs(a - b) <= tolerance * std::max(1.f, std::fabs(b))) && !(std::isnan(a) && std::isnan(b)) &&
               a != b;
      };
      if (!differs(got.x, want.x) && !differs(got.y, want.y) && !differs(got.z, want.z) && !differs(got.w, want.w))
        continue;
      if (!wrong++)
        ADD_FAILURE() << what << " (" << x << ", " << y << ") is " << got.x << " " << got.y << " " << got.z << " "
                      << got.w << ", not " << want.x << " " << want.y << " " << want.z << " " << want.w;
    }
  EXPECT_EQ(wrong, 0) << what;
}

}  // namespace VL
