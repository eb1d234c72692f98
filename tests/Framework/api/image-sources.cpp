// Images from LXImages, buffers and files: which pixels come out, and what is refused.
#include <gtest/gtest.h>

#include <future>
#include <stdexcept>

#include "Basework/Coder.h"
#include "Basework/Null.h"
#include "Basework/PropertyList.h"
#include "Codexa/FileFormat.h"
#include "Codexa/ImageSource.h"
#include "Lattix/BitmapContext.h"
#include "Mediary/DepthData.h"
#include "Mediary/Mattes.h"
#include "Velorin/VLImageProcessorInOut.h"
#include "Velorin/VLImageRowReader.h"
#include "Velorin/VLWarpKernel.h"
#include "Work/Queue.h"
#include "core/settings.h"
#include "known-pictures.h"
#include "support/folder.h"
#include "support/log-capture.h"
#include "support/software-context.h"

namespace {

// Builds images from in-memory pictures, encoded files, pixel buffers, surfaces, layers, depth
// data and application callbacks, renders them into small pixel arrays and compares the bytes with
// values worked out by hand or with a second way of drawing the same thing. Many tests run twice,
// with kVLImageCacheImmediately on and off, because decoding at once and decoding during the
// render must agree. Input that can't be used has to give a null image, and where the reason
// matters a LogCapture, created before the call, is searched for the message. The shared picture
// holds 10 * x in red and 10 * y in green, which is where numbers such as 50 and 30 come from.
TEST(Images, ShowTheirPixelsHoweverTheyAreRead) {
  const Ref<BWDictionary> now = {{kVLImageCacheImmediately, true}}, later = {{kVLImageCacheImmediately, false}};
  expectPicture(VLImage::imageWithLXImage(picture()), "in memory");
  expectPicture(VLImage::imageWithLXImage(pictureOnDemand(), now), "at once");
  expectPicture(VLImage::imageWithLXImage(pictureOnDemand(), later), "when rendered");
  {
    // The override lives until the end of this block, so the recipes compared below are made
    // without it.
    const VL::SettingOverride copied("VL_PLEXA_WRAPPING", "0");
    expectPicture(VLImage::imageWithLXImage(pictureOnDemand(), now), "copied");
  }
  // If both options led to the same recipe, the checks above would test one path twice.
  EXPECT_NE(recipe(VLImage::imageWithLXImage(pictureOnDemand(), now)),
            recipe(VLImage::imageWithLXImage(pictureOnDemand(), later)));

  const LogCapture log;
  LXImageDescription inverted = description();
  // The decode array holds a lower and an upper bound for each component. Red runs from 1 to 0 and
  // is inverted, while green and blue keep their values.
  inverted.decode = {1, 0, 0, 1, 0, 1};
  const auto drawn = VLImage::imageWithLXImage(picture(inverted));
  const Pixels p = Pixels(kWidth, kHeight, kVLFormatRGBA8).render(context(), drawn, {}, sRGB());
  // Pixel (3, 2) is stored with red 30 and green 20. Only red is inverted, to 225.
  EXPECT_NEAR(p.at<uint8_t>(3, 2)[0], 255 - 30, 1);
  EXPECT_NEAR(p.at<uint8_t>(3, 2)[1], 20, 1);

  EXPECT_FALSE(VLImage::imageWithLXImage(nullptr));
  EXPECT_TRUE(log.has("failed because the LXImage is nil."));
}

// Files without alpha repeat their edge pixels while they are reduced. Their last, partial pixels must still fade only
// once.
TEST(Images, FadeOnceWhenTheyAreReducedWhileDecoding) {
  // The odd size makes a quarter of it end between pixels: 517 / 4 = 129.25 and 389 / 4 = 97.25.
  // White pixels without alpha leave coverage as the only thing that can lower the alpha that is
  // read below.
  Pixels white(517, 389, kVLFormatRGBX8);
  std::ranges::fill(white.bytes, 255);
  const auto file = context()->PNGRepresentationOfImage(white.image(), kVLFormatRGBX8, sRGB());
  // Decoding has to wait for the render, or there would be no reduction while decoding to test.
  const auto photo = VLImage::imageWithData(file, {{kVLImageCacheImmediately, false}});
  for (const double shift : {0.0, 0.5}) {
    const auto small = photo->imageByApplyingTransform({0.25, 0, 0, 0.25, shift, shift}, true);
    const Pixels p = Pixels(130, 98, kVLFormatRGBAf).render(context(), small);
    // Column 0 is fully covered without a shift and half covered when the image starts at 0.5.
    EXPECT_NEAR(p.at<float>(0, 50)[3], 1 - shift, 0.002);
    // Row 0 is the top row, from y = 97 to 98. The image ends at 97.25 or 97.75, so it covers 0.25
    // or 0.75 of that row. Fading twice would give about 0.06 instead of 0.25.
    EXPECT_NEAR(p.at<float>(50, 0)[3], 0.25 + shift, 0.002);
  }
  // The first transform is done while the file is decoded. Its result ends between pixels as well.
  const auto fitted = photo->imageByApplyingTransform({0.5, 0, 0, 0.5, 0, 0}, true)
                          ->imageByApplyingTransform({0.8, 0, 0, 0.8, 0, 0}, true);
  // Both steps together scale by 0.4, to 206.8 by 155.6 pixels. The last column is therefore
  // covered by 0.8 and the top row by 0.6.
  const Pixels p = Pixels(207, 156, kVLFormatRGBAf).render(context(), fitted);
  EXPECT_NEAR(p.at<float>(206, 50)[3], 0.8, 0.002);
  EXPECT_NEAR(p.at<float>(50, 0)[3], 0.6, 0.002);
  // A crop to the frame of a moved photo cuts nothing off.
  const auto moved = photo->imageByApplyingTransform({1, 0, 0, 1, 0.5, 0})->imageByCroppingToRect({0.5, 0, 517, 389});
  // The photo starts at 0.5, so it covers half of column 0. If the crop faded that edge again,
  // 0.25 would be left.
  EXPECT_NEAR(Pixels(1, 1, kVLFormatRGBAf).render(context(), moved, {0, 50}).at<float>(0, 0)[3], 0.5, 0.002);
}

// A service renders each photo once, so the next photo must be able to reuse the memory.
TEST(Images, ThatAreDecodedLaterLeaveNothingBehind) {
  // The content doesn't matter here, because only allocations are counted.
  Pixels white(1100, 700, kVLFormatRGBX8);
  const auto file = context()->PNGRepresentationOfImage(white.image(), kVLFormatRGBX8, sRGB());
  // One render uses the file at full size, the other at 275 by 175 pixels, where fewer pixels may
  // be decoded.
  for (const double scale : {1.0, 0.25}) {
    const auto show = [&] {
      // The image is made inside the lambda and goes away with it, as it would in a service that
      // shows each photo once.
      const auto photo = VLImage::imageWithData(file, {{kVLImageCacheImmediately, false}});
      const auto drawn = photo->imageByApplyingTransform(LXAffineTransformMakeScale(scale, scale));
      Pixels(size_t(1100 * scale), size_t(700 * scale), kVLFormatRGBA8).render(context(), drawn);
    };
    // The first rounds may allocate what later ones reuse, so they are left out of the count.
    for (int i = 0; i < 3; i++) show();
    const uint64_t before = VLContextCache::countAllocated();
    for (int i = 0; i < 10; i++) show();
    // Ten more renders may add two allocations at most. Keeping a single one per photo would
    // already add ten.
    EXPECT_LE(VLContextCache::countAllocated(), before + 2) << scale;
  }
}

// In a file, in memory and with a mask, decoded at once or later.
TEST(Images, AreMultipliedWithAlphaOnceAtMost) {
  // The same bytes mean red 64 if they are taken as premultiplied, and 64 * 128 / 255 = 32 after
  // multiplication if they are taken as straight.
  const uint8_t pixel[] = {64, 64, 64, 128};
  const auto drawing = [&](LXBitmapInfo alpha) {
    return LXImageCreate({.width = 1, .height = 1, .bytesPerRow = 4, .colorSpace = sRGB(), .bitmapInfo = alpha},
                         LXDataProviderCreateWithData(BWData::withBytes(pixel, 4)));
  };
  const auto multiplied = drawing(kLXImageAlphaPremultipliedLast), straight = drawing(kLXImageAlphaLast);
  const auto file = context()->PNGRepresentationOfImage(VLImage::imageWithLXImage(multiplied), kVLFormatRGBA8, sRGB());
  // The masked range is 1 to 1 in each component. The pixel's 64 lies outside it, so the pixel
  // stays visible and only the kind of image changes.
  const auto masked = LXImageCreateWithMaskingColors(multiplied, std::vector<double>{1, 1, 1, 1, 1, 1});
  const struct {
    std::function<Ref<VLImage>(const Ref<BWDictionary>&)> image;
    // Expected red without the option, with kVLImagePremultiplied true, and with it false. The
    // masked image gives 64 in all three, so the option must not multiply it again. PNG stores
    // straight alpha, so the file holds 64 * 255 / 128 = 128, which shows unchanged if it is
    // declared premultiplied and as 64 otherwise.
    int asItSays, multiplied, straight;
  } cases[] = {{[&](const auto& o) { return VLImage::imageWithLXImage(multiplied, o); }, 64, 64, 32},
               {[&](const auto& o) { return VLImage::imageWithLXImage(straight, o); }, 32, 64, 32},
               {[&](const auto& o) { return VLImage::imageWithLXImage(masked, o); }, 64, 64, 64},
               {[&](const auto& o) { return VLImage::imageWithData(file, o); }, 64, 128, 64}};
  for (const auto& c : cases)
    for (const bool now : {false, true}) {
      // The dictionary is changed here, so each call has to bring one of its own.
      const auto red = [&](Ref<BWDictionary> options) {
        options->set(kVLImageCacheImmediately, now);
        // Without a color space the stored bytes aren't converted, and the result can be compared
        // with them directly.
        options->set(kVLImageColorSpace, BWNull::null());
        return int(Pixels(1, 1, kVLFormatRGBA8).render(context(), c.image(options)).bytes[0]);
      };
      SCOPED_TRACE(bwFormat("case %d, %d", &c - cases, now));
      EXPECT_NEAR(red(make<BWDictionary>()), c.asItSays, 1);
      EXPECT_NEAR(red({{kVLImagePremultiplied, true}}), c.multiplied, 1);
      EXPECT_NEAR(red({{kVLImagePremultiplied, false}}), c.straight, 1);
    }
  // VLUnpremultiply returns the colours that transparent pixels were stored with.
  const auto transparent = floatPixels(1, 1, [](size_t, size_t) { return RGBA{1, 0, 0, 0}; });
  // Declaring the pixel straight and then undoing the multiplication must cancel out. If red were
  // really multiplied by the alpha of 0 in between, it would be lost and no division could bring
  // it back.
  const auto colors = transparent.image({{kVLImagePremultiplied, false}})->imageByApplyingFilter("VLUnpremultiply");
  EXPECT_EQ(Pixels(1, 1, kVLFormatRGBAf).render(context(), colors).at<float>(0, 0)[0], 1);
}

// Large files are decoded later than small ones.
TEST(Images, HeedTheirOptionsWheneverTheyAreDecoded) {
  // The alpha of 0.5 matters: an opaque file would pass the isOpaque check even if
  // kVLImageAlphaOne were ignored.
  const auto half = VLImage::withColorR(1, 1, 1, 0.5)->imageByCroppingToRect({0, 0, 1, 1});
  const auto file = context()->PNGRepresentationOfImage(half, kVLFormatRGBA8, sRGB());
  for (const bool now : {false, true}) {
    const auto with = [&](const char* key, const Any& value) {
      // The key is only known at run time, and both options go into one new dictionary for each
      // image.
      return VLImage::imageWithData(file, BWDictionary::of({{kVLImageCacheImmediately, now}, {key, value}}));
    };
    EXPECT_TRUE(with(kVLImageAlphaOne, true)->isOpaque()) << now;
    EXPECT_FALSE(with(kVLImageColorSpace, BWNull::null())->colorSpace()) << now;
  }
}

// A constant such as kLXColorSpaceSRGB is easily taken for the space.
TEST(Images, KeepTheirColorSpaceIfTheyAreOnlyGivenItsName) {
  const auto gray = VLImage::grayImage()->imageByCroppingToRect({0, 0, 1, 1});
  const auto file = context()->PNGRepresentationOfImage(gray, kVLFormatRGBA8, sRGB());
  const auto frame = DQPixelBufferCreate(1, 1, 'BGRA');
  const auto red = [](const Ref<VLImage>& image) {
    return int(Pixels(1, 1, kVLFormatRGBA8).render(context(), image).bytes[0]);
  };
  // The name is a string and not a color space, so the file keeps the space it was written with
  // and the gray comes back within one step.
  EXPECT_NEAR(red(VLImage::imageWithData(file, {{kVLImageColorSpace, kLXColorSpaceDisplayP3}})), red(gray), 1);
  const LogCapture log;
  // The same mistake on a pixel buffer. The name is attached before the render, so both writing
  // and reading the frame meet it, and the log must say what was expected instead.
  frame->setAttachment(kDQImageBufferLXColorSpaceKey, kLXColorSpaceExtendedLinearSRGB);
  context()->render(gray, frame);
  EXPECT_NEAR(red(VLImage::imageWithDQPixelBuffer(frame)), red(gray), 1);
  EXPECT_TRUE(log.has("\"LXColorSpace\" takes an LXColorSpace")) << log.text();
}

// Files that aren't cached are decoded only as large as a render needs them, without a visible difference.
TEST(Images, FromFilesAreDecodedAsSmallAsTheyAreDrawn) {
  // Neither side is a multiple of the usual reductions, so reduced sizes have to be rounded. The
  // whole picture has 1003 * 1549 = 1,553,647 pixels.
  constexpr size_t kWide = 1003, kHigh = 1549;
  uint8_t* b;
  const auto data = BWData::withLength(kWide * kHigh * 4, &b);
  for (size_t i = 0; i < kWide * kHigh; i++) {
    const size_t x = i % kWide, y = i / kWide;
    // Vertical lines are 3 pixels wide and repeat every 15, horizontal ones are 2 high and repeat
    // every 7.
    const bool line = x / 3 % 5 == 0 || y % 7 < 2;  // the average light of lines differs from their average value
    // Outside the lines red falls from 255 to 55 across the width, and on the lines green rises
    // from 0 to 221 with the height. A shifted or mirrored result therefore shows in the numbers.
    // The fourth byte is 0 and is skipped, so it must not act as alpha.
    const uint8_t c[] = {static_cast<uint8_t>(line ? 0 : 255 - x / 5), static_cast<uint8_t>(line ? y / 7 : 250), 40, 0};
    std::copy_n(c, 4, b + 4 * i);
  }
  const auto image = LXImageCreate({.width = kWide,
                                    .height = kHigh,
                                    .bytesPerRow = kWide * 4,
                                    .colorSpace = LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3),
                                    .bitmapInfo = kLXImageAlphaNoneSkipLast},
                                   LXDataProviderCreateWithData(data));
  const auto destination = LXImageDestinationCreate(kLXImageTypePNG);
  LXImageDestinationAddImage(destination, image, nullptr);
  const auto file = LXImageDestinationFinalize(destination);

