// The photo effects and the film grain, with the files that the build generates for them.
#include <set>

#include "Basework/Process/Module.h"
#include "Velorin/VLFilter.h"
#include "core/host.h"
#include "support/in-parallel.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace VL {
namespace {

// These tests compare the photo effect filters with cube files applied directly through
// VLColorCube, and the grain filter with a formula over its stored noise tile. Most build an input
// with testPicture or flat, run the filter by name and check pixels, while some compare only
// digests, so nothing is rendered there. Several expected values come from files of the build, so
// those files must exist before the tests run. The host setting also decides which cube a look
// uses, so a test that overrides it has to check the current look first.
constexpr LXRect kAll{0, 0, 64, 48};

Ref<VLImage> flat(float level, int width = 64, int height = 48) {
  return picture(width, height, [=](int, int) { return vec4{level, level, level, 1}; });
}
// The data must hold a cube of 17 steps per side, because the dimension is fixed here and not read
// from the file.
Ref<VLImage> throughFile(const std::string& cube) {
  const auto data = BWData::withContentsOfFile(bwProductFile("looks/" + cube + ".scube"));
  return testPicture()->imageByApplyingFilter("VLColorCube", {{"inputCubeDimension", 17}, {"inputCubeData", data}});
}
// The reference is rendered once in software, and `image` is then compared with those stored
// pixels.
void expectSame(const Ref<VLImage>& image, const Ref<VLImage>& other) {
  const Picture p = rendered(Renderer::Software, other, kAll);
  expectPicture(image, kAll, [&](int x, int y) { return p.at(x, y); });
}

// 18 looks with 5 versions give 90 outputs but just 33 digests, so several versions must share a
// result. A look that falls back to another's cube lowers the count.
TEST(PhotoEffects, HaveAFileForEveryVersion) {
  const auto image = testPicture(), depth = flat(0.5f);
  std::set<uint64_t> different;
  for (const std::string look : {"Noir", "Mono", "Tonal", "StageMono", "Instant", "Transfer", "Chrome", "Fade",
                                 "Process", "3DVivid", "3DVividWarm", "3DVividCool", "3DDramatic", "3DDramaticWarm",
                                 "3DDramaticCool", "3DSilverplate", "3DNoir", "3DCommercial"})
    for (int version = -1; version <= 3; ++version) {
      const auto filter = VLFilter::filterWithName("VLPhotoEffect" + look, {{"inputImage", image}});
      filter->setValue(version, kVLInputVersionKey);
      if (look.starts_with("3D")) filter->setValue(depth, "inputDepthMap");
      const auto output = filter->outputImage();
      ASSERT_TRUE(output) << look << " " << version;
      different.insert(output->digest());
    }
  EXPECT_EQ(different.size(), 15u + 18u);

  // The capture has to exist before the filter runs. Without a look in its name the filter finds
  // no cube, so it returns no image and logs the message about the dimension.
  const LogCapture log;
  EXPECT_FALSE(image->imageByApplyingFilter("VLPhotoEffect"));
  EXPECT_TRUE(log.has("inputCubeDimension must be from 2 through 128."));
}

TEST(PhotoEffects, OldApplicationsKeepTheirLooks) {
  expectSame(testPicture()->imageByApplyingFilter("VLPhotoEffectMono"), throughFile("VLPhotoEffectMono.2"));
  HostOverride old;
  // From here on Mono takes its first cube instead of the second, and 3DVivid takes the file
  // without a number.
  old->current = false;
  expectSame(testPicture()->imageByApplyingFilter("VLPhotoEffectMono"), throughFile("VLPhotoEffectMono.1"));
  expectSame(testPicture()->imageByApplyingFilter("VLPhotoEffect3DVivid"), throughFile("VLPhotoEffect3DVivid"));
}

TEST(PhotoEffects, LookAsTheyAreNamed) {
  const auto of = [](const std::string& look, vec4 color) {
    const auto image = picture(1, 1, [=](int, int) { return color; });
    return rendered(image->imageByApplyingFilter("VLPhotoEffect" + look), {0, 0, 1, 1}).at(0, 0);
  };
  constexpr vec4 kTan{0.6f, 0.5f, 0.4f, 1}, kGray{0.5f, 0.5f, 0.5f, 1};
  // Warmth is red minus blue. Tan starts at 0.6 - 0.4 = 0.2, so above 0.25 means stronger colours
  // and below 0.12 paler ones. Gray starts at 0, so its warmth is purely the tint of the look.
  const auto warmth = [&](const char* look, vec4 color) { return of(look, color).x - of(look, color).z; };
  for (const char* look : {"Noir", "Mono", "Tonal", "StageMono", "3DNoir"}) EXPECT_EQ(warmth(look, kTan), 0) << look;
  for (const char* look : {"Chrome", "3DVivid"}) EXPECT_GT(warmth(look, kTan), 0.25) << look;
  for (const char* look : {"Transfer", "3DVividWarm", "3DDramaticWarm"}) EXPECT_GT(warmth(look, kGray), 0.1) << look;
  for (const char* look : {"Process", "3DVividCool", "3DDramaticCool"}) EXPECT_LT(warmth(look, kGray), -0.1) << look;
  EXPECT_LT(warmth("Fade", kTan), 0.12);
}

TEST(PhotoEffects, BlendTwoCubesByADepthMapOfAnySizeAndPosition) {
  const auto near = rendered(throughFile("VLPhotoEffect3DVivid.1"), kAll);
  const auto far = rendered(throughFile("VLPhotoEffect3DVividBG.1"), kAll);
  const auto image = testPicture()->imageByApplyingTransform({1, 0, 0, 1, 100, 200});
  // Three bands: before the threshold, halfway, and far away.
  const auto bands = [](int width, int height) {
    return picture(width, height,
                   [=](int x, int) {
                     // With a width of 64 the bands change at x = 16 and 48, with 16 at x = 4 and
                     // 12. Stretched over the image, both maps give the same bands, and their
                     // offset of -5, 3 must not matter.
                     return vec4{x < width / 4 ? 0.04f : x < width * 3 / 4 ? 0.25f : 0.9f, 0, 0, 1};
                   })
        ->imageByApplyingTransform({1, 0, 0, 1, -5, 3});
  };
  for (const auto& depth : {bands(16, 6), bands(64, 48)}) {
    SCOPED_TRACE(depth->description());
    const auto output = image->imageByApplyingFilter("VLPhotoEffect3DVivid", {{"inputDepthMap", depth}});
    // The strips cover x = 0 to 12, 26 to 38 and 52 to 64. They stay at least 4 pixels away from
    // the changes at 16 and 48, where scaling a small map mixes two depths.
    for (const auto [left, share] : {std::pair{0, 0.0f}, {26, 0.5f}, {52, 1.0f}})
      expectPicture(output->imageByCroppingToRect(image->extent()), {100.0 + left, 200, 12, 48}, [&](int x, int y) {
        return near.at(x - 100, y - 200) * (1 - share) + far.at(x - 100, y - 200) * share;
      });
  }
}

TEST(PhotoEffects, GetGrainOnlyWithADepthMap) {
  const auto image = testPicture(), depth = flat(0.2f);
  const auto noir = [&](const Ref<BWDictionary>& inputs) {
    return image->imageByApplyingFilter("VLPhotoEffect3DNoir", inputs);
  };
  EXPECT_EQ(noir(nullptr)->digest(), noir({{"inputGrainAmount", 0}})->digest());
  // At a scale of 0.5 the default grain must equal an amount of 0.125 at ISO 50, added after the
  // cubes are blended.
  const auto byHand = noir({{"inputDepthMap", depth}, {"inputGrainAmount", 0}})
                          ->imageByApplyingFilter("VLPhotoGrain", {{"inputAmount", 0.125}, {"inputISO", 50}});
  EXPECT_EQ(noir({{"inputDepthMap", depth}, {"inputScale", 0.5}})->digest(), byHand->digest());
}

TEST(PhotoEffects, ShareACubeBetweenThreads) {
  std::vector<int> widths;
  // Each width makes a different image, so the calls have only the cube of the look in common.
  for (int width = 1; width <= 200; ++width) widths.push_back(width);
  forEachInParallel(widths, [](int width) {
    EXPECT_EQ(flat(0.5f, width, 1)->imageByApplyingFilter("VLPhotoEffectFade")->extent().width, width);
  });
}

TEST(PhotoGrain, AddsNoiseAccordingToTheISOSpeed) {
  const auto tile = BWData::withContentsOfFile(bwProductFile("looks/noiseImage.rgba"));
  ASSERT_EQ(tile->length(), 514u * 2080);
  // The tile has 512 pixels per side and a border of one pixel, in rows of 2080 bytes from top to
  // bottom. So y = 0 is row 512, y = 511 is row 1, and y = -10 wraps to 502, which is row 10.
  const auto stored = [&](int x, int y, int channel) {
    return tile->bytes()[(512 - (y & 511)) * 2080 + 4 * (1 + (x & 511)) + channel] / 255.0;
  };
  const struct {
    double iso;
    // A speed lies between two channels of the tile: ISO 100 takes two thirds of channel 1 and one
    // third of channel 2.
    int channel;
    double toNext, contrast;
  } speeds[] = {{1, 0, 0, 0.3}, {50, 1, 0, 0.5077}, {100, 1, 1 / 3.0, 0.5583}, {9999, 2, 1, 0.9788}};
  // The checked area lies outside 64 x 48, so the gray has to continue without end.
  const auto gray = flat(0.25f)->imageByClampingToExtent();
  for (const auto& s : speeds) {
    SCOPED_TRACE(s.iso);
    const auto image = gray->imageByApplyingFilter("VLPhotoGrain", {{"inputISO", s.iso}, {"inputAmount", 0.5}});
    expectPicture(
        image, {500, -10, 24, 20},
        [&](int x, int y) {  // where four tiles meet
          const double grain = std::lerp(stored(x, y, s.channel), stored(x, y, s.channel + 1), s.toNext) - 0.5;
          // Grain is added to the 3.51th root of the brightness, and the amount of 0.5 averages
          // the result with the original. At ISO 50 a stored 1 gives a grain of 0.5: 0.674 + 0.095
          // = 0.769, which becomes 0.398, and the average with 0.25 is 0.324.
          const auto v = float((0.25 + std::pow(std::pow(0.25, 1 / 3.51) + 0.375 * s.contrast * grain, 3.51)) / 2);
          return vec4{v, v, v, 1};
        },
        1e-3f);
  }
}

TEST(PhotoGrain, GetsStrongerWithTheISOSpeed) {
  double last = 0;
  for (const double iso : {20, 50, 100, 200, 400, 800, 1600, 3200}) {
    const Picture p = rendered(flat(0.25f)->imageByApplyingFilter("VLPhotoGrain", {{"inputISO", iso}}), kAll);
    double squares = 0;
    for (int y = 0; y < 48; ++y)
      for (int x = 0; x < 64; ++x) squares += std::pow(p.at(x, y).x - 0.25, 2);
    // As `last` starts at 0, even ISO 20 must add some grain.
    EXPECT_GT(squares, last) << iso;
    last = squares;
  }
}

TEST(PhotoGrain, KeepsTheBrightnessAndFollowsItsSeed) {
  const auto grainy = [](double seed) {
    return rendered(flat(0.25f)->imageByApplyingFilter("VLPhotoGrain", {{"inputISO", 50}, {"inputSeed", seed}}), kAll);
  };
  const Picture p = grainy(0.3);
  double sum = 0;
  for (int y = 0; y < 48; ++y)
    for (int x = 0; x < 64; ++x) sum += p.at(x, y).x;
  // Grain is added on a curve, so the mean may shift a little, but by no more than 0.005.
  EXPECT_NEAR(sum / (64 * 48), 0.25, 5e-3);
  EXPECT_EQ(differences(p, grainy(0.3), 0).count, 0);
  // Another seed must change more than 2000 of the 3072 pixels, while the same seed repeats them
  // exactly.
  EXPECT_GT(differences(p, grainy(0.4)).count, 2000);
}

}  // namespace
}  // namespace VL
