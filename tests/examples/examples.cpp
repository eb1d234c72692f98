// Runs every example as its first lines say, on small images, and checks the files that it writes.
#include <sys/stat.h>

#include <set>

#include "Codexa/ImageSource.h"
#include "Framework/features/detectors/onnx-files.h"
#include "Framework/features/raw/shots.h"
#include "showcase/showcase.h"
#include "support/folder.h"
#include "support/repaired-face.h"

using namespace VL::RedEye;

namespace {

// Returns the mean difference of the bytes of two photos, or NaN if their sizes differ.
double meanDifference(const Photo& a, const Photo& b) {
  // NaN fails every comparison, so a picture of the wrong size passes neither a "less than" nor a
  // "greater than" check. Two empty photos give NaN too, through 0 / 0.
  if (a.bytes.size() != b.bytes.size()) return NAN;
  double sum = 0;
  // The bytes are promoted to int before the subtraction, so 10 - 20 is -10 and doesn't wrap
  // around.
  for (size_t i = 0; i < a.bytes.size(); i++) sum += std::abs(a.bytes[i] - b.bytes[i]);
  return sum / double(a.bytes.size());
}

// Reads each group of four bytes as one number and counts the distinct ones, so pixels that differ
// only in alpha count as two colours.
size_t colorsIn(const Photo& photo) {
  const auto* pixels = reinterpret_cast<const uint32_t*>(photo.bytes.data());
  return std::set(pixels, pixels + photo.bytes.size() / 4).size();
}

// Subtracts one for each pixel. For the pixels (255, 0, 0, 255) and (10, 20, 30, 255) it counts 3
// values of 255 and returns 3 - 2 = 1.
double saturatedValues(const Photo& photo) {
  return double(std::ranges::count(photo.bytes, 255)) -
         double(photo.bytes.size() / 4);  // without alpha, which is always 255
}

// The test of the example "red-eye" is Example.red_eye.
class Example : public testing::Test {
 protected:
  // The members are initialized before this body runs, so the folder exists already. Every test
  // has its own fixture, and with it its own copy of the photo.
  Example() {
    std::filesystem::copy(showcase::photoPath(), folder / "photo.png");
#if __has_feature(thread_sanitizer)
    // The symbolizer prints messages even if the reports are suppressed.
    setenv("TSAN_OPTIONS", "external_symbolizer_path=", true);
#endif
  }

  // Runs the example that the test is named after, and returns its output. `complains` expects messages on standard
  // error.
  std::string run(const std::string& arguments = "", bool complains = false) const {
    // A test's name must be a C++ identifier, so it has underscores where the program has hyphens.
    std::string name = testing::UnitTest::GetInstance()->current_test_info()->name();
    std::ranges::replace(name, '_', '-');
    // The program starts inside the test's folder, so the arguments can be plain file names. Each
    // run overwrites both captured outputs, so they describe the last run only.
    const std::string command =
        bwFormat("cd '%s' && '" EXAMPLES_BUILT "/%s' %s >printed 2>complaints", folder / "", name, arguments);
    // This check and the next don't stop the test, so a failing example still returns what it
    // printed.
    EXPECT_EQ(std::system(command.c_str()), 0) << command;
    EXPECT_EQ(!textOf("complaints").empty(), complains) << textOf("complaints");
    return textOf("printed");
  }

  // A file that doesn't exist gives an empty text, not an error.
  std::string textOf(const std::string& file) const {
    std::ifstream stream(folder / file);
    return {std::istreambuf_iterator<char>(stream), {}};
  }
  // An unreadable file is reported and gives an empty photo. Its size matches no real picture, so
  // comparisons with it fail through NaN.
  Photo written(const std::string& file) const {
    const auto image = VLImage::imageWithContentsOfFile(folder / file);
    EXPECT_TRUE(image) << file;
    return image ? photoOf(image) : Photo{};
  }
  // Moves the part to the origin, so that parts from different places, or of different files, can
  // be compared byte by byte.
  Photo partOf(const std::string& file, const LXRect& rect) const {
    return photoOf(VLImage::imageWithContentsOfFile(folder / file)
                       ->imageByCroppingToRect(rect)
                       ->imageByApplyingTransform(LXAffineTransformMakeTranslation(-rect.x, -rect.y)));
  }
  // Encodes an image as PNG with 8 bits in sRGB, whereas the folder's own write takes the bytes of
  // a file.
  void write(const std::string& file, const Ref<VLImage>& image) const {
    EXPECT_TRUE(VLContext::_singletonContext()->writePNGRepresentationOfImage(
        image, BWURL::fileURLWithPath(folder / file), kVLFormatRGBA8, LXColorSpaceCreateWithName(kLXColorSpaceSRGB)));
  }
  // Expects a drawing of many colours, for examples without an input image.
  void expectDrawing(const std::string& file, int width, int height) const {
    const Photo drawing = written(file);
    EXPECT_EQ(drawing.width, width);
    EXPECT_EQ(drawing.height, height);
    EXPECT_GT(colorsIn(drawing), 200u);
  }
  // Both sides go through photoOf, so they are compared in the same format.
  double differenceTo(const std::string& file, const Ref<VLImage>& expected) const {
    return meanDifference(written(file), photoOf(expected));
  }