  const struct {
    const char* what;
    LXAffineTransform transform;
    bool reads;  // whether fewer pixels are decoded
    // Turns off the high quality argument of the reducing transform. Such a case is expected to
    // decode the whole file although it is drawn small.
    bool rough = false;
    // Placed around the reducing transform, so that the reduction has to be found in the middle of
    // a chain. By default the result is moved by (2, 1) afterwards.
    LXAffineTransform before = {}, after = {1, 0, 0, 1, 2, 1};
  } cases[] = {{"small", {0.06, 0, 0, 0.06, 3.25, 0.5}, true},
               {"narrow", {0.05, 0, 0, 0.2, 0, 0}, true},
               {"turned", {0.07, 0.04, -0.04, 0.07, 70, 0}, true},
               {"large", {0.6, 0, 0, 0.6, 0, 0}, false},
               {"small without care", {0.06, 0, 0, 0.06, 0, 0}, false, true},
               {"moved, then small", {0.06, 0, 0, 0.06, 0, 0}, true, false, {1, 0, 0, 1, 300, 150}},
               {"by its side, then small", {0.06, 0, 0, 0.06, 0, 0}, true, false, {0, 1, -1, 0, kHigh, 0}},
               {"about its centre", {0.05, 0, 0, 0.05, 60, 60}, true, false, {1, 0, 0, 1, kWide / -2.0, kHigh / -2.0}},
               {"small, then turned", {0.06, 0, 0, 0.06, 0, 0}, true, false, {}, {0.8, 0.6, -0.6, 0.8, 60, 1}},
               {"turned, then by its side", {0.05, 0.02, -0.02, 0.05, 0, 0}, true, false, {}, {0, 1, -1, 0, 100, 40}}};
  for (const auto& c : cases)
    for (const auto& [flipped, endless] : {std::pair(true, false), {false, false}, {true, true}}) {
      SCOPED_TRACE(bwFormat("%s %d %d", c.what, flipped, endless));
      const auto shown = [&](bool now) {
        // The flip and the time of decoding are the only options, so two calls that differ in now
        // must draw the same picture.
        const auto photo = VLImage::imageWithData(file, {{kVLImageCacheImmediately, now}, {kVLImageFlipped, flipped}});
        const auto placed = photo->imageByApplyingTransform(c.before);
        // The transform that reduces the image also chooses the quality.
        const auto small = (endless ? placed->imageByClampingToExtent() : placed)
                               ->imageByApplyingTransform(c.transform, !c.rough)
                               ->imageByApplyingTransform(c.after);
        const auto inUse = [] { return static_cast<int64_t>(LXImageSourceGetBytesInUse()); };
        const int64_t before = inUse();  // signed, because the previous image may be released meanwhile
        // At a scale of 0.06 the picture takes about 60 by 93 pixels, which leaves room in this
        // square for the moves and turns.
        const Pixels p = Pixels(120, 120, kVLFormatRGBA8).render(context(), small, {}, sRGB());
        // Only the move by half the size, with tx = -501.5, is not a whole number. Clamping then
        // repeats edge pixels that are partly covered, and a reduced file can't provide these.
        const bool repeatsParts = endless && c.before.tx != std::round(c.before.tx);  // needs the whole file
        // A whole decoded file takes at least one byte per pixel, so growth below the number of
        // pixels means that it was decoded smaller. With immediate caching the file is decoded
        // before the count starts, so nothing is checked then.
        if (!now) EXPECT_EQ(inUse() - before < int64_t{kWide * kHigh}, c.reads && !repeatsParts);
        return p;
      };
      // The image decoded at once is the reference. Both must have the same size, because the loop
      // compares them byte by byte.
      const Pixels now = shown(true), later = shown(false);
      int worst = 0, seen = 0;
      for (size_t i = 0; i < now.bytes.size(); i++) {
        worst = std::max(worst, std::abs(now.bytes[i] - later.bytes[i]));
        seen += now.bytes[i] > 0;
      }
      EXPECT_LE(worst, 1);
      // Two empty renders would agree perfectly. Of the 57,600 bytes, more than 4000 must be
      // filled for the comparison to mean anything.
      EXPECT_GT(seen, 4000);
    }

