// One input of each filter is an HDR image, the others are ordinary ones. For standard displays, tone mapping
// compresses HDR images by their peak, which turns white gray. That may only happen if the result has such light, and
// white must never jump.
#include "Velorin/VLContext.h"
#include "filters/filter-kit.h"
#include "showcase/showcase.h"
#include "support/pictures.h"

namespace VL {
namespace {

constexpr int kWidth = 64, kHeight = 48;
constexpr LXRect kFrame{0, 0, kWidth, kHeight};

Ref<VLImage> opaque(const Colors& colors) {
  return picture(kWidth, kHeight, colors)->imageBySettingAlphaOneInExtent(kFrame);
}
Ref<VLImage> grays(int shift) {
  return opaque([=](int x, int y) { return vec4{1, 1, 1, 1} * testColor(x + shift, y).y; });
}
const Ref<VLImage>& hdrImage() {
  static const auto& made = *new auto(
      opaque([](int x, int y) {
        return testColor(x + 3, y);
      })->imageByColorMatchingColorSpaceToWorkingSpace(LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ)));
  return made;
}

// The greatest component of any pixel.
float brightest(const Ref<VLImage>& image) {
  const Picture p = rendered(Renderer::GPU, image, kFrame, VL::kVLFormatRGBAf);
  float most = 0;
  for (int y = 0; y < kHeight; y++)
    for (int x = 0; x < kWidth; x++) most = std::max({most, p.at(x, y).x, p.at(x, y).y, p.at(x, y).z});
  return most;
}

// Returns the 8-bit value that a standard display shows for white in an image with this peak.
float whiteBeside(float light) {
  static auto& known = *new std::map<float, float>;
  const auto [at, isNew] = known.emplace(light, 0.f);
  if (!isNew) return at->second;
  const auto white = VLImage::whiteImage()->imageByCroppingToRect(kFrame)->imageByCompositingOverImage(hdrImage());
  vec4 c{};
  VLContext::context()->render(white->_imageWithLightUpTo(light), &c, sizeof c, {0, 0, 1, 1}, ::kVLFormatRGBAf,
                               LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  return at->second = 255 * c.y;
}

// Other families return masks, maps and measurements.
std::vector<std::string> filtersThatReturnImages() {
  constexpr std::string_view kFamilies[] = {"blur",      "color",    "composite", "distortion",
                                            "generator", "geometry", "gradient",  "halftone",
                                            "interface", "stylize",  "tile",      "transition"};
  std::vector<std::string> names = showcase::allFilters();
  std::erase_if(names, [&](auto& name) { return !std::ranges::count(kFamilies, showcase::linesOf(name)[0].family); });
  return names;
}

class HDRInputs : public testing::TestWithParam<std::string> {
 protected:
  // Calls f(make, key, index) for each image input of each line in the showcase. make() returns the filter with the HDR
  // image as that input.
  template <class F>
  void forEachHDRInput(const F& f) {
    const showcase::Pictures pictures{grays(0), grays(7)};
    for (const auto& line : showcase::linesOf(GetParam())) {
      const auto plain = showcase::filter(line, pictures);
      int index = 0;
      for (const auto& key : plain->inputKeys()) {
        if (!as<VLImage>(plain->valueForKey(key))) continue;
        SCOPED_TRACE(plain->description() + " with an HDR image as " + key);
        f(
            [&] {
              const auto filter = showcase::filter(line, pictures);
              filter->setValue(hdrImage(), key);
              return filter;
            },
            key, index++);
      }
    }
  }
};
INSTANTIATE_TEST_SUITE_P(, HDRInputs, testing::ValuesIn(filtersThatReturnImages()), [](auto& p) { return p.param; });

// Masks, guides and displacement maps must not raise the peak, because none of their light shows in the result.
TEST_P(HDRInputs, RaiseThePeakOnlyIfTheirLightShows) {
  if (GetParam() == "VLFlashTransition") return;  // its target shows only later
  forEachHDRInput([&](const auto& make, const std::string& key, int index) {
    if (index == 0 || make()->outputImage()->_light() == 1) return;
    const auto bright = make();
    bright->setValue(opaque([](int x, int y) { return testColor(x + 3, y) * 20; }), key);
    EXPECT_GT(brightest(bright->outputImage()), 1.1f);
  });
}

TEST_P(HDRInputs, HaveTheSamePeakBesideCroppedAndInfiniteColors) {
  forEachHDRInput([&](const auto& make, const std::string& key, int) {
    const auto plain = make();
    for (const auto& other : plain->inputKeys()) {
      if (other == key || !as<VLImage>(plain->valueForKey(other))) continue;
      const auto beside = [&](const Ref<VLImage>& color) {
        const auto filter = make();
        filter->setValue(color, other);
        return filter->outputImage();
      };
      const auto white = VLImage::whiteImage();
      const auto endless = beside(white), cropped = beside(white->imageByCroppingToRect(kFrame));
      if (!LXRectIsEmpty(endless->extent())) EXPECT_EQ(endless->_light(), cropped->_light()) << other;
    }
  });
}

// If a filter restored the old peak, an image that was dimmed to white would be compressed again, and turn gray.
TEST_P(HDRInputs, KeepALoweredPeak) {
  if (GetParam() == "VLTavrinLogToLinear") return;  // logarithmic values have no known peak
  forEachHDRInput([&](const auto& make, const std::string& key, int) {
    const auto filter = make();
    const auto light = [&](const Ref<VLImage>& image) {
      filter->setValue(image, key);
      return filter->outputImage()->_light();
    };
    const auto dimmed = hdrImage()->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -2}});
    if (light(hdrImage()) == hdrImage()->_light()) EXPECT_LE(light(dimmed), dimmed->_light() * 1.01f);
  });
}

