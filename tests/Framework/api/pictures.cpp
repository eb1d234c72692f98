// Renders whole images through the public interface, and compares them with simple loops in double precision.
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <bit>
#include <cmath>
#include <cstring>
#include <fstream>
#include <thread>

#include "Basework/Null.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "support/log-capture.h"
#include "support/pixels.h"
#include "support/software-context.h"

namespace {

// Null takes the place of a colour space for images and, in one test, for the context's working
// space, so the expected values are computed from the samples without any colour conversion.
const Any asTheyAre = Ref<BWObject>(BWNull::null());  // in place of a colour space

// For finite values only: exponent 31 would be read as one more power of two. 0x3C00 has exponent
// 15 and fraction 0, which gives 1. Exponent 0 has no implied leading 1, so 0x0001 gives 1/1024 *
// 2^-14 = 2^-24.
double halfToDouble(uint16_t h) {
  const int exponent = h >> 10 & 31;
  const double fraction = (h & 1023) / 1024.0;
  return (h >> 15 ? -1 : 1) * (exponent ? std::ldexp(1 + fraction, exponent - 15) : std::ldexp(fraction, -14));
}

// The channels of a format, as letters in the order of memory. X and missing channels read as 1.
struct Stored {
  VLFormat format;
  // The length is also the number of samples per pixel, which valueAt uses to find a pixel. Gray
  // formats must begin with L, because the test recognises them by that letter.
  const char* channels;
  enum Sample { Byte, Word, Half, Float, Ten } sample;