  // A Lanczos filter does the last part of the reduction itself, up to the edge.
  const auto sharp = [&](bool now) {
    const auto photo = VLImage::imageWithData(file, {{kVLImageCacheImmediately, now}});
    const auto small = photo->imageByApplyingFilter("VLLanczosScaleTransform", {{"inputScale", 0.03}});
    const uint64_t before = LXImageSourceGetBytesInUse();
    // 1003 * 0.03 = 30.09 and 1549 * 0.03 = 46.47, so 31 by 47 pixels include the partly covered
    // edges.
    const Pixels p = Pixels(31, 47, kVLFormatRGBA8).render(context(), small, {}, sRGB());
    if (!now) EXPECT_LT(LXImageSourceGetBytesInUse() - before, kWide * kHigh);
    return p;
  };
  const Pixels now = sharp(true), later = sharp(false);
  int worst = 0;
  for (size_t i = 0; i < now.bytes.size(); i++) worst = std::max(worst, std::abs(now.bytes[i] - later.bytes[i]));
  EXPECT_LE(worst, 16);  // fine lines differ most
}

// An image that still shows exactly its source hands that source back. Options that only add
// properties don't break the link, while options that change the pixels or the extent do.
TEST(Images, RememberTheLXImageOrRecipeThatTheyCameFrom) {
  const auto source = picture();
  EXPECT_EQ(VLImage::imageWithLXImage(source)->lxImage(), source);
  EXPECT_EQ(VLImage::imageWithLXImage(source, {{kVLImageProperties, BWDictionary::of({{"a", 1}})}})->lxImage(), source);
  // Clamping extends the edges without end, which the LXImage alone can't express, so it must not
  // be returned as an equal.
  EXPECT_FALSE(VLImage::imageWithLXImage(source, {{kVLImageClampToEdge, true}})->lxImage());

  const auto made = pictureOnDemand();
  const auto image = VLImage::redImage()->imageByCroppingToRect({0, 0, kWidth, kHeight});
  // A provider that carries a VLImage lets the loader return that very image, with its recipe,
  // instead of drawing it through the provider.
  made->imageProvider()->setProperty("VLImage", image);
  EXPECT_EQ(VLImage::imageWithLXImage(made), image);
  // Extra properties need an image of their own, since the stored one must not change for its
  // other users.
  const auto described = VLImage::imageWithLXImage(made, {{kVLImageProperties, BWDictionary::of({{"a", 1}})}});
  EXPECT_EQ((*described->properties())["a"]->intValue(), 1);
  EXPECT_NE(VLImage::imageWithLXImage(made, {{kVLImageClampToEdge, true}}), image);
}

