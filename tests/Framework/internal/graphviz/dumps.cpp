// Drawings of graphs for applications: files that the log names, and previews.
#include <thread>

#include "Velorin/Velorin.h"
#include "core/settings.h"
#include "device/surface-cache.h"
#include "graphviz/node.h"
#include "graphviz/representation.h"
#include "readers.h"
#include "support/log-capture.h"
#include "support/pictures.h"
#include "surface/surface-dump.h"

namespace {

// An image, moved and faded, over itself.
Ref<VLImage> recipe() {
  // Both kernels are created once and never freed, so later calls reuse them. Multiplying the
  // whole vec4 fades alpha along with the colour, so the compositing at the end lets the original
  // show through.
  static const auto& fade = *new Ref(as<VLColorKernel>(
      VLKernel::kernelWithString("kernel vec4 fadeAway(__sample s, float amount) { return s * amount; }")));
  static const auto& look = *new Ref(VLKernel::kernelWithString(
      "kernel vec4 lookAside(sampler s) { return sample(s, samplerTransform(s, destCoord() + vec2(1.0, 0.0))); }"));
  const auto picture = VLImage::imageWithLXImage(
      VLContext::context()->createLXImage(VL::testPicture(), {0, 0, 64, 48}, kVLFormatRGBA8, nullptr, false));
  const auto faded = fade->applyWithExtent(picture->extent(), {picture, 0.5})->imageByInsertingIntermediate();
  // lookAside reads one pixel to the right of its destination, so its input must cover more than
  // the region drawn. The inset of -1 adds a pixel at both sides: x from 0 to 64 becomes -1 to 65.
  return look->applyWithExtent(picture->extent(), [](int, const LXRect& r) { return LXRectInset(r, -1, 0); }, {faded})
      ->imageByCompositingOverImage(picture);
}

// Runs one render to its end in the constructor. The destructor deletes the files that the log
// named, so a test must read them while the object lives.
struct Render {
  explicit Render(const char* setting, const char* label = "", const Ref<BWDictionary>& options = nullptr) {
    const auto image = recipe();
    const VL::SettingOverride tree("VL_PRINT_TREE", setting), file("VL_LOG_FILE", "stderr");
    const auto destination = VLRenderDestination::withBitmapData(pixels.data(), 64, 48, 64 * 4, kVLFormatRGBA8);
    destination->setLabel(label);
    // The capture has to span the wait, because the task is only started here and can log until it
    // completes.
    testing::internal::CaptureStderr();
    task = VLContext::contextWithOptions(options)->startTaskToRender(image, destination);
    info = task->waitUntilCompleted();
    log = testing::internal::GetCapturedStderr();
    // The only capturing group is the whole path, which must be absolute and end its line, so
    // other log lines add nothing to the list.
    files = matches(log, " (/.*\\.(?:pdf|png|dot))\n");
  }
  ~Render() {
    for (const std::string& file : files) EXPECT_TRUE(std::filesystem::remove(file)) << file;
  }