  // Returns sample i of a pixel, with whole numbers scaled so that their maximum is 1. The index
  // follows the letters in channels, so it must be less than their number.
  double valueAt(const Pixels& p, size_t x, size_t y, size_t i) const {
    const size_t count = std::strlen(channels);
    switch (sample) {
      case Byte: return *(p.at<uint8_t>(x, y, count) + i) / 255.0;
      case Word: return *(p.at<uint16_t>(x, y, count) + i) / 65535.0;
      case Half: return halfToDouble(*(p.at<uint16_t>(x, y, count) + i));
      case Float: return *(p.at<float>(x, y, count) + i);
      // All three samples share one 32-bit word: i = 0 is in bits 20 to 29, i = 1 in bits 10 to 19
      // and i = 2 in bits 0 to 9. The mask drops the two highest bits.
      case Ten: return (*p.at<uint32_t>(x, y, 1) >> (20 - 10 * i) & 1023) / 1023.0;
    }
    return 0;
  }
  // The tolerance for a stored value. 1/2048 is the distance between neighbouring half floats from
  // 0.5 to 1. Words and floats get it too, although they could store finer steps.
  double step() const { return sample == Byte ? 1 / 255.0 : sample == Ten ? 1 / 1023.0 : 1 / 2048.0; }
};
// A format is tested only if it has a row here.
constexpr Stored kStored[] = {
    {kVLFormatRGBA8, "RGBA", Stored::Byte},  {kVLFormatBGRA8, "BGRA", Stored::Byte},
    {kVLFormatARGB8, "ARGB", Stored::Byte},  {kVLFormatABGR8, "ABGR", Stored::Byte},
    {kVLFormatRGBX8, "RGBX", Stored::Byte},  {kVLFormatXRGB8, "XRGB", Stored::Byte},
    {kVLFormatBGRX8, "BGRX", Stored::Byte},  {kVLFormatXBGR8, "XBGR", Stored::Byte},
    {kVLFormatRGB8, "RGB", Stored::Byte},    {kVLFormatR8, "R", Stored::Byte},
    {kVLFormatRG8, "RG", Stored::Byte},      {kVLFormatA8, "A", Stored::Byte},
    {kVLFormatRGBA16, "RGBA", Stored::Word}, {kVLFormatARGB16, "ARGB", Stored::Word},
    {kVLFormatRGBX16, "RGBX", Stored::Word}, {kVLFormatRGB16, "RGB", Stored::Word},
    {kVLFormatR16, "R", Stored::Word},       {kVLFormatRG16, "RG", Stored::Word},
    {kVLFormatA16, "A", Stored::Word},       {kVLFormatRGBAh, "RGBA", Stored::Half},
    {kVLFormatRGBXh, "RGBX", Stored::Half},  {kVLFormatRGBh, "RGB", Stored::Half},
    {kVLFormatRh, "R", Stored::Half},        {kVLFormatRGh, "RG", Stored::Half},
    {kVLFormatAh, "A", Stored::Half},        {kVLFormatRGBAf, "RGBA", Stored::Float},
    {kVLFormatARGBf, "ARGB", Stored::Float}, {kVLFormatRGBXf, "RGBX", Stored::Float},
    {kVLFormatRGBf, "RGB", Stored::Float},   {kVLFormatRf, "R", Stored::Float},
    {kVLFormatRGf, "RG", Stored::Float},     {kVLFormatAf, "A", Stored::Float},
    {kVLFormatRGB10, "RGB", Stored::Ten},    {kVLFormatL8, "L", Stored::Byte},
    {kVLFormatLA8, "LA", Stored::Byte},      {kVLFormatL16, "L", Stored::Word},
    {kVLFormatLA16, "LA", Stored::Word},     {kVLFormatLh, "L", Stored::Half},
    {kVLFormatLf, "L", Stored::Float},
};

// Premultiplied; gray where the format is.
RGBA colorAt(size_t x, size_t y, bool gray) {
  // Alpha takes the five values from 0.25 to 1 and is never 0, because the test divides by it. All
  // colours are at most alpha, as premultiplied ones must be. At (1, 1), alpha is 0.4375 and v is
  // 20/31.
  const double a = 0.25 + 0.75 * double(x % 5) / 4, v = double((x * 7 + y * 13) % 32) / 31;
  return gray ? RGBA{v * a, v * a, v * a, a} : RGBA{v * a, (1 - v) * a, double(y % 8) / 7 * a, a};
}

TEST(Images, CanBeStoredInEveryFormat) {
  // With three bytes per pixel, 37 pixels take 111 bytes, which is no multiple of four. The width
  // also covers all five alphas of colorAt.
  constexpr size_t kWidth = 37, kHeight = 19;
  for (const bool premultiplied : {true, false}) {
    const auto context = VLContext::contextWithOptions({{kVLContextOutputPremultiplied, premultiplied}});
    for (const Stored& s : kStored) {
      const bool gray = s.channels[0] == 'L';
      // The source is premultiplied in both passes. Only the context's output option changes, so
      // the second pass checks the division by alpha on the way out.
      const auto image = floatPixels(kWidth, kHeight, [&](size_t x, size_t y) {
                           return colorAt(x, y, gray);
                         }).image({{kVLImageColorSpace, asTheyAre}});
      Pixels p(kWidth, kHeight, s.format);
      p.render(context, image);
      int wrong = 0;
      for (size_t y = 0; y < kHeight; ++y)
        for (size_t x = 0; x < kWidth; ++x)
          for (size_t i = 0; s.channels[i]; ++i) {
            const RGBA c = colorAt(x, y, gray);
            const double alpha = c[3], scale = premultiplied ? 1 : 1 / alpha;
            const char* place = std::strchr("RGBAXL", s.channels[i]);
            // In the order of the letters RGBAXL. L can take the red value because colorAt makes
            // red, green and blue equal for gray formats.
            const double values[] = {c[0] * scale, c[1] * scale, c[2] * scale, alpha, 1, c[0] * scale};
            const double want = values[place - "RGBAXL"], got = s.valueAt(p, x, y, i);
            // Whatever is stored for X is accepted.
            if (s.channels[i] == 'X' || std::fabs(got - want) <= s.step()) continue;
            // Reports only the first wrong sample of each format, as one mistake usually affects
            // thousands of them.
            if (!wrong++)
              ADD_FAILURE() << VL::name_for_format(static_cast<VL::PixelFormat>(s.format))
                            << (premultiplied ? "" : " unpremultiplied") << " at " << x << ", " << y << ": "
                            << s.channels[i] << " is " << got << ", not " << want;
          }
    }
  }
}

// An opaque image without sharp edges.
RGBA wave(double x, double y) {
  // Values stay between 0 and 1 and change by at most 0.5 / 7, about 0.07, from one pixel to the
  // next. With an alpha of 1, premultiplied and unpremultiplied colours are the same.
  return {0.5 + 0.5 * std::sin(x / 9), 0.5 + 0.5 * std::cos(y / 7), 0.5 + 0.5 * std::sin((x + y) / 13), 1};
}
constexpr size_t kWidth = 421, kHeight = 307;
Ref<VLImage> waves() {
  // Rows in memory count from the top, image coordinates from the bottom: row 0 holds y = 306 and
  // row 306 holds y = 0. This makes pixelOf(x, y) the pixel at these image coordinates.
  return floatPixels(kWidth, kHeight, [](size_t x, size_t y) { return wave(double(x), double(kHeight - 1 - y)); })
      .image({{kVLImageColorSpace, asTheyAre}});
}
// Takes whole numbers as doubles, so that the -1 which between() asks for at an edge stays
// negative. Outside the image, pixels are transparent black.
RGBA pixelOf(double x, double y) {
  return x < 0 || y < 0 || x >= double(kWidth) || y >= double(kHeight) ? RGBA{} : wave(x, y);
}
// Interpolates between the centres of four pixels.
RGBA between(LXPoint at) {
  // Pixel centres lie at halves, hence the shift. At (10.5, 20.5), u and v are 0 and pixel (10,
  // 20) comes back unchanged; at (11, 20.5), u is 0.5 and pixels 10 and 11 are averaged. At the
  // border, the image fades into transparency.
  const double x = at.x - 0.5, y = at.y - 0.5, x0 = std::floor(x), y0 = std::floor(y), u = x - x0, v = y - y0;
  const RGBA a = pixelOf(x0, y0), b = pixelOf(x0 + 1, y0), c = pixelOf(x0, y0 + 1), d = pixelOf(x0 + 1, y0 + 1);
  RGBA sum;
  for (size_t i = 0; i < 4; ++i) sum[i] = (a[i] * (1 - u) + b[i] * u) * (1 - v) + (c[i] * (1 - u) + d[i] * u) * v;
  return sum;
}
// Floats, whose rows count from the top.
void expectPicture(const Pixels& p, LXPoint origin, const std::function<RGBA(double, double)>& expected,
                   double tolerance) {
  int wrong = 0;
  for (size_t y = 0; y < p.height; ++y)
    for (size_t x = 0; x < p.width; ++x) {
      const float* got = p.at<float>(x, y);
      // The origin is the lower left corner of the rendered part, so the top row of 5 is asked for
      // at origin.y + 4. The function gets the corner of a pixel; callers that need its centre add
      // 0.5.
      const RGBA want = expected(origin.x + double(x), origin.y + double(p.height - 1 - y));
      double off = 0;
      for (size_t i = 0; i < 4; ++i) off = std::max(off, std::fabs(got[i] - want[i]));
      // The count goes up only for pixels beyond the tolerance, and only the first of them is
      // described. The check after the loops gives the total.
      if (off > tolerance && !wrong++)
        ADD_FAILURE() << "at " << x << ", " << y << ": " << got[0] << " " << got[1] << " " << got[2] << " " << got[3]
                      << ", not " << want[0] << " " << want[1] << " " << want[2] << " " << want[3];
    }
  EXPECT_EQ(wrong, 0);
}

TEST(Images, TurnAndScaleAcrossTiles) {
  // A turn with a slight reduction, an uneven enlargement, a quarter turn, and a shift by half a
  // pixel, which makes every result the average of four pixels.
  const LXAffineTransform transforms[] = {
      {0.9, 0.3, -0.3, 0.9, 20, -30}, {1.7, 0, 0, 1.4, 0.25, 0.5}, {0, 1, -1, 0, 300, 0}, {1, 0, 0, 1, 0.5, 0.5}};
  for (const int megabytes : {0, 1}) {  // the second makes several tiles
    const auto context =
        VLContext::contextWithOptions({{kVLContextMemoryLimit, megabytes}, {kVLContextWorkingFormat, kVLFormatRGBAf}});
    for (const auto& t : transforms) {
      // Leads from a rendered pixel back to the place in waves() that it shows.
      const auto back = LXAffineTransformInvert(t);
      const LXPoint origin{-13, -7};
      Pixels p(503, 409, kVLFormatRGBAf);
      p.render(context, waves()->imageByInsertingIntermediate()->imageByApplyingTransform(t), origin);
      // Within a pixel of the edge, how much of a pixel is covered is the renderer's choice.
      const auto inside = [&](LXPoint q) {
        // From here on, between() reads only pixels within the image, so the result doesn't depend
        // on how edges are treated.
        return q.x > 1.5 && q.y > 1.5 && q.x < double(kWidth) - 1.5 && q.y < double(kHeight) - 1.5;
      };
      const auto outside = [&](LXPoint q) {
        // Here all four pixels that between() reads are outside, so it expects full transparency.
        return q.x < -1.5 || q.y < -1.5 || q.x > double(kWidth) + 1.5 || q.y > double(kHeight) + 1.5;
      };
      expectPicture(
          p, origin,
          [&](double x, double y) {
            const LXPoint q = LXPointApplyAffineTransform({x + 0.5, y + 0.5}, back);
            if (inside(q) || outside(q)) return between(q);
            // In the band along the edge, the rendered pixel is returned as its own expectation,
            // which always passes. The row reverses the calculation in expectPicture: with a
            // height of 409, y = -7 is row 408.
            const float* got = p.at<float>(size_t(x - origin.x), p.height - 1 - size_t(y - origin.y));
            return RGBA{got[0], got[1], got[2], got[3]};
          },
          2e-3);
    }
  }
}

// No texture holds them: they are read and written in parts.
TEST(Images, WiderAndTallerThanAnySurface) {
  // The quotients tell apart places that are 256 pixels from each other, so a misplaced part is
  // noticed: x = 1 gives 7 and x = 257 gives 8 in row 0. Without them, both would give 7.
  const auto valueAt = [](size_t x, size_t y) { return static_cast<uint8_t>(x * 7 + x / 256 + y * 31 + y / 256); };
  // The long sides include 2^15 + 1 and 2^16, and both even and odd lengths. The short sides keep
  // the images below 1 MB.
  for (const auto [width, height] : {std::pair{32769, 3}, {32770, 2}, {3, 32769}, {65536, 2}, {70001, 2}, {2, 40000}}) {
    SCOPED_TRACE(std::to_string(width) + " x " + std::to_string(height));
    Pixels source(width, height, kVLFormatRGBA8), p = source;
    for (size_t y = 0; y < source.height; ++y)
      for (size_t x = 0; x < source.width; ++x)
        for (size_t k = 0; k < 4; ++k) source.row<uint8_t>(y)[4 * x + k] = k == 3 ? 255 : valueAt(x, y + k);
    const auto image = source.image({{kVLImageColorSpace, asTheyAre}});
    // Unchanged, and as the average of each pixel and the next to its right.
    const double weights[] = {0, 0, 0, 0, 0.5, 0.5, 0, 0, 0};
    // Clamping comes first, so that the filter finds copies of the edge pixels beyond the edge
    // instead of transparency.
    const auto mixed = image->imageByClampingToExtent()->imageByApplyingFilter(
        "VLConvolution3X3", {{"inputWeights", VLVector::vectorWithValues(weights, 9)}});
    // The reach is how many columns are left out on both sides, as they lack a neighbour to
    // compare with.
    for (const auto& [shown, reach] : {std::pair{image, size_t{0}}, {mixed, size_t{1}}}) {
      p.render(VLContext::context(), shown);
      size_t wrong = 0;
      for (size_t y = 0; y < p.height; ++y)
        for (size_t x = reach; x + reach < p.width; ++x) {
          const double next = valueAt(x + reach, y), last = valueAt(x - reach, y);
          const double got = *p.at<uint8_t>(x, y), own = valueAt(x, y);
          // The neighbour may be the left or the right one. At (1, 0), own is 7, next 14 and last
          // 0, so values within 1 of 10.5 or of 3.5 pass. With a reach of 0, all three are equal
          // and the pixel itself is expected.
          wrong += std::min(std::fabs(got - (own + next) / 2), std::fabs(got - (own + last) / 2)) > 1;
        }
      EXPECT_EQ(wrong, 0u);
    }
  }
}

// With copies of the parts that a render reads, a blur of 100 megapixels takes 1 GB instead of 0.2.
TEST(Images, WiderThanAnySurfaceAreReadInPlace) {
  for (const VLFormat format : {kVLFormatRGBA8, kVLFormatRGBX8, kVLFormatARGB8, kVLFormatL8}) {
    const Pixels source(40000, 30, format);
    Pixels p(source.width, source.height, kVLFormatRGBA8);
    // The statistics are not tied to one context, so what earlier tests allocated has to be
    // cleared right before the render.
    VLContextCache::resetStatistics();
    p.render(VLContext::context(), source.image()->imageByApplyingFilter("VLColorInvert"));
    EXPECT_EQ(VLContextCache::countAllocated(), 0u) << format;
  }
}

// A sheet is rendered in parts that show few of its images.
TEST(Images, OnASheetHideAndShowEachOther) {
  constexpr size_t kWide = 2100, kHigh = 1500;
  struct Card {
    LXRect place;
    // A flag rather than the alpha itself: 0 stands for a card with an alpha of 0.5, anything else
    // for an opaque one.
    uint8_t red, alpha;
  };
  std::vector<Card> cards;
  // Remainders scatter the cards in a repeatable way. Card 1 is at (577, 331), measures 127 x 113
  // and has a red of 23. Reds run from 20 to 197, each used once, so a wrong card on top can be
  // told from the right one.
  for (int i = 0; i < 60; ++i)
    cards.push_back(
        {{double(i * 577 % 1900), double(i * 331 % 1300), double(90 + i * 37 % 170), double(60 + i * 53 % 140)},
         uint8_t(20 + 3 * i),
         uint8_t(i % 3 ? 255 : 0)});
  Ref<VLImage> sheet;
  for (const Card& c : cards) {
    const auto card = VLImage::withColorR(c.red / 255.0, 0, 0, c.alpha ? 1 : 0.5)->imageByCroppingToRect(c.place);
    // Later cards cover earlier ones. The loop that calculates the expected colours must go
    // through them in the same order.
    sheet = sheet ? card->imageByCompositingOverImage(sheet) : card;
  }
  Pixels p(kWide, kHigh, kVLFormatRGBA8);
  // Cards are blended as their plain values. In another working space, half transparent cards
  // would mix to other reds than those calculated below.
  const auto context = VLContext::contextWithOptions({{kVLContextWorkingColorSpace, asTheyAre}});
  p.render(context, sheet);
  for (size_t y = 0; y < kHigh; y += 3)
    for (size_t x = 0; x < kWide; x += 7) {
      double red = 0, alpha = 0;
      for (const Card& c : cards)
        if (LXRectContainsPoint(c.place, {double(x) + 0.5, double(kHigh - 1 - y) + 0.5})) {
          const double own = c.alpha ? 1 : 0.5;
          // Red is kept premultiplied. A half transparent card adds half its red to half of what
          // is below; an opaque one has 1 - own = 0 and so replaces everything.
          red = c.red / 255.0 * own + red * (1 - own), alpha = own + alpha * (1 - own);
        }
      ASSERT_NEAR(p.at<uint8_t>(x, y)[0], 255 * red, 2) << x << ", " << y;
      ASSERT_NEAR(p.at<uint8_t>(x, y)[3], 255 * alpha, 2) << x << ", " << y;
    }
}

TEST(Images, MayBeInfiniteOrEmpty) {
  const auto context = VLContext::context();
  // Far to the left of the images and above them, so the clamped waves show their upper left pixel
  // there.
  const LXPoint far{-1e5, 1e5};
  const auto linear = LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB);
  const auto color = VLColor::colorWithRed(0.25, 0.5, 0.75, 0.5, linear);
  // The expected colours are the components multiplied by the alpha of 0.5.
  expectPicture(
      Pixels(9, 5, kVLFormatRGBAf).render(context, VLImage::imageWithColor(color), far), far,
      [](double, double) { return RGBA{0.125, 0.25, 0.375, 0.5}; }, 1e-3);
  // The corner pixel is repeated infinitely.
  expectPicture(
      Pixels(9, 5, kVLFormatRGBAf).render(context, waves()->imageByClampingToExtent(), far), far,
      [](double, double) { return pixelOf(0, double(kHeight) - 1); }, 2e-3);
  // A clamped image is also infinite if its transparent pixels are made opaque, which turns them black.
  const auto black = waves()->imageByClampingToRect({-9, -9, 20, 20})->imageBySettingAlphaOneInExtent(LXRectInfinite);
  expectPicture(
      Pixels(9, 5, kVLFormatRGBAf).render(context, black->imageByInsertingIntermediate(), {-99, -99}), {-99, -99},
      [](double, double) { return RGBA{0, 0, 0, 1}; }, 0);
  // A reduced image on an infinite background must not show beside itself.
  const auto white = floatPixels(9, 9, [](size_t, size_t) {
                       return RGBA{1, 1, 1, 1};
                     }).image({{kVLImageColorSpace, asTheyAre}, {kVLImageClampToEdge, true}});
  // At 0.3 of their size, the waves end near x = 127 and y = 92. Beyond that, only the white
  // background may show.
  const auto small = waves()->imageByCompositingOverImage(white)->imageByApplyingTransform({0.3, 0, 0, 0.3, 0.3, 0.3});
  Pixels all(size_t(kWidth), size_t(kHeight), kVLFormatRGBAf);
  all.render(context, small->imageByInsertingIntermediate());
  // The last row is the bottom one, so this pixel is to the right of the reduced waves, and the
  // next one, in the top row, is above them.
  EXPECT_NEAR(*all.at<float>(kWidth - 1, kHeight - 1), 1, 1e-3);
  EXPECT_NEAR(*all.at<float>(0, 0), 1, 1e-3);
  expectPicture(
      Pixels(9, 5, kVLFormatRGBAf).render(context, VLImage::clearImage()), {}, [](double, double) { return RGBA{}; },
      0);
  Pixels untouched(9, 5, kVLFormatRGBAf);
  const auto before = untouched.bytes;
  // An empty image writes nothing, unlike the clear image above, which overwrites its pixels with
  // zeros. The same goes for a part that lies entirely beside the image, as x = 1000 does with a
  // width of 421.
  EXPECT_EQ(untouched.render(context, VLImage::emptyImage()).bytes, before);
  EXPECT_EQ(untouched.render(context, waves(), {1000, 0}).bytes, before);
}