// Returns a pattern of bytes as an image of this format. It looks the same in either row order.
Ref<VLImage> patterned(VLFormat format, bool topFirst, const Ref<BWDictionary>& options) {
  // The helper knows 24 by 16 pixels as its only size, and the readers and render sizes below
  // count on it.
  Pixels p(24, 16, format);
  // Neighbouring bytes differ by 7 and rows by 10, and the cast wraps around: y = 15, i = 20 gives
  // 290, stored as 34. In RGBA8 each fourth byte is 255 instead, so that color never exceeds
  // alpha.
  for (size_t y = 0; y < p.height; ++y)
    for (size_t i = 0; i < p.rowBytes; ++i)
      p.row<uint8_t>(topFirst ? y : p.height - 1 - y)[i] =
          format == kVLFormatRGBA8 && i % 4 == 3 ? 255 : static_cast<uint8_t>(10 * y + 7 * i);
  // The rows were stored in the order that this flag states, so both variants show the same
  // picture. It is written into the caller's dictionary, which is why callers pass a new one each
  // time.
  options->set(kVLImageFlipped, topFirst);
  return p.image(options);
}
// Allows a difference of one step per byte for rounding. The loop runs over want, so got must be
// at least as long. Format and space only label the message.
void expectSame(const std::vector<uint8_t>& got, const std::vector<uint8_t>& want, VLFormat format, const Any& space) {
  int most = 0;
  for (size_t i = 0; i < want.size(); ++i) most = std::max(most, std::abs(got[i] - want[i]));
  EXPECT_LE(most, 1) << VL::name_for_format(static_cast<VL::PixelFormat>(format)) << " " << space->description();
}
constexpr VLFormat kFormatsOfBytes[] = {kVLFormatRGBA8, kVLFormatRGB8, kVLFormatR8, kVLFormatRG8};

// Processors of the library and of applications read a source as it is stored if they can.
TEST(Bitmaps, LookTheSameInEitherRowOrder) {
  // Stands for an application's processor that copies memory without looking at the row order.
  const auto copied = [](const Ref<VLImage>& image) {
    return image->imageWithExtent(
        image->extent(), "copy", 0, 0, 0, nullptr, nullptr, [](const auto& in, const auto& out) {
          // Takes all 16 rows in one piece, which only works if input and output have equally long
          // rows in the same order. A source stored the other way up would come out upside down.
          const auto *from = static_cast<const char*>(in->baseAddress()), *end = from + 16 * in->bytesPerRow();
          ASSERT_TRUE(from);
          std::copy(from, end, static_cast<char*>(out->baseAddress()));
        });
  };
  const auto filtered = [](const char* name) {
    // The name is captured by value because the returned lambda outlives this call's parameter.
    return [name](const Ref<VLImage>& image) { return image->imageByApplyingFilter(name); };
  };
  const std::function<Ref<VLImage>(const Ref<VLImage>&)> readers[] = {copied, filtered("VLMedianFilter"),
                                                                      filtered("VLGaussianBlur")};
  // The combinations cover both working formats, with and without alpha and color space, since
  // each may decide whether a source can be read as stored or has to be converted first.
  for (const VLFormat working : {kVLFormatRGBAh, kVLFormatRGBA8})
    for (const VLFormat format : kFormatsOfBytes)
      for (const bool opaque : {false, true})
        for (const Any& space : {Any(sRGB()), Any(BWNull::null())})
          for (const auto& reader : readers) {
            const auto drawn = [&](bool topFirst) {
              const auto c = VLContext::contextWithOptions({{kVLContextWorkingFormat, working}});
              const auto image = patterned(format, topFirst, {{kVLImageAlphaOne, opaque}, {kVLImageColorSpace, space}});
              return Pixels(24, 16, kVLFormatRGBA8).render(c, reader(image)).bytes;
            };
            expectSame(drawn(false), drawn(true), format, space);
          }
}

