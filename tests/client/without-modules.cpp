// What applications get if the modules for TIFF files, drawing, vision, codes, text and OpenGL are missing or damaged.
// The module for HEIF files is from another build. The compiler works, or is damaged like the others.
#include "client.h"
#include "showcase/showcase.h"
#include "support/log-capture.h"

// Both directions must report the missing module by its error code, so that applications can tell
// it from a damaged file.
TEST(WithoutModules, TheirFilesAreNeitherReadNorWritten) {
  for (const char* name : {"alpha-tiled.tif", "alpha.heic"}) {
    Ref<BWError> error;
    EXPECT_FALSE(LXImageSourceCreateWithURL(BWURL::fileURLWithPath(name), nullptr, &error));
    EXPECT_EQ(error->code(), kLXImageErrorMissingModule) << name;
    const bool isOfAnotherBuild = std::string_view(name).ends_with(".heic");
    // Compares two truths, so the hint at another build must appear for the HEIF file and must not
    // appear for the TIFF file.
    EXPECT_EQ(error->localizedDescription().find("another build") != std::string::npos, isOfAnotherBuild);
    EXPECT_FALSE(VLImage::imageWithContentsOfFile(name));
  }
  const auto image = VLImage::redImage()->imageByCroppingToRect({0, 0, 8, 8});
  for (const char* type : {kLXImageTypeTIFF, kLXImageTypeHEIC}) {
    const auto file = LXImageDestinationCreate(type);
    // Adding an image reports nothing. The missing module shows only when the file is finalized,
    // which is why the error is read there.
    LXImageDestinationAddImage(file, contexts()[0]->createLXImage(image, image->extent()), nullptr);
    Ref<BWError> error;
    EXPECT_FALSE(LXImageDestinationFinalize(file, &error));
    EXPECT_EQ(error->code(), kLXImageErrorMissingModule) << type;
  }
  Ref<BWError> error;
  EXPECT_FALSE(contexts()[0]->HEIF10RepresentationOfImage(image, sRGB(), nullptr, &error));
  EXPECT_TRUE(error);
  EXPECT_FALSE(image->TIFFRepresentation());
}

TEST(WithoutModules, RAWFilesAreNotReadAsTheirPreviews) {
  // The length is given because the bytes contain zeros. A view made from the literal alone would
  // end at the first of them, after three characters.
  constexpr std::string_view withDNGVersion("II*\0\x8\0\0\0\x1\0\x12\xC6\x1\0\x4\0\0\0\x1\x4\0\0\0\0\0\0", 26);
  for (const auto& [bytes, code] :
       {std::pair{withDNGVersion, kLXImageErrorMissingModule}, {"some words", kLXImageErrorUnknownType}}) {
    Ref<BWError> error;
    EXPECT_FALSE(LXImageSourceCreateWithData(BWData::withBytes(bytes.data(), bytes.size()), nullptr, &error));
    EXPECT_EQ(error->code(), code);
    // Both cases must mention the RAW module, even the words that are of no known type, as a RAW
    // file might have been meant.
    EXPECT_NE(error->localizedDescription().find("The module for RAW files"), std::string::npos);
  }
}

// Renders the same image in two contexts and compares them pixel by pixel, once for a small and
// once for a larger square.
TEST(WithoutModules, ImagesOfAnySizeAreRendered) {
  const auto twirled = VLFilter::filterWithName("VLCheckerboardGenerator")
                           ->outputImage()
                           ->imageByApplyingFilter("VLTwirlDistortion", {{"inputRadius", 400}})
                           ->imageByApplyingFilter("VLHueAdjust", {{"inputAngle", 1}});
  for (const double side : {40, 700}) {
    const auto one = pixelsOf(twirled, {0, 0, side, side}),
               other = pixelsOf(twirled, {0, 0, side, side}, contexts()[1]);
    int most = 0;
    // Keeps the largest difference instead of a mean, so that a single wrong pixel is enough to
    // fail.
    for (size_t i = 0; i < one.size(); i++) most = std::max(most, distance(one[i], other[i]));
    EXPECT_LE(most, 3) << side;
    // Two blank images would agree as well, so the first pixel must differ from an empty one.
    EXPECT_GT(distance(one[0], {}), 0) << side;
  }
}

TEST(WithoutModules, TextIsNotDrawn) {
  // The capture has to exist before the call whose message it should catch.
  const LogCapture log;
  EXPECT_FALSE(VLImage::imageWithAttributedString(make<BWAttributedString>("text", nullptr), kVLFormatRGBA8));
  EXPECT_TRUE(log.has("The module that draws text can't be opened"));
}

TEST(WithoutModules, CodesAreNotDrawn) {
  const LogCapture log;
  // The filter itself can still be created without the module, and only its output is null.
  EXPECT_FALSE(VLFilter::filterWithName("VLQRCodeGenerator", {{"inputMessage", "text"}})->outputImage());
  EXPECT_TRUE(log.has("The module for codes can't be opened")) << log.text();
}