TEST(Images, EightThreadsRenderOneRecipe) {
  const auto shared = VLContext::context();
  const auto image = waves()->imageByInsertingIntermediate()->imageByApplyingTransform({0.8, 0.2, -0.2, 0.8, 40, 0});
  const Pixels reference = Pixels(400, 300, kVLFormatRGBA8).render(VLContext::context(), image);
  std::vector<std::thread> threads;
  std::atomic<int> same = 0;
  for (int i = 0; i < 8; ++i)
    threads.emplace_back([&, i] {
      // Threads with odd numbers use one context at the same time; the others have their own but
      // share the image. The index is captured by value because the loop goes on changing it.
      const auto context = i % 2 ? shared : VLContext::context();
      for (int n = 0; n < 5; ++n)
        same += Pixels(400, 300, kVLFormatRGBA8).render(context, image).bytes == reference.bytes;
    });
  // The threads use local variables by reference, and the count is complete only when all have
  // ended: 8 threads with 5 renders each make 40.
  for (auto& t : threads) t.join();
  EXPECT_EQ(same, 40);
}

// Returns an image of this size that takes three steps, each of which needs an intermediate.
Ref<VLImage> inSteps(size_t width, size_t height) {
  // Scales the waves to the size asked for. Each of the shears that follow then lifts a point by a
  // hundredth of its x, so at x = 1000 the three add up to 30 pixels.
  auto image = waves()->imageByApplyingTransform({double(width) / kWidth, 0, 0, double(height) / kHeight, 0, 0});
  for (int i = 0; i < 3; ++i)
    image = image->imageByInsertingIntermediate()->imageByApplyingTransform({1, 0.01, 0, 1, 0, 0});
  return image;
}