  // The photo has to show the same picture as photo.png in the folder, as the tests compute what
  // they expect from it.
  const TestFolder folder;
  const Ref<VLImage> photo = showcase::photo();
};

TEST_F(Example, apply_filters) {
  // Without arguments the example lists the filters with their inputs.
  EXPECT_TRUE(run().find("VLBoxBlur inputImage inputRadius") != std::string::npos);
  const auto turned = photo->imageByApplyingFilter("VLHueAdjust", {{"inputAngle", 1}});
  for (const auto& [file, type, difference] :
       {std::tuple{"out.png", kLXImageTypePNG, 0.5}, {"out.jpg", kLXImageTypeJPEG, 3.0}}) {
    // The same command is used for both files, so the format has to follow from the extension.
    // JPEG gets the wider limit because it loses detail.
    run(std::string("photo.png VLHueAdjust inputAngle=1 ") + file);
    EXPECT_LT(differenceTo(file, turned), difference);
    // The type is determined from the written file, so a PNG that is merely named .jpg would fail.
    EXPECT_EQ(LXImageSourceGetType(LXImageSourceCreateWithURL(BWURL::fileURLWithPath(folder / file))), type);
  }
}

TEST_F(Example, basics) {
  EXPECT_TRUE(run("photo.png out.jpg").find(" passes in ") != std::string::npos);
  // Clamping repeats the border pixels outwards, so the blur doesn't mix transparency into the
  // edges. The result has no bounds, hence the crop that follows.
  const auto soft = photo->imageByClampingToExtent()->imageByApplyingGaussianBlurWithSigma(4);
  const auto tinted =
      soft->imageByCroppingToRect(photo->extent())
          ->imageByApplyingFilter("VLColorMonochrome", {{"inputColor", VLColor::colorWithRed(0.9, 0.6, 0.3)}});
  EXPECT_LT(differenceTo("out.jpg", tinted->imageByApplyingFilter("VLVignette", {{"inputIntensity", 0.8}})), 1.5);
}

TEST_F(Example, decode_uploads) {
  // The copy comes last in the list of files, to show that work goes on after the damaged and the
  // endless one.
  std::filesystem::copy(folder / "photo.png", folder / "again.png");
  // Keeps the first 1000 bytes, so the file starts like a PNG but breaks off.
  folder.write("damaged.png", textOf("photo.png").substr(0, 1000));
  ASSERT_EQ(mkfifo((folder / "endless.png").c_str(), 0600), 0);  // reading it takes forever on any machine
  const bool sanitized = __has_feature(address_sanitizer) || __has_feature(thread_sanitizer);
  const std::string limits = sanitized ? "1000000000 20" : "2000 20";  // the sanitizers reserve terabytes
  // The printed lines have the order of the arguments. Messages on standard error are expected
  // here.
  EXPECT_EQ(run(limits + " photo.png damaged.png endless.png again.png", true),
            "photo.png: done\ndamaged.png: can't be read\nendless.png: ended its process\nagain.png: done\n");
  EXPECT_LT(differenceTo("photo.png.small.jpg", photo), 3);
  // Equal input must give the same bytes, whatever failed in between.
  EXPECT_EQ(textOf("again.png.small.jpg"), textOf("photo.png.small.jpg"));
  EXPECT_EQ(run("20 20 photo.png", true).find("done"), std::string::npos);  // 20 MB are too few
}

TEST_F(Example, develop_raw) {
  // The shot is an even gray, so one pixel in the middle of the 96 by 64 is enough to compare the
  // brightness.
  const auto dng = Shot{[](double, double) { return gray(0.1); }}.dng();
  folder.write("shot.dng", {reinterpret_cast<const char*>(dng->bytes()), dng->length()});
  EXPECT_TRUE(run("shot.dng plain.jpg").starts_with("96 x 64 pixels"));
  run("shot.dng bright.jpg EV=1");
  // One EV doubles the light. The margin of 20 keeps small differences from counting as brighter.
  EXPECT_GT(written("bright.jpg").pixel(48, 32)[1], written("plain.jpg").pixel(48, 32)[1] + 20);
}

TEST_F(Example, enhance) {
  // -1.5 EV leaves about 0.35 of the light, as 2^-1.5 = 0.354. The difference that this causes is
  // the measure for both corrections below.
  write("dark.png", photo->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -1.5}}));
  const double before = differenceTo("dark.png", photo);
  EXPECT_TRUE(run("dark.png out.jpg --level").find("VLToneCurve") != std::string::npos);
  // The correction needn't restore the photo, but must remove more than 40 percent of the damage.
  // With the tones kept, more than 20 percent is enough.
  EXPECT_LT(differenceTo("out.jpg", photo), 0.6 * before);
  run("dark.png out.jpg --keep-tones --light --tone --color=0.1");
  EXPECT_LT(differenceTo("out.jpg", photo), 0.8 * before);
  // A margin around the astronaut, so that there is something to crop.
  write("wide.png", photo->imageByClampingToExtent()
                        ->imageByApplyingTransform(LXAffineTransformMakeTranslation(45, 87))
                        ->imageByCroppingToRect({0, 0, 900, 800}));
  // The photo is 512 pixels wide and high, so next to it 900 - 45 - 512 = 343 columns are only
  // repeated border, and in height 800 - 87 - 512 = 201 rows.
  const std::string printed = run("wide.png out.jpg --crop --perspective");
  EXPECT_TRUE(printed.find("VLCrop") != printed.npos && printed.find("Pitch") != printed.npos) << printed;
}

