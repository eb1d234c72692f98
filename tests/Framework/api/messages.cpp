// Log messages for applications: one line for each mistake, none for correct calls, and render graphs on request.
#include <gtest/gtest.h>

#include <algorithm>
#include <regex>
#include <sstream>
#include <thread>

#include "Basework/Null.h"
#include "Velorin/Velorin.h"
#include "core/settings.h"
#include "support/folder.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace {

// Pairs a wrong call with text that its log line must contain. The lambdas may capture a test's
// locals by reference, because expectOneLineEach runs them before it returns.
struct Mistake {
  const char* message;  // a part of the only line that is logged
  std::function<void()> make;
};

// Gives each slip a LogCapture of its own, so a line from one slip can't count for the next. The
// text search alone would accept a second, unrelated line, so the newlines are counted as well. A
// slip that logs nothing fails both checks.
void expectOneLineEach(std::initializer_list<Mistake> slips) {
  for (const Mistake& slip : slips) {
    const LogCapture log;
    slip.make();
    EXPECT_TRUE(log.has(slip.message)) << slip.message << " is not in: " << log.text();
    EXPECT_EQ(std::ranges::count(log.text(), '\n'), 1) << log.text();
  }
}

// Renders the 8 x 8 pixels at (16, 16) into a buffer of 8 * 8 * 4 = 256 bytes, which is then
// dropped. Callers want only what the render logs. PrintTheGraphsOfARender depends on this size,
// as its pattern looks for "8 8" in the regions.
void renderWith(const Ref<VLContext>& context, const Ref<VLImage>& image) {
  uint8_t pixels[8 * 8 * 4];
  context->render(image, pixels, 8 * 4, {16, 16, 8, 8}, kVLFormatRGBA8, nullptr);
}

