// What a client meets where the modules for TIFF files, drawing, vision, codes, text and OpenGL are missing, and that
// for HEIF files is of another build.
#include "client.h"
#include "showcase/showcase.h"
#include "support/log-capture.h"

TEST(WithoutModules, TheirFilesAreNeitherReadNorWritten) {
  for (const char* name : {"alpha-tiled.tif", "alpha.heic"}) {
    Ref<BWError> error;
    EXPECT_FALSE(LXImageSourceCreateWithURL(BWURL::fileURLWithPath(name), nullptr, &error));
    EXPECT_EQ(error->code(), kLXImageErrorMissingModule) << name;
    const bool isOfAnotherBuild = std::string_view(name).ends_with(".heic");
    EXPECT_EQ(error->localizedDescription().find("another build") != std::string::npos, isOfAnotherBuild);
    EXPECT_FALSE(VLImage::imageWithContentsOfFile(name));
  }
  const auto image = VLImage::redImage()->imageByCroppingToRect({0, 0, 8, 8});
  for (const char* type : {kLXImageTypeTIFF, kLXImageTypeHEIC}) {
    const auto file = LXImageDestinationCreate(type);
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

TEST(WithoutModules, TextIsNotDrawn) {
  const LogCapture log;
  EXPECT_FALSE(VLImage::imageWithAttributedString(make<BWAttributedString>("text", nullptr), kVLFormatRGBA8));
  EXPECT_TRUE(log.has("The module that draws text can't be opened"));
}

TEST(WithoutModules, CodesAreNotDrawn) {
  const LogCapture log;
  EXPECT_FALSE(VLFilter::filterWithName("VLQRCodeGenerator", {{"inputMessage", "text"}})->outputImage());
  EXPECT_TRUE(log.has("The module that writes codes can't be opened")) << log.text();
}

TEST(WithoutModules, NothingIsDetectedAndMasksFail) {
  for (const char* type : {VLDetectorTypeFace, VLDetectorTypeRectangle, VLDetectorTypeQRCode}) {
    const auto features = VLDetector::detectorOfType(type)->featuresInImage(showcase::photo());
    EXPECT_TRUE(features && !features->count()) << type;
  }
  std::vector<float> values(64 * 64);
  Ref<BWError> error;
  const auto task = contexts()[0]->startTaskToRender(
      showcase::photo()->imageByApplyingFilter("VLSaliencyMapFilter"),
      VLRenderDestination::withBitmapData(values.data(), 64, 64, 64 * sizeof(float), kVLFormatRf), &error);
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
  ASSERT_GT(filters->count(), 0u);
  EXPECT_EQ(as<VLFilter>((*filters)[0])->name(), "VLToneCurve");
}

TEST(WithoutModules, GraphsAreNotDrawn) {
  const LogCapture log;
  EXPECT_FALSE(showcase::photo()->_pdfDataRepresentation());
  EXPECT_TRUE(log.has("Plotwork is not available."));
}

TEST(WithoutModules, ThereIsNoTextDetectorAndNoModel) {
  EXPECT_FALSE(VLDetector::detectorOfType(VLDetectorTypeText));
  Ref<BWError> error;
  EXPECT_FALSE(NQModel::modelWithContentsOfURL(BWURL::fileURLWithPath(showcase::photoPath()), nullptr, &error));
  EXPECT_EQ(error->code(), kNQErrorMissingModule);
}

TEST(WithoutModules, WhoeverAsksForOpenGLGetsTheSoftwareRenderer) {
  const LogCapture log;
  const auto context = VLContext::contextWithOptions({{kVLContextUseQuarnRenderer, false}});
  EXPECT_TRUE(log.has("Unable to load library: "));
  EXPECT_FALSE(context->isOpenGLBased() || context->isQuarnBased());
  EXPECT_EQ(pixelsOf(VLImage::redImage(), {0, 0, 1, 1}, context)[0], (Pixel{255, 0, 0, 255}));
  EXPECT_FALSE(LXLGetCurrentContext());
  EXPECT_FALSE(VLContext::contextWithLXLContext(nullptr, nullptr));
  EXPECT_EQ(VLContext::offlineGPUCount(), 0u);
}

TEST(WithoutModules, PayloadsOfCodesAreStillRead) {
  const auto code = VLQRCodeDescriptor::descriptorWithPayload(BWData::withBytes("\x40\x14\x10", 3), 1, 0, 'L');
  EXPECT_EQ(VLQRCodeFeature::featureWithInternalRepresentation({.descriptor = code})->messageString()->str(), "A");
}

TEST(WithoutModules, AllOtherFilesAreReadAndWritten) {
  for (const char* name : {"linear.png", "progressive.jpg", "tiled.exr"}) {
    const auto png =
        contexts()[0]->PNGRepresentationOfImage(VLImage::imageWithContentsOfFile(name), kVLFormatRGBA8, sRGB());
    EXPECT_LE(distance(pixelAt(VLImage::imageWithData(png), 5, 17), {80, 30, 100, 255}), 4) << name;
  }
}
