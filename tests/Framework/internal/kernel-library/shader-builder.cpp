// Generated programs, in the languages of OpenGL, OpenCL and the device.
#include "kernel-library/shader-builder.h"

#include <gtest/gtest.h>

#include "Platform/Quarn/device.h"
#include "format/pixel-format-type.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/sources/surface-node.h"
#include "graph/programs/program-node.h"
#include "image/geometric-images.h"
#include "image/kernel-images.h"
#include "image/pixel-images.h"
#include "support/graphs.h"
#include "support/opencl.h"
#include "surface/surface.h"
#include "test-kernel-library/kernels.vlkl.h"
#include "values/vector.h"

namespace VL {
namespace {

constexpr LXRect kExtent{0, 0, 100, 50};

using In = Ref<Image>;
In source(const char* name = "a") { return make<TestSource>(name, kExtent); }
In tint(In i) {
  return make<ColorKernelImage>(test_tint, ObjectArray{i, make<Vector>(1.f, 1.f, 1.f, 1.f)}, kExtent, nullptr);
}
In mix(In a, In b) { return make<ColorKernelImage>(test_mix, ObjectArray{a, b}, kExtent, nullptr); }
// The region function grows the rectangle by two pixels above and below, since the warp may read
// there: [0 0 100 50] becomes [0 -2 100 54].
In wave(In i) {
  return make<WarpKernelImage>(i, test_wave, ObjectArray{make<Vector>(2.f)}, kExtent,
                               [](int32_t, const LXRect& r) { return LXRectInset(r, 0, -2); });
}

// Keeps the objects gathered for a program's arguments together with the program, so that tests
// can compare both.
struct Built {
  GeneratedProgram program;
  ObjectArray objects;
  // Writes each argument as its type and its name, as in "sampler _i0, sampler_transform _t0".
  // Types and names are parallel lists. An argument with an empty name leaves a space before the
  // comma, which the expected text for the device relies on.
  std::string argumentsText() const {
    std::string out;
    for (size_t i = 0; i < program.arguments.types.size(); ++i)
      out += std::string(i ? ", " : "") + KernelArguments::name_for_type(program.arguments.types[i]) + " " +
             program.arguments.names[i];
    return out;
  }
};

// Takes a render graph through the two steps before drawing: grouping its nodes into programs,
// then generating the source and arguments of the outermost one. Returns an empty result, after a
// failed expectation, if the root did not become a program.
Built build(const Ref<Node>& root, const Ref<GraphContext>& context, bool encodedInputs = false) {
  NodeToNodeMap nodes;
  const Ref<Node> node = root->program_graph(*context, nodes, true);
  auto* program = object_cast<ProgramNode>(node.get());
  EXPECT_TRUE(program);
  if (!program) return {};
  // Marks the results of the child programs as sRGB encoded, before any source is generated, so
  // that the outer program has to decode what it samples. With encodedInputs, each child must
  // itself be a program.
  for (int32_t i = 0; encodedInputs && i < program->child_count(); ++i)
    object_cast<ProgramNode>(program->child(i))->descriptor.srgb = kSRGBEncode;
  // An affine node at the root is not generated as a step. Its child becomes the root of the
  // request, and the flag tells the generator about it.
  const bool affine = object_cast<AffineNode>(program->root());
  const ProgramRequest request{*program, affine ? *program->root()->child(0) : *program->root(), "vl_test", affine, 0};
  Built out;
  out.program = generate_program(*context, request, out.objects);
  // Another render with the same program has to find the same arguments.
  ObjectArray again;
  // Gathers the arguments alone, without generating source, and must arrive at the same number of
  // objects.
  generate_arguments(*context, request, again);
  EXPECT_EQ(again.size(), out.objects.size());
  return out;
}

// Starts from an image instead of a graph: sets up a context of the given kind with a half-float
// destination, renders the image's graph over kExtent and hands it to the overload above.
Built build(const In& image, Type kind, uint8_t srgb = kSRGBLinear, bool encodedInputs = false) {
  const Ref<GraphContext> context = make<GraphContext>();
  context->kind = kind;
  context->destination = {kVLFormatRGBAh, srgb};
  return build(render_graph(image, kExtent, *context), context, encodedInputs);
}

// Drops the helper functions before main, so that expected texts cover only the steps. Without a
// main, the whole text comes back and shows up in the failure.
std::string mainOf(const std::string& text) {
  const size_t i = text.find("void main()");
  return i == text.npos ? text : text.substr(i);
}

}  // namespace
}  // namespace VL