TEST(Messages, NameWhatWasMisspeltOrMissing) {
  const TestFolder folder;
  // The name promises a PNG but the content is none. It is read both by its path, where the line
  // must name the file, and as plain data, where no name is known.
  const auto text = folder.write("text.png", "no picture");
  // Encoded before expectOneLineEach starts, so whatever this render might log isn't counted. The
  // last two slips need a picture that can be read, since there only the option is wrong and the
  // image must still be made.
  const auto picture =
      VLContext::context()->JPEGRepresentationOfImage(VL::testPicture(), LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  expectOneLineEach({
      {"'VLGausianBlur'", [] { EXPECT_FALSE(VLFilter::filterWithName("VLGausianBlur", {{"inputRadius", 5}})); }},
      {"'VLSepia'", [] { EXPECT_FALSE(VL::testPicture()->imageByApplyingFilter("VLSepia", nullptr)); }},
      {"none.png: No such file", [&] { EXPECT_FALSE(VLImage::imageWithContentsOfFile(folder / "none.png")); }},
      {"text.png", [&] { EXPECT_FALSE(VLImage::imageWithContentsOfFile(text)); }},
      {"no image file", [&] { EXPECT_FALSE(VLImage::imageWithData(BWData::withContentsOfFile(text))); }},
      {"WebP aren't read", [&] { VLImage::imageWithContentsOfFile(folder.write("a.jpg", "RIFF1234WEBPVP8 ")); }},
      {"HTML aren't read", [&] { VLImage::imageWithContentsOfFile(folder.write("b.jpg", "<!DOCTYPE html>")); }},
      {"none.plist: No such file",
       [&] { VLFilterGenerator::filterGeneratorWithContentsOfURL(BWURL::fileURLWithPath(folder / "none.plist")); }},
      {"\"outputImage\" of its last filter",
       [] {
         // The generator exports an input but no output. Its filter therefore accepts the picture
         // and still has no image to return, and the line has to name the missing export instead
         // of leaving the caller with a bare null.
         const auto graph = make<VLFilterGenerator>();
         graph->exportKey("inputImage", VLFilter::filterWithName("VLColorInvert"));
         const auto filter = graph->filter();
         filter->setValue(VL::testPicture(), "inputImage");
         EXPECT_FALSE(filter->outputImage());
       }},
      {"so ', 0.5, 0' counts for nothing", [] { VLColor::colorWithString("1, 0.5, 0"); }},
      {"VLGaussianBlur takes a BWNumber for inputRadius, not a BWString",
       [] { VLFilter::filterWithName("VLGaussianBlur", {{"inputRadius", "5"}}); }},
      {"inputTransform",
       [] { VLFilter::filterWithName("VLAffineTransform", {{"inputTransform", BWArray::of(1, 2)}}); }},
      {"inputCount >= 1",
       [] { EXPECT_FALSE(VL::testPicture()->imageByApplyingFilter("VLAreaHistogram", {{"inputCount", 0}})); }},
      {"type Nose is unknown", [] { EXPECT_FALSE(VLDetector::detectorOfType("Nose")); }},
      {"\"VLImageClampToEdge\" counts only when it is true",
       [&] { EXPECT_TRUE(VLImage::imageWithData(picture, {{kVLImageClampToEdge, 1}})); }},
      {"\"VLImageColorSpace\" takes an LXColorSpace",
       [&] { EXPECT_TRUE(VLImage::imageWithData(picture, {{kVLImageColorSpace, kLXColorSpaceSRGB}})); }},
  });
}

TEST(Messages, TellWhyNothingWasWritten) {
  const TestFolder folder;
  const auto context = VLContext::context();
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  // Passes no error argument, so the log line is the only place where the reason can appear. The
  // false result is checked here once for the slips that use it.
  const auto write = [&](const Ref<VLImage>& image, const char* name) {
    EXPECT_FALSE(context->writeJPEGRepresentationOfImage(image, BWURL::fileURLWithPath(folder / name), sRGB));
  };
  // The red image has no bounds. Cropped to 70000 x 1 it is finite, but a JPEG stores each side in
  // 16 bits, so 65535 is the longest it can describe.
  const auto endless = VLImage::redImage(), tooWide = endless->imageByCroppingToRect({0, 0, 70000, 1});
  // Room for a single RGBA8 pixel. The render of the endless extent has to be refused before it
  // writes, as its size has no relation to this buffer.
  uint8_t pixel[4];
  // An empty Ref<VLContext>() stands for an application that failed to get a context. Calls
  // through it must log and give an empty result, so these methods can't rely on a valid object.
  expectOneLineEach({
      {"such.jpg: No such file", [&] { write(VL::testPicture(), "no/such.jpg"); }},
      {"finite", [&] { write(endless, "endless.jpg"); }},
      {"doesn't fit", [&] { write(tooWide, "wide.jpg"); }},
      {"doesn't fit", [&] { EXPECT_FALSE(context->JPEGRepresentationOfImage(tooWide, sRGB)); }},
      {"doesn't fit", [&] { EXPECT_FALSE(context->HEIFRepresentationOfImage(tooWide, kVLFormatRGBA8, sRGB)); }},
      {"infinite", [&] { context->render(endless, pixel, 4, endless->extent(), kVLFormatRGBA8, sRGB); }},
      {"no VLContext", [&] { Ref<VLContext>()->render(endless, pixel, 4, {0, 0, 1, 1}, kVLFormatRGBA8, sRGB); }},
      {"no VLContext", [&] { EXPECT_FALSE(Ref<VLContext>()->createLXImage(VL::testPicture(), {0, 0, 8, 8})); }},
      {"no VLContext", [&] { EXPECT_FALSE(Ref<VLContext>()->JPEGRepresentationOfImage(VL::testPicture(), sRGB)); }},
      {"URL is not that of a file",
       [&] { EXPECT_FALSE(context->writeJPEGRepresentationOfImage(VL::testPicture(), nullptr, sRGB)); }},
  });
}

TEST(Messages, ReportErrorsThatNoCallerReceives) {
  const TestFolder folder;
  // Not only the file but also its folder is missing. With the folder present, writeToFile would
  // simply create the file, so this path serves for failed reads and failed writes alike.
  const std::string none = folder / "no/such";
  const auto url = BWURL::fileURLWithPath(none);
  // Four bytes that are neither a property list, an image nor a shader library, so each of those
  // readers has to reject them.
  const auto text = BWData::withBytes("text", 4);
  const auto device = QRNCreateSystemDefaultDevice();
  // The vector is archived correctly and fails only because the list of expected classes names
  // VLFilter alone. Archiving it must stay silent, since the slip as a whole may log just one
  // line.
  expectOneLineEach({
      {"VLContext can't be archived", [] { EXPECT_FALSE(bwArchivedData(VLContext::context())); }},
      {"no object to archive", [] { EXPECT_FALSE(bwArchivedData(nullptr)); }},
      {"Damaged property list", [&] { EXPECT_FALSE(bwUnarchivedObject({&VLFilter::class_}, *text)); }},
      {"\"VLVector\" is not expected here",
       [] { bwUnarchivedObject({&VLFilter::class_}, *bwArchivedData(VLVector::vectorWithX(1))); }},
      {"such: No such file", [&] { EXPECT_FALSE(BWData::withContentsOfFile(none)); }},
      {"such: No such file", [&] { EXPECT_FALSE(text->writeToFile(none)); }},
      {"no image file", [&] { LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(text), 0); }},
      {"no picture to write", [] { LXImageDestinationFinalize(LXImageDestinationCreate(kLXImageTypePNG)); }},
      {"such: No such file", [&] { EXPECT_FALSE(NQModel::modelWithContentsOfURL(url)); }},
      {"library file is damaged", [&] { EXPECT_FALSE(device->newLibraryWithData(text)); }},
      {"such: No such file", [&] { EXPECT_FALSE(make<VLFilterGenerator>()->writeToURL(url)); }},
  });
}