// Sampling less than half a pixel away from a centre must return that same pixel. Any
// interpolation would mix in neighbours, which differ by much more than the one step allowed.
TEST(Bitmaps, AreSampledNearestIfTheirOptionsSaySo) {
  // From the centre (0.5, 0.5) this reads at (0.8, 0.1), still inside the same pixel. That holds
  // for the outermost pixels too, so nothing fades at the edge.
  const auto kernel = VLKernel::kernelWithString(
      "kernel vec4 beside(sampler s) { return sample(s, samplerTransform(s, destCoord() + vec2(0.3, -0.4))); }");
  for (const VLFormat format : kFormatsOfBytes)
    for (const Any& space : {Any(sRGB()), Any(BWNull::null())}) {
      const auto source = patterned(format, true, {{kVLImageNearestSampling, true}, {kVLImageColorSpace, space}});
      const auto drawn = [](const Ref<VLImage>& i) {
        return Pixels(24, 16, kVLFormatRGBA8).render(context(), i).bytes;
      };
      // The kernel reads beside the pixel it writes, so it needs one more pixel on each side than
      // it draws.
      const auto region = [](int, const LXRect& r) { return LXRectInset(r, -1, -1); };
      // The second image shows whether the setting also survives a color filter between the source
      // and the sampling.
      for (const auto& image : {source, source->imageByApplyingFilter("VLPhotoEffectNoir")})
        for (const auto& read : {kernel->applyWithExtent(image->extent(), region, {image}),
                                 image->imageByApplyingTransform(LXAffineTransformMakeTranslation(-0.3, 0.4))})
          expectSame(drawn(read), drawn(image), format, space);
    }
}

// The warp samples the edges between pixels. They must be as soft as those of other images.
TEST(Bitmaps, HaveTheSameEdgesInEitherRowOrder) {
  // A warp kernel returns the place to read from and no color, so the library does the sampling
  // itself.
  const auto kernel = VLWarpKernel::kernelWithString("kernel vec2 aside() { return destCoord() + vec2(0.3, -0.4); }");
  const auto drawn = [&](bool topFirst) {
    const auto source = patterned(kVLFormatRGBA8, topFirst, {{kVLImageNearestSampling, true}});
    const auto region = [](int, const LXRect& r) { return LXRectInset(r, -1, -1); };
    // The result is one pixel larger on each side than the source, so it includes places where
    // samples fall just outside.
    const auto moved = kernel->applyWithExtent(LXRectInset(source->extent(), -1, -1), region, source, {});
    // The render starts at (-2, -2) and is four pixels larger than the source each way, so the
    // edges and the empty border around them are compared as well.
    return Pixels(28, 20, kVLFormatRGBA8).render(context(), moved, {-2, -2}).bytes;
  };
  expectSame(drawn(false), drawn(true), kVLFormatRGBA8, sRGB());
}

// A buffer counts as premultiplied until its attachment says that its alpha is straight.
TEST(PixelBuffers, TellWhetherTheirColorsArePremultiplied) {
  const auto buffer = DQPixelBufferCreate(4, 4, 'BGRA');
  const auto image = VLImage::imageWithDQPixelBuffer(buffer);
  EXPECT_EQ(image->pixelBuffer(), buffer);
  EXPECT_FALSE(image->isOpaque());
  // The memory may only be touched between lock and unlock, so the pixels are filled before any
  // image is rendered from the buffer.
  PlexaLock(buffer->plexa(), 0);
  auto* pixels = static_cast<uint8_t*>(PlexaGetBaseAddress(buffer->plexa()));
  // Fills the whole allocation, including any padding, so the length of a row doesn't matter.
  // Color and alpha are both 128.
  std::fill_n(pixels, PlexaGetAllocSize(buffer->plexa()), uint8_t{128});
  PlexaUnlock(buffer->plexa(), 0);
  const Ref<BWDictionary> raw = {{kVLImageColorSpace, BWNull::null()}};
  // Makes a new image on each call, so that an attachment set in between is taken into account.
  const auto red = [&] {
    return Pixels(1, 1, kVLFormatRGBAf)
        .render(context(), VLImage::imageWithDQPixelBuffer(buffer, raw))
        .at<float>(0, 0)[0];
  };
  EXPECT_NEAR(red(), 128 / 255.0, 0.002);
  buffer->setAttachment(kDQImageBufferAlphaChannelModeKey, kDQImageBufferAlphaChannelMode_StraightAlpha);
  // Straight color has to be multiplied with alpha once: 0.502 * 0.502 = 0.252.
  EXPECT_NEAR(red(), 128 / 255.0 * 128 / 255.0, 0.002);
  const LogCapture log;
  EXPECT_FALSE(VLImage::imageWithDQPixelBuffer(nullptr));
  EXPECT_TRUE(log.has("failed because the buffer is nil."));
}