TEST_F(Example, find_things) {
  EXPECT_TRUE(run("photo.png marked.png").find("VLFaceFeature") != std::string::npos);
  // The marks must really be drawn, so here the picture has to differ from the photo.
  EXPECT_GT(differenceTo("marked.png", photo), 1);
}

TEST_F(Example, gain_map) {
  EXPECT_EQ(run("photo.png out.jpg"), "With its gain map it is 4.0 times as bright\n");
  // The gain map mustn't change the picture that is seen without it, apart from the losses of
  // JPEG.
  EXPECT_LT(differenceTo("out.jpg", photo), 3);
}

TEST_F(Example, gallery) {
  run("photo.png gallery.jpg");
  expectDrawing("gallery.jpg", 1618, 806);
  // The panels are 400 by 350 with gaps of 6, four in a row: 4 * 406 - 6 = 1618 and 456 + 350 =
  // 806. Panel 5 is at x = 1 * 406 and y = 50.
  const auto panel = [&](int n) { return partOf("gallery.jpg", {n % 4 * 406., n < 4 ? 456. : 50., 400, 350}); };
  // Panel 0 is what the others are compared with, so a panel whose effect does nothing would be
  // noticed.
  for (int n = 1; n < 8; n++) EXPECT_GT(meanDifference(panel(n), panel(0)), 3) << n;
}

TEST_F(Example, glass_flower) {
  run("flower.png");
  expectDrawing("flower.png", 1600, 1600);
}

TEST_F(Example, kernel_kinds) {
  // The path of the library is quoted, as it may contain spaces.
  run("photo.png '" EXAMPLES_BUILT "/kernel-kinds.quarnlib' out.png");
  expectDrawing("out.png", 5 * 512, 512);
  const auto panel = [&](int n) { return partOf("out.png", {n * 512., 0, 512, 512}); };
  // Each of the five kernels must change the photo visibly.
  for (int n = 0; n < 5; n++) EXPECT_GT(meanDifference(panel(n), photoOf(photo)), 3) << n;
  const Photo original = photoOf(photo), fringed = panel(4);
  // The last kernel shifts red and blue apart: at x = 200 the red comes from 206, the green from
  // 200 and the blue from 194.
  for (int channel = 0; channel < 3; channel++)
    EXPECT_NEAR(fringed.pixel(200, 100)[channel], original.pixel(206 - 6 * channel, 100)[channel], 1);
}

TEST_F(Example, opengl_textures) {
  run();
  const auto shown = VLImage::imageWithContentsOfFile(folder / "opengl-textures.png");
  // The example puts three panels of 400 pixels next to each other. Moving the picture by -400 * n
  // brings panel n to the origin.
  const auto panel = [&](double n) {
    return shown->imageByApplyingTransform({1, 0, 0, 1, -400 * n, 0})->imageByCroppingToRect({0, 0, 400, 400});
  };
  // What panels 1 and 2 should show is computed from panel 0 as it was written, so the test
  // needn't know what the example draws.
  const auto twirled =
      panel(0)->imageByApplyingFilter("VLTwirlDistortion", {{"inputCenter", LXPoint{200, 200}}, {"inputRadius", 200}});
  const auto blooming = twirled->imageByClampingToExtent()->imageByApplyingFilter("VLBloom", {{"inputIntensity", 1}});
  // If panel 0 were blank, the comparisons below would prove little.
  EXPECT_GT(colorsIn(photoOf(panel(0))), 200u);
  EXPECT_LT(meanDifference(photoOf(panel(1)), photoOf(twirled->imageByCroppingToRect({0, 0, 400, 400}))), 0.5);
  EXPECT_LT(meanDifference(photoOf(panel(2)), photoOf(blooming->imageByCroppingToRect({0, 0, 400, 400}))), 0.5);
}