TEST(Messages, NothingIsWrittenOfNil) {
  const TestFolder folder;
  // The folder exists, so a write to this path would succeed. That is what gives the check for an
  // empty folder at the end its meaning.
  const std::string path = folder / "file";
  const auto url = BWURL::fileURLWithPath(path);
  expectOneLineEach({
      {"no generator to save", [&] { EXPECT_FALSE(Ref<VLFilterGenerator>()->writeToURL(url)); }},
      {"nil", [&] { EXPECT_FALSE(Ref<VLImageRowReader>()->dumpImageAsDict(path)); }},
      {"No data", [&] { EXPECT_FALSE(Ref<BWData>()->writeToFile(path)); }},
      {"No data", [&] { EXPECT_FALSE(Ref<QRNLibrary>()->serializeToURL(url)); }},
      {"No data", [&] { EXPECT_FALSE(Ref<QRNBinaryArchive>()->serializeToURL(url)); }},
      {"No such file", [] { EXPECT_FALSE(Ref<BWBundle>()->load()); }},
  });
  // The log lines would look the same if a method created the file first and noticed the missing
  // object afterwards. Only the empty folder shows that nothing was created.
  EXPECT_TRUE(std::filesystem::is_empty(folder.path));
}

// Leaves the memory for its tiles as it is. That is enough here, because the test reads the log
// and not the pixels.
struct BlackTiles : VLImageProvider {
  void provideImageData(void*, size_t, size_t, size_t, size_t, size_t, const Ref<BWObject>&) override {}
};

TEST(Messages, TellOfTimesCachesAndTilesIfASettingAsks) {
  const std::pair<const char*, const char*> cases[] = {{"VL_PRINT_TIME", "VL_PRINT_TIME get_bitmap ("},
                                                       {"VL_LOG_SURFACE_CACHE", "SurfaceCache: GetSurfaceFromCache"},
                                                       {"VL_LOG_IMAGE_PROVIDER", "VLImageProvider <"}};
  // Each setting is tried off and then on. The run with "0" shows that the line really depends on
  // the setting and isn't printed anyway.
  for (const auto& [name, message] : cases)
    for (const bool on : {false, true}) {
      const LogCapture log(BWLog::Default);  // the lines that are seen without a system log
      const VL::SettingOverride setting(name, on ? "1" : "0");
      const auto tiles = VLImage::imageWithImageProvider(make<BlackTiles>(), 64, 48, kVLFormatRGBA8, nullptr);
      // One image serves the three settings: it comes from a provider, has an intermediate result
      // that a surface cache can hold, and is rendered to a bitmap, which is the step that is
      // timed.
      renderWith(VLContext::contextWithOptions(nullptr),
                 tiles->imageByInsertingIntermediate()->imageByApplyingGaussianBlurWithSigma(2));
      // Compares with the switch itself, so a line that appears while the setting is off fails
      // just like one that is missing while it is on.
      EXPECT_EQ(log.has(message), on) << name << ": " << log.text();
    }
}