// Red beside green: two pixels share the chroma, and the last one has its own.
TEST(PixelBuffers, WithSharedChromaEndWithTheirOwnColor) {
  // The two codes hold the same values in a different byte order, chroma first or luma first.
  for (const uint32_t code : {'2vuy', 'yuvs'})
    for (const uint64_t width : {1, 5}) {
      const auto buffer = DQPixelBufferCreate(width, 2, code);
      const bool lumaIsFirst = code == 'yuvs';
      PlexaLock(buffer->plexa(), 0);
      for (uint64_t y = 0; y < 2; y++)
        for (uint64_t x = 0; x < width; x += 2) {
          // The luma stays the same, so only cr decides the color: 240 gives red, 34 gives green.
          // In a row of 5 the pairs start at 0, 2 and 4, and only the last one is red.
          const uint8_t luma = 81, cb = 90, cr = x == width - 1 ? 240 : 34;
          const std::array<uint8_t, 4> pair =
              lumaIsFirst ? std::array{luma, cb, luma, cr} : std::array{cb, luma, cr, luma};
          auto* row =
              static_cast<uint8_t*>(PlexaGetBaseAddress(buffer->plexa())) + y * PlexaGetBytesPerRow(buffer->plexa());
          // A pixel takes two bytes, so the pair at x starts at 2 * x. Four bytes are written even
          // for a single last pixel, so a row of 5 needs 12 bytes and not 10.
          std::ranges::copy(pair, row + 2 * x);
        }
      PlexaUnlock(buffer->plexa(), 0);
      const auto image = VLImage::imageWithDQPixelBuffer(buffer);
      for (const bool software : {false, true}) {
        Pixels pixels(width, 2, kVLFormatRGBA8);
        pixels.render(softwareOrDefault(software), image);
        // Pixel 3 shares its chroma with pixel 2 and must stay green although pixel 4 beside it is
        // red. Spreading the last chroma to the left, or the green one to the right, would fail
        // here.
        for (uint64_t x = 0; x < width; x++)
          EXPECT_EQ(pixels.at<uint8_t>(x, 1)[0] > 200, x == width - 1) << lumaIsFirst << width << software << x;
      }
    }
}

// Files and data go through the same checks: pixels, properties, options that change the size, and
// input that is missing or cut off.
TEST(ImageFiles, BecomeImages) {
  const TestFolder folder;
  // The file asks to be turned, but the picture must appear as stored unless
  // kVLImageApplyOrientationProperty is set. Then width and height change places.
  const auto png = file(kLXImageTypePNG, {{kLXImagePropertyOrientation, 6}});
  const std::string path = folder.write("a picture.png", png->text());
  const auto image = VLImage::imageWithContentsOfFile(path);
  expectPicture(image, "file");
  expectPicture(VLImage::imageWithData(png), "data");
  EXPECT_EQ(image->url()->path(), path);
  EXPECT_EQ((*image->properties())[kLXImagePropertyOrientation]->intValue(), 6);
  EXPECT_EQ(VLImage::imageWithData(png, {{kVLImageApplyOrientationProperty, true}})->extent(),
            (LXRect{0, 0, kHeight, kWidth}));
  EXPECT_EQ(VLImage::imageWithData(png, {{kLXImageSourceSubsampleFactor, 4}})->extent(), (LXRect{0, 0, 3, 2}));
  // The limit applies to the longer side. That side stands upright once the picture is turned, so
  // the height is 6 and the width follows from the proportions of the unturned extent.
  const Ref<BWDictionary> small = {{kLXImageSourceThumbnailMaxPixelSize, 6}, {kVLImageApplyOrientationProperty, true}};
  const auto whole = VLImage::imageWithData(png)->extent();
  EXPECT_EQ(VLImage::imageWithContentsOfFile(path, small)->extent(),
            (LXRect{0, 0, std::round(6 * whole.height / whole.width), 6}));

  const auto jpeg = VLImage::imageWithData(file(kLXImageTypeJPEG));
  ASSERT_TRUE(jpeg);
  // The image reports no JPEG dictionary among its properties, even though it came from such a
  // file.
  EXPECT_FALSE((*jpeg->properties())[kLXImagePropertyJPEGDictionary]);

  EXPECT_FALSE(VLImage::imageWithContentsOfFile(folder / "nothing.png"));
  EXPECT_FALSE(VLImage::imageWithData(nullptr));
  // No bytes at all, one byte less than the PNG signature, and half a file. A picture that is cut
  // off is refused and not shown in part.
  for (const size_t length : {size_t{0}, size_t{7}, png->length() / 2})
    EXPECT_FALSE(VLImage::imageWithData(png->subdata(0, length))) << length;
}

// Depth and mattes travel inside a file: they are turned into a dictionary, written along with a
// picture, and read back through an option that names the kind wanted.
TEST(ImageFiles, ContainAuxiliaryImages) {
  // Disparity is the inverse of depth, so 0.25 and 2 must come back as 4 and 0.5 metres below.
  const auto depth = make<RQDepthData>(buffer(kRQDepthDataTypeDisparityFloat32, {0.25f, 0.5f, 2}), nullptr);
  std::string type;
  // Also sets type, which the file needs to store the dictionary under the right kind.
  auto info = RQFDepthDataDictionaryRepresentation(depth, &type);
  EXPECT_EQ(type, kLXImageAuxiliaryDataTypeDisparity);
  const auto withDepth = file(kLXImageTypeJPEG, nullptr, type.c_str(), info);
  const auto disparity = VLImage::imageWithData(withDepth, {{kVLImageAuxiliaryDisparity, true}});
  ASSERT_TRUE(disparity);
  // The values were given as 32-bit floats and come back as 16-bit ones, hence the tolerance in
  // the checks that follow.
  EXPECT_EQ(RQFDepthDataType(disparity->depthData()), kRQDepthDataTypeDisparityFloat16);
  EXPECT_NEAR(firstValue(disparity), 0.25, 0.01);
  // With both options, the image has depth, which is computed from disparity.
  const auto metres =
      VLImage::imageWithData(withDepth, {{kVLImageAuxiliaryDisparity, true}, {kVLImageAuxiliaryDepth, true}});
  EXPECT_NEAR(firstValue(metres), 4, 0.1);
  EXPECT_NEAR(firstValue(metres, 2), 0.5, 0.01);
  // This file has no matte. Asking for one gives null and not the main picture.
  EXPECT_FALSE(VLImage::imageWithData(withDepth, {{kVLImageAuxiliaryPortraitEffectsMatte, true}}));

  const auto matte = make<RQSemanticSegmentationMatte>(kLXImageAuxiliaryDataTypeSemanticSegmentationSkyMatte,
                                                       buffer('L008', {255, 0}), nullptr);
  info = RQSemanticSegmentationMatteDictionaryRepresentationForAuxiliaryType(matte, &type);
  const auto sky = VLImage::imageWithData(file(kLXImageTypeJPEG, nullptr, type.c_str(), info),
                                          {{kVLImageAuxiliarySemanticSegmentationSkyMatte, true}});
  ASSERT_TRUE(sky);
  EXPECT_EQ(sky->semanticSegmentationMatte()->matteType(), type);
  EXPECT_NEAR(firstValue(sky), 1, 0.01);
  EXPECT_EQ(VLImage::imageWithDepthData(depth)->depthData(), depth);
  EXPECT_FALSE(VLImage::imageWithDepthData(make<RQDepthData>()));

  // A description that claims more than its data holds.
  const auto described = as<BWDictionary>((*info)[kLXImageAuxiliaryDataInfoDataDescription]);
  for (const char* key : {"Width", "Height", "BytesPerRow"}) {
    // The description is changed in place, inside info, so the old value has to be put back.
    // Otherwise the next key would be tested with two wrong entries.
    const auto value = (*described)[key];
    // With a number this large, multiplying it to get the size of the data would overflow, so a
    // check that multiplies first could be fooled.
    described->set(key, INT64_MAX);
    EXPECT_FALSE(RQPortraitEffectsMatteFromDictionary(info)) << key;
    described->set(key, value);
  }
  // With all values restored the same dictionary is accepted, which shows that the refusals came
  // from the changed entries.
  EXPECT_TRUE(RQPortraitEffectsMatteFromDictionary(info));
}