TEST_F(Example, own_filter) {
  EXPECT_TRUE(run("photo.png out.png").find("SoftGlow: Lays a blurred copy") != std::string::npos);
  const auto soft = photo->imageByClampingToExtent()->imageByApplyingGaussianBlurWithSigma(10);
  // The exposure is a power of two, so log2(0.8), about -0.32, multiplies the light by 0.8.
  const auto dimmed = soft->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", std::log2(0.8)}});
  const auto screened = VLBlendKernel::screen()->applyWithForeground(dimmed, photo);
  // The example's last steps, shared by both checks. The crop comes first, because the blurred
  // image has no bounds and the vignette depends on them.
  const auto aged = [](const Ref<VLImage>& image, const LXRect& extent) {
    return image->imageByCroppingToRect(extent)
        ->imageByApplyingFilter("VLSepiaTone", {{"inputIntensity", 0.7}})
        ->imageByApplyingFilter("VLVignette", {{"inputIntensity", 1}});
  };
  EXPECT_LT(differenceTo("out.png", aged(screened, photo->extent())), 0.5);

  // Colours brighter than white can't glow, and must not get darker either.
  const auto bright = VLImage::withColorR(4, 4, 4, 1)->imageByCroppingToRect({0, 0, 64, 64});
  // OpenEXR keeps the value 4, which a PNG of 8 bits would cut to 1.
  ASSERT_TRUE(VLContext::_singletonContext()->writeOpenEXRRepresentationOfImage(
      bright, BWURL::fileURLWithPath(folder / "bright.exr")));
  run("bright.exr out.png");
  // The expected picture has no glow at all, just the ageing.
  EXPECT_LT(differenceTo("out.png", aged(bright, bright->extent())), 0.5);
}

TEST_F(Example, own_kernel) {
  // This example writes messages to standard error even when it succeeds, so they are expected.
  EXPECT_TRUE(run("map.png", true).find("it takes 1 pass") != std::string::npos);
  expectDrawing("map.png", 1600, 800);
}

TEST_F(Example, own_processor) {
  // A gradient along x differs from its mirror image, so a row shows in which direction it was
  // written.
  write("ramp.png", VLFilter::filterWithName("VLLinearGradient", {{"inputPoint1", LXPoint{64, 0}}})
                        ->outputImage()
                        ->imageByCroppingToRect({0, 0, 64, 8}));
  run("ramp.png out.png");
  const auto brightFirst = VLImage::imageWithContentsOfFile(folder / "ramp.png");
  // Orientation 2 mirrors left and right. The processor is expected to do that for the rows from 0
  // to 4 and to leave the other four as they were.
  const auto darkFirst = brightFirst->imageByApplyingOrientation(2)->imageByCroppingToRect({0, 0, 64, 4});
  EXPECT_LT(differenceTo("out.png", darkFirst->imageByCompositingOverImage(brightFirst)), 0.1);
}

TEST_F(Example, photo) {
  // One run writes all formats, so they share a single expected picture. The lossless ones get the
  // narrow limit and JPEG and HEIF the wide one.
  run("photo.png VLSepiaTone,inputIntensity=0.6 out.png out.jpg out.tif --deep deep.png out.heic out.exr");
  const auto sepia = photo->imageByApplyingFilter("VLSepiaTone", {{"inputIntensity", 0.6}});
  for (const char* file : {"out.png", "out.tif", "deep.png", "out.exr"})
    EXPECT_LT(differenceTo(file, sepia), 0.5) << file;
  for (const char* file : {"out.jpg", "out.heic"}) EXPECT_LT(differenceTo(file, sepia), 3) << file;
  run("photo.png VLGaussianBlur,inputRadius=6 soft.jpg");
  const auto soft = photo->imageByClampingToExtent()->imageByApplyingGaussianBlurWithSigma(6);
  EXPECT_LT(differenceTo("soft.jpg", soft->imageByCroppingToRect(photo->extent())), 2);
  // JPEG has no transparency, so a clear logo must come out white and not black.
  write("logo.png", VLImage::clearImage()->imageByCroppingToRect({0, 0, 64, 64}));
  run("logo.png logo.jpg");
  EXPECT_LT(differenceTo("logo.jpg", VLImage::whiteImage()->imageByCroppingToRect({0, 0, 64, 64})), 0.5);
  // Reads the sepia JPEG from the first run, so that run has to come before this one. A part of 4
  // means a quarter of the size.
  run("--part 4 out.jpg small.png");
  EXPECT_LT(differenceTo("small.png", sepia->imageByApplyingFilter("VLLanczosScaleTransform", {{"inputScale", 0.25}})),
            4);
}

TEST_F(Example, plug_in_host) {
  // The host prints the plug-in's filters in the order in which it applies them. The expected
  // picture is therefore coloured first and then mirrored.
  EXPECT_EQ(run("'" EXAMPLES_BUILT "/plug-in/Sample.plugin' photo.png out.png"), "Duotone\nMirrored\n");
  const auto duotone = photo->imageByApplyingFilter(
      "VLFalseColor",
      {{"inputColor0", VLColor::colorWithRed(0.1, 0, 0.3)}, {"inputColor1", VLColor::colorWithRed(1, 0.9, 0.5)}});
  EXPECT_LT(differenceTo("out.png", duotone->imageByApplyingOrientation(2)), 0.5);
}

