// Images as recipes: what each operation adds, and where it has nothing to add.
#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <thread>

#include "Basework/Array.h"
#include "Basework/Null.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLImage.h"
#include "support/graphs.h"
#include "support/log-capture.h"

namespace {

using Image = Ref<VLImage>;

// The name "source" is what recipes print at their innermost place. The default extent of 100 by
// 50 is the one that the offsets in the expected matrices come from, so changing it breaks those
// strings.
Image source(const LXRect& extent = {0, 0, 100, 50}, VL::SourceTraits traits = {}) {
  return VLImage::imageWithInternalRepresentation(make<VL::TestSource>("source", extent, traits));
}
// A null image becomes "nil", so that refused operations can be compared as text like the others.
std::string recipe(const Image& i) { return i ? VL::in_words(i->_internalRepresentation()) : "nil"; }
Ref<LXColorSpace> named(const char* name) { return LXColorSpaceCreateWithName(name); }

TEST(Image, RemembersItsBaseColorSpaceUntilItIsToneMapped) {
  // The gamma stands for an operation that comes after the conversion: the base color space has to
  // be handed on through it, and its absence after tone mapping must be handed on as well.
  const auto pq = named(kLXColorSpaceITUR_2100_PQ);
  EXPECT_EQ(source()->imageByColorMatchingColorSpaceToWorkingSpace(pq)->_imageByApplyingGamma(2)->baseColorSpace(), pq);
  const Image mapped = source()->imageByToneMappingColorSpaceToWorkingSpace(pq);
  EXPECT_EQ(mapped->colorSpace(), named(kLXColorSpaceDisplayP3));
  EXPECT_FALSE(mapped->baseColorSpace());
  EXPECT_FALSE(mapped->_imageByApplyingGamma(2)->baseColorSpace());
}

// Otherwise, a title over a video would change the video's brightness.
TEST(Image, CompositesAreAsBrightAsTheirBrightestImage) {
  const auto pq = named(kLXColorSpaceITUR_2100_PQ), sRGB = named(kLXColorSpaceSRGB);
  const Image film = source()->imageByColorMatchingColorSpaceToWorkingSpace(pq);
  const Image title = source({0, 0, 9, 9}, {.headroom = 1})->imageByColorMatchingColorSpaceToWorkingSpace(sRGB);
  // The title covers only 9 by 9 pixels and has a headroom of 1, yet the composite takes PQ and
  // 1000 / 203, about 4.93, from the film. The loop checks this with the title above, below and
  // nested, in a transition, and in a crop that lies wholly within the title.
  const Image titled = title->imageByCompositingOverImage(film);
  for (const Image& i : {titled, film->imageByCompositingOverImage(title), titled->imageByCompositingOverImage(title),
                         film->imageByApplyingFilter("VLDissolveTransition", {{"inputTargetImage", title}}),
                         titled->imageByCroppingToRect({0, 0, 5, 5})}) {
    EXPECT_EQ(i->baseColorSpace(), pq) << recipe(i);
    EXPECT_FLOAT_EQ(i->_light(), 1000 / 203.0f) << recipe(i);
  }
  EXPECT_EQ(titled->headroom(), 0);  // 0, as the exact headroom is unknown
  // Tone mapping leaves the film without a base color space, so the title's sRGB is the one that
  // remains for the composite.
  const Image compressed = source()->imageByToneMappingColorSpaceToWorkingSpace(pq);
  EXPECT_EQ(title->imageByCompositingOverImage(compressed)->baseColorSpace(), sRGB);
}

TEST(Image, OperationsBecomeRecipes) {
  const Image s = source(), opaque = source({0, 0, 100, 50}, {.opaque = true}), color = VLImage::redImage();
  // A null Ref on which operations are called. Each has to give null again instead of crashing, so
  // that callers needn't check each link of a chain.
  const auto none = Image();
  const auto sRGB = named(kLXColorSpaceSRGB), p3 = named(kLXColorSpaceDisplayP3), pq = named(kLXColorSpaceITUR_2100_PQ);
  // Matrices map x to a·x + c·y + tx and y to b·x + d·y + ty. Orientation 6 of the 100 by 50
  // source thus sends (x, y) to (y, 100 - x), which puts the corner (100, 0) at the origin. A
  // matrix that collapses the plane gives clear for a finite image but nil for a clamped, infinite
  // one. A crop at x = 100 only touches the source's edge, so nothing is left of it.
  const struct {
    Image result;
    const char* recipe;
  } cases[] = {
      {s->imageByApplyingTransform({2, 0, 0, 2, 0, 0}), "affine [2 0 0 2 0 0](source)"},
      {s->imageByApplyingTransform({0, 0, 0, 0, 1, 1}), "fill clear"},
      {s->imageByClampingToExtent()->imageByApplyingTransform({0, 0, 0, 0, 1, 1}), "nil"},
      {s->imageByApplyingOrientation(6), "affine [0 -1 1 0 0 100](source)"},
      {s->imageByApplyingLXOrientation(8), "affine [0 1 -1 0 50 0](source)"},
      {s->imageByCroppingToRect({10.2, 10.2, 0.5, 0.5}), "crop [10.2 10.2 0.5 0.5](source)"},
      {s->imageByCroppingToRect({100, 0, 10, 10}), "fill clear"},
      {s->imageByClampingToRect({0, 0, 10, 10}), "clampRect [0 0 10 10](source)"},
      {s->imageByClampingToRect({200, 0, 10, 10}), "fill clear"},
      {s->imageByPremultiplyingAlpha()->imageByPremultiplyingAlpha(), "premultiply(premultiply(source))"},
      {s->imageByUnpremultiplyingAlpha()->imageByPremultiplyingAlpha(), "source"},
      {opaque->imageByPremultiplyingAlpha(), "source"},
      {s->imageBySettingAlphaOneInExtent({0, 0, 10, 10}), "crop [0 0 10 10](swizzle_rgb1(source))"},
      {s->_imageByApplyingGamma(1.02), "gamma 1.02(source)"},
      {s->imageByColorMatchingWorkingSpaceToColorSpace(p3)->imageByColorMatchingColorSpaceToWorkingSpace(p3), "source"},
      {s->imageByColorMatchingColorSpaceToWorkingSpace(p3)->imageByColorMatchingWorkingSpaceToColorSpace(p3), "source"},
      {s->imageByToneMappingColorSpaceToWorkingSpace(sRGB), "nil"},
      {s->_imageByToneMappingColorSpaceToWorkingSpace(pq, 17), "nil"},
      {s->imageByInsertingIntermediate(true), "intermediate-cached(source)"},
      {s->imageByInsertingIntermediate(false), "intermediate-uncached(source)"},
      {s->imageByInsertingIntermediate(), "intermediate(source)"},
      {s->imageBySamplingNearest(), "samplemode nearest(source)"},
      // No image gives no image, however long the chain.
      {none->imageByCroppingToRect({0, 0, 1, 1})->imageByClampingToExtent()->imageBySamplingLinear(), "nil"},
      {none->imageByPremultiplyingAlpha(), "nil"},
      {none->imageBySettingAlphaOneInExtent({0, 0, 1, 1}), "nil"},
      {none->imageByColorMatchingWorkingSpaceToColorSpace(p3), "nil"},
  };
  // Comparing the words checks both which steps were added and which were left out, such as a
  // conversion that is undone by its inverse.
  for (const auto& c : cases) EXPECT_EQ(recipe(c.result), c.recipe);

  // Here the operation must return the very image it was called on, not an equal recipe. Some are
  // exact identities, others too slight to matter: a gamma of 1.005 is dropped, while 1.02 in the
  // table above is kept. Orientation 9 is outside 1 to 8 and is ignored.
  const Image same[] = {s->imageByApplyingTransform({}),
                        s->imageByCroppingToRect({0, 0, 100, 50}),
                        s->imageByClampingToRect(LXRectInfinite),
                        s->_imageByApplyingGamma(1.005),
                        s->_imageByApplyingColorMatrixRed({1, 0, 0}, {0, 1, 0}, {0, 0, 1.0002f}, {}),
                        s->imageByApplyingOrientation(9),
                        s->imageByApplyingOrientation(1),
                        s->imageByCompositingOverImage(nullptr),
                        s->imageByApplyingGaussianBlurWithSigma(0.1)};
  for (const auto& i : same) EXPECT_EQ(i, s) << recipe(i);
  // A plain color looks the same everywhere, so clamping, turning and even a collapsing matrix,
  // which turns the finite source into clear, leave it as it is.
  EXPECT_EQ(color->imageByClampingToExtent(), color);
  EXPECT_EQ(color->imageByApplyingOrientation(3), color);
  EXPECT_EQ(color->imageByApplyingTransform({0, 0, 0, 0, 1, 1}), color);

  const LogCapture log;
  EXPECT_EQ(s->imageByApplyingTransform({1, 0, 0, 1, NAN, 0}), VLImage::emptyImage());
  EXPECT_TRUE(log.has("transform contains NAN values."));
  // Setting valid properties must not log the complaint, so this has to be checked before the
  // boxed number is passed, which does log it. The number is then ignored and the image returned
  // unchanged.
  EXPECT_EQ(s->imageBySettingProperties(s->properties()), s);
  EXPECT_FALSE(log.has("is not a BWDictionary"));
  EXPECT_EQ(s->imageBySettingProperties(BWNumber::box(1)), s);
  EXPECT_TRUE(log.has("is not a BWDictionary"));
}

// Light that an output without headroom can't show is compressed before it is converted.
TEST(Image, BrightSourcesAreToneMappedForPlainOutputs) {
  const auto pq = named(kLXColorSpaceITUR_2100_PQ);
  const Image bright = source()->imageByTaggingWithColorSpace(pq);
  const std::string plain = recipe(bright->imageByColorMatchingWorkingSpaceToColorSpace(named(kLXColorSpaceSRGB)));
  EXPECT_NE(plain.find("tonemapped_to_sdr"), plain.npos) << plain;
  // Extended sRGB can hold values above 1, so the light needs no compression and the recipe must
  // not contain a tone mapping step.
  const std::string extended =
      recipe(bright->imageByColorMatchingWorkingSpaceToColorSpace(named(kLXColorSpaceExtendedSRGB)));
  EXPECT_EQ(extended.find("tonemapped"), extended.npos) << extended;
}

TEST(Image, ExtentIsInWholePixels) {
  // An overhang of 0.0005 is ignored and the width stays 10. The next source reaches from 0.5 to
  // 10.5, so its extent grows outwards to 0 and 11.
  EXPECT_EQ(source({0, 0, 10.0005, 10})->extent(), (LXRect{0, 0, 10, 10}));
  EXPECT_EQ(source({0.5, 0.5, 10, 10})->extent(), (LXRect{0, 0, 11, 11}));
  EXPECT_TRUE(LXRectIsInfinite(VLImage::clearImage()->extent()));
  // Clear made from components has a null extent, unlike clearImage(), which is infinite. Code
  // that takes the union or intersection of extents sees a difference between the two.
  EXPECT_TRUE(LXRectIsNull(VLImage::withColorR(0, 0, 0, 0)->extent()));
  EXPECT_EQ(VLImage::emptyImage(), VLImage::nullImage());
  EXPECT_NE(VLImage::withEmptyClearColor(), VLImage::emptyImage());
  EXPECT_FALSE(VLImage::imageWithColor(nullptr));
}

// The corner of an image that is turned upright stands at the origin.
TEST(Image, OrientationsFillTheUprightRectangle) {
  const Image s = source({0, 0, 4000, 3000});
  for (int o = 1; o <= 8; o++) {
    // Orientations 5 to 8 swap width and height. The clamped image is infinite, so the rectangle
    // of its picture is compared instead of its extent.
    const LXRect upright = o < 5 ? LXRect{0, 0, 4000, 3000} : LXRect{0, 0, 3000, 4000};
    EXPECT_EQ(s->imageByApplyingOrientation(o)->extent(), upright);
    EXPECT_EQ(s->imageByClampingToExtent()->imageByApplyingOrientation(o)->_extentOfPicture(), upright);
  }
  // Away from the origin, the mirror still uses the width, not the right edge: x becomes 40 - x,
  // so 100 to 140 lands on -60 to -100 and the new origin is -100.
  EXPECT_EQ(source({100, 50, 40, 20})->imageByApplyingOrientation(2)->extent(), (LXRect{-100, 50, 40, 20}));
}

TEST(Image, DeepRecipesAreReleased) {
  Image i = source();
  // If each image were released from within the release of the one that wraps it, a chain of
  // 200,000 would exhaust the stack when i is set to null at the end.
  for (int n = 0; n < 200000; n++) i = i->_imageByClampingAlpha();
  EXPECT_EQ(i->isOpaque(), source()->isOpaque());  // answers must not take as many nested calls either
  EXPECT_EQ(i->properties()->count(), source()->properties()->count());
  i = nullptr;
}

// The bytes are left unwritten, so tests may look at recipes, extents and properties of such
// images, but not at their colors.
Ref<BWData> pixels(size_t length) {
  uint8_t* bytes;
  return BWData::withLength(length, &bytes);
}

TEST(Image, BitmapsAreReadInPlaceOrOnDemand) {
  // Ten rows of 404 bytes make 4,040. The part taken further down starts at byte 204 and has 3,836
  // left, which is exactly nine rows of 404 and a last one of 50 pixels with 4 bytes each. One
  // byte less must be refused.
  const auto data = pixels(404 * 10);
  const auto recipeOf = [&](size_t rowBytes, LXSize size, VLFormat f, Ref<BWDictionary> options = nullptr) {
    return VLImage::imageWithBitmapData(data, rowBytes, size, f, options);
  };
  // Sizes are rounded up where rows can be wrapped, down where they are copied.
  EXPECT_EQ(recipeOf(404, {100.5, 10}, kVLFormatRGBA8)->extent(), (LXRect{0, 0, 101, 10}));
  // 404 bytes hold 101 whole pixels of 4 bytes, so 100.5 can be rounded up without reading past a
  // row. 402 isn't a multiple of 4, and the width becomes 100.
  EXPECT_EQ(recipeOf(402, {100.5, 10}, kVLFormatRGBA8)->extent(), (LXRect{0, 0, 100, 10}));

  // Bitmaps start with their top row while images have their origin at the bottom, so the recipe
  // flips them with y = 10 - y. A single row has nothing to flip and gets no matrix.
  const Image wrapped = recipeOf(404, {100, 10}, kVLFormatRGBA8);
  const std::string words = recipe(wrapped);
  EXPECT_TRUE(words.starts_with("affine [1 0 0 -1 0 10](colormatch")) << words;
  EXPECT_EQ(recipe(recipeOf(404, {100, 1}, kVLFormatRGBA8)).find("affine"), words.npos);
  // The null is typed so that it is taken as the color space and not as the options. Without a
  // color space, there is nothing to convert from.
  const std::string bare =
      recipe(VLImage::imageWithBitmapData(data, 404, {100, 10}, kVLFormatRGBA8, Ref<LXColorSpace>()));
  EXPECT_EQ(bare.find("colormatch"), words.npos) << bare;

  // The data may end with the last pixel, such as that of a part of a larger image.
  for (const int missing : {0, 1})
    EXPECT_EQ(
        !VLImage::imageWithBitmapData(data->subdata(204, 404 * 10 - 204 - missing), 404, {50, 10}, kVLFormatRGBA8),
        missing == 1);

  const LogCapture log;
  // Eleven rows need 4,444 bytes, more than the 4,040 there are.
  EXPECT_FALSE(recipeOf(404, {100, 11}, kVLFormatRGBA8));
  EXPECT_TRUE(log.has("data length was less than height times bytesPerRow."));
  // Four rows of this length come to 2 to the 64th where size_t has 64 bits, which wraps to 0. A
  // check that simply multiplied would find enough data.
  EXPECT_FALSE(recipeOf(SIZE_MAX / 4 + 1, {100, 4}, kVLFormatRGBA8));
  EXPECT_FALSE(recipeOf(404, {100, 10}, 0x7777));
  EXPECT_TRUE(log.has("is not supported."));
  // Ten rows of 100 bytes fit into the data, so it must be the check of the row length that
  // refuses this: 100 pixels need 400 bytes.
  EXPECT_FALSE(recipeOf(100, {100, 10}, kVLFormatRGBA8));
  EXPECT_TRUE(log.has("bytesPerRow was less than"));
  EXPECT_FALSE(recipeOf(404, {0, 10}, kVLFormatRGBA8));
  EXPECT_FALSE(recipeOf(404, {NAN, 10}, kVLFormatRGBA8));
}

// This way, a crop of a photo is written with the photo's own values, whatever its profile.
TEST(Image, KeepsItsColorSpaceWhenPixelsAreOnlyMoved) {
  const auto p3 = LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3);
  const auto photo = VLImage::imageWithBitmapData(pixels(400 * 10), 400, {100, 10}, kVLFormatRGBA8, p3);
  // Converting to the photo's own space should cancel the conversion made when it was read. Any
  // "colormatch" left in the recipe means that the values take a detour through the working space.
  const auto converts = [&](const Image& image) {
    return recipe(image->imageByColorMatchingWorkingSpaceToColorSpace(p3)).find("colormatch") != std::string::npos;
  };
  // A quarter turn and a crop on whole pixels keep each value as it is. Scaling by half mixes
  // neighbors, which has to happen in the working space, so there the conversions stay.
  EXPECT_FALSE(converts(photo->imageByApplyingOrientation(6)->imageByCroppingToRect({3, 2, 5, 20})));
  EXPECT_TRUE(converts(photo->imageByApplyingTransform({0.5, 0, 0, 0.5, 0, 0})));