TEST(Images, StayWithinTheMemoryLimit) {
  constexpr int kMegabytes = 4;  // of 24 for each step
  const auto context = VLContext::contextWithOptions({{kVLContextMemoryLimit, kMegabytes}});
  VLContextCache::resetStatistics();
  Pixels p(2000, 1500, kVLFormatRGBA8);
  p.render(context, inSteps(p.width, p.height));
  // Far enough from the edges to remain opaque after the shears, so this shows that something was
  // really rendered.
  EXPECT_EQ(p.at<uint8_t>(1000, 700)[3], 255);
  // Three allocations would do if each step were kept whole; more of them show that the steps were
  // divided.
  EXPECT_GT(VLContextCache::countAllocated(), 3u);
  EXPECT_LE(VLContextCache::peakNonVolatileSize() >> 20, kMegabytes);
}

// Measurements read their image in parts. Those that read it several times keep nothing for the next time.
TEST(Images, AreMeasuredWithinTheMemoryLimit) {
  // With half floats, a value between two of them could be rounded either way.
  const BWDictionary::Entry floats{kVLContextWorkingFormat, kVLFormatRGBAf};
  const auto unlimited = VLContext::contextWithOptions({floats});
  const std::pair<int, Ref<VLContext>> limited[] = {
      {16, VLContext::contextWithOptions({floats, {kVLContextMemoryLimit, 16}})},
      {30, VLContext::contextWithOptions({floats, {kVLContextMemoryLimit, 30}})}};
  // The phase shifts the waves, which gives pictures with the same recipe but different contents.
  // 1777 x 1333 pixels of 16 bytes are 36 MB, more than either limit.
  const auto edited = [](double phase) {  // an intermediate of 36 MB
    return floatPixels(1777, 1333, [=](size_t x, size_t y) { return wave(x / 90.0 + phase, y / 110.0); })
        .image({{kVLImageColorSpace, asTheyAre}})
        ->imageByInsertingIntermediate()
        ->imageByApplyingTransform({1, 0.01, 0, 1, 0, 0});
  };
  const Ref<VLImage> pictures[] = {edited(0), edited(20)};  // the second gets the graphs of the first
  constexpr double kRounding = 1e-5;                        // of sums, which clustering uses repeatedly
  for (const char* name : {"VLAreaAverage", "VLAreaMinMax", "VLAreaHistogram", "VLRowAverage", "VLColumnAverage",
                           "VLKMeans", "VLAreaMinMaxNormalize"})
    for (const auto& picture : pictures) {
      const auto image = picture->imageByApplyingFilter(
          name, {{"inputExtent", VLVector::vectorWithLXRect(LXRectInset(picture->extent(), 9, 9))}});
      // The size depends on the filter, as some reduce the image to a few pixels and others keep
      // its area. The copy gives both renders the same layout.
      Pixels whole(size_t(image->extent().width), size_t(image->extent().height), kVLFormatRGBAf), parts = whole;
      whole.render(unlimited, image);
      for (const auto& [megabytes, context] : limited) {
        // Cleared for each limited render, as the peak would otherwise include the unlimited one.
        VLContextCache::resetStatistics();
        parts.render(context, image);
        EXPECT_LE(VLContextCache::peakNonVolatileSize() >> 20, megabytes) << name;
        double most = 0;
        // Goes through single floats, four to a pixel, which is why the reads pass 1 as the number
        // of samples.
        for (size_t y = 0; y < parts.height; ++y)
          for (size_t x = 0; x < 4 * parts.width; ++x)
            most = std::max(most, std::fabs(double(*parts.at<float>(x, y, 1)) - *whole.at<float>(x, y, 1)));
        EXPECT_LE(most, kRounding) << name << " " << megabytes;
      }
    }
}