TEST_F(Example, portrait) {
  // The square in the middle is near and the strip from y = 0 to 100 is far. They don't touch, so
  // each has a single disparity.
  const LXRect all = photo->extent(), near{128, 128, 256, 256}, far{0, 0, 512, 100};
  const auto disparity =
      VLImage::whiteImage()->imageByCroppingToRect(near)->imageByCompositingOverImage(VLImage::blackImage());
  write("disparity.png", disparity->imageByCroppingToRect(all));
  run("photo.png disparity.png out.jpg --aperture 2");
  // Compares the same rectangle before and after, without moving it, as both sides have the same
  // place.
  const auto changeIn = [&](const LXRect& rect) {
    return meanDifference(photoOf(VLImage::imageWithContentsOfFile(folder / "out.jpg")->imageByCroppingToRect(rect)),
                          photoOf(photo->imageByCroppingToRect(rect)));
  };
  // The inset leaves the 176 by 176 pixels from 168 on, away from the edge of the square, where
  // near and far may mix. The far part must change over three times as much.
  EXPECT_GT(changeIn(far), 3 * changeIn(LXRectInset(near, 40, 40)));
}

// Runs the example on three sets of files: a photo that lies on its side, an upright photo with a
// person, and a scanned page. Each run overwrites the files of the one before, so the checks have
// to stay behind their own run.
TEST_F(Example, recipes) {
  const LXRect all{0, 0, 256, 512}, corner{186, 20, 50, 50}, left{0, 0, 128, 512}, right{128, 0, 128, 512};
  const Ref<BWDictionary> place = {{"Latitude", 48.5}, {"LatitudeRef", "N"}};
  const auto lying = photo->imageByCroppingToRect({0, 0, 512, 256});
  // The file has all that a recipe could lose: an orientation, a place, a wide colour space and a
  // thumbnail.
  ASSERT_TRUE(VLContext::_singletonContext()->writeJPEGRepresentationOfImage(
      lying->imageBySettingProperties(Ref<BWDictionary>{{"Orientation", 6}, {"{GPS}", place}}),
      BWURL::fileURLWithPath(folder / "photo.jpg"), LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3),
      {{kLXImageDestinationEmbedThumbnail, true}}));
  write("logo.png", VLImage::whiteImage()->imageByCroppingToRect({0, 0, 50, 50}));
  // White on the left half, black on the right, so a recipe that uses the mask should treat the
  // halves differently.
  const auto mask = VLImage::whiteImage()->imageByCroppingToRect(left)->imageByCompositingOverImage(
      VLImage::blackImage()->imageByCroppingToRect(all));
  write("mask.png",  // lies on its side, as the photo does
        mask->imageByApplyingOrientation(8)->imageBySettingProperties(Ref<BWDictionary>{{"Orientation", 6}}));
  EXPECT_TRUE(run("photo.jpg logo.png mask.png").find(" ms for a frame") != std::string::npos);

  // Orientation 6 turns the 512 by 256 pixels into 256 by 512. This is what the recipes should
  // show, whatever the file's own layout.
  const auto upright = lying->imageByApplyingOrientation(6);
  // Compares one part of a written file with the same part of an expected image, both moved to the
  // origin. The default limit of 3 allows for JPEG.
  const auto expectPart = [&](const char* file, const LXRect& part, const Ref<VLImage>& expected, double limit = 3) {
    const auto moved = expected->imageByCroppingToRect(part)->imageByApplyingTransform(
        LXAffineTransformMakeTranslation(-part.x, -part.y));
    EXPECT_LT(meanDifference(partOf(file, part), photoOf(moved)), limit) << file;
  };
  // 512 * 0.625 = 320 and 256 * 0.625 = 160. Scaling changes fine detail, so the limits here and
  // below are wider.
  expectPart("thumbnail.jpg", {0, 0, 160, 320},
             upright->imageByApplyingFilter("VLLanczosScaleTransform", {{"inputScale", 0.625}}), 4);
  expectPart("quick.jpg", {0, 0, 50, 100},
             upright->imageByApplyingFilter("VLLanczosScaleTransform", {{"inputScale", 100 / 512.0}}), 6);
  // The photo is brought to a square of 100 and moved to its place on the sheet, so that the same
  // rectangle fits both.
  const auto square = upright->imageByApplyingFilter(
      "VLStretchCrop", {{"inputSize", VLVector::vectorWithX(100, 100)}, {"inputCropAmount", 1}});
  expectPart("sheet.jpg", {10, 120, 100, 100}, square->imageByApplyingTransform({1, 0, 0, 1, 10, 120}), 6);
  expectPart("sheet.jpg", {62, 12, 46, 96}, VLImage::blackImage());  // the mask's right half
  // The caption takes the first 100 rows, and the photo begins after them.
  expectPart("caption.jpg", {0, 100, 256, 412}, upright);
  // The watermarked file has the plain photo in this place, so a caption without text would hardly
  // differ.
  EXPECT_GT(meanDifference(partOf("caption.jpg", {10, 10, 100, 20}), partOf("watermark.jpg", {10, 10, 100, 20})), 10);
  const auto printed = VLImage::imageWithContentsOfFile(folder / "card.jpg");
  // The margins are 94 pixels on both sides: 780 - 94 = 686, and 780 - 2 * 94 = 592 remain for the
  // text.
  EXPECT_EQ(printed->extent(), (LXRect{0, 0, 780, 1134}));
  EXPECT_EQ((*printed->properties())[kLXImagePropertyDPIWidth]->doubleValue(), 300);
  for (const double side : {0, 686})  // the lines are broken before the margins
    expectPart("card.jpg", {side, 0, 94, 376}, VLImage::whiteImage(), 0.5);
  EXPECT_GT(meanDifference(partOf("card.jpg", {94, 0, 592, 376}),
                           photoOf(VLImage::whiteImage()->imageByCroppingToRect({0, 0, 592, 376}))),
            10);
  const auto described = VLImage::imageWithContentsOfFile(folder / "described.jpg")->properties();
  const auto texts = as<LXImageMetadata>((*described)[kLXImagePropertyMetadata]);
  EXPECT_EQ(LXImageMetadataCopyTagWithPath(texts, "dc:title")->text(), "Summer");
  EXPECT_EQ(LXImageMetadataCopyTagWithPath(texts, "dc:subject[0]")->text(), "flowers");
  expectPart("watermark.jpg", left, upright);
  // The white logo is expected at half opacity.
  expectPart("watermark.jpg", corner, VLImage::withColorR(1, 1, 1, 0.5)->imageByCompositingOverImage(upright));
  expectPart("mask.jpg", left, upright);
  expectPart("mask.jpg", right, upright->imageByApplyingFilter("VLPhotoEffectTonal"));
  // The half is 128 pixels wide and starts at x = 128 of the photo. The filter begins in its
  // middle, at 64, and the 4 pixels on either side of that are left out.
  const auto half = upright->imageByApplyingTransform(LXAffineTransformMakeTranslation(-128, 0));
  expectPart("half.jpg", {0, 100, 60, 412}, half, 4);
  expectPart("half.jpg", {68, 100, 60, 412}, half->imageByApplyingFilter("VLPhotoEffectTonal"), 4);
  expectPart("half.jpg", {84, 8, 36, 36}, VLImage::withColorR(1, 1, 1, 0.5)->imageByCompositingOverImage(half), 6);
  // The mask's edge is at 128. The columns from 120 to 136 are skipped, as the soft transition
  // lies there.
  expectPart("soft.jpg", {0, 0, 120, 512}, upright);
  expectPart("soft.jpg", {136, 0, 16, 512}, VLImage::whiteImage(), 1);
  expectPart("rounded.jpg", {0, 0, 6, 6}, VLImage::whiteImage());
  expectPart("rounded.jpg", {60, 0, 100, 512}, upright);
  // The checks stay clear of the stroke's outline: the paint is looked for well inside it, and the
  // untouched photo only from x = 48 on.
  expectPart("painted.jpg", {2, 92, 36, 16}, VLImage::redImage());
  expectPart("painted.jpg", {48, 0, 200, 512}, upright);
  expectPart("undone.jpg", {0, 0, 256, 512}, upright);
  expectPart("brushed.jpg", {2, 92, 36, 16}, upright->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 1}}));
  expectPart("brushed.jpg", {48, 0, 200, 512}, upright);
  const LXRect redStripe{236, 490, 16, 16}, blueBadge{110, 332, 25, 25};
  // Two objects that are red and blue in the photo. Only the blue one may lose its colour.
  expectPart("red.jpg", redStripe, upright);
  expectPart("red.jpg", blueBadge, upright->imageByApplyingFilter("VLColorControls", {{"inputSaturation", 0}}), 6);
  expectPart("keyed.jpg", left, upright);
  for (const LXRect& part : {LXRect{128, 0, 128, 200}, LXRect{0, 516, 256, 12}})
    expectPart("keyed.jpg", part, VLImage::whiteImage());
  // On the white wall, the outline of blond hair must not be greener than the hair.
  const Photo outline = partOf("keyed.jpg", {228, 240, 8, 32});
  // Sums by how much green exceeds the mean of red and blue. A pixel of (100, 120, 110) adds 120 -
  // 105 = 15, and a neutral one adds 0.
  double green = 0;
  for (size_t i = 0; i < outline.bytes.size(); i += 4)
    green += outline.bytes[i + 1] - (outline.bytes[i] + outline.bytes[i + 2]) / 2.0;
  EXPECT_LT(green / double(outline.bytes.size() / 4), 6);
  // Two parts of the new background, away from the product.
  for (const LXRect& part : {LXRect{0, 0, 256, 170}, LXRect{0, 516, 256, 12}})
    expectPart("product.jpg", part, VLImage::blueImage());
  expectPart("product.jpg", {90, 220, 12, 72}, VLImage::imageWithColor(VLColor::colorWithRed(0.9, 0.4, 0.1)));
  expectPart("product.jpg", {124, 252, 8, 8}, VLImage::imageWithColor(VLColor::colorWithRed(0.96, 0.96, 0.96)), 6);
  expectPart("spotless.jpg", {108, 236, 40, 40}, VLImage::imageWithColor(VLColor::colorWithRed(0.9, 0.4, 0.1)));
  expectPart("frame.jpg", {0, 0, 640, 480}, VLImage::redImage());
  expectPart("video.jpg", {0, 0, 640, 480}, VLImage::redImage()->imageByApplyingFilter("VLSepiaTone"));
  // The card should be neutral after the balance, so red and blue must nearly agree, whatever its
  // brightness.
  const Photo card = partOf("balanced.jpg", {2, 2, 16, 16});
  for (size_t i = 0; i < card.bytes.size(); i += 4) EXPECT_NEAR(card.bytes[i], card.bytes[i + 2], 8);
  // Two EV make the photo four times as bright and cut off what exceeds white. The compressed
  // version must lose less than half as many values.
  const auto cut = photoOf(upright->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 2}}));
  EXPECT_LT(saturatedValues(written("compressed.jpg")), 0.5 * saturatedValues(cut));
  expectPart("compared.jpg", left, upright);
  expectPart("compared.jpg", right, upright->imageByApplyingFilter("VLSepiaTone"));
  expectPart("cut.jpg", {136, 0, 120, 170}, VLImage::blackImage());  // transparent there
  expectPart("photo.jpg.jpg", {0, 0, 512, 256}, lying);
  for (const char* file : {"caption.jpg", "watermark.jpg", "photo.jpg.jpg"}) {
    const auto image = VLImage::imageWithContentsOfFile(folder / file);
    const auto gps = as<BWDictionary>((*image->properties())["{GPS}"]);
    // GPS positions are stored as degrees, minutes and seconds, so 48.5 becomes 48, 30 and 0.
    EXPECT_TRUE(bwEqual((*gps)["Latitude"].get(), BWArray::of(48.0, 30.0, 0.0).get())) << file;
    EXPECT_EQ(LXColorSpaceGetName(image->colorSpace()), kLXColorSpaceDisplayP3) << file;
  }

  // Taller than the photo, and transparent on the right.
  write("logo.png", VLImage::whiteImage()
                        ->imageByCroppingToRect({0, 0, 20, 700})
                        ->imageByCompositingOverImage(VLImage::clearImage()->imageByCroppingToRect({0, 0, 50, 700})));
  // This photo has no orientation and isn't lying, so the recipes must also work without turning
  // anything.
  run("photo.png logo.png mask.png");  // with a person
  // The logo's right part is transparent and must become white like the rest.
  expectPart("logo.png.jpg", {0, 0, 50, 700}, VLImage::whiteImage());
  expectPart("mask.jpg", {0, 0, 250, 512}, photo);  // the mask is half as wide
  for (const char* file : {"caption.jpg", "watermark.jpg"})
    EXPECT_TRUE(LXRectEqualToRect(VLImage::imageWithContentsOfFile(folder / file)->extent(), photo->extent())) << file;
  // The person is kept in front of another background, which is white in the corner checked next.
  expectPart("elsewhere.jpg", {200, 380, 50, 50}, photo);
  expectPart("elsewhere.jpg", {0, 460, 50, 50}, VLImage::whiteImage());

  const Photo even = written("equalized.jpg");
  for (size_t c = 0; c < 3; c++) {
    // Returns the share of pixels whose channel c is darker than a tone. The loop starts at c and
    // goes on by 4, from pixel to pixel.
    const auto shareBelow = [&](double tone) {
      size_t below = 0;
      for (size_t i = c; i < even.bytes.size(); i += 4) below += even.bytes[i] < tone;
      return double(below) / double(even.bytes.size() / 4);
    };
    const double black = shareBelow(8);  // the darkest tone, with JPEG's errors
    // Equalizing can't split the pixels of the darkest tone, so the rest is spread evenly above
    // them. With 0.1 of them black, the share below the middle should be 0.1 + 0.9 * 0.5 = 0.55.
    for (const double part : {0.25, 0.5, 0.75})
      EXPECT_NEAR(shareBelow(256 * part), black + (1 - black) * part, 0.04) << c;
  }

  const LXRect sheet{0, 0, 480, 320};
  const auto text = VLFilter::filterWithName(
      "VLTextImageGenerator",
      {{"inputText", "A page that lay askew\non the scanner, with\nfour lines of text and\na little noise."},
       {"inputFontName", "Sans"},
       {"inputFontSize", 28}});
  const auto page = text->outputImage()
                        ->imageByApplyingTransform(LXAffineTransformMakeTranslation(60, 90))
                        ->imageByCompositingOverImage(VLImage::imageWithColor(VLColor::colorWithRed(0.9, 0.9, 0.8)))
                        ->imageByCroppingToRect(sheet);
  // Tilts the page by 0.05 radians, about 3 degrees. Clamping first fills the corners with the
  // colour of the paper, not with transparency.
  Photo scan = photoOf(page->imageByClampingToExtent()
                           ->imageByApplyingTransform(LXAffineTransformMakeRotation(0.05))
                           ->imageByCroppingToRect(sheet));
  // Has to be taken before the noise is added, as it is what the denoised page is compared with.
  const auto clean = scan.image();
  // The generator starts with its default seed, so every run gets the same noise. It lies between
  // -9 and 9, as random() % 19 is at most 18, and alpha is left alone.
  std::minstd_rand random;
  for (size_t i = 0; i < scan.bytes.size(); i++)
    if (i % 4 < 3) scan.bytes[i] = uint8_t(std::clamp(scan.bytes[i] + int(random() % 19) - 9, 0, 255));
  write("page.png", scan.image());
  run("page.png logo.png mask.png");
  EXPECT_LT(differenceTo("denoised.jpg", clean), 0.5 * differenceTo("page.png", clean));
  // The lines of text are as high as before they were tilted.
  const auto inkedRows = [](const Photo& photo) {
    // Counts the rows with at least one dark pixel. Tilted lines of text spread over more rows, so
    // the count shows whether a page is straight.
    int rows = 0;
    for (int y = 0; y < photo.height; y++) {
      bool inked = false;
      for (int x = 0; x < photo.width; x++) inked |= photo.pixel(x, y)[1] < 100;
      rows += inked;
    }
    return rows;
  };
  EXPECT_NEAR(inkedRows(written("straight.jpg")), inkedRows(photoOf(page)), 4);
  // Makes sure that the scan was tilted enough for the check above to mean something.
  EXPECT_GT(inkedRows(written("page.png")), inkedRows(photoOf(page)) + 10);

  // A page that was scanned sideways, in gray, with a red watermark.
  ASSERT_TRUE(VLContext::_singletonContext()->writePNGRepresentationOfImage(
      clean->imageByApplyingOrientation(6), BWURL::fileURLWithPath(folder / "page.png"), kVLFormatL8,
      LXColorSpaceCreateWithName(kLXColorSpaceGenericGrayGamma2_2)));
  write("logo.png", VLImage::redImage()->imageByCroppingToRect({0, 0, 50, 50}));
  run("page.png logo.png mask.png");
  const auto straight = VLImage::imageWithContentsOfFile(folder / "straight.jpg");
  // The sheet of 480 by 320 lies on its side in this file, and straightening mustn't turn it. Only
  // for counting the rows is it turned back, with orientation 8.
  EXPECT_EQ(straight->extent(), (LXRect{0, 0, 320, 480}));
  EXPECT_NEAR(inkedRows(photoOf(straight->imageByApplyingOrientation(8))), inkedRows(photoOf(page)), 4);
  const Photo mark = partOf("watermark.jpg", {230, 30, 50, 50});
  // The scan is gray but the logo is red, so the result must be in colour. In a gray picture both
  // channels would be equal.
  EXPECT_GT(mark.pixel(25, 25)[0], mark.pixel(25, 25)[1] + 50);
}

