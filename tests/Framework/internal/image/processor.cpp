// Processors: the formats that they read and write, and how they are run.
#include <gtest/gtest.h>

#include "format/swizzle.h"
#include "graph/nodes/processors/convert-node.h"
#include "image/geometric-images.h"
#include "image/kernel-images.h"
#include "image/processor-image.h"
#include "image/source-images.h"
#include "kernel/swizzles.vlkl.h"
#include "support/graphs.h"
#include "support/log-capture.h"
#include "surface/planes.h"
#include "surface/surface.h"

namespace VL {
namespace {

using In = Ref<Image>;
constexpr LXRect kExtent{0, 0, 100, 50};

// The source leaves its format open, so a processor reads it through the point sampling that shows
// up as samplemode in the first row below.
In source() { return make<TestSource>("source", kExtent); }
In bgra(In i) { return make<ColorKernelImage>(_vl_bgra, ObjectArray{i}, i->extent(), nullptr); }
// Replaces the name and the formats in `p` but keeps its other fields, so that a caller can still
// bring its own `regions`. An input of kVLFormatNil takes what is there without a conversion, and
// an output of kVLFormatNil comes out as RGBAh.
In processed(In i, PixelFormat in, PixelFormat out, Processor p = {}) {
  p.name = "sort";
  p.inputFormats = {in};
  p.outputFormat = out;
  return make<ProcessorImage>(std::vector<In>{i}, kExtent, p);
}

// Like the device's, this context's programs write both planes of Y'CbCr.
struct DeviceContext final : GraphContext {
  // Video needs both flags here: the rows with YCC formats expect the processor to read planes
  // that programs have written.
  uint32_t supported_compute_features() const override { return kComputeScatter | kComputeWriteYCC; }
};

// Each row renders the whole extent and compares the graph as text. The outermost node is printed
// first, so the steps run from the innermost parentheses outwards.
TEST(Processor, ReadsAndWritesTheFormatsThatItDeclares) {
  const struct {
    const char* what;
    In (*recipe)();
    // The row with one channel bans Rh along with R8, so that the way round R8 must go through Rf:
    // convert_rf_to_r8 before the processor, convert_r8_to_rf after it.
    std::set<PixelFormat> unsupported;
    const char* graph;
  } rows[] = {
      {"a source is read by a program",
       [] { return processed(source(), kVLFormatNil, kVLFormatNil); },
       {},
       "processor sort outputFormat=RGBAh(samplemode point(source))"},
      {"a program's result as it is",
       [] { return processed(bgra(source()), kVLFormatRGBA8, kVLFormatRGBA8); },
       {},
       "processor sort outputFormat=RGBA8(colorkernel _vl_bgra(s)(source))"},
      {"one channel, converted on both sides",
       [] { return processed(bgra(source()), kVLFormatR8, kVLFormatR8); },
       {kVLFormatR8, kVLFormatRh},
       "crop [0 0 100 50](convert_r8_to_rf(processor sort outputFormat=R8("
       "convert_rf_to_r8(colorkernel _vl_bgra(s)(source)))))"},
      {"another processor's result",
       [] { return processed(processed(bgra(source()), kVLFormatNil, kVLFormatRh), kVLFormatRh, kVLFormatNil); },
       {},
       "processor sort outputFormat=RGBAh(processor sort outputFormat=Rh(colorkernel _vl_bgra(s)(source)))"},
      {"video",
       [] { return processed(bgra(source()), kVLFormatYCC444f, kVLFormatNil); },
       {},
       "processor sort outputFormat=RGBAh(color_matrix_rgb_to_ycc601f8 r=[0.299 0.587 0.114] "
       "g=[-0.168074 -0.329965 0.498039] b=[0.498039 -0.417046 -0.0809935] bias=[0 0.501961 0.501961]("
       "linear_to_srgb(clamp_to_alpha(swizzle_rgb1(colorkernel _vl_bgra(s)(source))))))"},
  };
  for (const auto& row : rows) {
    // A new context for each row keeps the banned formats of one row out of the next.
    const auto context = make<DeviceContext>();
    context->unsupported = row.unsupported;
    EXPECT_EQ(in_words(render_graph(row.recipe(), kExtent, *context).get()), row.graph) << row.what;
  }
  // Must exist before the render below, whose message it is to catch.
  LogCapture log;
  const auto context = make<GraphContext>();
  // Bans Rf as well, which was the way out in the row with one channel. Nothing is left from which
  // the R8 input could be converted, so the render has to report it.
  context->unsupported = {kVLFormatR8, kVLFormatRh, kVLFormatRf};
  (void)render_graph(processed(bgra(source()), kVLFormatR8, kVLFormatNil), kExtent, *context);
  EXPECT_TRUE(log.has("Could not convert from a format supported by the context to the processors input format (R8)."));
}

// Chroma has half the width and height, so each of its samples averages a block of 2 x 2 pixels,
// read through four shifted copies at half size. Along x, a shift of 0.25 puts the pixel centre
// 0.5 at 0.5 * 0.5 + 0.25 = 0.5, the centre of the first chroma sample; a shift of -0.25 puts the
// centre 1.5 there too, as 0.5 * 1.5 - 0.25 = 0.5.
TEST(Processor, OneChromaSampleForFourPixels) {
  const std::string graph = in_words(
      render_graph(processed(bgra(source()), kVLFormatYCC420f, kVLFormatNil), kExtent, *make<DeviceContext>()).get());
  EXPECT_NE(graph.find("colorkernel _vl_combine_420"), graph.npos) << graph;
  for (const char* sample :
       {"0.5 0 0 0.5 0.25 0.25", "0.5 0 0 0.5 -0.25 0.25", "0.5 0 0 0.5 0.25 -0.25", "0.5 0 0 0.5 -0.25 -0.25"})
    EXPECT_NE(graph.find(std::string("affine [") + sample + "](noop_intermediate_uncached"), graph.npos) << graph;
}

TEST(Processor, LosslessConversionsCancelOut) {
  const Ref<Node> plane = make<TestSource::Leaf>(*make<TestSource>("plane", LXRectInfinite));
  // Puts `a` directly above the plane and `b` above `a`, so `a` runs first.
  const auto twice = [&](ConvertType a, ConvertType b) {
    return in_words(ConvertNode::append_to_tree(ConvertNode::append_to_tree(plane, a), b).get());
  };
  // Widening one channel to four and taking it back loses nothing, so both conversions vanish. The
  // other order drops three channels on the way, and must stay.
  EXPECT_EQ(twice(kConvert_rh_to_rgbah, kConvert_rgbah_to_rh), "plane");
  EXPECT_EQ(twice(kConvert_rgbah_to_rh, kConvert_rh_to_rgbah), "convert_rh_to_rgbah(convert_rgbah_to_rh(plane))");
}

TEST(Processor, RunsOnTheSurfacesOfItsInputs) {
  // A conversion is a processor too: the right half of a surface, from bytes to halves.
  const Ref<Node> plane = make<TestSource::Leaf>(*make<TestSource>("plane", LXRectInfinite));
  // The plane only completes the tree: its pixels are never read, because render() gets its
  // surfaces through `inputs`.
  const Ref<Node> node = ConvertNode::append_to_tree(plane, kConvert_r8_to_rh);
  const Ref<Plexa> bytes = CreateSurface(4, 2, 0, 'L008', false), halves = CreateSurface(2, 2, 0, 'L00h', true);
  ASSERT_TRUE(bytes && halves);
  // Only the last column is 255. Rows are found by rowBytes, as a surface may pad them beyond its
  // 4 pixels.
  SurfaceApplyPlaneBlock(bytes, [](uint8_t* row, size_t, uint64_t, uint64_t h, uint64_t rowBytes) {
    for (uint64_t y = 0; y < h; ++y)
      for (uint64_t x = 0; x < 4; ++x) row[y * rowBytes + x] = static_cast<uint8_t>(x == 3 ? 255 : 0);
  });
  const auto context = make<GraphContext>();
  auto* convert = ProcessorNode::from(node.get());
  // Reads pixel `x` of the first row, and copies it out while the block still has access to the
  // memory.
  const auto read = [&](uint64_t x) {
    uint16_t value = 0;
    SurfaceApplyPlaneReadOnlyBlock(halves, [&](uint8_t* row, size_t, uint64_t, uint64_t, uint64_t) {
      value = reinterpret_cast<const uint16_t*>(row)[x];
    });
    return value;
  };
  // The rect places the surface in the image's coordinates: its columns 0 to 3 lie at x 10 to 13.
  const std::vector<ProcessorInput> inputs{{.surface = bytes, .rect = {10, 0, 4, 2}}};
  convert->render(nullptr, *context, inputs, halves, {}, {0, 0, 2, 2}, 0);  // not inside the input
  EXPECT_EQ(read(1), 0);
  // x 12 and 13 are columns 12 - 10 = 2 and 3 of the input, which hold 0 and 255.
  convert->render(nullptr, *context, inputs, halves, {}, {12, 0, 2, 2}, 0);
  EXPECT_EQ(read(0), 0);
  // 255 / 255 is 1, and a half stores 1 as its exponent bias of 15 with no fraction: 15 << 10 =
  // 0x3c00.
  EXPECT_EQ(read(1), 0x3c00);  // 1.0
}

TEST(Processor, ImagesAreConvertedFromTheirOwnBytes) {
  const std::string bytes = "abcdefghijkl";  // 2 x 2 pixels of three
  const Ref<LXImage> picture = LXImageCreate({.width = 2,
                                              .height = 2,
                                              .bitsPerComponent = 8,
                                              .bitsPerPixel = 24,
                                              .bytesPerRow = 6,
                                              .colorSpace = LXColorSpaceCreateWithName(kLXColorSpaceSRGB)},
                                             LXDataProviderCreateWithData(BWData::withBytes(bytes.data(), 12)));
  const auto context = make<GraphContext>();
  // Without this, the leaf could be read directly and no conversion would stand at the root, which
  // the test runs by hand below.
  context->unsupported = {kVLFormatRGB8};
  const In image = make<LXImageLeaf>(picture, 0.f, 0, nullptr, SourceModes());
  const Ref<Node> node = render_graph(image, {0, 0, 2, 2}, *context);
  ASSERT_EQ(node->type(), Type::ConvertNode) << in_words(node.get());
  const Ref<Plexa> output = CreateSurface(2, 2, 0, 'RGBA', true);
  // The input has a rect but no surface, so the bytes can only come from the picture itself.
  ProcessorNode::from(node.get())->render(nullptr, *context, {{.rect = {0, 0, 2, 2}}}, output, {}, {0, 0, 2, 2}, 0);
  std::string pixels;
  SurfaceApplyPlaneReadOnlyBlock(output, [&](uint8_t* row, size_t, uint64_t, uint64_t, uint64_t rowBytes) {
    // Takes the 2 * 4 = 8 bytes of each row separately, to leave out any padding between the rows.
    for (const uint8_t* r : {row, row + rowBytes}) pixels.append(reinterpret_cast<const char*>(r), 8);
  });
  // Each pixel gains an opaque alpha. The literal is split after each \xff because a hex escape
  // swallows all hex digits behind it, and "def" would be three more.
  EXPECT_EQ(pixels,
            "abc\xff"
            "def\xff"
            "ghi\xff"
            "jkl\xff");
}

TEST(Processor, NodesOfACachedGraphGetTheirBlocksBack) {
  const auto context = make<GraphContext>();
  Processor p;
  // Returns the same box for every request, so a result of this callback can't be mistaken for the
  // plain request that comes back without it.
  p.regions = [](int32_t, const LXRect&) { return std::vector<LXRect>{{-10, -10, 120, 120}}; };
  const In image = processed(bgra(source()), kVLFormatR8, kVLFormatR8, p);
  EXPECT_EQ(image->region_of_child(kExtent, 0), LXRect(-10, -10, 120, 120));
  context->unsupported = {kVLFormatR8};  // so that the processor lies below a conversion and a crop
  // The 7 stands for this image in the cached graph, and is the key by which restore_borrowed
  // finds it again at the end.
  const RenderGraphDigestMap digests{{image->index(), 7}};
  ImageToNodeMap nodes;
  // Regions and use counts have to be complete before the traversal, as both of its callbacks read
  // them while they fill `nodes`.
  const RegionMap regions = Image::BuildMapToUnionRoi(image.get(), kExtent);
  const UseCountMap uses = Image::BuildMapToUseCount(image.get(), *context);
  GraphObject::traverse_stoppable(
      static_cast<const Image*>(image.get()),
      [&](const Image* i, const Image*, int32_t, int32_t) {
        return i->render_graph_early_out(digests, nodes, regions, uses);
      },
      [&](const Image* i, const Image*, int32_t, int32_t) {
        i->add_render_graph_to_map(*context, digests, nodes, regions, uses);
      });
  // Steps down from the crop to the conversion, and from there to the processor.
  Node* processor = nodes.findAndRef(image->digest())->child(0)->child(0);
  ASSERT_EQ(processor->type(), Type::ProcessorNode);
  processor->release_resources();
  // With its block released, the node falls back to asking for just what was requested.
  EXPECT_EQ(processor->region_of_child({0, 0, 5, 5}, 0), LXRect(0, 0, 5, 5));
  Image::restore_borrowed({{7, image.get()}}, nodes);
  EXPECT_EQ(processor->region_of_child({0, 0, 5, 5}, 0), LXRect(-10, -10, 120, 120));
}

}  // namespace
}  // namespace VL