TEST(Messages, NameWhatIsWrongWithAPlugIn) {
  const TestFolder folder;
  // Writes the description into the plug-in's folder and then loads that folder. With a null
  // description nothing is written, so the path that is loaded doesn't exist.
  const auto load = [&](const std::string& name, const char* description) {
    if (description) folder.write(name + "/Description.plist", description);
    VLPlugIn::loadNonExecutablePlugIn(BWURL::fileURLWithPath(folder / name));
  };
  // Each plug-in gets one step further than the one before: no folder, a list cut off within its
  // XML, a valid list without filters, and a filter "A" without a class. The line must name what
  // is missing at that step, or the plug-in if its list can't be read.
  expectOneLineEach({
      {"No such file", [&] { load("None.plugin", nullptr); }},
      {"Cut.plugin", [&] { load("Cut.plugin", "<plist><dict><key>"); }},
      {"VLPlugInFilterList", [&] { load("Empty.plugin", "<plist><dict/></plist>"); }},
      {"VLFilterClass",
       [&] {
         load("Nameless.plugin",
              "<plist><dict><key>VLPlugInFilterList</key><dict><key>A</key><dict/></dict></dict></plist>");
       }},
  });
}

TEST(Messages, AnErrorTellsItsCause) {
  const TestFolder folder;
  Ref<BWError> error;
  // The folder "no" doesn't exist, so the image is fine and only the write fails. Unlike the slips
  // above, this call passes an error object, which must carry the system's own reason to the
  // caller.
  EXPECT_FALSE(VLContext::context()->writePNGRepresentationOfImage(
      VL::testPicture(), BWURL::fileURLWithPath(folder / "no/such.png"), kVLFormatRGBA8,
      LXColorSpaceCreateWithName(kLXColorSpaceSRGB), nullptr, &error));
  EXPECT_NE(error->localizedDescription().find("No such file or directory"), std::string::npos) << error->description();
}

TEST(Messages, NoneForCorrectCalls) {
  // Covers the whole test: the text must still be empty after the filters are made, and the
  // renders further down add to the same capture.
  const LogCapture log;
  // Creates each filter that the two queries list and sets it to its identity values. The result
  // is used without a check, so a listed name that can't be created stops the test here.
  for (const auto& categories : {std::vector<std::string>{}, {kVLCategoryTavrinPrivate}})
    for (const auto& name : VLFilter::filterNamesInCategories(categories))
      VLFilter::filterWithName(name)->setIdentity();
  const LXPoint point{2, 3};
  // Inputs take a value in more than one form. The identity transform comes as the six numbers 1,
  // 0, 0, 1, 0, 0 and as a boxed struct, and neither may log, whereas an array of two numbers does
  // in NameWhatWasMisspeltOrMissing.
  const std::tuple<const char*, const char*, Any> others[] = {
      {"VLConstantColorGenerator", "inputColor", VLVector::vectorWithX(1, 0, 0, 1)},
      {"VLSoftCubicUpsample", "inputScale", point},
      {"VLAreaRedRadialCentroid", "inputCenter", point},
      {"VLKMeans", "inputMeans", BWArray::of(VLColor::redColor())},
      {"VLAffineTransform", "inputTransform", BWArray::of(1, 0, 0, 1, 0, 0)},
      {"VLAffineTransform", "inputTransform", BWValue::of(LXAffineTransformIdentity, "{LXAffineTransform=dddddd}")},
      {"VLColorCurves", "inputColorSpace", BWNull::null()},
  };
  for (const auto& [filter, key, value] : others) VLFilter::filterWithName(filter, {{key, value}});
  EXPECT_EQ(log.text(), "");

  // Without a callback, a kernel reads the position that it writes.
  const auto general = VLKernel::kernelWithString("kernel vec4 same(sampler s) { return sample(s, samplerCoord(s)); }");
  // Returns the position it is asked for, so the pixel it reads is the one it writes. Its region
  // of interest thus equals the destination, which is what is assumed without a callback.
  const auto warp = as<VLWarpKernel>(VLKernel::kernelWithString("kernel vec2 stay() { return destCoord(); }"));
  const auto picture = VL::testPicture();
  renderWith(VLContext::context(), general->applyWithExtent(picture->extent(), nullptr, {picture}));
  renderWith(VLContext::context(), warp->applyWithExtent(picture->extent(), nullptr, picture, {}));
  // Looks only for a complaint about the callback, so other lines from the two renders don't
  // matter.
  EXPECT_FALSE(log.has("ROI callback")) << log.text();
}