using namespace VL;

TEST(GeneratedProgram, ReadsInputsWhereWarpsMoveThem) {
  // The same source is used twice, once directly and once through the warp. It is therefore read
  // twice, at different positions, through _i0 and _i1.
  const In a = source();
  const Built b = build(mix(tint(a), wave(a)), Type::GLContext, kSRGBEncode);
  // Samplers are counted by themselves, while transforms and uniforms share one count: _t0, _u1,
  // _u2, _u3, _t4 and so on.
  EXPECT_EQ(b.argumentsText(),
            "vertex_transform vertexTransform, sampler _i0, sampler_transform _t0, float4 _u1, float _u2, float4 _u3, "
            "sampler _i1, sampler_transform _t4, float4 _u5, float2 _u6");
  // p0 is the unmoved position, p1 the one that the warp returns, and p2 is p1 clamped for
  // reading. _dc is set back to p1 before the crop, which has to judge the warped position and not
  // the clamped one. The last step encodes the result because the destination was given as
  // kSRGBEncode.
  EXPECT_EQ(mainOf(b.program.source), R"(void main() {
  vec4 r3 = _read_pixel_f(_i0, p0, _t0);
  vec4 r2 = test_tint_f(r3, _u1);
  _dc = p0;
  vec2 p1 = test_wave_f(_u2);
  _dc = p1;
  vec2 p2 = _vl_clamp_rect_f(_u3);
  vec4 r5 = _read_pixel_f(_i1, p2, _t4);
  _dc = p1;
  vec4 r4 = _vl_crop_f(r5, _u5, _u6);
  vec4 r1 = test_mix_f(r2, r4);
  vec4 r0 = _vl_linear_to_srgb_f(r1);
  gl_FragColor = r0;
}
)");
}

TEST(GeneratedProgram, ListsWhatAGeneralKernelReads) {
  // One kernel, three ways to pass the same things: OpenGL uses arrays indexed by the input,
  // OpenCL splits transforms into rows, and the device's list has arguments without names. The
  // extent is passed for the second input only.
  const struct {
    Type context;
    const char* arguments;
  } cases[] = {
      {Type::GLContext,
       "vertex_transform vertexTransform, sampler _samplers[0], sampler_transform _transforms[0], sampler "
       "_samplers[1], "
       "sampler_transform _transforms[1], float4 _extents[1], float _u0"},
      {Type::CLContext,
       "vertex_transform_row0 vertexTransform0, vertex_transform_row1 vertexTransform1, sampler _i0, sampler_transform "
       "_t0, "
       "sampler _s1, sampler_transform_row0 _s1_transform0, sampler_transform_row1 _s1_transform1, float4 _s1_extent, "
       "float _u1"},
      {Type::QuarnContext,
       "vertex_transform vertexTransform, sampler _i0, sampler_transform _t0, sampler , sampler_transform_and_extent , "
       "float _u1"},
  };
  const In image = make<GeneralKernelImage>(test_light, ObjectArray{source(), source("b"), make<Vector>(0.5f)}, kExtent,
                                            [](int32_t, const LXRect& r) { return r; });
  for (const auto& c : cases) {
    const Built b = build(image, c.context);
    EXPECT_EQ(b.argumentsText(), c.arguments);
    EXPECT_NE(b.program.source.find("_vl_constants = "), std::string::npos);
  }
}

// Steps between a general kernel and its input become a part of the function that samples the input.
TEST(GeneratedProgram, SamplesThroughSwizzlesAndCurves) {
  // A general kernel that reads one pixel beyond its output on each side.
  const auto soft = [](In i) {
    return make<GeneralKernelImage>(test_soft, ObjectArray{i}, kExtent,
                                    [](int32_t, const LXRect& r) { return LXRectInset(r, -1, -1); });
  };
  // The inner kernel becomes a program of its own, so the outer one samples a finished result and
  // has nothing to add.
  const Built plain = build(soft(soft(source())), Type::GLContext);
  EXPECT_NE(plain.program.source.find("vec4 _sampled(vec4 s) {\n  return s;"), std::string::npos);
  // Here the swizzle lies between the kernel and its source, and it is applied to each sample
  // instead of taking a pass of its own.
  const Built swizzled = build(soft(make<SwizzleImage>(source(), kSwizzle_bgra)), Type::GLContext);
  EXPECT_NE(swizzled.program.source.find("  s = s.bgra;"), std::string::npos) << swizzled.program.source;
  // The inner kernel is needed here, since only child programs are marked as encoded. The factor
  // looked for below is 1 / 1.055, from the decoding curve of sRGB.
  const Built encoded = build(soft(soft(source())), Type::GLContext, kSRGBLinear, true);
  EXPECT_NE(encoded.program.source.find("pow(a * 0.947867298578199"), std::string::npos) << encoded.program.source;
}

