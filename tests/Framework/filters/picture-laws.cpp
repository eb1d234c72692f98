// Rules that hold for the results of all filters, except for those that a test lists.
#include "Velorin/VLFilter.h"
#include "Velorin/VLVector.h"
#include "filters/filter-kit.h"
#include "showcase/showcase.h"
#include "support/pictures.h"
#include "support/pixels.h"

namespace VL {
namespace {

constexpr int kWidth = 96, kHeight = 64;
constexpr LXRect kFrame{0, 0, kWidth, kHeight};

using ImageChange = std::function<Ref<VLImage>(const Ref<VLImage>&, int index)>;
void changeImages(VLFilter& filter, const ImageChange& change) {
  int index = 0;
  for (const auto& key : filter.inputKeys())
    if (const auto image = as<VLImage>(filter.valueForKey(key))) filter.setValue(change(image, index++), key);
}

std::string typeOf(const VLFilter& filter, const std::string& key) {
  const auto type = (*as<BWDictionary>((*filter.attributes())[key]))[kVLAttributeType];
  return type ? type->description() : "";
}
// Moves the input images, and all positions and rectangles among the inputs.
void move(VLFilter& filter, double dx, double dy) {
  changeImages(filter, [&](const Ref<VLImage>& image, int) {
    return image->imageByApplyingTransform(LXAffineTransformMakeTranslation(dx, dy));
  });
  for (const auto& key : filter.inputKeys()) {
    const std::string type = typeOf(filter, key);
    const auto v = as<VLVector>(filter.valueForKey(key));
    if (!v ||
        (type != kVLAttributeTypePosition && type != kVLAttributeTypePosition3 && type != kVLAttributeTypeRectangle))
      continue;
    std::vector<double> n(v->_values(), v->_values() + v->count());
    n[0] += dx, n[1] += dy;
    filter.setValue(VLVector::vectorWithValues(n.data(), n.size()), key);
  }
}

// The filter as `make` returns it, and with each of its sliders at either end.
std::vector<Ref<VLFilter>> atTheEndsOfSliders(const std::function<Ref<VLFilter>()>& make) {
  std::vector<Ref<VLFilter>> all{make()};
  const auto attributes = all[0]->attributes();
  for (const auto& key : all[0]->inputKeys())
    for (const char* side : {kVLAttributeSliderMin, kVLAttributeSliderMax})
      if (const auto end = as<BWNumber>((*as<BWDictionary>((*attributes)[key]))[side])) {
        all.push_back(make());
        all.back()->setValue(end, key);
      }
  return all;
}

bool isOneOf(std::string_view name, std::initializer_list<std::string_view> names) {
  return std::ranges::count(names, name);
}

// The test photo is opaque, and each pixel differs from its neighbours.
vec4 photoAt(int x, int y) { return testColor(x, y) / testColor(x, y).w; }
Ref<VLImage> photo(int shift) {
  return picture(kWidth, kHeight, [=](int x, int y) { return photoAt(x + shift, y); });
}

// Calls f(make) for each line of the showcase, where make() returns a filter with those settings.
template <class F>
void forEachVariant(const std::string& name, const F& f) {
  const showcase::Pictures pictures{photo(0), photo(7)};
  for (const auto& line : showcase::linesOf(name)) {
    const auto make = [&] { return showcase::filter(line, pictures); };
    SCOPED_TRACE(make()->description());
    f(make);
  }
}

bool alike(vec4 a, vec4 b) {
  const auto same = [](float u, float v) { return u == v || std::fabs(u - v) <= 0.02f * std::max(1.f, std::fabs(v)); };
  return same(a.x, b.x) && same(a.y, b.y) && same(a.z, b.z) && same(a.w, b.w);
}
// Fails if more than `most` pixels of the frame are wrong.
void expectAtMost(int most, const std::function<bool(int x, int y)>& isWrong) {
  int count = 0, firstX = 0, firstY = 0;
  for (int y = 0; y < kHeight; y++)
    for (int x = 0; x < kWidth; x++)
      if (isWrong(x, y) && !count++) firstX = x, firstY = y;
  EXPECT_LE(count, most) << "the first at " << firstX << ", " << firstY;
}

class ImageLaws : public testing::TestWithParam<std::string> {};
INSTANTIATE_TEST_SUITE_P(, ImageLaws, testing::ValuesIn(showcase::allFilters()), [](auto& p) { return p.param; });

// An image of one colour looks the same up to its border as if it were part of a larger one. Alpha may only fade if the
// result grows.
TEST_P(ImageLaws, FlatImagesHaveNoFrame) {
  if (isOneOf(GetParam(),
              {// These depend on where an image ends.
               "RedEyeGradient", "SKFInnerBevelEmbossFilter", "SKFInnerGlowOrShadowFilter", "SKFOuterBevelEmbossFilter",
               "SKFShapeEffectBlur1", "VLBarsSwipeTransition", "VLDocumentEnhancer", "VLHeightFieldFromMask",
               "VLHistogramDisplayFilter", "VLIntegralImage", "VLPageCurlTransition", "VLPageCurlWithShadowTransition",
               "VLPaperWash", "VLVariableBoxBlur", "VLVignette",
               // These move pixels, and show the area beyond the edge.
               "VLBumpDistortionLinear", "VLCameraCalibrationLensCorrection", "VLDisplacementDistortion",
               // These measure their blur in parts of the image.
               "VLDepthOfField", "VLFaceMaskApply", "VLPortraitBlur"}))
    return;
  forEachVariant(GetParam(), [](const auto& make) {
    const auto result = [&](double margin) {
      const auto filter = make();
      changeImages(*filter, [&](const Ref<VLImage>&, int i) {
        const auto color = i % 2 ? VLColor::colorWithRed(0.6, 0.3, 0.4) : VLColor::colorWithRed(0.3, 0.5, 0.7);
        return VLImage::imageWithColor(color)->imageByCroppingToRect(LXRectInset(kFrame, -margin, -margin));
      });
      return filter->outputImage();
    };
    const auto image = result(0);
    if (!LXRectContainsRect(image->extent(), kFrame)) return;
    const Picture own = rendered(Renderer::GPU, image, kFrame), part = rendered(Renderer::GPU, result(40), kFrame);
    const bool fades = !LXRectContainsRect(kFrame, image->extent());
    const auto straight = [](vec4 c) { return c / c.w; };
    expectAtMost(0, [&](int x, int y) {
      const vec4 a = own.at(x, y), b = part.at(x, y);
      return fades ? a.w > 0.05f && !alike(straight(a), straight(b)) : !alike(a, b);
    });
  });
}

// If the image covers half of a pixel, the pixel shows half of the filtered colour. A clamp repeats pixels that are
// covered fully.
TEST_P(ImageLaws, HalfCoveredEdgesStayHalfCovered) {
  constexpr const char* kFamilies[] = {"blur", "color", "halftone", "stylize"};
  if (!std::ranges::count(kFamilies, showcase::linesOf(GetParam())[0].family) ||
      isOneOf(GetParam(),
              {// These show a second image there, or end like it.
               "VLBlendWithAlphaMask", "VLBlendWithBlueMask", "VLBlendWithMask", "VLBlendWithRedMask",
               "VLColorAbsoluteDifference", "VLColorCubesMixedWithMask", "VLMix",
               // Their results aren't colours.
               "VLHeightFieldFromMask", "VLIntegralImage", "VLLabDeltaE",
               // These change alpha, or use whole pixels.
               "VLPremultiply", "VLSampleNearest", "VLUnpremultiply",
               // These draw pages, which end with whole pixels.
               "VLComicEffect", "VLDocumentEnhancer", "VLPaperWash", "VLSingleChannelColorMap", "VLSpotColor"}))
    return;
  forEachVariant(GetParam(), [](const auto& make) {
    const auto result = [&](const LXRect& shown) {
      const auto filter = make();
      changeImages(*filter, [&](const Ref<VLImage>& image, int i) {
        const auto color = VLImage::imageWithColor(VLColor::colorWithRed(0.3, 0.5, 0.7));
        return i ? image : color->imageByCroppingToRect(shown);
      });
      return orEmpty(filter->outputImage());
    };
    const LXRect within = LXRectInset(kFrame, 0.5, 0.5);
    const auto whole = result(kFrame), half = result(within);
    if (whole->extent() != kFrame) return;
    const Picture all = rendered(Renderer::GPU, whole, kFrame);
    const auto covered = [](int x, int y) { return (x % (kWidth - 1) ? 1 : 0.5f) * (y % (kHeight - 1) ? 1 : 0.5f); };
    {
      const Picture p = rendered(Renderer::GPU, half, kFrame);
      expectAtMost(0, [&](int x, int y) { return !alike(p.at(x, y), all.at(x, y) * covered(x, y)); });
    }
    const Picture clamped = rendered(Renderer::GPU, half->imageByClampingToExtent(), kFrame);
    expectAtMost(0, [&](int x, int y) {
      return !alike(clamped.at(x, y), all.at(std::clamp(x, 1, kWidth - 2), std::clamp(y, 1, kHeight - 2)));
    });
  });
}

// With alpha above 1 or below 0, compositing would darken or brighten the background.
TEST_P(ImageLaws, AlphaIsBetween0And1) {
  if (isOneOf(GetParam(), {// Their results aren't colours.
                           "RedEyeGradient", "VLAreaHistogram", "VLAreaLogarithmicHistogram", "VLIntegralImage",
                           "VLLabDeltaE", "VLLensModelCalculator",
                           // These add light.
                           "VLAdditionCompositing", "VLCopyMachineTransition", "VLPlusLighterCompositing",
                           // These sharpen edges, also those of the image itself.
                           "VLConvolution3X3", "VLConvolution5X5", "VLConvolution9Horizontal", "VLConvolution9Vertical",
                           "VLLanczosScaleTransform"}))
    return;
  forEachVariant(GetParam(), [](const auto& make) {
    for (const auto& filter : atTheEndsOfSliders(make)) {
      SCOPED_TRACE(filter->description());
      const Picture result = rendered(Renderer::GPU, orEmpty(filter->outputImage()), kFrame);
      expectAtMost(0, [&](int x, int y) {
        const float alpha = result.at(x, y).w;
        return !(alpha >= -0.001f && alpha <= 1.001f);
      });
    }
  });
}

// If the images and all positions among the inputs move, the result only moves with them.
TEST_P(ImageLaws, ResultsMoveWithTheirImages) {
  constexpr const char* kFamilies[] = {"blur", "color", "composite", "distortion", "halftone", "stylize", "transition"};
  if (!std::ranges::count(kFamilies, showcase::linesOf(GetParam())[0].family) ||
      // The noise keeps its position, and so do the cells that it displaces.
      isOneOf(GetParam(), {"VLCrystallize", "VLDither", "VLPhotoEffect3DNoir", "VLPhotoGrain", "VLPointillize"}))
    return;
  forEachVariant(GetParam(), [](const auto& make) {
    constexpr int kX = 400, kY = -304;
    const auto still = make(), moved = make();
    move(*moved, kX, kY);
    const Picture a = rendered(Renderer::GPU, still->outputImage(), kFrame),
                  b = rendered(Renderer::GPU, moved->outputImage(), LXRectOffset(kFrame, kX, kY));
    expectAtMost(30, [&](int x, int y) { return !alike(b.at(x + kX, y + kY), a.at(x, y)); });
  });
}

// A half turn of the images only turns the result, because these filters treat all directions alike.
TEST_P(ImageLaws, ResultsTurnWithTheirImages) {
  constexpr const char* kFamilies[] = {"blur", "color"};
  if (!std::ranges::count(kFamilies, showcase::linesOf(GetParam())[0].family) ||
      isOneOf(GetParam(), {// These have a direction, some of them by a second image.
                           "VLColorMap", "VLConvolution5X5", "VLConvolutionRGB5X5", "VLConvolutionRGB9Horizontal",
                           "VLConvolutionRGB9Vertical",
                           // This compares a pixel with those to the right and above.
                           "VLProSharpenEdges",
                           // The noise keeps its position.
                           "VLDither", "VLPhotoEffect3DNoir", "VLPhotoGrain",
                           // This works in blocks, which are counted from a corner.
                           "VLContrastEnhancer"}))
    return;
  forEachVariant(GetParam(), [](const auto& make) {
    constexpr LXAffineTransform kHalfTurn{-1, 0, 0, -1, kWidth, kHeight};
    const auto upright = make(), turned = make();
    changeImages(*turned, [&](const Ref<VLImage>& image, int) { return image->imageByApplyingTransform(kHalfTurn); });
    const Picture a = rendered(Renderer::GPU, upright->outputImage(), kFrame),
                  b = rendered(Renderer::GPU, turned->outputImage()->imageByApplyingTransform(kHalfTurn), kFrame);
    expectAtMost(0, [&](int x, int y) { return !alike(b.at(x, y), a.at(x, y)); });
  });
}

// A NaN or infinite pixel may only change those pixels that it would also change if it had another colour.
TEST_P(ImageLaws, NaNAndInfinityDontSpread) {
  // These average all pixels, or continue from each pixel that has changed.
  if (isOneOf(GetParam(), {"RedEyeRecolor", "VLBlurmapSmoothing", "VLNeuralisModelFilter"})) return;
  forEachVariant(GetParam(), [](const auto& make) {
    constexpr int kAtX = 40, kAtY = 30, kNear = 2;
    const auto with = [&](float value) {
      const auto filter = make();
      changeImages(*filter, [&](const Ref<VLImage>& image, int i) {
        return i ? image : picture(kWidth, kHeight, [=](int x, int y) {
          return x == kAtX && y == kAtY ? vec4{value, value, value, 1} : photoAt(x, y);
        });
      });
      return rendered(Renderer::GPU, orEmpty(filter->outputImage()), kFrame);
    };
    const Picture black = with(0), white = with(1), bright = with(60000);
    const auto isReached = [&](int x0, int y0) {
      for (int y = std::max(y0 - kNear, 0); y <= std::min(y0 + kNear, kHeight - 1); y++)
        for (int x = std::max(x0 - kNear, 0); x <= std::min(x0 + kNear, kWidth - 1); x++)
          if (black.at(x, y) != white.at(x, y) || black.at(x, y) != bright.at(x, y)) return true;
      return false;
    };
    for (const float value : {NAN, INFINITY}) {
      const Picture broken = with(value);
      expectAtMost(200, [&](int x, int y) { return !alike(broken.at(x, y), black.at(x, y)) && !isReached(x, y); });
    }
  });
}

bool changesColors(const std::string& name) {
  constexpr const char* kFamilies[] = {"blur", "color", "distortion", "stylize"};
  return std::ranges::count(kFamilies, showcase::linesOf(name)[0].family);
}

// In HDR images, a light that is 8 times as bright as white stays in proportion to white when filters darken or tint
// it.
TEST_P(ImageLaws, LightsStayInProportionToWhite) {
  if (!changesColors(GetParam()) ||
      isOneOf(GetParam(), {// These are curves, which applications choose.
                           "VLColorCrossPolynomial", "VLColorPolynomial", "VLConvertLabToRGB", "VLGammaAdjust",
                           "VLSRGBToneCurveToLinear", "VLTavrinLogToLinear",
                           // This reads a mask, which is full at white.
                           "VLHeightFieldFromMask"}))
    return;
  forEachVariant(GetParam(), [](const auto& make) {
    for (const auto& filter : atTheEndsOfSliders(make)) {
      SCOPED_TRACE(filter->description());
      const auto brightest = [&](float light) {
        filter->setValue(picture(kWidth, kHeight, [=](int, int) { return vec4{light, light, light, 1}; }),
                         kVLInputImageKey);
        const vec4 c = rendered(Renderer::GPU, orEmpty(filter->outputImage()), kFrame).at(kWidth / 2, kHeight / 2);
        return std::max({c.x, c.y, c.z});
      };
      constexpr float kSun = 8;
      EXPECT_LE(brightest(kSun), 1.6f * kSun * std::max(brightest(1), 1.f));
    }
  });
}

// Sharpened images have pixels darker than black and brighter than white, of any hue. They count as black and white,
// and no filter may turn one into the other.
TEST_P(ImageLaws, ColorsBeyondBlackAndWhiteCountAsBlackAndWhite) {
  if ((!changesColors(GetParam()) && showcase::linesOf(GetParam())[0].family != "interface") ||
      isOneOf(GetParam(),
              {// These invert the brightness, or show differences.
               "VLCannyEdgeDetector", "VLColorAbsoluteDifference", "VLColorInvert", "VLEdges", "VLEdgeWork",
               "VLGaborGradients", "VLMorphologyGradient", "VLMorphologyLaplacian", "VLSobelGradients",
               // These mix channels or pixels with negative weights, or are curves that applications choose.
               "VLColorControls", "VLColorPolynomial", "VLConvertLabToRGB", "VLConvolution3X3", "VLConvolution5X5",
               "VLConvolution9Horizontal", "VLConvolutionRGB3X3", "VLConvolutionRGB5X5", "VLConvolutionRGB7X7",
               "VLConvolutionRGB9Horizontal", "VLDepthOfField", "VLHueAdjust", "VLNoiseReduction", "VLSharpenLuminance",
               "VLUnsharpMask"}))
    return;
  forEachVariant(GetParam(), [](const auto& make) {
    for (const auto& filter : atTheEndsOfSliders(make)) {
      SCOPED_TRACE(filter->description());
      const auto result = [&](vec4 light, vec4 dark) {
        filter->setValue(picture(kWidth, kHeight, [=](int x, int) { return x < kWidth / 2 ? light : dark; }),
                         kVLInputImageKey);
        return rendered(Renderer::GPU, orEmpty(filter->outputImage()), kFrame);
      };
      constexpr vec4 kWhite{1, 1, 1, 1}, kBlack{0, 0, 0, 1};
      const auto isBrighter = [](vec4 a, vec4 b) { return a.x > b.x + 0.1f || a.y > b.y + 0.1f || a.z > b.z + 0.1f; };
      const Picture plain = result(kWhite, kBlack), darker = result(kWhite, {-0.3f, -0.02f, -0.2f, 1}),
                    lighter = result({3, 3, 3, 1}, kBlack);
      expectAtMost(0, [&](int x, int y) { return isBrighter(darker.at(x, y), plain.at(x, y)); });
      expectAtMost(0, [&](int x, int y) { return isBrighter(plain.at(x, y), lighter.at(x, y)); });
    }
  });
}

// If an image is clamped, its middle looks the same, and nothing becomes transparent.
TEST_P(ImageLaws, ClampedImagesKeepTheirMiddleAndStayOpaque) {
  if (!changesColors(GetParam()) ||
      isOneOf(GetParam(),
              {// These need a finite extent.
               "VLCheapBilateral", "VLCircularWrap", "VLColorMap", "VLColorThresholdOtsu", "VLContrastEnhancer",
               "VLDocumentEnhancer", "VLDroste", "VLGlassDistortion", "VLIntegralImage", "VLLocalContrast",
               "VLLocalLightFilter", "VLPalettize", "VLPaperWash", "VLSingleChannelColorMap", "VLVariableBoxBlur",
               "VLVignette",
               // These read farther than from the edge to the middle.
               "VLBokehBlur", "VLBumpDistortion", "VLMotionBlur",
               // These make parts transparent.
               "VLEdgeWork", "VLHeightFieldFromMask", "VLHoleDistortion", "VLLineOverlay", "VLMaskToAlpha", "VLOpacity",
               "VLPremultiply", "VLShadedMaterial", "VLSpotLight", "VLTorusLensDistortion", "VLUnpremultiply"}))
    return;
  forEachVariant(GetParam(), [](const auto& make) {
    const auto bounded = make(), clamped = make();
    changeImages(*clamped, [](const Ref<VLImage>& image, int) { return image->imageByClampingToExtent(); });
    const Picture a = rendered(Renderer::GPU, bounded->outputImage(), kFrame),
                  b = rendered(Renderer::GPU, clamped->outputImage(), kFrame);
    const LXRect middle = LXRectInset(kFrame, 40, 25);
    expectAtMost(0, [&](int x, int y) {
      return b.at(x, y).w < 0.995f ||
             (LXRectContainsPoint(middle, {x + 0.5, y + 0.5}) && !alike(a.at(x, y), b.at(x, y)));
    });
  });
}

// An application's kernel may return colours even for transparent pixels, but its image ends at the extent that was
// given.
TEST_P(ImageLaws, InvertingKernelsEndAtTheirExtent) {
  static const auto negative =
      VLColorKernel::kernelWithString("kernel vec4 negative(__sample s) { return vec4(1.0 - s.rgb, 1.0); }");
  forEachVariant(GetParam(), [&](const auto& make) {
    const auto cut = make(), made = make();
    if (!std::ranges::count(cut->inputKeys(), kVLInputImageKey)) return;
    cut->setValue(negative->applyWithExtent(LXRectInfinite, {photo(0)})->imageByCroppingToRect(kFrame),
                  kVLInputImageKey);
    made->setValue(negative->applyWithExtent(kFrame, {photo(0)}), kVLInputImageKey);
    for (const Renderer renderer : kRenderers) {
      const Picture a = rendered(renderer, orEmpty(cut->outputImage()), kFrame),
                    b = rendered(renderer, orEmpty(made->outputImage()), kFrame);
      expectAtMost(30, [&](int x, int y) { return !alike(b.at(x, y), a.at(x, y)); });
    }
  });
}

// Filters draw nothing far from a cut-out. Transparent pixels have no colour, because it would show in compositing.
TEST_P(ImageLaws, TransparentPartsStayTransparent) {
  if (!changesColors(GetParam()) ||
      isOneOf(GetParam(),
              {// These draw an opaque background.
               "VLCannyEdgeDetector", "VLComicEffect", "VLGaborGradients", "VLIntegralImage", "VLSingleChannelColorMap",
               "VLSobelGradients", "VLSpotColor",
               // These stretch pixels, or repeat the image.
               "VLCircleSplashDistortion", "VLDroste", "VLLightTunnel", "VLMorphologyMaximum", "VLMotionBlur",
               // Their results aren't colours, or are sums without bounds.
               "VLConvolution3X3", "VLConvolution5X5", "VLConvolution9Horizontal", "VLConvolution9Vertical"}))
    return;
  const auto cutOut = [](const Ref<VLImage>& image, int) {
    return image->imageByCroppingToRect({kWidth / 2 - 6, kHeight / 2 - 6, 12, 12})
        ->imageByCompositingOverImage(VLImage::clearImage()->imageByCroppingToRect(kFrame));
  };
  forEachVariant(GetParam(), [&](const auto& make) {
    const auto filter = make();
    changeImages(*filter, cutOut);
    const Picture p = rendered(Renderer::GPU, filter->outputImage(), kFrame);
    expectAtMost(0, [&](int x, int y) {
      const vec4 c = p.at(x, y);
      const bool far = std::abs(x - kWidth / 2) > 44 && std::abs(y - kHeight / 2) > 28;
      return (far && c.w > 0.001f) || (c.w <= 0 && std::max({c.x, c.y, c.z}) > 0.001f);
    });
  });
}

// The colours of an image, textured or flat, don't depend on its opacity.
TEST_P(ImageLaws, OpacityDoesntChangeColors) {
  constexpr const char* kFamilies[] = {"blur", "color", "distortion", "halftone", "stylize", "tile", "transition"};
  if (!std::ranges::count(kFamilies, showcase::linesOf(GetParam())[0].family) ||
      isOneOf(GetParam(),
              {// Their results aren't colours, or compare colours.
               "VLCannyEdgeDetector", "VLEdgeWork", "VLGaborGradients", "VLHeightFieldFromMask", "VLLabDeltaE",
               "VLShadedMaterial", "VLSobelGradients",
               // These composite one image over the other, or add light to both.
               "VLBarsSwipeTransition", "VLCopyMachineTransition", "VLFlashTransition", "VLPageCurlTransition",
               "VLPageCurlWithShadowTransition", "VLRippleTransition", "VLSwipeTransition",
               // These print on white paper.
               "VLComicEffect", "VLSpotColor",
               // These change alpha, or square the colours.
               "VLEdges", "VLMaskToAlpha", "VLPremultiply", "VLSingleChannelColorMap", "VLUnpremultiply"}))
    return;
  forEachVariant(GetParam(), [](const auto& make) {
    // The last case is a light that is 16 times as bright as white, and nearly transparent.
    for (const auto [flat, light, opacity] : {std::tuple(false, 1.f, 0.5f), {true, 1.f, 0.5f}, {true, 16.f, 0.1f}}) {
      SCOPED_TRACE(bwFormat("%s, %g times as bright", flat ? "flat" : "textured", light));
      const auto result = [&](float alpha) {
        const auto filter = make();
        int shift = 0;
        for (const char* key : {kVLInputImageKey, kVLInputTargetImageKey, kVLInputBackgroundImageKey}) {
          if (!std::ranges::count(filter->inputKeys(), key)) continue;
          filter->setValue(picture(kWidth, kHeight,
                                   [=](int x, int y) {
                                     return vec4{light, light, light, 1} *
                                            (flat ? photoAt(11 + shift, 17) : photoAt(x + shift, y)) * alpha;
                                   }),
                           key);
          shift += 7;
        }
        return rendered(Renderer::GPU, filter->outputImage(), kFrame);
      };
      const Picture a = result(1), b = result(opacity);
      expectAtMost(30, [&](int x, int y) { return !alike(b.at(x, y) / opacity, a.at(x, y)); });
    }
  });
}

// A colour has the same effect in any colour space.
TEST_P(ImageLaws, ColorsMeanTheSameInAnySpace) {
  const auto matched = [](const Ref<VLFilter>& filter) {
    return Pixels(kWidth, kHeight, kVLFormatRGBAf).render(VLContext::context(), filter->outputImage());
  };
  const auto in = [](const Ref<VLColor>& color, const char* space) {
    return VLColor::colorWithLXColor(
        LXColorTransformConvertColor(LXColorTransformCreate(LXColorSpaceCreateWithName(space)), color->lxColor()));
  };
  forEachVariant(GetParam(), [&](const auto& make) {
    const auto plain = make();
    for (const auto& key : plain->inputKeys()) {
      const auto color = as<VLColor>(plain->valueForKey(key));
      if (!color) continue;
      const Pixels expected = matched(plain);
      for (const char* space : {kLXColorSpaceDisplayP3, kLXColorSpaceExtendedLinearSRGB}) {
        SCOPED_TRACE(key + " in " + space);
        const auto filter = make();
        filter->setValue(in(color, space), key);
        const Pixels result = matched(filter);
        expectAtMost(0, [&](size_t x, size_t y) {
          const float *a = result.at<float>(x, y), *b = expected.at<float>(x, y);
          return !alike({a[0], a[1], a[2], a[3]}, {b[0], b[1], b[2], b[3]});
        });
      }
    }
  });
}

// Both images may have any position and size, and may lie in larger transparent frames.
TEST_P(ImageLaws, TransitionsBeginWithTheirSourceAndEndWithTheirTarget) {
  if (showcase::linesOf(GetParam())[0].family != "transition") return;
  constexpr LXRect kPlaces[] = {{10, 12, 40, 30}, {-20, 20, 110, 16}, {0, 0, 60, 48}, {70, -30, 20, 25}};
  constexpr LXRect kAround{-32, -40, 136, 100};
  const auto photoIn = [](const LXRect& r, int shift) {
    return photo(shift)->imageByClampingToExtent()->imageByCroppingToRect(r);
  };
  const auto frame = VLImage::clearImage()->imageByCroppingToRect(kAround);
  // Bars end with the source's extent. A curled page lies beside both images in the end.
  const bool bars = GetParam() == "VLBarsSwipeTransition", liesOnTarget = bars || GetParam().starts_with("VLPageCurl");
  forEachVariant(GetParam(), [&](const auto& make) {
    for (const LXRect& from : kPlaces)
      for (const LXRect& to : kPlaces) {
        const auto filter = make();
        const bool framed = (&from - &to) % 2 != 0;
        const auto source = framed ? photoIn(from, 0)->imageByCompositingOverImage(frame) : photoIn(from, 0);
        filter->setValue(source, kVLInputImageKey);
        filter->setValue(photoIn(to, 7), kVLInputTargetImageKey);
        const LXRect both = LXRectUnion(source->extent(), to);
        if (std::ranges::count(filter->inputKeys(), kVLInputExtentKey))
          filter->setValue(VLVector::vectorWithLXRect(both), kVLInputExtentKey);
        const auto first = photoIn(from, 0), last = photoIn(to, 7);
        const LXRect seen = bars ? source->extent() : liesOnTarget ? both : kAround;
        for (const double time : {0.0, 1.0}) {
          SCOPED_TRACE(bwFormat("from %g, %g to %g, %g at %g", from.x, from.y, to.x, to.y, time));
          filter->setValue(time, kVLInputTimeKey);
          const auto shown = time ? last : liesOnTarget ? first->imageByCompositingOverImage(last) : first;
          const auto expected = rendered(Renderer::GPU, shown, seen);
          EXPECT_EQ(differences(rendered(Renderer::GPU, filter->outputImage(), seen), expected).first, "");
        }
      }
  });
}

}  // namespace
}  // namespace VL