// Returns the log of a render of a blurred image.
std::string printed(const char* setting) {
  // The graphs are sent to stderr because that is the stream GoogleTest can capture. Both
  // overrides last until the function returns, and the captured text is read before that.
  const VL::SettingOverride tree("VL_PRINT_TREE", setting), file("VL_LOG_FILE", "stderr");
  testing::internal::CaptureStderr();
  renderWith(VLContext::context(), VL::testPicture()->imageByApplyingGaussianBlurWithSigma(1));
  return testing::internal::GetCapturedStderr();
}

TEST(Messages, PrintTheGraphsOfARender) {
  // In these expressions a dot doesn't match a newline, so a pattern stays within one line unless
  // it spells out \n, as the one for "2" does. The two cases for "4 dump-timing" belong together:
  // one graph in total, and that one has its execution time, so it isn't printed a second time
  // without it.
  const struct {
    const char *setting, *pattern;
  } cases[] = {
      {"1", "initial graph .* workingspace=.+ roi="},
      {"2", R"(optimized graph .*\n.* rois=\[\d+ \d+ 8 8\])"},
      {"4", "program graph .* commandQueue=0x.* format="},
      {"4 dump-timing", "\nprogram graph "},
      {"4 dump-timing", "program graph .* commandQueue=0x.* executionTime="},
  };
  for (const auto& c : cases) {
    const std::string text = printed(c.setting);
    const std::regex pattern(c.pattern);
    // Counts the matches, with {} as the end iterator. Exactly 1 rejects a graph that is missing
    // as well as one printed twice. The text and the expression are named variables because the
    // iterator refers to both while it runs.
    EXPECT_EQ(std::distance(std::sregex_iterator(text.begin(), text.end(), pattern), {}), 1)
        << c.pattern << " in " << text;
  }
}

TEST(Messages, ShowEachRendersOwnRegionsOfAnImageThatThreadsShare) {
  const VL::SettingOverride tree("VL_PRINT_TREE", "1"), file("VL_LOG_FILE", "stderr");
  constexpr int kRenders = 50;
  const auto image = VL::testPicture();
  // Runs on two threads, each with its own context and pixels, so the image is all that the
  // renders share. The buffer is sized for the widest pass, 50 pixels per row, and narrower ones
  // use only its beginning. The height, 8 or 16, later tells whose graph a line belongs to.
  const auto render = [&](size_t height) {
    const auto context = VLContext::context();
    std::vector<uint32_t> pixels(kRenders * height);
    for (size_t width = 1; width <= kRenders; width++) {  // a graph that the context knows isn't printed again
      const auto to = VLRenderDestination::withBitmapData(pixels.data(), width, height, 4 * width, kVLFormatRGBA8);
      // Waits because the next pass writes to the same pixels, and because the graphs must be
      // complete before stderr is read.
      context->startTaskToRender(image, to)->waitUntilCompleted();
    }
  };
  testing::internal::CaptureStderr();
  {
    // A jthread joins when it is destroyed, so the end of this block guarantees that both series
    // are finished before the captured text is fetched.
    const std::jthread other(render, 8);
    render(16);
  }
  std::istringstream text(testing::internal::GetCapturedStderr());
  int graphs = 0;
  std::string height;
  // A header such as "50x8 " selects " 8] " for the lines below it, any other selects " 16] ".
  // Each line with an extent must show that height before it. If it shows the other thread's
  // height, find returns npos, which is never less, and the check fails. This relies on each graph
  // being printed in one piece.
  for (std::string line; std::getline(text, line);)
    if (line.starts_with("initial graph"))
      graphs++, height = line.find("x8 ") != line.npos ? " 8] " : " 16] ";
    else if (line.find("extent=") != line.npos)
      ASSERT_LT(line.find(height), line.find("extent=")) << line;
  // 50 widths on each of two threads make 100 graphs. A smaller number would mean that a render
  // was taken for a known one or its output got lost.
  EXPECT_EQ(graphs, 2 * kRenders);
}

}  // namespace
