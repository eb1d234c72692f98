// Runs every analysis of a photo on unusable images. It must end, log nothing, and return finite numbers.
#include "Velorin/VLDetector.h"
#include "Velorin/VLImageProcessorKernel.h"
#include "adjusted.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace VL::Enhance {
namespace {

// Rendering this processor fails, as it does if memory is short.
class Failing : public VLImageProcessorKernel {
  // This only fails while pixels are being computed. Applying the processor still gives an image
  // with a known extent, so an analysis can start on it as usual.
  VL_PROCESSOR(Failing)
  bool processWithInputs(const Inputs&, const Ref<BWDictionary>&, const Ref<VLImageProcessorOutput>&,
                         Ref<BWError>* error) const override {
    // The failure is told twice, through the error object and through the return value, so callers
    // that look at either one notice it.
    BWError::set(error, "test", 1, "not now");
    return false;
  }
};

// The name only goes into the trace of a failed check. The image may be null, as in the last entry
// of badPictures.
struct BadPicture {
  const char* name;
  Ref<VLImage> image;
};

std::vector<BadPicture> badPictures() {
  // Cropping gives these single-coloured images an ordinary size of 200 by 160, so they test
  // missing contrast alone. Odd sizes and an endless extent have their own entries.
  const auto plain = [](const Ref<VLImage>& color) { return color->imageByCroppingToRect({0, 0, 200, 160}); };
  // In "no numbers" only columns 0, 3, 6 and so on hold NAN and infinity. The others hold normal
  // colours, so a single statistic meets both kinds of pixel.
  return {{"black", plain(VLImage::blackImage())},
          {"white", plain(VLImage::whiteImage())},
          {"one colour", plain(VLImage::withColorR(0.8, 0.4, 0.2, 1))},
          {"1 x 1", testPicture(1, 1)},
          {"1 x 4000", testPicture(1, 4000)},
          {"4000 x 1", testPicture(4000, 1)},
          {"15 x 15", testPicture(15, 15)},
          {"clear", picture(200, 160, [](int, int) { return vec4{}; })},
          {"empty", VLImage::emptyImage()},
          {"infinite", testPicture()->imageByClampingToExtent()},
          {"no numbers",
           picture(200, 160, [](int x, int y) { return x % 3 ? testColor(x, y) : vec4{NAN, INFINITY, -1, NAN}; })},
          {"nil", nullptr}};
}

// Puts the same value under every key of a new dictionary, which the caller may then change
// freely.
Ref<BWDictionary> eachOption(std::initializer_list<const char*> keys, const Any& value) {
  const auto options = make<BWDictionary>();
  for (const char* key : keys) options->set(key, value);
  return options;
}

// Default arguments are evaluated at each call, so every call without options gets its own
// dictionary. That matters because the body adds entries to it.
Ref<BWArray> everyAdjustment(const Ref<VLImage>& image, const Ref<BWDictionary>& options = make<BWDictionary>(),
                             const Ref<BWDictionary>& properties = nullptr) {
  // Crop and level are requested on top of the caller's options, so every adjustment entry below
  // covers them too. The caller's own dictionary is changed by this.
  options->addEntriesFrom(*eachOption({kVLImageAutoAdjustCrop, kVLImageAutoAdjustLevel}, true));
  return image->autoAdjustmentFiltersWithImageProperties(properties, options);
}

// The lambdas capture nothing, so they convert to plain function pointers. Returning Any lets
// analyses with different result classes share one table, and expectFinite sorts the classes out
// later.
const struct Analysis {
  const char* name;
  Any (*run)(const Ref<VLImage>&);
} kAnalyses[] = {
    {"adjustment", [](const Ref<VLImage>& image) -> Any { return everyAdjustment(image); }},
    {"adjustment with options of the wrong class",
     [](const Ref<VLImage>& image) -> Any {
       // Each listed option holds a point and each listed property holds text, so code that reads
       // them has to cope with a class it can't use. Crop and level still get a proper true from
       // everyAdjustment.
       return everyAdjustment(image,
                              eachOption({kVLImageAutoAdjustFeatures, kVLImageAutoAdjustLevel_MinAngle,
                                          kVLImageAutoAdjustLevel_MaxAngle, kVLImageAutoAdjustLevel_UseVerticalDetector,
                                          kVLImageAutoAdjustRedEye, VLDetectorImageOrientation},
                                         LXPoint{1, 2}),
                              eachOption({"{Exif}", "{TIFF}", "{MakerTavrin}", "Orientation"}, "text"));
     }},
    {"adjustment with wild faces",
     [](const Ref<VLImage>& image) -> Any {
       // The list starts with a number, which is no face at all, and a dictionary without bounds.
       const auto faces = BWArray::of(3, make<BWDictionary>());
       // Each value serves as both the size and an eye coordinate. They stand for not a number,
       // far too large, negative and smaller than a pixel: -5 gives a rectangle of -5 by -5 with
       // eyes at (-5, 0) and (0, -5).
       for (const double v : {double(NAN), 1e300, -5.0, 0.5})
         faces->push_back(BWDictionary::of({{"bounds", LXRect{0, 0, v, v}},
                                            {"leftEyePosition", LXPoint{v, 0}},
                                            {"rightEyePosition", LXPoint{0, v}}}));
       return everyAdjustment(image, {{kVLImageAutoAdjustFeatures, faces},
                                      {kVLImageAutoAdjustRedEye, false},
                                      {kVLImageAutoAdjustLevel_UseVerticalDetector, true}});
     }},
    {"perspective", [](const Ref<VLImage>& image) -> Any { return image->autoPerspectiveResultWithOptions(); }},
    {"perspective of version 1",
     [](const Ref<VLImage>& image) -> Any {
       return image->autoPerspectiveResultWithOptions({{kVLAutoPerspectiveVersion, kVLAutoPerspectiveVersion1}});
     }},
    {"perspective with options of the wrong class",
     [](const Ref<VLImage>& image) -> Any {
       return image->autoPerspectiveResultWithOptions(
           eachOption({kVLAutoPerspectiveContext, kVLAutoPerspectiveVersion, kVLAutoPerspectivePitchLimit,
                       kVLAutoPerspectiveLineSearchRangeV, kVLAutoPerspectiveGenerateDebugImage},
                      LXPoint{1, 2}));
     }},
    {"smart tone",
     [](const Ref<VLImage>& image) -> Any {
       // The statistics are returned next to the adjustments made from them, so a bad number in
       // them is found even if the adjustments don't show it.
       const auto statistics = image->smartToneStatistics();
       return BWArray::of(statistics, VLImage::smartToneAdjustmentsForValue(0.5, statistics),
                          VLImage::smartToneAdjustmentsForValue(-0.5, 0.3, statistics));
     }},
    {"smart colour",
     [](const Ref<VLImage>& image) -> Any {
       const auto statistics = image->smartColorStatistics();
       return BWArray::of(statistics, VLImage::smartColorAdjustmentsForValue(0.5, statistics));
     }},
    {"local light", [](const Ref<VLImage>& image) -> Any { return image->localLightStatisticsWithProxy(true); }},
};

// Checks all numbers in a result, including nested ones.
void expectFinite(const Ref<BWObject>& answer, const std::string& path) {
  // The class decides how an answer is searched. An object of a class not listed here, such as an
  // image among a filter's inputs, adds no check.
  if (as<BWNumber>(answer)) {
    EXPECT_TRUE(std::isfinite(answer->doubleValue())) << path;
  } else if (const auto vector = as<VLVector>(answer)) {
    for (size_t i = 0; i < vector->count(); i++) EXPECT_TRUE(std::isfinite(vector->valueAtIndex(i))) << path;
  } else if (const auto transform = as<BWAffineTransform>(answer)) {
    // As a vector, the transform's components are checked by the branch above.
    expectFinite(VLVector::vectorWithLXAffineTransform(transform->transform<LXAffineTransform>()), path);
  } else if (const auto array = as<BWArray>(answer)) {
    for (const auto& item : *array) expectFinite(item, path);
  } else if (const auto dictionary = as<BWDictionary>(answer)) {
    // The path grows by each key, so a failure tells where the number sits. Array items share the
    // path of their array.
    for (const auto& [key, value] : *dictionary) expectFinite(value, path + " " + key);
  } else if (const auto filter = as<VLFilter>(answer)) {
    // Looks at the filter's input values only; its output isn't rendered.
    for (const std::string& key : filter->inputKeys()) expectFinite(filter->valueForKey(key), path + " " + key);
  }
}

TEST(BadInput, ReturnsFiniteNumbersWithoutLogs) {
  for (const auto& [name, image] : badPictures())
    for (const Analysis& analysis : kAnalyses) {
      // Both names are needed, since 12 pictures times 9 analyses run through the same checks.
      SCOPED_TRACE(testing::Message() << analysis.name << " of " << name);
      testing::internal::CaptureStderr();
      const Any answer = analysis.run(image);
      // Fetching the text also ends the capture. This must come before the next turn, as
      // googletest allows only one capture of stderr at a time.
      EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
      expectFinite(answer, "the result");
    }
}

// Pixels that couldn't be rendered would count as black.
TEST(BadInput, ImagesThatFailToRenderArentMeasured) {
  const auto image = Failing::shared().applyWithExtent({0, 0, 200, 160}, {testPicture(200, 160)});
  // The face lies well inside the picture, from 40 to 120 both ways, so its position gives no
  // reason to ignore it.
  const auto faces = BWArray::of(BWDictionary::of({{"bounds", LXRect{40, 40, 80, 80}}}));
  // Must exist before the analyses run, since the checks at the end search what they logged.
  const LogCapture log(BWLog::Error);
  EXPECT_FALSE(image->autoAdjustmentFilters());
  EXPECT_FALSE(image->autoAdjustmentFiltersWithOptions({{kVLImageAutoAdjustFeatures, faces}}));
  EXPECT_FALSE(image->smartToneStatistics());
  EXPECT_FALSE(image->smartColorStatistics());
  EXPECT_FALSE(image->localLightStatistics());
  // The text starts with the end of an image's description, so the message has to name the image
  // and its size.
  EXPECT_TRUE(log.has("200 160]> could not be measured")) << log.text();
  // The detector answers with no faces and has its own message, apart from that of the statistics.
  EXPECT_EQ(VLDetector::detectorOfType(VLDetectorTypeFace)->featuresInImage(image)->count(), 0U);
  EXPECT_TRUE(log.has("Error while detecting face")) << log.text();
}

}  // namespace
}  // namespace VL::Enhance