// There is no memory left to read the file's metadata.
TEST(ImageFiles, AreNeverReadWithoutTheirMetadata) {
  struct Reader : LXFileReader {
    Ref<BWDictionary> properties(size_t) const override { throw std::bad_alloc(); }
    // Reading the pixels would succeed. The refusal can therefore only come from the metadata.
    Ref<LXImage> image(size_t, size_t, Ref<BWError>*) const override { return picture(); }
  };
  const auto source = make<LXImageSource>(kLXImageTypeJPEG, std::make_unique<Reader>(), nullptr);
  const LogCapture log;
  EXPECT_FALSE(VLImage::imageWithLXImageSource(source, 0));
  EXPECT_TRUE(log.has("There is no memory for the picture."));
}

// If the log blamed a lack of memory, applications would try again.
TEST(ImageFiles, ThatCantBeReadSayWhy) {
  struct Reader : LXFileReader {
    // Returning null differs from throwing: it must not be logged as a lack of memory, and the
    // error from reading the image has to reach the log.
    Ref<BWDictionary> properties(size_t) const override { return nullptr; }
    Ref<LXImage> image(size_t, size_t, Ref<BWError>* error) const override {
      return LXImageFail(error, kLXImageErrorUnsupported, "It is of an unknown kind.");
    }
  };
  const auto source = make<LXImageSource>(kLXImageTypeTIFF, std::make_unique<Reader>(), nullptr);
  const LogCapture log;
  EXPECT_FALSE(VLImage::imageWithLXImageSource(source, 0));
  EXPECT_TRUE(log.has("It is of an unknown kind."));
}

// An exception in the application's provider must not end the process. The next render calls the provider again.
TEST(Images, WhoseProviderThrowsAreNotWritten) {
  const auto pixels = bytes(kWidth, kHeight);
  // Captured by reference, so setting it later changes what the provider does in images that
  // already exist.
  bool fails = true;
  const auto block = [&](LXImageProvider&, const LXRect& r, const Ref<BWDictionary>&) {
    if (fails) throw std::runtime_error("nobody answers");
    // The request may start anywhere in the picture, so the offset skips whole rows of 4 * kWidth
    // bytes and then the pixels to its left.
    const size_t at = 4 * (static_cast<size_t>(r.y) * kWidth + static_cast<size_t>(r.x));
    // The block points into pixels without owning them. Its release callback is empty because
    // pixels lives until the end of the test.
    return make<LXImageBlockSet>(r, std::vector{make<LXImageBlock>(r, pixels->bytes() + at, kWidth * 4, [] {})});
  };
  for (const bool now : {false, true}) {
    fails = true;
    const auto made = LXImageCreateWithImageProvider(
        LXImageProviderCreate({kWidth, kHeight}, LXImageComponentType::Integer8, sRGB(), {.copyImageBlockSet = block},
                              {{kLXImageProviderAlphaIsPremultiplied, true}}));
    const auto image = VLImage::imageWithLXImage(made, {{kVLImageCacheImmediately, now}});
    // Even with immediate caching, a failing provider doesn't keep the image from being made. The
    // error appears when the pixels are needed.
    ASSERT_TRUE(image);
    Ref<BWError> error;
    EXPECT_FALSE(context()->PNGRepresentationOfImage(image, kVLFormatRGBA8, sRGB(), nullptr, &error));
    EXPECT_NE(error->localizedDescription().find("nobody answers"), std::string::npos);
    // An archive needs the pixels too, so it fails as well and must not be written without them.
    EXPECT_FALSE(bwArchivedData(image));
    fails = false;
    // The same image object is drawn again, so the earlier failure must not have been kept in
    // place of the pixels.
    expectPicture(image, "afterwards");
    EXPECT_TRUE(bwArchivedData(image));
  }
}

// The library releases sources in queues of its own. Otherwise, a callback could wait for a lock whose owner waits for
// the release.
TEST(Images, MayWaitForOtherThreadsInReleaseCallbacks) {
  using Call = std::function<void()>;
  constexpr size_t kSide = 4, kRow = 4 * kSide;
  // Static, because the bitmap uses these bytes without copying them and may be released on
  // another thread after this function has moved on.
  static uint8_t bytes[kRow * kSide];
  // A shared_ptr runs its deleter even for a null pointer. Captured in a callback, it makes the
  // call when the last copy of that callback is destroyed.
  const auto atEnd = [](const Call& call) { return std::shared_ptr<void>(nullptr, [call](void*) { call(); }); };
  const std::pair<const char*, std::function<Ref<VLImage>(const Call&)>> sources[] = {
      {"bitmap",
       [](const Call& call) {
         return VLImage::imageWithBitmapData(BWData::withBytesNoCopy(bytes, sizeof bytes, call), kRow, {kSide, kSide},
                                             kVLFormatRGBA8);
       }},
      {"surface",
       [](const Call& call) {
         const auto frame = DQPixelBufferCreate(kSide, kSide, 'BGRA');
         // The local frame is gone when the lambda returns. The surface then lives on through the
         // image, so the block runs only after the image lets go of it.
         PlexaAddReleaseBlock(frame->plexa(), call);
         return VLImage::imageWithPlexa(frame->plexa());
       }},
      {"provider",
       [&](const Call& call) {
         return VLImage::withImageProvider([own = atEnd(call)](void*, size_t, size_t, size_t, size_t, size_t) {}, kSide,
                                           kSide, kVLFormatRGBA8, nullptr);
       }},
      {"processor", [&](const Call& call) {
         return VLImage::whiteImage()->imageWithExtent({0, 0, kSide, kSide}, "", 0, 0, 0, nullptr, nullptr,
                                                       [own = atEnd(call)](const auto&, const auto&) {});
       }}};
  for (const auto& [name, source] : sources) {
    SCOPED_TRACE(name);
    const auto queue = work::Queue::create("lets go");
    std::promise<void> ended;
    // The callback waits for its turn in the queue. This is the lock of the comment above: it can
    // only be had once the queue is free.
    auto image = source([&] {
      queue->sync([] {});
      ended.set_value();
    });
    ASSERT_TRUE(image);
    // The image is released while the queue is busy with this very block. If the callback ran
    // right here, it would wait for a queue that is waiting for it, and neither would finish.
    queue->sync([&] { image = nullptr; });
    // The release may come from another thread at any time after the line above, so the test waits
    // for it instead of checking at once.
    EXPECT_EQ(ended.get_future().wait_for(std::chrono::minutes(1)), std::future_status::ready);
  }
}

