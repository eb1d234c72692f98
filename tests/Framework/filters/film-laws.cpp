// A film of high dynamic range in one input of a filter, and ordinary pictures in the others. Displays without such a
// range make room for the film's light, which turns white gray: only where there is such light, and never with a jump.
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
const Ref<VLImage>& film() {
  static const auto& made = *new auto(
      opaque([](int x, int y) {
        return testColor(x + 3, y);
      })->imageByColorMatchingColorSpaceToWorkingSpace(LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ)));
  return made;
}

// The greatest component that the picture has anywhere.
float brightest(const Ref<VLImage>& image) {
  const Picture p = rendered(Renderer::GPU, image, kFrame, VL::kVLFormatRGBAf);
  float most = 0;
  for (int y = 0; y < kHeight; y++)
    for (int x = 0; x < kWidth; x++) most = std::max({most, p.at(x, y).x, p.at(x, y).y, p.at(x, y).z});
  return most;
}

// What a display shows of white beside so much light, in steps of 255.
float whiteBeside(float light) {
  static auto& known = *new std::map<float, float>;
  const auto [at, isNew] = known.emplace(light, 0.f);
  if (!isNew) return at->second;
  const auto white = VLImage::whiteImage()->imageByCroppingToRect(kFrame)->imageByCompositingOverImage(film());
  vec4 c{};
  VLContext::context()->render(white->_imageWithLightUpTo(light), &c, sizeof c, {0, 0, 1, 1}, ::kVLFormatRGBAf,
                               LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  return at->second = 255 * c.y;
}

// Others make masks, maps and measures.
std::vector<std::string> filtersThatMakePictures() {
  constexpr std::string_view kFamilies[] = {"blur",      "color",    "composite", "distortion",
                                            "generator", "geometry", "gradient",  "halftone",
                                            "interface", "stylize",  "tile",      "transition"};
  std::vector<std::string> names = showcase::allFilters();
  std::erase_if(names, [&](auto& name) { return !std::ranges::count(kFamilies, showcase::linesOf(name)[0].family); });
  return names;
}

class FilmLaws : public testing::TestWithParam<std::string> {
 protected:
  // Calls f(make, key) for each image input of each line in the showcase; make() gives the filter with the film there.
  template <class F>
  void forEachFilm(const F& f) {
    const showcase::Pictures pictures{grays(0), grays(7)};
    for (const auto& line : showcase::linesOf(GetParam())) {
      const auto plain = showcase::filter(line, pictures);
      int index = 0;
      for (const auto& key : plain->inputKeys()) {
        if (!as<VLImage>(plain->valueForKey(key))) continue;
        SCOPED_TRACE(plain->description() + " with a film as " + key);
        f(
            [&] {
              const auto filter = showcase::filter(line, pictures);
              filter->setValue(film(), key);
              return filter;
            },
            key, index++);
      }
    }
  }
};
INSTANTIATE_TEST_SUITE_P(, FilmLaws, testing::ValuesIn(filtersThatMakePictures()), [](auto& p) { return p.param; });

// Masks, guides and reliefs give no light: what is twenty times white there leaves the result within white.
TEST_P(FilmLaws, LendNoLightToWhatTheyOnlyGuide) {
  if (GetParam() == "VLFlashTransition") return;  // its target is seen only later
  forEachFilm([&](const auto& make, const std::string& key, int index) {
    if (index == 0 || make()->outputImage()->_light() == 1) return;
    const auto bright = make();
    bright->setValue(opaque([](int x, int y) { return testColor(x + 3, y) * 20; }), key);
    EXPECT_GT(brightest(bright->outputImage()), 1.1f);
  });
}

TEST_P(FilmLaws, StandBesideColorsThatAreCroppedAsBesideEndlessOnes) {
  forEachFilm([&](const auto& make, const std::string& key, int) {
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

// Or it is compressed again, and what has just become white is gray.
TEST_P(FilmLaws, LeaveFilmsThatWereDimmedAsDim) {
  if (GetParam() == "VLTavrinLogToLinear") return;  // logarithms don't tell the peak
  forEachFilm([&](const auto& make, const std::string& key, int) {
    const auto filter = make();
    const auto light = [&](const Ref<VLImage>& image) {
      filter->setValue(image, key);
      return filter->outputImage()->_light();
    };
    const auto dimmed = film()->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -2}});
    if (light(film()) == film()->_light()) EXPECT_LE(light(dimmed), dimmed->_light() * 1.01f);
  });
}

// Whatever fades: what the filter does, the film before it, or a picture that hides it.
TEST_P(FilmLaws, FadeWithoutAJumpOfWhite) {
  if (GetParam() == "VLDocumentEnhancer") return;  // any amount but 0 makes paper of the picture
  constexpr double kStep = 1e-3;
  forEachFilm([&](const auto& make, const std::string& key, int) {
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
    // Around the exposure at which the film's brightest light is white.
    const double stops = -std::log2(film()->contentHeadroom());
    expectSmooth("the film's exposure", [&](double t) {
      const auto f = make();
      f->setValue(film()->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 2 * t * stops}}), key);
      return f->outputImage();
    });
  });
}

TEST(CurvesThatEndAtWhite, ChangeNothingBelow) {
  const Picture before = rendered(film(), kFrame);
  const auto white = [](float v) { return std::clamp(v, 0.f, 1.f); };
  expectPicture(
      film()->imageByApplyingFilter("VLToneCurve", {{"inputPoint2", LXPoint{0.5, 0.502}}}), kFrame,
      [&](int x, int y) {
        const vec4 c = before.at(x, y);
        return vec4{white(c.x), white(c.y), white(c.z), 1};
      },
      6e-3f);
}

TEST(FilmsInLab, AreAsBrightAfterwards) {
  for (const bool normalize : {false, true}) {
    const auto lab = film()->imageByApplyingFilter("VLConvertRGBtoLab", {{"inputNormalize", normalize}});
    EXPECT_EQ(lab->imageByApplyingFilter("VLConvertLabToRGB", {{"inputNormalize", normalize}})->_light(),
              film()->_light());
  }
}

// As one frame does that is blended with the next, or with that of another film.
TEST(FadingFilms, HaveTheLightOfBothInTheirShares) {
  const auto exposed = [](double stops) {
    return film()->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", stops}});
  };
  const Ref<VLImage> clips[] = {film(), exposed(-1), exposed(1), grays(0)};
  for (const auto& from : clips)
    for (const auto& to : clips)
      for (const double share : {0.1, 0.5, 0.9}) {
        const auto light = std::lerp(from->_light(), to->_light(), static_cast<float>(share));
        SCOPED_TRACE(testing::Message() << from->_light() << " to " << to->_light() << " at " << share);
        const auto next = to->imageByApplyingFilter("VLOpacity", {{"inputOpacity", share}});
        EXPECT_NEAR(next->imageByCompositingOverImage(from)->_light(), light, 0.01);
        EXPECT_NEAR(VLBlendKernel::sourceAtop()->applyWithForeground(next, from)->_light(), light, 0.01);
        EXPECT_NEAR(VLBlendKernel::destinationOver()->applyWithForeground(from, next)->_light(), light, 0.01);
        // Where the next one ends, the film is as bright as it was.
        const auto part = next->imageByCroppingToRect({3, 2, 5, 4});
        const auto moved = next->imageByApplyingTransform(LXAffineTransformMakeTranslation(0.3, 0.4));
        for (const auto& smaller : {part, moved})
          EXPECT_NEAR(smaller->imageByCompositingOverImage(from)->_light(), std::max(from->_light(), light), 0.01);
      }
}

}  // namespace
}  // namespace VL
