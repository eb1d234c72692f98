/*
 * Renders images into the very memory they are read from and expects the pixels that a render into
 * separate memory gives. Bitmaps and surfaces go through expectSameInPlace, which is called for
 * many formats, sizes and recipes on each renderer of the parameterised suite. Textures have a
 * test of their own that makes both renders and compares them directly, with and without a command
 * buffer of the application.
 */
#include "support/own-memory.h"

#include "Quarn/Command.h"
#include "support/renderers.h"

namespace {

using namespace own_memory;

using RendersInPlace = OnBothRenderers;
VL_ON_BOTH_RENDERERS(RendersInPlace);

// Pictures are skipped before anything is rendered and don't count. The lower bound keeps the test
// from passing when nearly all combinations were left out.
TEST_P(RendersInPlace, WorkInEveryFormat) {
  const int count = formats::forEachFormat([&](Kind kind, VL::PixelFormat format) {
    return kind != Kind::Picture && expectSameInPlace(context, kind, format, 38, 20, {"mirrored"});
  });
  EXPECT_GT(count, 100);
}

TEST_P(RendersInPlace, WorkForEveryRecipe) {
  for (const Kind kind : {Kind::Bitmap, Kind::Surface}) expectSameInPlace(context, kind, VL::kVLFormatBGRA8, 60, 40);
}

TEST_P(RendersInPlace, WorkInTiles) {
  // The tiny memory limit, together with 700 x 500 pixels, is meant to force tiles, so the suite's
  // own context isn't used.
  const auto limited = newContext({{kVLContextMemoryLimit, 1}});
  for (const Kind kind : {Kind::Bitmap, Kind::Surface})
    expectSameInPlace(limited, kind, VL::kVLFormatBGRA8, 700, 500, {"inverted", "upside down", "blurred"});
}

// The image may begin anywhere in the memory, in the row in which another one ends.
TEST_P(RendersInPlace, WorkForPartsOfABitmap) {
  constexpr size_t kPixel = 4;
  const size_t row = Pixels(60, 1, kVLFormatBGRA8, 16).rowBytes;
  // The part fits at each offset: in the second case it ends at column 5 + 50 = 55 of 60 and row 3
  // + 30 = 33 of 40.
  for (const size_t first : {row, 3 * row + 5 * kPixel, 7 * kPixel})
    expectSameInPlace(context, Kind::Bitmap, VL::kVLFormatBGRA8, 60, 40, {}, Part{50, 30, first});
}

// Longer than any texture, so no surface has this size.
TEST_P(RendersInPlace, WorkForLongStrips) {
  expectSameInPlace(context, Kind::Bitmap, VL::kVLFormatBGRA8, 34000, 6, {"mirrored", "moved"});
}

// Also within the application's command buffer.
TEST(TexturesInPlace, CanBeTheirOwnDestination) {
  constexpr size_t kWidth = 60, kHeight = 40;
  const auto device = QRNCreateSystemDefaultDevice();
  const auto queue = device->newCommandQueue();
  const auto context = VLContext::contextWithQRNCommandQueue(queue, {});
  QRNTextureDescriptor d;
  d.pixelFormat = QRNPixelFormatRGBA8Unorm, d.width = kWidth, d.height = kHeight;
  d.usage = QRNTextureUsageShaderRead | QRNTextureUsageShaderWrite;
  // Each call must give the same noise, or the results of two textures couldn't be compared.
  const auto texture = [&] {
    const Memory noise(Kind::Bitmap, VL::kVLFormatRGBA8, kWidth, kHeight);
    const auto made = device->newTextureWithDescriptor(d);
    made->replaceRegion({{}, {kWidth, kHeight, 1}}, noise.planes[0].base, noise.planes[0].rowBytes);
    return made;
  };
  const auto pixels = [&](const Ref<QRNTexture>& t) {
    std::vector<uint8_t> bytes(4 * kWidth * kHeight);
    t->getBytes(bytes.data(), 4 * kWidth, {{}, {kWidth, kHeight, 1}});
    return bytes;
  };
  for (const bool inBuffer : {false, true})
    for (const auto& recipe : kRecipes) {
      SCOPED_TRACE(recipe.name);
      const auto own = texture(), source = texture(), other = texture();
      // The first pass makes the reference from separate textures, the second overwrites its own
      // source.
      for (const auto& [from, to] : {std::pair{source, other}, {own, own}}) {
        const auto buffer = inBuffer ? queue->commandBuffer() : nullptr;
        const auto image = recipe.of(VLImage::imageWithQRNTexture(from, nullptr));
        const auto task = context->startTaskToRender(image, VLRenderDestination::withQRNTexture(to, buffer));
        ASSERT_TRUE(task);
        // The render is only recorded in the buffer, so waiting before the commit would never end.
        if (buffer) buffer->commit();
        task->waitUntilCompleted();
      }
      EXPECT_EQ(pixels(own), pixels(other));
    }
}

}  // namespace