TEST(GeneratedProgram, LetsKernelsWriteTheirDestination) {
  const Built b = build(make<SwizzleImage>(source(), kSwizzle_to_rgb_as_r), Type::CLContext);
  // The closing brace must follow at once: the kernel receives the outputs and the position to
  // write to, and no further write may come after it.
  EXPECT_NE(b.program.source.find("r0 = _vl_to_rgb_as_r_f(r1, p0, out, out1, _writeLoc);\n}"), std::string::npos)
      << b.program.source;
  expectValidOpenCL(b.program.source);
}

TEST(GeneratedProgram, PutsTwoPlanesTogether) {
  for (PixelFormatType code : {pixelFormatType("420f"), pixelFormatType("pf20")}) {
    const Ref<GraphContext> context = make<GraphContext>();
    context->kind = Type::CLContext;
    // Builds the nodes directly, so the context made here goes to the first overload of build.
    const Ref<Node> video = make<SurfaceNode>(1, CreateSurface(96, 48, 0, code, false), 0, kVLFormatNil, SourceModes());
    const Built b =
        build(make<ColorKernelNode>(test_tint, ObjectArray{video, make<Vector>(1.f, 1.f, 1.f, 1.f)}, kExtent), context);
    // Both planes are read with a single transform, _t1. The second plane arrives as image_chroma,
    // without a transform of its own.
    EXPECT_EQ(b.argumentsText(),
              "vertex_transform_row0 vertexTransform0, vertex_transform_row1 vertexTransform1, sampler _i0, "
              "image_chroma _i1, float2 _u0, sampler_transform _t1, float4 _u2");
    expectValidOpenCL(b.program.source);
  }
}

// The device reads its arguments where the program expects them: the output's rectangle, then one field for each.
TEST(GeneratedProgram, RunsOnTheDevice) {
  const Built b = build(tint(source()), Type::QuarnContext);
  // The struct below is laid out by hand to match this list. If the list changes, its fields would
  // be read at wrong offsets, so the test stops here.
  ASSERT_EQ(b.argumentsText(), "vertex_transform vertexTransform, sampler _i0, sampler_transform _t0, float4 _u1");
  const auto program = pipeline(b.program.source, "vl_test");
  struct {
    float outputRect[4] = {0, 0, 4, -2};                               // upside down
    // Three rows of a 3 x 3 matrix, each padded to four floats. The third number of the first row
    // is the shift in x.
    float vertexTransform[12] = {1, 0, 1, 0, 0, 1, 0, 0, 0, 0, 1, 0};  // one pixel to the right
    float imageTransform[12] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0};
    float color[4] = {1, 10, 0, 2};
  } arguments;
  std::vector<float> in, want;
  // Each input texel holds its own position, so the output tells where it was read. Output (0, 0)
  // reads texel (1, 1), because of the shift and the flip: (1, 1, 5, 1) times the color (1, 10, 0,
  // 2) is (1, 10, 0, 2). In the last column, x + 1 is clamped to 3.
  for (float y = 0; y < 2; ++y)
    for (float x = 0; x < 4; ++x) {
      in.insert(in.end(), {x, y, 5, 1});
      want.insert(want.end(), {std::min(x + 1, 3.f), 10 * (1 - y), 0, 2});
    }
  const auto image = texture(QRNPixelFormatRGBA32Float, 4, 2), output = texture(QRNPixelFormatRGBA32Float, 4, 2);
  fill(image, in);
  run([&](QRNComputeCommandEncoder& e) {
    e.setComputePipelineState(program);
    e.setTexture(output, 0);
    e.setTexture(image, 1);
    // Positions are in pixels, so the sampler must not expect coordinates from 0 to 1.
    e.setSamplerState(device()->newSamplerStateWithDescriptor({.normalizedCoordinates = false}), 0);
    e.setBytes(&arguments, sizeof arguments, 0);
    // One group of 8 x 8 threads covers the 4 x 2 output.
    e.dispatchThreadgroups({1, 1, 1}, {8, 8, 1});
  });
  EXPECT_EQ(texels<float>(output, 4), want);
}