TEST(Images, ThatNeedMoreThanTheMemoryLimitSaySo) {
  const auto blurred = inSteps(2000, 1500)->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", 300}});
  Pixels p(1, 1, kVLFormatRGBAf);
  const auto before = p.bytes;
  // Must exist before the render to receive its messages.
  const LogCapture log;
  p.render(VLContext::contextWithOptions({{kVLContextMemoryLimit, 1}}),
           blurred->imageByApplyingFilter("VLAreaAverage",
                                          {{"inputExtent", VLVector::vectorWithLXRect(blurred->extent())}}));
  // A render that fails for lack of memory leaves the destination as it was.
  EXPECT_EQ(p.bytes, before);
  EXPECT_TRUE(log.has("MB of memory at once")) << log.text();
}

// The application's memory doesn't count, even if each tile reads the whole image.
TEST(Images, OfApplicationsDontCountForTheMemoryLimit) {
  // The source alone takes 1.2 MB, which is already more than the limit of 1 MB set below.
  Pixels source(640, 480, kVLFormatRGBA8), whole = source, limited = source;
  for (size_t i = 0; i < source.bytes.size(); ++i) source.bytes[i] = i % 4 == 3 ? 255 : static_cast<uint8_t>(i / 999);
  const auto twisted = source.image()->imageByApplyingFilter(
      "VLTwirlDistortion", {{"inputCenter", LXPoint{320, 240}}, {"inputRadius", 320}});
  whole.render(VLContext::context(), twisted);
  limited.render(VLContext::contextWithOptions({{kVLContextMemoryLimit, 1}}), twisted);
  EXPECT_TRUE(limited.bytes == whole.bytes);
}