TEST_F(Example, red_eye) {
  const RedEyedFace face(120);
  write("party.png", face.photo.image());
  run("party.png out.png");
  EXPECT_LT(face.rednessLeftIn(written("out.png")), 0.2);
  // With an additional XMP file as output, the corrected picture must stay practically the same.
  run("party.png again.png out.xmp");
  EXPECT_LT(meanDifference(written("again.png"), written("out.png")), 0.01);
}

TEST_F(Example, red_eye_session) {
  const RedEyedFace face(120);
  write("party.png", face.photo.image());
  // The session gets a third argument and must reach the same limit as the plain example.
  run("party.png out.png 5");
  EXPECT_LT(face.rednessLeftIn(written("out.png")), 0.2);
}

TEST_F(Example, run_model) {
  using namespace onnx_file;
  const Shape shape{1, 3, 512, 512};
  // Relu returns values from 0 upwards unchanged, so the model must give back the photo. The shape
  // is one image of three channels with 512 by 512 values, the size of the photo.
  folder.write("same.onnx", model(input("x", shape, true) + node("Relu", {"x"}, "y") + output("y", shape, true)));
  run("same.onnx photo.png out.png");
  EXPECT_LT(differenceTo("out.png", photo), 0.5);
}

TEST_F(Example, typed_filters) {
  run();
  expectDrawing("typed-filters.png", 600, 400);
}

// Fails when an example is added without a test. It collects the test names of all suites and
// looks for each source file among them, with hyphens replaced as the fixture does in reverse.
TEST(Examples, EachHasItsTest) {
  std::set<std::string> tested;
  const auto& all = *testing::UnitTest::GetInstance();
  for (int s = 0; s < all.total_test_suite_count(); s++)
    for (int t = 0; t < all.GetTestSuite(s)->total_test_count(); t++)
      tested.insert(all.GetTestSuite(s)->GetTestInfo(t)->name());
  for (const auto& file : std::filesystem::directory_iterator(EXAMPLES_SOURCES)) {
    std::string name = file.path().stem();
    std::ranges::replace(name, '-', '_');
    // Other files in the folder are let through by the first condition, so only C++ sources need a
    // test.
    EXPECT_TRUE(file.path().extension() != ".cpp" || tested.contains(name)) << file.path();
  }
}

}  // namespace