  // 200,000 translations in a row must not overflow the stack.
  Image moved = photo;
  // Even n moves left by 1 and odd n right by 1. As the count is even, the moves add up to zero
  // and the extent must match the photo's again.
  for (int n = 0; n < 200000; n++) moved = moved->imageByApplyingTransform({1, 0, 0, 1, n % 2 ? 1.0 : -1.0, 0});
  EXPECT_EQ(moved->imageByColorMatchingWorkingSpaceToColorSpace(p3)->extent(), photo->extent());
}

TEST(Image, DoesntChangeWithThePropertiesThatItReturned) {
  const auto place = BWDictionary::of({{"{GPS}", BWDictionary::of({{"Latitude", 48.5}})}});
  const Image photo = VLImage::whiteImage()->imageBySettingProperties(place);
  const auto told = photo->properties();
  // The inner dictionary is changed first, as it can't be reached once its entry is removed. Both
  // levels are changed because a shallow copy would protect only the outer one.
  as<BWDictionary>((*told)["{GPS}"])->set("Latitude", nullptr);
  told->set("{GPS}", nullptr);
  EXPECT_EQ(told->count(), 0u);
  EXPECT_TRUE(photo->properties()->isEqual(*place));
}

TEST(Image, OptionsSayHowASourceIsRead) {
  const auto data = pixels(400 * 10);
  const auto with = [&](Ref<BWDictionary> options) {
    return VLImage::imageWithBitmapData(data, 400, {100, 10}, kVLFormatRGBA8, options);
  };
  const auto properties = BWDictionary::of(
      {{"Orientation", 6}, {"Artist", "A"}, {"nested", BWDictionary::of({{"Orientation", 6}, {"x", 1}})}});

  // Orientation 6 makes 10 by 100 out of 100 by 10. Once it is applied, the key has to go from the
  // nested dictionary too, or the properties would still describe the pixels as turned.
  const Image turned = with({{kVLImageProperties, properties}, {kVLImageApplyOrientationProperty, true}});
  EXPECT_EQ(turned->extent(), (LXRect{0, 0, 10, 100}));
  EXPECT_TRUE(
      turned->properties()->isEqual(*BWDictionary::of({{"Artist", "A"}, {"nested", BWDictionary::of({{"x", 1}})}})));
  EXPECT_TRUE(with({{kVLImageProperties, properties}})->properties()->isEqual(*properties));

  // Some flags only accept `true`, others also 1.
  EXPECT_TRUE(LXRectIsInfinite(with({{kVLImageClampToEdge, true}})->extent()));
  EXPECT_FALSE(LXRectIsInfinite(with({{kVLImageClampToEdge, 1}})->extent()));
  EXPECT_TRUE(with({{kVLImageAlphaOne, 1}})->isOpaque());

  // A content digest identifies pixels, wherever they come from.
  const char *name = "sixteen letters!", *other = "sixteen letters?";
  // The names have exactly 16 characters, the least that is accepted, and differ only in the last
  // one. Each call makes a new image, so equal digests can't come from comparing an image with
  // itself.
  EXPECT_EQ(with({{kVLImageContentDigest, name}})->digest(), with({{kVLImageContentDigest, name}})->digest());
  EXPECT_NE(with({{kVLImageContentDigest, name}})->digest(), with({{kVLImageContentDigest, other}})->digest());
  // These two would have the same digest if others could predict it.
  const auto content = [](std::array<uint64_t, 8> c) { return BWData::withBytes(c.data(), sizeof c); };
  const auto known = content({1, 2, 3, 4, 5, 6, 7, 8});
  const auto forged =
      content({9, 10, 11, 12, 0x2a359f08628a3728, 0x2a359f08628a3729, 0x2a359f08628a372a, 0x2a359f08628a372b});
  EXPECT_NE(with({{kVLImageContentDigest, known}})->digest(), with({{kVLImageContentDigest, forged}})->digest());

  const LogCapture log;
  with({{kVLImageContentDigest, "fifteen letters"}});
  EXPECT_TRUE(log.has("is not a BWString of at least length 16."));
  // A headroom between 0 and 1 is reported and then read as 1, while 4 is taken as given.
  EXPECT_EQ(with({{kVLImageContentHeadroom, 0.5}})->contentHeadroom(), 1);
  EXPECT_TRUE(log.has("should be 0 or greater than or equal to 1.0."));
  EXPECT_EQ(with({{kVLImageContentHeadroom, 4.0}})->contentHeadroom(), 4);
}

