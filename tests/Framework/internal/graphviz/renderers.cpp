// How boxes and edges are drawn as PNG, PDF and DOT.
#include "graphviz/node.h"
#include "graphviz/pdf.h"
#include "graphviz/png.h"
#include "readers.h"

namespace {

// Returns an opaque image of one gray.
Ref<LXImage> plainImage(size_t width, size_t height, uint8_t gray) {
  const std::vector<uint8_t> bytes(width * height, gray);
  return LXImageCreate({width, height, 8, 8, width, LXColorSpaceCreateDeviceGray()},
                       LXDataProviderCreateWithData(BWData::withBytes(bytes.data(), bytes.size())));
}

struct Shown {
  explicit Shown(const PNGRenderer& renderer) : image(renderer.lximage()) {}
  // Returns the colour at a point of the canvas, as 0xRRGGBB.
  uint32_t at(double x, double y) const {
    // The bitmap has two pixels for each unit of the canvas and a margin of 40 pixels, and its
    // first row is the top while y grows upwards. In a bitmap 280 high, the point (-2, 10) is
    // column 36 of row 219.
    const size_t column = static_cast<size_t>(2 * x + 40), row = image->height() - 1 - static_cast<size_t>(2 * y + 40);
    const uint8_t* p = bytes->bytes() + row * image->bytesPerRow() + column * 4;
    // The bytes lie in memory as blue, green, red, so red is the third.
    return static_cast<uint32_t>(p[2] << 16 | p[1] << 8 | p[0]);
  }
  Ref<LXImage> image;
  // Copied from the image, which must therefore stay declared before it.
  Ref<BWData> bytes = LXDataProviderCopyData(image->dataProvider());
};
constexpr uint32_t kWhite = 0xFFFFFF;

// The graph takes ownership of the node, so the returned reference is valid only while the graph
// lives.
const PWNode& add(PWGraph& graph, const std::string& label, const std::string& title = "") {
  auto node = VLPWNodeCreate();
  VLPWNodeSetLabel(*node, label);
  VLPWNodeSetTitle(*node, title);
  return VLPWGraphAddNode(graph, std::move(node));
}

TEST(Box, GrowsWithWhatItHolds) {
  VLPWNode node({0, 0, 400, 400});
  node.label = "two\nlines";
  node.updateSize();
  const LXRect label = node.labelFrame();
  EXPECT_GT(label.height, 2.25 * 12);
  EXPECT_EQ(node.size, (LXSize{label.width + 18, label.height + 18}));

  node.title = "7";
  VLPWNodeAddImage(node, plainImage(100, 50, 0));
  VLPWNodeAddImage(node, nullptr);
  VLPWNodeAddImage(node, plainImage(60, 80, 0));
  VLPWNodeAddRoi(node, {0, 0, 200, 100});
  VLPWNodeAddRoi(node, LXRectInfinite);
  node.updateSize();
  // Images are drawn at half size, 5 apart: 50 + 5 + 30 is 85 wide, and the taller one gives 40.
  // The null image takes no room. The box is 218 wide because of its regions, so centring leaves
  // 66.5 at each side.
  EXPECT_EQ(node.imagesFrame(), (LXRect{66.5, label.height + 14, 85, 40}));
  // The extent of 400 is halved too, and the infinite region doesn't enlarge it. It starts 10
  // above the images: 14 + 40 + 10 is 64.
  EXPECT_EQ(node.roisFrame(), (LXRect{9, label.height + 64, 200, 200}));
  EXPECT_DOUBLE_EQ(node.size.height, label.height + 18 + 50 + 210 + node.titleFrame().height + 4);

  node.shape = VLPWShape::Hexagon;
  EXPECT_EQ(node.contentInsertSize(), (LXSize{24, 4}));

  VLPWNode endless(LXRectInfinite);
  VLPWNodeAddRoi(endless, {10, 10, 20, 40});
  VLPWNodeAddImage(endless, plainImage(2048, 1, 0));
  // Without a finite extent, the regions themselves set the scale of the picture: a height of 40
  // gives 20. Half of 2048 would be 1024, so the image is held to 256.
  EXPECT_EQ(endless.roisFrame().height, 20);
  EXPECT_EQ(endless.imagesFrame().width, 256);
}

TEST(Drawing, ShowsShapesImagesAndRegions) {
  for (const VLPWShape shape : {VLPWShape::Rectangle, VLPWShape::Octagon, VLPWShape::Rounded, VLPWShape::Hexagon}) {
    VLPWNode node({0, 0, 100, 40});
    node.shape = shape;
    node.color = VLPWColor::PaleRed;
    node.addImage(plainImage(40, 40, 0));
    // A fully transparent image shows the checkered ground behind it, whose white and gray squares
    // are looked up below.
    const uint8_t clear[40 * 40 * 4] = {};
    node.addImage(LXImageCreate({40, 40, 8, 32, 160, LXColorSpaceCreateDeviceRGB(), kLXImageAlphaPremultipliedLast},
                                LXDataProviderCreateWithData(BWData::withBytes(clear, sizeof clear))));
    node.addRoi({20, 10, 20, 20});
    node.updateSize();
    PNGRenderer renderer;
    EXPECT_FALSE(renderer.lximage());
    renderer.setCanvas(100, 100);
    renderer.drawNode(node);

    const Shown shown(renderer);
    ASSERT_EQ(shown.image->width(), 280u);
    EXPECT_EQ(shown.at(-2, 10), kWhite);
    EXPECT_EQ(shown.at(20, 3), 0xFFDDDDu);
    // Only the rectangle fills its corner; the other shapes leave it out.
    EXPECT_EQ(shown.at(1, 1) == 0xFFDDDD, shape == VLPWShape::Rectangle);
    const LXRect images = node.imagesFrame(), rois = node.roisFrame();
    EXPECT_EQ(shown.at(images.x + 10, images.y + 10), 0u);
    EXPECT_EQ(shown.at(images.x + 25 + 4, images.y + 4), kWhite);
    EXPECT_EQ(shown.at(images.x + 25 + 12, images.y + 4), 0xCCCCCCu);
    // The region starts at (20, 10), which is (10, 5) at half size, so this point is on its lower
    // edge.
    EXPECT_EQ(shown.at(rois.x + 15, rois.y + 5), 0u);
    EXPECT_EQ(shown.at(rois.x + 2, rois.y), 0u) << "a dash";
    EXPECT_EQ(shown.at(rois.x + 5, rois.y), 0xFFDDDDu) << "the gap after it";
  }
}

TEST(Drawing, EndsEdgesAtTheBoxWithAHeadOrAsACurve) {
  PWNode from, to;
  from.size = to.size = {20, 20};
  to.origin = {0, 80};
  const auto drawn = [&](std::vector<LXPoint> path, bool splines) {
    PNGRenderer renderer;
    renderer.drawWithSplines = splines;
    renderer.setCanvas(100, 100);
    renderer.drawEdge({&from, &to}, path);
    return Shown(renderer);
  };
  for (const bool splines : {false, true}) {
    // The path runs on to the middle of the upper box, but the line must stop at that box's edge,
    // at y = 80. The point beside the line at 72.5 is black only where there is an arrowhead,
    // which curves don't have.
    const Shown shown = drawn({{10, 20}, {10, 90}}, splines);
    EXPECT_EQ(shown.at(10, 50), 0u);
    EXPECT_EQ(shown.at(10, 82), kWhite);
    EXPECT_EQ(shown.at(11, 72.5), splines ? kWhite : 0u);
    // The repeated point gives the last segment no direction, and the line must be drawn all the
    // same.
    EXPECT_EQ(drawn({{10, 20}, {10, 90}, {10, 90}}, splines).at(10, 50), 0u) << "a last segment without length";
  }

  // The segment from (0, 0) to (30, 40) is 50 long, and each control point is a third of that from
  // its end. Both follow the direction in which the path arrives at that end: straight up at the
  // first, and along the segment itself at the second.
  const auto [c1, c2] = LXCubicSplineGetControlPoints({0, -1}, {0, 0}, {30, 40}, {80, 41});
  EXPECT_NEAR(c1.x, 0, 1e-9);
  EXPECT_NEAR(c1.y, 50.0 / 3, 1e-9);
  EXPECT_NEAR(c2.x, 20, 1e-9);
  EXPECT_NEAR(c2.y, 40 - 40.0 / 3, 1e-9);
}

TEST(Drawing, ReducesABitmapThatWouldBeTooLong) {
  PNGRenderer renderer;
  renderer.setCanvas(10, 100000);
  // At two pixels for each unit the bitmap would be over 200000 high, so the scale is reduced
  // until it fits.
  EXPECT_NEAR(static_cast<double>(renderer.lximage()->height()), 32767, 1);
}

TEST(Document, HasAPageForEachGraphAndLinksTheEndsOfEdges) {
  PDFRenderer renderer;
  renderer.setFileTitle("Two graphs");
  for (const char* name : {"first", "the second one"}) {
    PWGraph graph;
    const PWNode &input = add(graph, name, "0"), &output = add(graph, "output \xFF");
    for (int twice = 0; twice < 2; ++twice) graph.addEdge(input, output);
    graph.render(renderer);
  }
  renderer.flushRender();
  const std::string info = saidOfPDF("pdfinfo -l 2", renderer.pdfdata());
  EXPECT_HAS(info, "Two graphs");
  const auto sizes = matches(info, R"(size: +(\d+) x)");
  ASSERT_EQ(sizes.size(), 2u) << info;
  // The longer label makes the second page wider, which shows that each page has the size of its
  // own graph.
  EXPECT_LT(std::stoi(sizes[0]), std::stoi(sizes[1]));
  EXPECT_HAS(textOfPDF(renderer.pdfdata()), "the second one");
  // Two boxes on each of two pages make four destinations; the doubled edge adds none.
  EXPECT_EQ(matches(saidOfPDF("pdfinfo -dests", renderer.pdfdata()), " to 0x").size(), 4u);
}

TEST(Dot, TakesAnyLabel) {
  const TestFolder folder;
  PWGraph graph;
  const PWNode& output = add(graph, "a\nb");
  // Each label has something that could break the syntax: markup, quotes, an escape that Graphviz
  // replaces with the node's name, nothing at all, brackets, bytes that aren't UTF-8, and
  // characters beyond ASCII.
  for (const char* label : {"<&>", "\"'\\N", "", "\n", "]", "extent=[0 0 1 1]\n]]>", "bad \xFF\x01", "╰─é"})
    graph.addEdge(add(graph, label, label), output);
  VLPWDumpToFile(graph, VLPWOutputFormat::DOT, folder.path, "g");
  // The folder doesn't exist; the call only has to return.
  VLPWDumpToFile(graph, VLPWOutputFormat::DOT, folder / "missing", "g");

  const std::string text = said("cat", folder / "g.dot");
  EXPECT_TRUE(text.starts_with("digraph VL_Render_Graph {\nrankdir=BT;\nn0x")) << text;
  EXPECT_HAS(text, R"( [style=filled, shape=rect, color=black, fillcolor="#CCCCCCFF"label=<<table border="0" )"
                   R"(cellborder="0" cellspacing="0"><tr><td valign='middle' balign='left'><font face='Monospace'>)"
                   "a<br/>b</font></td></tr></table>>];\n");
  const std::string drawn = said("dot -Tsvg", folder / "g.dot");
  for (const char* shown : {">&lt;&amp;&gt;<", ">[&lt;&amp;&gt;]<", ">extent=[0 0 1 1]<", ">╰─é<", "\\N<"})
    EXPECT_HAS(drawn, shown);
  EXPECT_EQ(matches(drawn, "class=\"edge\"").size(), 8u);
}

}  // namespace