// Fades the filter's sliders, the opacity of the other images, and the exposure of the HDR image.
TEST_P(HDRInputs, FadeWithoutAJumpOfWhite) {
  if (GetParam() == "VLDocumentEnhancer") return;  // any amount above 0 turns the background white
  constexpr double kStep = 1e-3;
  forEachHDRInput([&](const auto& make, const std::string& key, int) {
    const auto expectSmooth = [&](const std::string& what, const std::function<Ref<VLImage>(double)>& at) {
      for (const double t : {0., 0.5 - kStep, 0.5, 1 - kStep}) {
        const auto a = at(t), b = at(t + kStep);
        if (LXRectIsEmpty(a->extent()) || LXRectIsEmpty(b->extent())) continue;
        EXPECT_NEAR(whiteBeside(a->_light()), whiteBeside(b->_light()), 2) << what << " from " << t;
      }
    };
    const auto filter = make();
    const auto attributes = filter->attributes();
    for (const auto& slider : filter->inputKeys()) {
      const auto input = as<BWDictionary>((*attributes)[slider]);
      const auto low = (*input)[kVLAttributeSliderMin], high = (*input)[kVLAttributeSliderMax];
      if (!as<BWNumber>(low) || !as<BWNumber>(high)) continue;
      expectSmooth(slider, [&](double t) {
        const auto f = make();
        f->setValue(std::lerp(low->doubleValue(), high->doubleValue(), t), slider);
        return f->outputImage();
      });
    }
    for (const auto& other : filter->inputKeys()) {
      if (other == key || other == "inputMaskImage" || !as<VLImage>(filter->valueForKey(other))) continue;
      if (GetParam().starts_with("VLPageCurl")) continue;  // without a page there is no transition
      expectSmooth("the opacity of " + other, [&](double t) {
        const auto f = make();
        f->setValue(as<VLImage>(f->valueForKey(other))->imageByApplyingFilter("VLOpacity", {{"inputOpacity", t}}),
                    other);
        return f->outputImage();
      });
    }
    // Changes the exposure around the value at which the peak is exactly white.
    const double stops = -std::log2(hdrImage()->contentHeadroom());
    expectSmooth("the exposure", [&](double t) {
      const auto f = make();
      f->setValue(hdrImage()->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 2 * t * stops}}), key);
      return f->outputImage();
    });
  });
}

TEST(CurvesThatEndAtWhite, ChangeNothingBelow) {
  const Picture before = rendered(hdrImage(), kFrame);
  const auto white = [](float v) { return std::clamp(v, 0.f, 1.f); };
  expectPicture(
      hdrImage()->imageByApplyingFilter("VLToneCurve", {{"inputPoint2", LXPoint{0.5, 0.502}}}), kFrame,
      [&](int x, int y) {
        const vec4 c = before.at(x, y);
        return vec4{white(c.x), white(c.y), white(c.z), 1};
      },
      6e-3f);
}

TEST(HDRInLab, KeepsItsPeak) {
  for (const bool normalize : {false, true}) {
    const auto lab = hdrImage()->imageByApplyingFilter("VLConvertRGBtoLab", {{"inputNormalize", normalize}});
    EXPECT_EQ(lab->imageByApplyingFilter("VLConvertLabToRGB", {{"inputNormalize", normalize}})->_light(),
              hdrImage()->_light());
  }
}

// A video frame fades into the next one, or into another clip.
TEST(HDRCrossfades, InterpolateThePeak) {
  const auto exposed = [](double stops) {
    return hdrImage()->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", stops}});
  };
  const Ref<VLImage> clips[] = {hdrImage(), exposed(-1), exposed(1), grays(0)};
  for (const auto& from : clips)
    for (const auto& to : clips)
      for (const double share : {0.1, 0.5, 0.9}) {
        const auto light = std::lerp(from->_light(), to->_light(), static_cast<float>(share));
        SCOPED_TRACE(testing::Message() << from->_light() << " to " << to->_light() << " at " << share);
        const auto next = to->imageByApplyingFilter("VLOpacity", {{"inputOpacity", share}});
        EXPECT_NEAR(next->imageByCompositingOverImage(from)->_light(), light, 0.01);
        EXPECT_NEAR(VLBlendKernel::sourceAtop()->applyWithForeground(next, from)->_light(), light, 0.01);
        EXPECT_NEAR(VLBlendKernel::destinationOver()->applyWithForeground(from, next)->_light(), light, 0.01);
        // Beside the edges of the next image, the first one is as bright as before.
        const auto part = next->imageByCroppingToRect({3, 2, 5, 4});
        const auto moved = next->imageByApplyingTransform(LXAffineTransformMakeTranslation(0.3, 0.4));
        for (const auto& smaller : {part, moved})
          EXPECT_NEAR(smaller->imageByCompositingOverImage(from)->_light(), std::max(from->_light(), light), 0.01);
      }
}

}  // namespace
}  // namespace VL
