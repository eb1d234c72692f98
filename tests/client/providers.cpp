// Images whose pixels an application provides: which tiles it is asked for, and how often.
#include <atomic>
#include <cstring>
#include <set>
#include <stdexcept>

#include "client.h"
#include "support/log-capture.h"

namespace {

using Tile = std::array<size_t, 4>;  // x, y from the top, width, height

// Red is a pixel's column divided by 100, green its row divided by 100.
struct Provider : VLImageProvider {
  // Records the request and then fills the tile. The colour depends on the position in the whole
  // image, so a tile that lands in the wrong place shows.
  void provideImageData(void* memory, size_t rowBytes, size_t x, size_t y, size_t width, size_t height,
                        const Ref<BWObject>& userInfo) override {
    asked.insert({x, y, width, height});
    given = userInfo;
    // Rows are rowBytes apart, which may be more than 4 * width. The values wrap at 256, which
    // matters for images more than 25600 pixels wide or high.
    for (size_t r = 0; r < height; r++)
      for (size_t c = 0; c < width; c++)
        reinterpret_cast<Pixel*>(static_cast<uint8_t*>(memory) + r * rowBytes)[c] = {
            static_cast<uint8_t>((x + c) / 100), static_cast<uint8_t>((y + r) / 100), 0, 255};
  }
  bool providesImageTexture() const override { return hasTexture; }

