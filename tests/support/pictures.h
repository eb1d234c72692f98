// Renders images, and compares them with the expected colours, on both renderers:
// `expectPicture(image, rect, [](int x, int y) { return vec4{…}; })`.
#pragma once
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <map>

#include "Velorin/VLImage.h"
#include "core/vec.h"
#include "gpu/quarn-context.h"
#include "image/image.h"
#include "render/render-task.h"
#include "render/render.h"
#include "software/sw-context.h"
#include "values/bitmap.h"

namespace VL {

// Premultiplied, as the kernels see them; (x, y) counts in the image's own coordinates.
using Colors = std::function<vec4(int x, int y)>;

struct Picture {
  LXRect rect;
  Ref<Bitmap> bitmap;
  vec4 at(int x, int y) const {
    const auto row = static_cast<size_t>(int(rect.y + rect.height) - 1 - y),
               column = static_cast<size_t>(x - int(rect.x));
    return reinterpret_cast<const vec4*>(static_cast<const uint8_t*>(bitmap->pixels) + row * bitmap->rowBytes)[column];
  }
};

enum class Renderer { GPU, Software };
inline constexpr Renderer kRenderers[] = {Renderer::GPU, Renderer::Software};
inline const char* nameOf(Renderer r) { return r == Renderer::GPU ? "on the GPU" : "in software"; }

// Renders without colour matching, so that values don't change.
inline Ref<Context> plainContext(Renderer renderer, PixelFormat working = VL::kVLFormatRGBAh) {
  ContextOptions options;
  options.workingFormat = working;
  options.colorManaged = false;
  if (renderer == Renderer::Software) return make<SWContext>(options);
  return make<QuarnContext>(VLQuarnCommandQueueCreate("test", VLQuarnCopyDefaultDevice()), "test", options);
}

inline Picture blankPicture(const LXRect& rect) {
  const auto w = static_cast<uint64_t>(rect.width), h = static_cast<uint64_t>(rect.height);
  return {rect, make<Bitmap>(w, h, VL::kVLFormatRGBAf, true, nullptr, w * 16)};
}

// Returns the error's text, or an empty one.
inline std::string renderInto(const Picture& p, const Ref<Context>& context, const Ref<VLImage>& image) {
  // Bitmaps begin with their top row.
  const auto turned = image->imageByApplyingTransform({1, 0, 0, -1, 0, 2 * p.rect.y + p.rect.height});
  context->frameNumber++;
  context->renderRect = p.rect;
  const auto task = image_render_to_bitmap(context, turned->_internalRepresentation(), p.rect, p.bitmap, nullptr);
  task->waitUntilCompleted();
  return task->error() == "No need to render" ? "" : task->error();  // such as outside the image's extent
}

// Renders without the intermediates of earlier renders, but with their compiled programs.
inline Picture rendered(Renderer renderer, const Ref<VLImage>& image, const LXRect& rect,
                        PixelFormat working = VL::kVLFormatRGBAh) {
  thread_local std::map<std::pair<Renderer, PixelFormat>, Ref<Context>> contexts;
  Ref<Context>& context = contexts[{renderer, working}];
  if (!context) context = plainContext(renderer, working);
  const Picture p = blankPicture(rect);
  EXPECT_EQ(image ? renderInto(p, context, image) : "no image", "");
  context->clear_caches();
  return p;
}

// The pixels that differ from the colours by more than the tolerance, and the first of them in words.
struct Differences {
  int count = 0;
  std::string first;
};
inline Differences differences(const Picture& p, const Colors& expected, float tolerance) {
  const auto same = [&](float a, float b) { return std::fabs(a - b) <= tolerance || a == b || (a != a && b != b); };
  Differences found;
  for (int y = int(p.rect.y); y < int(p.rect.y + p.rect.height); y++)
    for (int x = int(p.rect.x); x < int(p.rect.x + p.rect.width); x++) {
      const vec4 got = p.at(x, y), want = expected(x, y);
      if (same(got.x, want.x) && same(got.y, want.y) && same(got.z, want.z) && same(got.w, want.w)) continue;
      if (!found.count++)
        found.first = bwFormat("(%d, %d) is %g %g %g %g, not %g %g %g %g", x, y, got.x, got.y, got.z, got.w, want.x,
                               want.y, want.z, want.w);
    }
  return found;
}

// The tolerance between the two renderers: one 8-bit step.
inline constexpr float kRendererStep = 1.f / 255;
inline Differences differences(const Picture& p, const Picture& other, float tolerance = kRendererStep) {
  return differences(p, [&](int x, int y) { return other.at(x, y); }, tolerance);
}

// Renders on the GPU, for tests that examine the pixels themselves. The software renderer must agree.
inline Picture rendered(const Ref<VLImage>& image, const LXRect& rect) {
  Picture p = rendered(Renderer::GPU, image, rect);
  const Differences d = differences(p, rendered(Renderer::Software, image, rect));
  EXPECT_EQ(d.count, 0) << "on the GPU " << d.first << " as in software";
  return p;
}

inline void expectPicture(const Ref<VLImage>& image, const LXRect& rect, const Colors& expected,
                          float tolerance = 2e-3f) {
  for (const Renderer renderer : kRenderers) {
    const Differences d = differences(rendered(renderer, image, rect), expected, tolerance);
    EXPECT_EQ(d.count, 0) << "of " << rect.width * rect.height << " pixels; " << nameOf(renderer) << " " << d.first;
  }
}

// Returns an image with these colours, at the origin.
inline Ref<VLImage> picture(int width, int height, const Colors& colors) {
  return VLImage::withImageProvider(
      [=](void* memory, size_t rowBytes, size_t x, size_t y, size_t w, size_t h) {
        for (size_t r = 0; r < h; r++)
          for (size_t c = 0; c < w; c++)
            reinterpret_cast<vec4*>(static_cast<uint8_t*>(memory) + r * rowBytes)[c] =
                colors(int(x + c), height - 1 - int(y + r));
      },
      static_cast<size_t>(width), static_cast<size_t>(height), ::kVLFormatRGBAf, nullptr);
}

// Soft colours, half of them half transparent, that differ from each of their neighbours.
inline vec4 testColor(int x, int y) {
  const float a = (x / 8 + y / 8) % 2 ? 1.0f : 0.5f;
  return vec4{float((x * 5) % 64) / 80, float((y * 7) % 64) / 100, float((x + 3 * y) % 50) / 64, 1} * a;
}
inline Ref<VLImage> testPicture(int width = 64, int height = 48) { return picture(width, height, testColor); }

}  // namespace VL
