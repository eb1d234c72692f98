// Random chains of filters, transforms and processors. Both renderers must return the same image, as a whole and in the
// tiles that a limit of 1 MB allows.
#include <gtest/gtest.h>

#include "Velorin/Velorin.h"
#include "support/copying-processor.h"
#include "support/dice.h"
#include "support/pictures.h"
#include "support/software-context.h"

namespace {

// Draws a few image operations from a seed, applies them to a patterned picture and compares four
// renders of the result. Chain replaces its image at each step and extends its description, so a
// failure prints the steps beside the seed. The finished image goes into float bitmaps through a
// GPU and a software context, then through two more whose memory limit is 1. The first two renders
// are compared with each other, and each limited render with the one from its own kind of
// renderer.
constexpr int kWidth = 420, kHeight = 330;

// Gradients with sharp edges between them.
vec4 scene(int x, int y) {
  // Integer division makes cells of 37 by 29 pixels that alternate between two levels. At (40, 10)
  // the sum is 1 + 0, which is odd, so the level is 0.8.
  const float level = (x / 37 + y / 29) % 2 ? 0.8f : 0.1f;
  return {level, float(x) / kWidth, float(y) / kHeight * level, 1};
}

struct Chain {
  Ref<VLImage> image = VL::picture(kWidth, kHeight, scene);
  std::string description;

  void filter(const char* name, const char* key, double value) {
    image = image->imageByApplyingFilter(name, {{key, value}});
    description += bwFormat(".%s(%g)", name, value);
  }
  void transform(const LXAffineTransform& m) {
    image = image->imageByApplyingTransform(m);
    description += bwFormat(".transform(%g %g %g %g %g %g)", m.a, m.b, m.c, m.d, m.tx, m.ty);
  }
  void then(const char* word, Ref<VLImage> next) {
    image = std::move(next);
    description += word;
  }

  void add(Dice& dice) {
    const auto tenths = [&](int least, int most) { return dice.between(least, most) / 10.0; };
    // Adds the numbers to the description before then() adds its word, because the argument is
    // evaluated first. A crop therefore reads as a rectangle followed by "crop".
    const auto rect = [&] {
      // One width in six is 0.1 to 0.9, less than a pixel. Braces evaluate from left to right, so
      // the dice are rolled in a fixed order.
      const LXRect r{tenths(0, 900), tenths(0, 900), dice.oneIn(6) ? tenths(1, 9) : tenths(1000, 3000),
                     tenths(1000, 2500)};
      description += bwFormat(".[%g %g %g %g]", r.x, r.y, r.width, r.height);
      return r;
    };
    switch (dice.between(0, 13)) {
      case 0: return filter("VLGaussianBlur", "inputRadius", tenths(5, 60));
      case 1: return filter("VLUnsharpMask", "inputIntensity", tenths(5, 20));
      case 2: return filter("VLSharpenLuminance", "inputSharpness", tenths(2, 10));
      case 3: return filter("VLColorControls", "inputSaturation", tenths(0, 15));
      case 4: return filter("VLLanczosScaleTransform", "inputScale", tenths(5, 13));
      case 5: return transform({tenths(3, 15), 0, 0, tenths(3, 15), tenths(-50, 50), tenths(-50, 50)});
      case 6: return transform(LXAffineTransformMakeRotation(tenths(-3, 3)));
      case 7: return then("crop", image->imageByCroppingToRect(rect()));
      case 8: return then("clamp", image->imageByClampingToRect(rect()));
      case 9: return then(".store", image->imageByInsertingIntermediate());
      case 10:
      case 11: {
        // Another image, with another extent.
        const auto other = VL::picture(kWidth / 2, kHeight, scene)->imageByApplyingTransform({1, 0, 0, 1, 40, -30});
        const char* mode = dice.oneIn(2) ? "VLDifferenceBlendMode" : "VLScreenBlendMode";
        return then(mode, image->imageByApplyingFilter(mode, {{kVLInputBackgroundImageKey, other}}));
      }
      case 12: return then(".over", image->imageByCompositingOverImage(VLImage::grayImage()));
      default: return then(".copy", copiedByProcessor(image));
    }
  }
};

Ref<VLContext> contextOf(bool software, int megabytes) {
  return softwareOrDefault(software,
                           {{kVLContextWorkingColorSpace, BWNull::null()}, {kVLContextMemoryLimit, megabytes}});
}

VL::Picture pictureOf(const Ref<VLContext>& context, const Ref<VLImage>& image) {
  const VL::Picture p{{0, 0, kWidth, kHeight},
                      make<VL::Bitmap>(kWidth, kHeight, VL::kVLFormatRGBAf, true, nullptr, kWidth * 16)};
  // A render may leave pixels outside the image's extent alone, and crops can make the image
  // smaller than this bitmap. Without zeros, the comparison could see leftover memory there. A
  // pixel takes 16 bytes, four floats.
  std::memset(p.bitmap->pixels, 0, kWidth * kHeight * 16);
  context->render(image, p.bitmap->pixels, kWidth * 16, p.rect, kVLFormatRGBAf, nullptr);
  return p;
}

TEST(RandomChains, AreTheSameOnBothRenderersWholeAndInTiles) {
  const Ref<VLContext> gpu = contextOf(false, 0), software = contextOf(true, 0);
  const Ref<VLContext> smallGPU = contextOf(false, 1), smallSoftware = contextOf(true, 1);
  for (const uint32_t seed : seeds(12)) {
    Dice dice(seed);
    Chain chain;
    for (int n = dice.between(2, 4); n > 0; --n) chain.add(dice);
    const auto expectSame = [&](const char* what, const VL::Picture& a, const VL::Picture& b, float steps) {
      // The bitmaps hold floats, so steps of 255 become fractions: 8 steps allow a difference of
      // about 0.031.
      const VL::Differences d = VL::differences(a, b, steps / 255);
      EXPECT_EQ(d.count, 0) << "seed " << seed << ": " << chain.description << ", " << what << ": " << d.first;
    };
    const VL::Picture onGPU = pictureOf(gpu, chain.image), inSoftware = pictureOf(software, chain.image);
    // Each renderer has its own blur, and sharpening magnifies the difference.
    expectSame("the GPU against software", onGPU, inSoftware, 8);
    expectSame("pieces on the GPU", pictureOf(smallGPU, chain.image), onGPU, 1);
    expectSame("pieces in software", pictureOf(smallSoftware, chain.image), inSoftware, 1);
  }
}

}  // namespace