  bool hasTexture = false;
  // A multiset keeps repeated requests, so a tile that was asked for twice makes a comparison
  // fail.
  std::multiset<Tile> asked;
  Ref<BWObject> given;
};

TEST(Providers, AreAskedOnlyForTheTilesThatARenderNeeds) {
  // Rectangles count y from the bottom, tiles from the top. In the first case y from 2710 to 2760
  // of 3000 is row 240 to 290, so the tile begins at 200. Null, or 0 for one side, gives tiles of
  // 512; at the right and lower edge they are cut to 416 by 440. In a list of widths the last one
  // repeats: 30 and 200 put borders at 30, 230 and 430.
  const struct {
    Ref<BWDictionary> options;
    LXRect rect;
    std::multiset<Tile> tiles;
  } cases[] = {
      {{{kVLImageProviderTileSize, 100}}, {1210, 2710, 50, 50}, {{1200, 200, 100, 100}}},
      {{{kVLImageProviderTileSize, 100}}, {1250, 2710, 100, 50}, {{1200, 200, 100, 100}, {1300, 200, 100, 100}}},
      {{{kVLImageProviderTileSize, BWNull::null()}}, {3900, 10, 20, 20}, {{3584, 2560, 416, 440}}},
      {{{kVLImageProviderTileSize, BWArray::of(0, 64)}}, {600, 2950, 20, 20}, {{512, 0, 512, 64}}},
      {{{kVLImageProviderTileWidthArray, BWArray::of(30, 200)}, {kVLImageProviderTileHeightArray, BWArray::of(70)}},
       {250, 2900, 20, 20},
       {{230, 70, 200, 70}}},
  };
  for (const auto& context : contexts())
    for (const auto& c : cases) {
      SCOPED_TRACE(context->description() + c.options->description());
      const auto provider = make<Provider>();
      const auto image = VLImage::imageWithImageProvider(provider, 4000, 3000, kVLFormatRGBA8, sRGB(), c.options);
      // Creating the image must not ask for pixels; the provider may be slow.
      EXPECT_TRUE(provider->asked.empty());
      // The second round must get its pixels without another request, so the recorded tiles stay
      // the same.
      for (int again = 0; again < 2; again++) {
        // The last pixel is at the lower right. Its row from the top is 2999 - y, so in the first
        // case it is column 1259 and row 289, which gives 12 and 2.
        const Pixel corner = pixelsOf(image, c.rect, context).back();
        EXPECT_EQ(corner[0], static_cast<int>(c.rect.x + c.rect.width - 1) / 100);
        EXPECT_EQ(corner[1], static_cast<int>(2999 - c.rect.y) / 100);
        EXPECT_EQ(provider->asked, c.tiles);
      }
    }
}

// A list of all tiles wouldn't fit into the memory.
TEST(Providers, MayHaveBillionsOfTiles) {
  // With tiles of 256 this makes 65536 in each direction, about 4.3 billion altogether.
  constexpr size_t kSide = 1 << 24;
  for (const auto& context : contexts()) {
    const auto provider = make<Provider>();
    const auto world = VLImage::imageWithImageProvider(provider, kSide, kSide, kVLFormatRGBA8, sRGB(),
                                                       {{kVLImageProviderTileSize, 256}});
    const LXRect part{kSide - 300, 520, 20, 20};
    // The values wrap as in the provider: 167769 becomes 89 and 167766 becomes 86. The rectangle's
    // upper edge is at y = 540, which is why 540 is subtracted and not 520.
    const Pixel want{static_cast<uint8_t>((kSide - 300) / 100), static_cast<uint8_t>((kSide - 540) / 100), 0, 255};
    EXPECT_EQ(pixelsOf(world, part, context)[0], want);
    EXPECT_EQ(provider->asked, (std::multiset<Tile>{{kSide - 512, kSide - 768, 256, 256}}));
  }
}

TEST(Providers, AreNotAskedAgainForAnotherPartOfATile) {
  // Without options the small image is a single tile, so the same must hold there.
  for (const Ref<BWDictionary>& options : {BWDictionary::of({{kVLImageProviderTileSize, 100}}), Ref<BWDictionary>()}) {
    const auto provider = make<Provider>();
    const auto image = VLImage::imageWithImageProvider(provider, 400, 300, kVLFormatRGBA8, sRGB(), options);
    pixelsOf(image, {110, 110, 20, 20});
    // Seen from the top, the two parts are rows 170 to 190 and 120 to 150. Both lie in the tile
    // that begins at 100, 100, and the second contains pixels that the first render didn't need.
    EXPECT_EQ(pixelsOf(image, {150, 150, 30, 30})[0], (Pixel{1, 1, 0, 255}));
    EXPECT_EQ(provider->asked.size(), 1u);
  }
}

// This must hold for many tiles, and for every order of the rendered parts.
TEST(Providers, AreAskedOnceForEachTile) {
  constexpr size_t kSide = 600;
  // The value changes every three pixels in both directions, so a tile that is shifted or
  // exchanged gives many wrong pixels.
  const auto value = [](size_t x, size_t y) { return static_cast<uint8_t>(x / 3 + 7 * (y / 3)); };
  const LXRect all{0, 0, kSide, kSide}, most{7, 9, 580, 570}, some{30, 250, 333, 100};
  // 600 / 20 = 30 tiles in each direction make 900. Without a tile size there is one.
  const struct {
    Ref<BWDictionary> options;
    size_t tiles;
  } cases[] = {{{{kVLImageProviderTileSize, 20}}, 900}, {nullptr, 1}};
  for (const auto& context : contexts())
    for (const auto& c : cases)
      for (const auto& order : {std::array{all, most, some}, {some, all, most}, {most, some, all}}) {
        SCOPED_TRACE(context->description() + std::to_string(c.tiles));
        // The counter is atomic because tiles may be requested from several threads.
        std::atomic<size_t> asked = 0;
        const auto write = [&](void* memory, size_t rowBytes, size_t x, size_t y, size_t width, size_t height) {
          asked++;
          std::memset(memory, 255, rowBytes * height);  // all bytes of the rows may be written
          for (size_t i = 0; i < width * height; i++)
            static_cast<uint8_t*>(memory)[i / width * rowBytes + i % width * 4] = value(x + i % width, y + i / width);
        };
        const auto image = VLImage::withImageProvider(write, kSide, kSide, kVLFormatRGBA8, sRGB(), c.options);
        for (const LXRect& r : order) {
          const std::vector<Pixel> pixels = pixelsOf(image, r, context);
          // Converts the rectangle's upper edge, y + height from the bottom, to the row where its
          // pixels begin.
          const auto width = static_cast<size_t>(r.width), top = kSide - static_cast<size_t>(r.y + r.height);
          size_t wrong = 0;
          for (size_t i = 0; i < pixels.size(); i++)
            wrong += pixels[i][0] != value(static_cast<size_t>(r.x) + i % width, top + i / width);
          EXPECT_EQ(wrong, 0u);
        }
        // One of the three rectangles is the whole image, so in any order each tile is needed, and
        // a greater count means repeated requests.
        EXPECT_EQ(asked, c.tiles);
      }
}

// The provider of an LXImage may decode a file for each call.
TEST(Providers, OfALargeImageAreAskedOnceForAllOfItAndItsParts) {
  constexpr size_t kWide = 2100, kHigh = 1100;
  std::vector<Pixel> stored(kWide * kHigh);
  // The divisors keep the values below 256, so no two distant places look the same because of a
  // wrap.
  for (size_t i = 0; i < stored.size(); i++)
    stored[i] = {static_cast<uint8_t>(i % kWide / 9), static_cast<uint8_t>(i / kWide / 5), 7, 255};
  int asked = 0;
  const auto block = [&](LXImageProvider&, const LXRect& r, const Ref<BWDictionary>&) {
    asked++;
    // Here r.y counts from the top, as the rows in the vector do. The block lies within the full
    // rows, so its row length stays 4 * kWide.
    const Pixel* first = &stored[static_cast<size_t>(r.y) * kWide + static_cast<size_t>(r.x)];
    // The release function does nothing, since the vector owns the pixels and outlives the image.
    return make<LXImageBlockSet>(r, std::vector{make<LXImageBlock>(r, first->data(), 4 * kWide, [] {})});
  };
  const auto picture = LXImageCreateWithImageProvider(
      LXImageProviderCreate({kWide, kHigh}, LXImageComponentType::Integer8, sRGB(), {.copyImageBlockSet = block},
                            {{kLXImageProviderAlphaIsOne, true}}));
  // Caching is put off so that the request comes from rendering, and the count covers the whole
  // image as well as its parts.
  const auto image = VLImage::imageWithLXImage(picture, {{kVLImageCacheImmediately, false}});
  EXPECT_TRUE(pixelsOf(image, {0, 0, kWide, kHigh}) == stored);
  for (const LXRect& r : {LXRect{1000, 60, 50, 40}, {1, 2, 2000, 1000}}) {
    const std::vector<Pixel> part = pixelsOf(image, r);
    const auto at = [&](double x, double y) {
      // Turns a place in the rendered part into one in the stored rows. For the first part the
      // upper row is 1100 - 60 - 40 = 1000.
      return stored[static_cast<size_t>(kHigh - r.y - r.height + y) * kWide + static_cast<size_t>(r.x + x)];
    };
    EXPECT_EQ(part.front(), at(0, 0));
    EXPECT_EQ(part.back(), at(r.width - 1, r.height - 1));
  }
  EXPECT_EQ(asked, 1);
}

// Downscaling must average the same pixels as without tiles, whatever the transform.
TEST(Providers, AreReadTileByTileForDownscaling) {
  // 1126 and 843 aren't multiples of 200, so the outer tiles are partial: 6 across and 5 down.
  constexpr size_t kWide = 1126, kHigh = 843, kTile = 200, kTiles = 6 * 5;
  // The cases are a plain reduction, different scales for the two axes, a mirrored image that is
  // moved back into view, and a rotation. The number before the transform is the alpha of every
  // other band of rows.
  const struct {
    VLFormat format;
    int clear;
    LXAffineTransform transform;
  } cases[] = {{kVLFormatRGBA8, 255, {0.05, 0, 0, 0.05, 0.3, 0}},
               {kVLFormatBGRA8, 100, {0.11, 0, 0, 0.07, 0, 0.6}},
               {kVLFormatRGBA8, 100, {-0.05, 0, 0, 0.05, 57, 0}},
               {kVLFormatRGBA8, 255, {0.03, 0.12, -0.12, 0.03, 90, 10}}};
  for (const auto& c : cases) {
    size_t asked = 0;
    const auto write = [&](void* memory, size_t rowBytes, size_t x, size_t y, size_t width, size_t height) {
      asked++;
      for (size_t row = 0; row < height; row++)
        for (size_t column = 0; column < width; column++) {
          // Lines, because the average of their light differs from the average of their sRGB values.
          const size_t left = x + column, top = y + row;
          // The bands are 64 rows high and tiles 200, so a change of alpha and a border between
          // tiles fall on different rows.
          const int alpha = top / 64 % 2 ? c.clear : 255;
          // The format is premultiplied, so colours shrink with alpha: 250 with alpha 100 is
          // stored as 98.
          const auto value = [&](size_t v) { return static_cast<uint8_t>(static_cast<int>(v) * alpha / 255); };
          reinterpret_cast<Pixel*>(static_cast<uint8_t*>(memory) + row * rowBytes)[column] = {
              value(left / 3 % 5 ? 255 : 0), value(left / 9), value(top % 7 < 2 ? top / 10 : 250),
              static_cast<uint8_t>(alpha)};
        }
    };
    const auto seen = [&](const Ref<BWDictionary>& options) {
      const auto picture = VLImage::withImageProvider(write, kWide, kHigh, c.format, sRGB(), options);
      // The rectangle begins outside of the image, so the soft edges are compared too.
      return pixelsOf(picture->imageByApplyingTransform(c.transform), {-10, -5, 150, 170});
    };
    const auto inTiles = seen({{kVLImageProviderTileSize, kTile}});
    // This must come before the render without tiles, which uses the same counter.
    EXPECT_EQ(asked, kTiles);
    const auto whole = seen(nullptr);
    int worst = 0;
    for (size_t i = 0; i < whole.size(); i++) worst = std::max(worst, distance(inTiles[i], whole[i]));
    // One step is allowed for rounding. A visible seam between tiles would be greater.
    EXPECT_LE(worst, 1);
  }
}

// The provider of a map may write nothing where the map is empty.
TEST(Providers, LeaveUnwrittenPixelsTransparent) {
  constexpr size_t kTile = 50;
  // The tiles form a chessboard, so each empty one lies beside written ones and pixels that leak
  // over a border are noticed.
  const auto isThere = [](size_t x, size_t y) { return (x / kTile + y / kTile) % 2 == 0; };
  const auto write = [&](void* memory, size_t rowBytes, size_t x, size_t y, size_t, size_t height) {
    // For an empty tile the memory is left as it was given, so the image is transparent there only
    // if the memory was cleared before the call.
    if (isThere(x, y)) std::memset(memory, 255, rowBytes * height);
  };
  for (const auto& context : contexts())
    for (int again = 0; again < 3; again++) {
      const auto map =
          VLImage::withImageProvider(write, 200, 200, kVLFormatRGBA8, sRGB(), {{kVLImageProviderTileSize, kTile}});
      const auto pixels = pixelsOf(map, {0, 0, 200, 200}, context);
      // The step of 25 takes 8 pixels from each row, two per tile, which is enough to see each
      // tile in all its rows.
      for (size_t i = 0; i < pixels.size(); i += 25) ASSERT_EQ(pixels[i][3], isThere(i % 200, i / 200) ? 255 : 0) << i;
    }
}

TEST(Providers, OfMapsLargerThanTheCacheAreAskedOnceForAllViews) {
  std::atomic<size_t> asked = 0;
  const auto write = [&](void* memory, size_t rowBytes, size_t, size_t, size_t, size_t height) {
    asked++;
    std::memset(memory, 255, rowBytes * height);
  };
  // The pixels would take 9000 * 8200 * 4 bytes, about 295 MB. Scaled by 0.05 the map is 450 by
  // 410.
  const auto map =
      VLImage::withImageProvider(write, 9000, 8200, kVLFormatRGBA8, sRGB(), {{kVLImageProviderTileSize, 512}})
          ->imageByApplyingTransform({0.05, 0, 0, 0.05, 0, 0});
  pixelsOf(map, {0, 0, 450, 410});
  // 9000 / 512 and 8200 / 512 are rounded up to 18 and 17, so the first view reads each tile once.
  EXPECT_EQ(asked, 18u * 17u);
  // The second view is at 0.2 of the full size, finer than the first, and must still be made
  // without new requests.
  EXPECT_EQ(pixelsOf(map->imageByApplyingTransform({4, 0, 0, 4, 0, 0}), {20, 30, 300, 200})[0],
            (Pixel{255, 255, 255, 255}));
  EXPECT_EQ(asked, 18u * 17u);
}

TEST(Providers, OfTheLargestMapsCanBeDownscaled) {
  // The map has 32768 tiles in each direction, so a render that touches more than a small part
  // wouldn't end in a reasonable time.
  constexpr size_t kSide = 16'777'216, kTile = 512;
  std::atomic<size_t> asked = 0;
  const auto write = [&](void* memory, size_t rowBytes, size_t x, size_t, size_t, size_t height) {
    asked++;
    // The left half is white and the right half transparent, so the border in the middle shows
    // whether the right tiles were read.
    std::memset(memory, x < kSide / 2 ? 255 : 0, rowBytes * height);
  };
  // Scales by 1/8 and moves the centre of the map to the origin, where the view below crosses the
  // border.
  const auto map =
      VLImage::withImageProvider(write, kSide, kSide, kVLFormatRGBA8, sRGB(), {{kVLImageProviderTileSize, kTile}})
          ->imageByApplyingTransform({0.125, 0, 0, 0.125, -0.125 * kSide / 2, -0.125 * kSide / 2});
  const auto pixels = pixelsOf(map, {-10, 20, 20, 1});
  EXPECT_EQ(pixels[0][3], 255);
  EXPECT_EQ(pixels[19][3], 0);
  // The view covers about 160 by 8 pixels of the map, so few tiles are needed; the limit leaves
  // room for reading around them.
  EXPECT_LT(asked, 500u);
}

TEST(Providers, OfATileLargerThanMemoryLogWhichOptionHelps) {
  // The provider must not be called, because no memory could hold what it would have to fill.
  const auto write = [](void*, size_t, size_t, size_t, size_t, size_t) { FAIL(); };
  // Without a tile size the map is one tile of 2 to the power of 48 pixels, with four bytes each.
  const auto map = VLImage::withImageProvider(write, 16'777'216, 16'777'216, kVLFormatRGBA8, sRGB());
  for (const auto& context : contexts()) {
    // A new capture for each context makes sure that each of them logs the hint itself.
    const LogCapture log;
    pixelsOf(map, {0, 0, 10, 10}, context);
    EXPECT_TRUE(log.has("kVLImageProviderTileSize")) << log.text();
  }
}

TEST(Providers, WithTexturesAreAskedByEachRender) {
  for (const auto& context : contexts()) {
    const auto provider = make<Provider>();
    provider->hasTexture = true;
    // The width of 10.5 is not whole; the provider is asked for 10 columns.
    const auto image = VLImage::imageWithImageProvider(provider, "for you", {10.5, 200}, kVLFormatRGBA8, false, sRGB());
    // Green is the row divided by 100. Row 150 gives 1, but if the image were flipped, y = 150
    // would be row 49 and give 0.
    for (int i = 0; i < 2; i++) EXPECT_EQ(pixelsOf(image, {0, 150, 1, 1}, context)[0][1], 1) << "not flipped";
    // The tile appears twice because the content of a texture may change between renders, so it
    // isn't kept as other tiles are.
    EXPECT_EQ(provider->asked, (std::multiset<Tile>{{0, 0, 10, 200}, {0, 0, 10, 200}}));
    EXPECT_EQ(as<BWString>(provider->given)->str(), "for you");
  }
}

TEST(Providers, ThatThrowFailTheirRenderAndAreAskedAgain) {
  enum Kind { Whole, Tiled, OfLXImage };
  for (const auto& context : contexts())
    for (const Kind kind : {Whole, Tiled, OfLXImage})
      for (const char* filter : {"", "VLColorInvert", "VLGaussianBlur"}) {
        int calls = 0;
        const auto answer = [&](void* memory, size_t bytes) {
          // Fails once: at the first call, or for tiles at the third of six, when some have
          // already been delivered. The counter goes on, so later calls succeed.
          if (++calls == (kind == Tiled ? 3 : 1)) throw std::runtime_error("nobody answers");
          std::memset(memory, 255, bytes);
          return bytes;
        };
        const auto byBlock = [&](void* memory, size_t rowBytes, size_t, size_t, size_t, size_t height) {
          answer(memory, rowBytes * height);
        };
        LXDataProviderCallbacks byBytes;
        // This provider hands out bytes at a position instead of tiles, so the exception has to
        // pass through another path.
        byBytes.getBytesAtPosition = [&](void* memory, size_t, size_t count) { return answer(memory, count); };
        auto image = kind == OfLXImage
                         ? VLImage::imageWithLXImage(LXImageCreate({.width = 300,
                                                                    .height = 200,
                                                                    .bytesPerRow = 1200,
                                                                    .colorSpace = sRGB(),
                                                                    .bitmapInfo = kLXImageAlphaPremultipliedLast},
                                                                   LXDataProviderCreateDirect(240000, byBytes)))
                         : VLImage::withImageProvider(
                               byBlock, 300, 200, kVLFormatRGBA8, sRGB(),
                               kind == Tiled ? BWDictionary::of({{kVLImageProviderTileSize, 100}}) : nullptr);
        // A filter puts further steps between the provider and the result, and the error must get
        // through these too.
        if (*filter) image = image->imageByApplyingFilter(filter);
        std::vector<Pixel> pixels(300 * 200);
        const auto destination = VLRenderDestination::withBitmapData(pixels.data(), 300, 200, 1200, kVLFormatRGBA8);
        Ref<BWError> error;
        // The failure must be reported when the task is started, by a null task and an error with
        // the text of the exception.
        EXPECT_FALSE(context->startTaskToRender(image, destination, &error));
        EXPECT_NE(error->localizedDescription().find("nobody answers"), std::string::npos) << kind << filter;
        // The same image is rendered again. This would fail if the error or an unfinished tile had
        // been kept.
        EXPECT_TRUE(context->startTaskToRender(image, destination)->waitUntilCompleted());
        // The pixel is well inside the image, where the blur doesn't mix in the transparent
        // surroundings.
        EXPECT_EQ(pixels[150 * 300 + 150][3], 255) << kind << filter;
      }
}

// Two neighbouring pixels share their chroma. So no tile may end between them, whatever the requested tile size.
TEST(Providers, DeliverInterleavedChromaInTiles) {
  const auto image = [](const Ref<BWDictionary>& options) {
    const auto write = [](void* memory, size_t rowBytes, size_t x, size_t y, size_t width, size_t height) {
      for (size_t r = 0; r < height; r++)
        for (size_t c = 0; c < width; c++) {
          auto* pixel = static_cast<uint8_t*>(memory) + r * rowBytes + 2 * c;
          // The column in the whole image, not in the tile, decides which of the two chroma values
          // is written. A tile that began at an odd column would therefore split a pair.
          pixel[0] = static_cast<uint8_t>((x + c) % 2 ? 90 + (x + c) / 16 : 100 + (y + r) / 8);
          pixel[1] = static_cast<uint8_t>(40 + (x + c) / 4 + (y + r) / 8);
        }
    };
    // The odd width of 641 leaves the last pixel without a partner, which is a case of its own.
    return VLImage::withImageProvider(write, 641, 480, kVLFormatCbYCrY8, sRGB(), options);
  };
  // The second part begins at the odd column 31, and 33 is an odd tile size, so both cut through
  // pairs unless the borders are adjusted. The image without tiles is the reference.
  for (const auto& context : contexts())
    for (const LXRect& part : {LXRect{0, 0, 641, 480}, LXRect{31, 7, 120, 25}})
      for (const Ref<BWObject>& size : {Ref<BWObject>(BWNumber::box(100)), Ref<BWObject>(BWNumber::box(33))})
        EXPECT_TRUE(pixelsOf(image({{kVLImageProviderTileSize, size}}), part, context) ==
                    pixelsOf(image(nullptr), part, context))
            << size->description() << " " << part.x;
}

TEST(Providers, HaveOptionsOfTheirOwn) {
  const LogCapture log;
  const auto with = [](const Ref<BWDictionary>& options) {
    return VLImage::imageWithImageProvider(make<Provider>(), 30, 20, kVLFormatRGBA8, nullptr, options);
  };
  const Ref<BWDictionary> properties = {{kLXImagePropertyOrientation, 6}};
  // Orientation 6 would exchange width and height. For a provider it is kept as a property but not
  // applied, so the extent stays 30 by 20.
  const auto unturned = with({{kVLImageProperties, properties}, {kVLImageApplyOrientationProperty, true}});
  EXPECT_EQ(unturned->extent(), (LXRect{0, 0, 30, 20}));
  EXPECT_TRUE(unturned->properties()->isEqual(*properties));
  // When both edge options are given, clamping takes effect and nothing is logged; repeating alone
  // is reported below.
  EXPECT_TRUE(LXRectIsInfinite(with({{kVLImageClampToEdge, 1}, {kVLImageEdgeRepeat, 1}})->extent()));
  // This has to come before the calls that log something.
  EXPECT_EQ(log.text(), "");
  // The unsupported option costs a message but not the image.
  EXPECT_TRUE(with({{kVLImageEdgeRepeat, 1}}));
  EXPECT_TRUE(log.has("VLImage kVLImageEdgeRepeat not supported."));
  // Without a provider there is no image, and the log tells why.
  EXPECT_FALSE(VLImage::imageWithImageProvider(nullptr, 30, 20, kVLFormatRGBA8, nullptr));
  EXPECT_TRUE(log.has("provider does not implement provideImageData"));
}

}  // namespace