// Layers have whole pixels although their size may be given in fractions.
TEST(Layers, BecomeImages) {
  const auto context = LXBitmapContextCreate(nullptr, description());
  // Less than one pixel wide, so there is nothing to draw on and no layer is made.
  EXPECT_FALSE(LXLayerCreateWithContext(context, {0.4, 100}));
  EXPECT_FALSE(VLImage::imageWithLXLayer(nullptr));
  // The size is rounded up to the full picture. Rounding to the nearest number would lose the last
  // column and row.
  const auto layer = LXLayerCreateWithContext(context, {kWidth - 0.8, kHeight - 0.8});
  LXContextDrawImage(LXLayerGetContext(layer), {0, 0, kWidth, kHeight}, picture());
  expectPicture(VLImage::imageWithLXLayer(layer), "layer");

  const auto own = VLContext::context()->createLXLayerWithSize({3, 2});
  EXPECT_EQ(VLImage::imageWithLXLayer(own)->extent(), (LXRect{0, 0, 3, 2}));
}

// The reader gives direct access to rows of rendered or loaded pixels. Rows count from the image's
// own extent, and places without a row return null.
TEST(RowReader, HoldsPlainPixels) {
  // The image is moved by (10, 20) to show that row 3, pixel 5 still means the picture's own
  // pixel, with red 50 and green 30.
  const auto image = VLImage::imageWithLXImage(picture())->imageByApplyingTransform({1, 0, 0, 1, 10, 20});
  const auto reader = VLImageRowReader::forImage(image, context(), sRGB());
  ASSERT_EQ(reader->width(), kWidth);
  ASSERT_EQ(reader->height(), kHeight);
  // The reader tells at which byte of a pixel each color lies, so the test doesn't depend on their
  // order.
  EXPECT_NEAR(reader->rowAtIndex(3)[4 * 5 + reader->red()], 50, 1);
  EXPECT_NEAR(reader->rowAtIndex(3)[4 * 5 + reader->green()], 30, 1);
  EXPECT_FALSE(reader->rowAtIndex(kHeight));
  EXPECT_EQ(VLImageRowReader::forImage(image, 6, sRGB(), context())->height(), 4u);
  // The requested length is an upper limit: a smaller picture is not enlarged to 600.
  EXPECT_EQ(VLImageRowReader::forImage(image, 600, sRGB(), context())->height(), kHeight);
  // An image without end has no longer side that could be scaled to 6.
  EXPECT_FALSE(VLImageRowReader::forImage(VLImage::redImage(), 6, sRGB(), context()));
  // The longer side has the requested length, wherever the image lies, and edge pixels are opaque.
  const auto red = VLImage::redImage()->imageByCroppingToRect({-10, 5, 400, 100});
  const auto small = VLImageRowReader::forImage(red, 50, sRGB(), context());
  ASSERT_EQ(small->width(), 50u);
  // The crop of 400 by 100 is reduced by 8, which gives 50 by 12.5, and the half row counts as a
  // whole one.
  ASSERT_EQ(small->height(), 13u);
  // Looks at the four corners. Row 12 is only half covered, yet its alpha must be 255 and not
  // about 128.
  for (const uint32_t y : {0, 12})
    for (const int x : {0, 49}) EXPECT_EQ(small->rowAtIndex(y)[4 * x + small->alpha()], 255) << x << " " << y;
  // Without a requested length the endless image still gives a reader, but one that has no rows.
  EXPECT_FALSE(VLImageRowReader::forImage(VLImage::redImage(), context())->rowAtIndex(0));

  const TestFolder folder;
  const auto drawn = VLImageRowReader::fromImageFile(folder.write("p.png", file(kLXImageTypePNG)->text()));
  ASSERT_TRUE(drawn);
  EXPECT_EQ(drawn->rowAtIndex(3)[4 * 5 + drawn->red()], 50);
  EXPECT_FALSE(VLImageRowReader::fromImageFile(folder / "none"));

  // The dump is a property list, so reading it back and building a reader from it must give the
  // same bytes.
  ASSERT_TRUE(drawn->dumpImageAsDict(folder / "dump"));
  const auto list = as<BWDictionary>(bwPropertyListFromData(*BWData::withContentsOfFile(folder / "dump")));
  const auto again = VLImageRowReader::withDictionary(list);
  ASSERT_TRUE(again);
  // Compares all rows in one run from the first, which relies on rows that follow each other
  // without padding.
  EXPECT_TRUE(std::equal(drawn->rowAtIndex(0), drawn->rowAtIndex(0) + kWidth * kHeight * 4, again->rowAtIndex(0)));
  // Each entry in turn gets a huge number. For the sizes this exceeds the data, for green it
  // points outside a pixel, and for bytes it is a number where data is expected.
  for (const char* key : {"width", "height", "bpr", "green", "bytes"}) {
    const auto value = (*list)[key];
    list->set(key, INT64_MAX);
    EXPECT_FALSE(VLImageRowReader::withDictionary(list)) << key;
    // Puts the entry back, so that the next key is the only wrong one.
    list->set(key, value);
  }
}

}  // namespace
