// Laws about whole pictures that hold for every filter but those which say otherwise.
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
// With all places that its inputs name.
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

// The filter as it is made, and with each of its sliders at either end.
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

// Opaque, and each pixel unlike its neighbours.
vec4 photoAt(int x, int y) { return testColor(x, y) / testColor(x, y).w; }
Ref<VLImage> photo(int shift) {
  return picture(kWidth, kHeight, [=](int x, int y) { return photoAt(x + shift, y); });
}

// Calls f(make) for each line of the showcase, where make() gives a filter with those settings.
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
// Of the pixels in the frame, how many are not as they should be.
void expectAtMost(int most, const std::function<bool(int x, int y)>& isWrong) {
  int count = 0, firstX = 0, firstY = 0;
  for (int y = 0; y < kHeight; y++)
    for (int x = 0; x < kWidth; x++)
      if (isWrong(x, y) && !count++) firstX = x, firstY = y;
  EXPECT_LE(count, most) << "the first at " << firstX << ", " << firstY;
}

class PictureLaws : public testing::TestWithParam<std::string> {};
INSTANTIATE_TEST_SUITE_P(, PictureLaws, testing::ValuesIn(showcase::allFilters()), [](auto& p) { return p.param; });

// It looks as it does where it is part of a larger one, up to its border; alpha may fade only if the result grows.
TEST_P(PictureLaws, FlatPicturesHaveNoFrame) {
  if (isOneOf(GetParam(),
              {// These go by where a picture ends.
               "RedEyeGradient", "SKFInnerBevelEmbossFilter", "SKFInnerGlowOrShadowFilter", "SKFOuterBevelEmbossFilter",
               "SKFShapeEffectBlur1", "VLBarsSwipeTransition", "VLDocumentEnhancer", "VLHeightFieldFromMask",
               "VLHistogramDisplayFilter", "VLIntegralImage", "VLPageCurlTransition", "VLPageCurlWithShadowTransition",
               "VLPaperWash", "VLVariableBoxBlur", "VLVignette",
               // These move pixels, and show what lies beyond.
               "VLBumpDistortionLinear", "VLCameraCalibrationLensCorrection", "VLDisplacementDistortion",
               // These measure their blur in parts of the picture.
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

// Pixels that are half the picture's show half of what a filter makes of whole ones, and a clamp repeats whole ones.
TEST_P(PictureLaws, HalfCoveredEdgesStayHalfCovered) {
  constexpr const char* kFamilies[] = {"blur", "color", "halftone", "stylize"};
  if (!std::ranges::count(kFamilies, showcase::linesOf(GetParam())[0].family) ||
      isOneOf(GetParam(),
              {// These show what a second picture has there, or end like it.
               "VLBlendWithAlphaMask", "VLBlendWithBlueMask", "VLBlendWithMask", "VLBlendWithRedMask",
               "VLColorAbsoluteDifference", "VLColorCubesMixedWithMask", "VLMix",
               // These give numbers that are no colours.
               "VLHeightFieldFromMask", "VLIntegralImage", "VLLabDeltaE",
               // These are about alpha, or whole pixels.
               "VLPremultiply", "VLSampleNearest", "VLUnpremultiply",
               // These make pages, which end with whole pixels.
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

// More would take light from what the result is laid on, and less would add some.
TEST_P(PictureLaws, AlphaIsFromClearToOpaque) {
  if (isOneOf(GetParam(), {// Their results are numbers.
                           "RedEyeGradient", "VLAreaHistogram", "VLAreaLogarithmicHistogram", "VLIntegralImage",
                           "VLLabDeltaE", "VLLensModelCalculator",
                           // These add light.
                           "VLAdditionCompositing", "VLCopyMachineTransition", "VLPlusLighterCompositing",
                           // These sharpen edges, those of the picture too.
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

// Where a picture lies makes no difference, as long as all that a filter is told of lies there too.
TEST_P(PictureLaws, ResultsMoveWithTheirPictures) {
  constexpr const char* kFamilies[] = {"blur", "color", "composite", "distortion", "halftone", "stylize", "transition"};
  if (!std::ranges::count(kFamilies, showcase::linesOf(GetParam())[0].family) ||
      // The noise stays where it is, and so do the cells that it moves.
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

// No side of a thing is sharper, brighter or wider than the other.
TEST_P(PictureLaws, PicturesOnTheirHeadsLookTheSame) {
  constexpr const char* kFamilies[] = {"blur", "color"};
  if (!std::ranges::count(kFamilies, showcase::linesOf(GetParam())[0].family) ||
      isOneOf(GetParam(), {// These are told a direction, by a second picture too.
                           "VLColorMap", "VLConvolution5X5", "VLConvolutionRGB5X5", "VLConvolutionRGB9Horizontal",
                           "VLConvolutionRGB9Vertical",
                           // This looks for edges between a pixel and those to the right and above.
                           "VLProSharpenEdges",
                           // The noise stays where it is.
                           "VLDither", "VLPhotoEffect3DNoir", "VLPhotoGrain",
                           // This goes by parts, of which the first begins in a corner.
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

// What is no number, or without bounds, changes no pixel that another colour in its place would leave alone.
TEST_P(PictureLaws, BrokenPixelsStayWithinTheReachOfAFilter) {
  // These take a mean of all pixels, or go on from each that has changed.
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

// A sun in a picture of high dynamic range follows white. To darken or colour a picture doesn't make it explode.
TEST_P(PictureLaws, LightsStayInProportionToWhite) {
  if (!changesColors(GetParam()) ||
      isOneOf(GetParam(), {// These are curves, which their clients choose.
                           "VLColorCrossPolynomial", "VLColorPolynomial", "VLConvertLabToRGB", "VLGammaAdjust",
                           "VLSRGBToneCurveToLinear", "VLTavrinLogToLinear",
                           // This takes a mask, whose white is the end.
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

// Sharpened pictures have pixels darker than black and brighter than white, of any hue. They look black and white, and
// no filter turns one into the other.
TEST_P(PictureLaws, DarkerThanBlackIsBlackAndBrighterThanWhiteWhite) {
  if ((!changesColors(GetParam()) && showcase::linesOf(GetParam())[0].family != "interface") ||
      isOneOf(GetParam(),
              {// These turn light into shadow, or show changes.
               "VLCannyEdgeDetector", "VLColorAbsoluteDifference", "VLColorInvert", "VLEdges", "VLEdgeWork",
               "VLGaborGradients", "VLMorphologyGradient", "VLMorphologyLaplacian", "VLSobelGradients",
               // These mix channels or pixels with weights below 0, or are curves that their clients choose.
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

// With edge pixels that go on for ever, a picture has the same middle, and none of it becomes clear.
TEST_P(PictureLaws, ClampedPicturesKeepTheirMiddleAndStayOpaque) {
  if (!changesColors(GetParam()) ||
      isOneOf(GetParam(),
              {// These can't measure pictures without an end.
               "VLCheapBilateral", "VLCircularWrap", "VLColorMap", "VLColorThresholdOtsu", "VLContrastEnhancer",
               "VLDocumentEnhancer", "VLDroste", "VLGlassDistortion", "VLIntegralImage", "VLLocalContrast",
               "VLLocalLightFilter", "VLPalettize", "VLPaperWash", "VLSingleChannelColorMap", "VLVariableBoxBlur",
               "VLVignette",
               // These reach farther than to the middle.
               "VLBokehBlur", "VLBumpDistortion", "VLMotionBlur",
               // These make something clear.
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

// What a client's kernel makes of a picture ends with it, though it would make something of nothing too.
TEST_P(PictureLaws, NegativesByAKernelEndWithTheirPicture) {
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

// A filter draws nothing far from a cut-out, and what is clear has no colour that would show over another picture.
TEST_P(PictureLaws, ClearPartsStayClear) {
  if (!changesColors(GetParam()) ||
      isOneOf(GetParam(),
              {// These draw on a ground of their own.
               "VLCannyEdgeDetector", "VLComicEffect", "VLGaborGradients", "VLIntegralImage", "VLSingleChannelColorMap",
               "VLSobelGradients", "VLSpotColor",
               // These draw pixels out, or repeat the picture.
               "VLCircleSplashDistortion", "VLDroste", "VLLightTunnel", "VLMorphologyMaximum", "VLMotionBlur",
               // These give numbers that are no colours, or sums without bounds.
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

// The colours of a picture, textured or flat, don't depend on how opaque it is.
TEST_P(PictureLaws, HalfOpaquePicturesLookHalfAsMuch) {
  constexpr const char* kFamilies[] = {"blur", "color", "distortion", "halftone", "stylize", "tile", "transition"};
  if (!std::ranges::count(kFamilies, showcase::linesOf(GetParam())[0].family) ||
      isOneOf(GetParam(),
              {// These give numbers that are no colours, or compare them.
               "VLCannyEdgeDetector", "VLEdgeWork", "VLGaborGradients", "VLHeightFieldFromMask", "VLLabDeltaE",
               "VLShadedMaterial", "VLSobelGradients",
               // These lay one picture over the other, or light over both.
               "VLBarsSwipeTransition", "VLCopyMachineTransition", "VLFlashTransition", "VLPageCurlTransition",
               "VLPageCurlWithShadowTransition", "VLRippleTransition", "VLSwipeTransition",
               // These print on white paper.
               "VLComicEffect", "VLSpotColor",
               // These are about alpha, or squares of colours.
               "VLEdges", "VLMaskToAlpha", "VLPremultiply", "VLSingleChannelColorMap", "VLUnpremultiply"}))
    return;
  forEachVariant(GetParam(), [](const auto& make) {
    // A sun shows through a veil, too.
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

// The same colour has the same effect in whatever space a client states it.
TEST_P(PictureLaws, ColorsMeanTheSameInAnySpace) {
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

// Wherever its two pictures lie, and however large they are, in frames that are clear around them too.
TEST_P(PictureLaws, TransitionsShowNothingButTheirSourceFirstAndTheirTargetLast) {
  if (showcase::linesOf(GetParam())[0].family != "transition") return;
  constexpr LXRect kPlaces[] = {{10, 12, 40, 30}, {-20, 20, 110, 16}, {0, 0, 60, 48}, {70, -30, 20, 25}};
  constexpr LXRect kAround{-32, -40, 136, 100};
  const auto photoIn = [](const LXRect& r, int shift) {
    return photo(shift)->imageByClampingToExtent()->imageByCroppingToRect(r);
  };
  const auto frame = VLImage::clearImage()->imageByCroppingToRect(kAround);
  // Bars end with the source. A roll lies beside both pictures in the end.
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