TEST(Image, ItsUserInfoMayChangeWhileOthersReadIt) {
  const Image image = source();
  // Set before the second thread starts, so that no reader can find the user info still missing.
  image->setUserInfo("a text");
  std::atomic<int> torn = 0;
  // Both threads read, but only one sets. It sets an equal text each time, so any other
  // description means that a reader saw a value that was being replaced or already released.
  const auto use = [&](bool sets) {
    for (int i = 0; i < 20'000; ++i) {
      if (sets) image->setUserInfo("a text");
      torn += image->userInfo()->description() != "a text";
    }
  };
  std::thread setter(use, true);
  use(false);
  // The count is final only after the join, and a std::thread that is destroyed while joinable
  // ends the program.
  setter.join();
  EXPECT_EQ(torn, 0);
}

TEST(Image, ProviderTilesMustCoverTheImage) {
  // Only whether an image is made matters here. The callback can be empty because nothing is
  // rendered.
  const auto with = [](Ref<BWDictionary> options) {
    return static_cast<bool>(VLImage::withImageProvider([](void*, size_t, size_t, size_t, size_t, size_t) {}, 250, 200,
                                                        kVLFormatRGBAh, nullptr, options));
  };
  EXPECT_TRUE(with({{kVLImageProviderTileSize, BWNull::null()}}));
  // A 0 is accepted in a tile size but refused in an array of widths, as below. Such an array
  // needn't add up to the width of 250 either: a single 100 will do.
  EXPECT_TRUE(with({{kVLImageProviderTileSize, BWArray::of(0, 64)}}));
  EXPECT_TRUE(with({{kVLImageProviderTileWidthArray, BWArray::of(100)}}));
  const LogCapture log;
  EXPECT_FALSE(with({{kVLImageProviderTileSize, "64"}}));
  EXPECT_FALSE(with({{kVLImageProviderTileWidthArray, BWArray::of(100, 0)}}));
  EXPECT_TRUE(log.has("has an entry that is less than or equal to 0."));
  EXPECT_FALSE(with({{kVLImageProviderTileWidthArray, BWArray::of("x")}}));
  EXPECT_FALSE(with({{kVLImageProviderTileHeightArray, 100}}));
  EXPECT_TRUE(log.has("kVLImageProviderTileHeightArray value present but not an BWArray."));
}

}  // namespace