// Detection and masks fail differently: a detector returns an empty list and logs the reason,
// while the render task fails with an error.
TEST(WithoutModules, NothingIsDetectedAndMasksFail) {
  const LogCapture log;
  for (const char* type : {VLDetectorTypeFace, VLDetectorTypeRectangle, VLDetectorTypeQRCode}) {
    const auto features = VLDetector::detectorOfType(type)->featuresInImage(showcase::photo());
    // The list must exist and be empty. A null list would fail here too.
    EXPECT_TRUE(features && !features->count()) << type;
  }
  EXPECT_TRUE(log.has("The vision module can't be opened"));
  // One float for each of 64 by 64 pixels, so a row takes 64 * 4 = 256 bytes.
  std::vector<float> values(64 * 64);
  Ref<BWError> error;
  const auto task = contexts()[0]->startTaskToRender(
      showcase::photo()->imageByApplyingFilter("VLSaliencyMapFilter"),
      VLRenderDestination::withBitmapData(values.data(), 64, 64, 64 * sizeof(float), kVLFormatRf), &error);
  // The task can be started, and the failure arrives when waiting for it. The vision error is
  // wrapped in the render error, under the key for the underlying cause.
  EXPECT_FALSE(task->waitUntilCompleted(&error));
  const auto cause = as<BWError>((*error->userInfo())[kBWUnderlyingErrorKey]);
  EXPECT_TRUE(cause->domain() == kOQErrorDomain && cause->code() == kOQErrorMissingModule) << cause->description();
}

TEST(WithoutModules, PhotosAreEnhancedButNotStraightened) {
  // With the module, a slanted horizon like this one is levelled.
  const auto slanted = VLImage::grayImage()
                           ->imageByCroppingToRect({-100, -100, 700, 250})
                           ->imageByApplyingTransform(LXAffineTransformMakeRotation(0.08))
                           ->imageByCompositingOverImage(VLImage::whiteImage())
                           ->imageByCroppingToRect({0, 0, 400, 300});
  const auto filters =
      slanted->autoAdjustmentFiltersWithOptions({{kVLImageAutoAdjustLevel, true}, {kVLImageAutoAdjustCrop, true}});
  // Must hold before the first filter is taken from the list below.
  ASSERT_GT(filters->count(), 0u);
  EXPECT_EQ(as<VLFilter>((*filters)[0])->name(), "VLToneCurve");
}

TEST(WithoutModules, GraphsAreNotDrawn) {
  const LogCapture log;
  // The result is null, and the log names the program that is missing.
  EXPECT_FALSE(showcase::photo()->_pdfDataRepresentation());
  EXPECT_TRUE(log.has("Plotwork is not available."));
}

TEST(WithoutModules, ThereIsNoTextDetectorAndNoModel) {
  EXPECT_FALSE(VLDetector::detectorOfType(VLDetectorTypeText));
  Ref<BWError> error;
  // A photo isn't a model, but the error must still be about the module, not about the contents of
  // the file.
  EXPECT_FALSE(NQModel::modelWithContentsOfURL(BWURL::fileURLWithPath(showcase::photoPath()), nullptr, &error));
  EXPECT_EQ(error->code(), kNQErrorMissingModule);
}

TEST(WithoutModules, TheSoftwareRendererReplacesOpenGL) {
  const LogCapture log;
  // Turning the Quarn renderer off asks for OpenGL. As its library can't be loaded, the context
  // must be neither of the two and still render red correctly.
  const auto context = VLContext::contextWithOptions({{kVLContextUseQuarnRenderer, false}});
  EXPECT_TRUE(log.has("Unable to load library: "));
  EXPECT_FALSE(context->isOpenGLBased() || context->isQuarnBased());
  EXPECT_EQ(pixelsOf(VLImage::redImage(), {0, 0, 1, 1}, context)[0], (Pixel{255, 0, 0, 255}));
  EXPECT_FALSE(LXLGetCurrentContext());
  EXPECT_FALSE(VLContext::contextWithLXLContext(nullptr, nullptr));
  EXPECT_EQ(VLContext::offlineGPUCount(), 0u);
}

TEST(WithoutModules, PayloadsOfCodesAreStillRead) {
  // The descriptor is made by hand, because without the modules there is no drawn or detected code
  // to take it from. Reading the message needs only the payload.
  const auto code = VLQRCodeDescriptor::descriptorWithPayload(BWData::withBytes("\x40\x14\x10", 3), 1, 0, 'L');
  EXPECT_EQ(VLQRCodeFeature::featureWithInternalRepresentation({.descriptor = code})->messageString()->str(), "A");
}

TEST(WithoutModules, AllOtherFilesAreReadAndWritten) {
  for (const char* name : {"linear.png", "progressive.jpg", "tiled.exr"}) {
    // Each file is read, written as PNG and read again, so one pixel tests both directions. The
    // tolerance of 4 covers the losses of JPEG.
    const auto png =
        contexts()[0]->PNGRepresentationOfImage(VLImage::imageWithContentsOfFile(name), kVLFormatRGBA8, sRGB());
    EXPECT_LE(distance(pixelAt(VLImage::imageWithData(png), 5, 17), {80, 30, 100, 255}), 4) << name;
  }
}