// Each filter reads all of an image of 8 MB, with a limit of 1 MB.
TEST(Images, DistortedAroundAPointAreReadInParts) {
  Pixels source(1100, 900, kVLFormatRGBA8), whole = source, limited = source;
  // Columns and rows both change the value, so wrongly placed parts differ: pixel (10, 6) gets 10
  // / 5 + 6 / 3 * 2 = 6. Larger sums wrap around at 256.
  for (size_t i = 0; i < source.bytes.size(); ++i)
    source.bytes[i] = i % 4 == 3 ? 255 : static_cast<uint8_t>(i / 4 % source.width / 5 + i / 4 / source.width / 3 * 2);
  const LXPoint center{470.3, 380.6};
  for (const auto& [name, inputs] : std::initializer_list<std::pair<const char*, Ref<BWDictionary>>>{
           {"VLKaleidoscope", {{"inputCenter", center}, {"inputCount", 1}, {"inputAngle", -2}}},
           {"VLKaleidoscope", {{"inputCenter", center}, {"inputCount", 7}, {"inputAngle", 40}}},
           {"VLCircularWrap", {{"inputCenter", center}, {"inputRadius", 175}, {"inputAngle", 1}}},
           {"VLCircularWrap", {{"inputCenter", center}, {"inputRadius", 60}, {"inputAngle", -9}}}}) {
    const auto bent = source.image()->imageByApplyingFilter(name, inputs);
    whole.render(softwareContext(), bent);
    limited.render(softwareContext({{kVLContextMemoryLimit, 1}}), bent);
    // Dividing the work must not change a single byte, so no tolerance is given.
    EXPECT_TRUE(limited.bytes == whole.bytes) << name << " " << inputs->description();
  }
}