  // Declared before the task and so destroyed after it, because the destination writes through a
  // bare pointer into this memory.
  std::vector<uint8_t> pixels = std::vector<uint8_t>(64 * 48 * 4);
  Ref<VLRenderTask> task;
  Ref<VLRenderInfo> info;
  std::string log;
  std::vector<std::string> files;
};

TEST(Dumps, AreThreeFilesThatLeaveThePixelsAlone) {
  const Render plain("0");
  EXPECT_EQ(plain.log, "");
  for (const std::string format : {"pdf", "png", "dot"}) {
    // The label has a path that leads upwards, markup characters and a line break. The files must
    // still land directly in the temporary folder, and the label must still be readable in them.
    const Render render(("7 dump-inputs " + format).c_str(), "../x <&>\n");
    ASSERT_EQ(render.files.size(), 3u) << render.log;
    EXPECT_EQ(render.pixels, plain.pixels);
    size_t i = 0;
    for (const char* graph : {"initial_graph.", "optimized_graph.", "program_graph_1."}) {
      const std::string& file = render.files[i++];
      EXPECT_TRUE(file.ends_with(graph + format)) << file;
      EXPECT_TRUE(std::filesystem::equivalent(std::filesystem::path(file).parent_path(), VL_TEMP_DIR()));
      using enum std::filesystem::perms;
      EXPECT_EQ(std::filesystem::status(file).permissions(), owner_read | owner_write) << "it shows the user's photo";
      if (format == "png") {
        EXPECT_GT(VLImage::imageWithContentsOfFile(file)->extent().height, 500);
        continue;
      }
      // The final "-" makes pdftotext print to its output instead of a file. Running dot also
      // checks the syntax, because said() expects the program to succeed.
      const std::string text = format == "pdf" ? said("pdftotext -raw", file, "-") : said("dot -Tsvg", file);
      for (const char* part : {"fadeAway", "lookAside", "destination=../x", "roi=[0 0 64 48]"}) EXPECT_HAS(text, part);
      if (format == "pdf") EXPECT_EQ(matches(said("pdfimages -list", file), " image +64 +48 ").size(), 1u) << file;
    }
  }
}

TEST(Dumps, ShowFusedProgramsAndTheirTimes) {
  for (const bool software : {false, true}) {
    const Render render("4 dump-timing pdf", "", {{kVLContextUseSoftwareRenderer, software}});
    ASSERT_EQ(render.files.size(), 1u) << render.log;
    EXPECT_HAS(render.log, "program graph file ");
    const std::string text = said("pdftotext -raw", render.files[0], "-");
    // Each pass must show its own time, so the count of times equals the number of passes.
    EXPECT_EQ(std::ssize(matches(text, R"(renderTime=\d)")), render.info->passCount()) << text;
    EXPECT_HAS(text, bwFormat("passCount=%ld", render.info->passCount()));
    EXPECT_HAS(text, "stopped concat because");
  }
  EXPECT_HAS(Render("4 dump-timing").log, " frameTime=");
}

TEST(Dumps, ShowWhichNodesUsedTheMemoryAtItsPeak) {
  const VL::SettingOverride trace("VL_TRACE_PEAK_SURFACE_CACHE", "1");
  // Without the reset, the peak could stem from an earlier render in the same process.
  VL::ResetCacheStatistics();
  const Render render("4 dump-timing dot");
  EXPECT_HAS(said("cat", render.files.at(0)), "peakContribution=");
}

TEST(Dumps, HoldThePixelsOfIntermediatesAndOutputs) {
  const LogCapture log;
  const Render render("dump-intermediates dump-raw-intermediates dump-bqrn-intermediates dump-outputs");
  const auto files = matches(log.text(), "Dumped [a-z ]+ to: (.*)\n");
  for (const char* name : {R"(_intermediate_[\d_-]+\.png)", R"(_intermediate_[\d_-]+\.raw)", R"(fadeAway.*\.bqrn)",
                           R"(_output_\d+_0_0_64_48\.png)"})
    EXPECT_FALSE(matches(log.text(), name).empty()) << name << " in " << log.text();
  for (const std::string& file : files) {
    if (file.ends_with(".png")) EXPECT_GE(VLImage::imageWithContentsOfFile(file)->extent().width, 64);
    EXPECT_TRUE(std::filesystem::remove(file)) << file;
  }
}

TEST(Dumps, HaveAPageOrAFileForEachTile) {
  // A limit of 40 splits the 64 by 48 output into two columns and two rows, so four tiles. DOT
  // needs a file for each, while PDF puts them on four pages of one file.
  const VL::SettingOverride size("VL_MAX_TEXTURE_SIZE", "40");
  EXPECT_EQ(Render("4 dot").files.size(), 4u);
  EXPECT_EQ(Render("4 dot dump-timing").files.size(), 4u);
  const Render render("4 pdf dump-timing");
  ASSERT_EQ(render.files.size(), 1u);
  EXPECT_EQ(matches(said("pdfinfo", render.files[0]), R"(Pages: +(\d+))"), std::vector<std::string>{"4"});
}

TEST(Previews, ShowRecipesAndRendersToManyThreadsAtOnce) {
  const Render render("0");
  const auto image = recipe();
  // Declared after the render and the image, so the threads are joined before the objects that
  // they use by reference are destroyed.
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; ++i)
    threads.emplace_back([&] {
      for (const auto& [pdf, heading] : {std::pair{image->_pdfDataRepresentation(), "VLImage <0x"},
                                         {render.task->_pdfDataRepresentation(), "optimized graph"},
                                         {render.info->_pdfDataRepresentation(), "program graph"}}) {
        const std::string text = textOfPDF(pdf);
        for (const char* part : {heading, "fadeAway", "lookAside"}) EXPECT_HAS(text, part);
      }
      EXPECT_GT(image->_lxImageGraphRepresentation()->height(), 500u);
    });
}