#if !__has_feature(address_sanitizer) && !__has_feature(thread_sanitizer)
// Left out with these sanitizers, which reserve so much address space themselves that a limit on
// it is of no use.
TEST(Images, WithoutMemoryDontAffectOtherRenders) {
  const auto context = VLContext::context();
  const auto image = inSteps(4000, 3000);  // of 96 MB
  Pixels small(100, 100, kVLFormatRGBA8), large(4000, 3000, kVLFormatRGBA8);
  // Rendered before memory gets tight, as the reference for the same render after the failure.
  small.render(context, inSteps(100, 100));
  const auto before = small.bytes;
  // The destination's memory exists before the limit is set, so the failure comes from what the
  // render itself needs.
  const auto destination =
      VLRenderDestination::withBitmapData(large.bytes.data(), large.width, large.height, large.rowBytes, large.format);
  Ref<BWError> error;
  const LogCapture log;
  {
    rlimit usual{}, tight{};
    getrlimit(RLIMIT_AS, &usual);
    size_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    // The first number in statm is the address space in use, in pages. The limit leaves 48 MB
    // more, too little for a step of 96 MB. The hard limit stays the same, since without
    // privileges it couldn't be raised again.
    tight = {pages * static_cast<size_t>(getpagesize()) + (48 << 20), usual.rlim_max};
    setrlimit(RLIMIT_AS, &tight);
    // An ASSERT would leave the function on failure and keep the tight limit for the rest of the
    // process. For the same reason, the usual limit returns directly after this call.
    EXPECT_FALSE(context->startTaskToRender(image, destination, &error));
    setrlimit(RLIMIT_AS, &usual);
  }
  EXPECT_EQ(error->code(), 5) << error->localizedDescription();
  EXPECT_TRUE(log.has("Failed to render 12000000 pixels")) << log.text();
  // Erases the first result, so that the comparison can succeed only if the same context renders
  // again.
  std::ranges::fill(small.bytes, Pixels::kUntouched);
  EXPECT_EQ(small.render(context, inSteps(100, 100)).bytes, before);
}
#endif

}  // namespace