TEST(Previews, HoldAThumbnailOfFiniteImages) {
  const auto pictures = [](const Ref<VLImage>& image) {
    return matches(saidOfPDF("pdfimages -list", image->_pdfDataRepresentation()), R"( image +(\d+ +\d+))");
  };
  // The longer side is reduced to 512: 4000 / 512 is 7.8125, and 3000 / 7.8125 is 384. The
  // infinite and the empty image below have no size to reduce and get no thumbnail.
  EXPECT_EQ(pictures(VLImage::yellowImage()->imageByCroppingToRect({-7, 9, 4000, 3000})),
            std::vector<std::string>{"512   384"});
  EXPECT_TRUE(pictures(VLImage::yellowImage()).empty());
  EXPECT_TRUE(pictures(VLImage::emptyImage()).empty());
  // A call through an empty Ref must give an empty result.
  EXPECT_FALSE(Ref<VLImage>()->_pdfDataRepresentation());
  EXPECT_FALSE(Ref<VLRenderInfo>()->_pdfDataRepresentation());
}

// A renderer that paints nothing and records the boxes in the order in which the graph hands them
// over, so tests can check the structure without reading a drawing.
struct Boxes : PWRenderer {
  explicit Boxes(const Ref<VLImage>& image)
      : graph(VL::graphviz_representation(image->_internalRepresentation(), "top")) {
    needsLayout = false;
    graph->render(*this);
  }
  bool setCanvas(uint32_t, uint32_t) override { return true; }
  void drawNode(const PWNode& node) override { all.push_back(static_cast<const VLPWNode*>(&node)); }
  void drawEdge(const PWEdge&, std::span<const LXPoint>) override { ++edges; }
  std::string titles() const {
    std::string text;
    for (const VLPWNode* node : all) text += node->title.empty() ? "-" : node->title;
    return text;
  }

  // Owns the nodes that the pointers in "all" refer to, so those are valid only as long as this
  // object.
  std::unique_ptr<PWGraph> graph;
  std::vector<const VLPWNode*> all;
  int edges = 0;
};

TEST(Representation, NumbersEachInputOnceAndMarksDoubleWork) {
  const auto add =
      as<VLColorKernel>(VLKernel::kernelWithString("kernel vec4 add(__sample a, __sample b) { return a + b; }"));
  const auto sum = [&](const Ref<VLImage>& a, const Ref<VLImage>& b) {
    return add->applyWithExtent(LXRectInfinite, {a, b});
  };
  const auto shared = VLImage::yellowImage();
  const auto crop = [&] { return shared->imageByCroppingToRect({0, 0, 5, 5}); };
  const auto first = crop();
  const auto image = sum(first, sum(first, crop()));

  const Boxes boxes(image);
  // The boxes are the outer sum, first (0), the yellow image, the inner sum (1), the second crop
  // (2) and "top". Only inputs of a node with several inputs have numbers, and first keeps its
  // number at its second use. Seven edges: two into each sum, one into each crop and one into
  // "top".
  ASSERT_EQ(boxes.titles(), "-0-12-");
  EXPECT_EQ(boxes.edges, 7);
  EXPECT_HAS(boxes.all[3]->label, "colorkernel add\na=(0)\nb=(2)\nextent=[infinite]");
  // Red marks the one crop that two sums use. Pink marks the other crop, a separate object that
  // repeats the same work.
  EXPECT_EQ(boxes.all[1]->color, VLPWColor::Red);
  EXPECT_EQ(boxes.all[4]->color, VLPWColor::Pink);
  EXPECT_EQ(boxes.all[5]->label, "top");

  const VL::SettingOverride internal("VL_GRAPHVIZ_INTERNAL", "1");
  EXPECT_EQ(Boxes(image).all[0]->title, std::to_string(image->_internalRepresentation()->index()));
}

TEST(Representation, ShowsASourceWithTheAlphaThatItHas) {
  const VL::SettingOverride tree("VL_PRINT_TREE", "0 dump-inputs");
  const TestFolder folder;
  // Red is greater than alpha, which premultiplied pixels can't have, so these values only make
  // sense as straight alpha.
  const uint8_t pixel[] = {200, 100, 0, 50};
  const auto straight =
      LXImageCreate({1, 1, 8, 32, 4, LXColorSpaceCreateWithName(kLXColorSpaceSRGB), kLXImageAlphaLast},
                    LXDataProviderCreateWithData(BWData::withBytes(pixel, 4)));
  ASSERT_TRUE(WriteLXImageToFile(straight, folder / "source.png"));
  const Boxes boxes(VLImage::imageWithContentsOfFile(folder / "source.png"));
  // The last box is "top", so the source is the one before it.
  const auto& images = boxes.all[boxes.all.size() - 2]->images();
  ASSERT_EQ(images.size(), 1u);
  EXPECT_EQ(images[0].image->alphaInfo(), kLXImageAlphaLast);
}

}  // namespace
