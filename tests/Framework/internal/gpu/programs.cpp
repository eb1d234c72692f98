// How programs are put together and run, and when they are freed.
#include <malloc.h>

#include <fstream>

#include "Basework/Error.h"
#include "Velorin/VLColorKernel.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "core/print.h"
#include "gpu/dag-descriptor.h"
#include "gpu/kernel-set.h"
#include "support/log-capture.h"
#include "support/pictures.h"
#include "support/pixels.h"
#include "support/program-forms.h"
#include "surface/surface.h"

namespace VL {
namespace {

// The library is static and compiled once; each call makes another function of the same name with
// its own gain.
Ref<QRNFunction> scale(float gain) {
  static const auto library = QRNCreateSystemDefaultDevice()->newLibraryWithSource(
      "using namespace quarn; constant float gain [[function_constant(0)]];"
      "[[stitchable]] float4 scale(float4 c) { return c * gain; }",
      {});
  const auto values = make<QRNFunctionConstantValues>();
  values->setConstantValue(&gain, QRNDataTypeFloat, "gain");
  return library->newFunctionWithName("scale", values);
}

// Builds a program that may stop early, computes a coordinate, reads a pixel and then scales it
// once for each gain. Each call refers to the one before it through the number that add_call
// returned, so the order of these lines is the order of the chain.
std::string printed(std::unique_ptr<ConcatenatedDAGDescriptor> dag, const KernelSet& set, std::vector<float> gains) {
  const DAGArgument thread{DAGArgument::ThreadPositionInGrid}, rect{DAGArgument::Buffer},
      vertex{DAGArgument::Buffer, 0, 16};
  dag->add_early_out(set.function("_vl_early_out"), {thread, vertex});
  uint64_t last = dag->add_call(set.function("_vl_init_destcoord"), {thread, rect, vertex});
  last = dag->add_call(
      set.function("_vl_read_pixel"),
      {{DAGArgument::Texture2D, 1}, {DAGArgument::Sampler}, result_of(last), {DAGArgument::Buffer, 0, 80}});
  for (const float gain : gains) last = dag->add_call(scale(gain), {result_of(last)});
  return stream_to_string([&](FILE* f) { dag->print(f); })->description();
}

TEST(Programs, PrintTheirCalls) {
  // The early out takes two numbers, #0 for the call and #1 for the return. Calls with an equal
  // gain share the name scale, and the different one in the middle becomes scale_0, so three calls
  // need two constants. These are printed byte by byte as they lie in memory: 1.0f is 0x3f800000
  // and appears as 0000803f.
  EXPECT_EQ(printed(ConcatenatedDAGDescriptor::stitchable(), KernelSet::stitchable(), {1, 2, 1}),
            "// Stitched DAG Functions\n"
            "#0 = _vl_early_out( ThreadPositionInGrid, Buffer0+16)\n"
            "#1 = return if( #0)\n"
            "#2 = _vl_init_destcoord( ThreadPositionInGrid, Buffer0+0, Buffer0+16)\n"
            "#3 = _vl_read_pixel( Texture1, Sampler0, #2, Buffer0+80)\n"
            "#4 = scale( #3)\n#5 = scale_0( #4)\n#6 = scale( #5)\n"
            "\n// Function Constants\ngain : Float = 0x0000803f\ngain : Float = 0x00000040\n\n");
  // Here the early out has no separate return line, so reading the pixel is #2 instead of #3. Just
  // parts of the text are compared.
  const std::string linked = printed(ConcatenatedDAGDescriptor::legacy(), KernelSet::linkable(), {});
  EXPECT_TRUE(linked.starts_with("// DAG Functions\n#0: bool _vl_early_out (uint2 ThreadPositionInGrid, ")) << linked;
  EXPECT_NE(linked.find("#2: float4 _vl_read_pixel (Texture Texture2D[1], Sampler Sampler[0], float2 #1, "),
            linked.npos)
      << linked;
}

TEST(Programs, MayHaveSeveralKernelsOfOneName) {
  Ref<VLImage> image =
      testPicture()->imageByApplyingFilter("VLColorInvert", nullptr)->imageByApplyingFilter("VLColorInvert", nullptr);
  // Two kernels share the name mine but do different things, and the last one has the name of the
  // built-in function that reads pixels. If one were taken for the other, the colour or its
  // brightness would come out wrong.
  for (const char* text :
       {"kernel vec4 mine(__sample s) { return s * 0.5; }", "kernel vec4 mine(__sample s) { return s.bgra; }",
        "kernel vec4 _colorInvert(__sample s) { return s.grba; }",
        "kernel vec4 _vl_read_pixel(__sample s) { return s * 4.0; }"})
    image = VLColorKernel::kernelWithString(text)->applyWithExtent(image->extent(), {image});
  for (const ProgramForm& form : kProgramForms) {
    SCOPED_TRACE(form.name);
    const auto inUse = form.use();
    // Inverting twice gives the picture back. Halving, bgra and then grba turn r, g, b into g, b,
    // r, and 0.5 * 4 leaves a factor of 2.
    expectPicture(image, image->extent(), [](int x, int y) {
      const vec4 c = testColor(x, y);
      return vec4{c.y, c.z, c.x, c.w} * 2.f;
    });
  }
}

// Returns the text of the error, which is empty after success. Waiting is necessary because a
// render can still fail after it was started; if it doesn't start, the error from starting is
// returned.
std::string render(const Ref<VLContext>& context, const Ref<VLImage>& image, Pixels& p) {
  Ref<BWError> error;
  const auto to = VLRenderDestination::withBitmapData(p.bytes.data(), p.width, p.height, p.rowBytes, p.format);
  if (const auto task = context->startTaskToRender(image, to, &error)) task->waitUntilCompleted(&error);
  return error->localizedDescription();
}

TEST(Programs, RunInTheGroupsThatAKernelAsksFor) {
  const auto kernel = VLKernel::kernelWithString("kernel vec4 copy(sampler s) { return sample(s, samplerCoord(s)); }");
  const auto inGroups = [&](const char* key, const Ref<BWArray>& size) {
    return kernel->applyWithExtent({0, 0, 21, 11}, [](int, const LXRect& r) { return r; }, {testPicture()},
                                   {{key, size}});
  };
  // Groups of 8 by 4 don't divide 21 by 11 evenly: three by three of them reach 24 by 12. Two
  // groups don't divide the 11 rows either, so both cases have groups that go over the edge.
  expectPicture(inGroups(kVLKernelThreadsPerThreadgroup, BWArray::of(8, 4, 1)), {0, 0, 21, 11}, testColor);
  expectPicture(inGroups(kVLKernelThreadgroupsPerGrid, BWArray::of(3, 2, 1)), {0, 0, 21, 11}, testColor);
  const LogCapture log;
  Pixels p(21, 11, ::kVLFormatRGBA8);
  // A group of 64 by 64 is 4096 threads. The render has to fail with a message rather than quietly
  // use smaller groups.
  EXPECT_EQ(render(VLContext::context(), inGroups(kVLKernelThreadsPerThreadgroup, BWArray::of(64, 64, 1)), p),
            "Render failed because a kernel asks for more threads in a group than the device has.");
}

TEST(Programs, FailWhenTheirInputMayHaveLostItsPixels) {
  const Ref<Plexa> surface = CreateSurface(16, 16, 0, 'RGBA', true);
  const auto image = VLImage::imageWithPlexa(surface);
  // This happens after the image was made, so the state has to be noticed when rendering, not when
  // the image is created.
  SurfaceSetVolatile(surface, 0);
  const LogCapture log;
  Pixels p(16, 16, ::kVLFormatRGBA8);
  EXPECT_EQ(render(VLContext::context(), image, p),
            "Unexpected error in the backing renderer. Input texture has volatile backing surface");
  EXPECT_TRUE(log.has("Input texture has volatile backing surface"));
  EXPECT_TRUE(log.has("Internal error: Input texture: (RGBA: 16 x 16) has volatile backing"));
}

TEST(Programs, AreFreedIfTheyWerentUsedForLong) {
  const auto library = QRNCreateSystemDefaultDevice()->newLibraryWithSource(
      "constant int n [[function_constant(0)]]; kernel void set(device int* p [[buffer(0)]]) { *p = n; }", {});
  // Weak pointers don't keep the programs alive, and each pipeline state is gone at the end of its
  // statement. A program that hasn't expired is therefore held by something other than this test.
  std::vector<std::weak_ptr<const quarn::Program>> programs;
  // Each value of the constant makes a different program from the same library, 300 in all.
  for (int n = 0; n < 300; ++n) {
    const auto values = make<QRNFunctionConstantValues>();
    values->setConstantValue(&n, QRNDataTypeInt, "n");
    programs.push_back(
        CreateComputePipelineState(QRNCreateSystemDefaultDevice(), library->newFunctionWithName("set", values), {})
            ->program());
  }
  // The first program was followed by 299 others and has to be gone, while the latest is still
  // kept although its pipeline state no longer exists.
  EXPECT_TRUE(programs.front().expired());
  EXPECT_FALSE(programs.back().expired());
}

// Takes minutes, so it runs on request:
//   test-gpu --gtest_also_run_disabled_tests --gtest_filter='*Thousands*'
TEST(Programs, DISABLED_ThousandsOfThemNeedNoMoreMemoryThanTheCachesHold) {
  const auto context = VLContext::context();
  const auto source = testPicture(8, 8);
  Pixels p(8, 8, ::kVLFormatRGBAf);
  // Shared by the calls below, so a count is a total: the second call makes the programs from 1500
  // to 2749, not 2750 new ones.
  size_t next = 0;
  const auto megabytesAfter = [&](size_t count) {
    for (; next < count; ++next) {
      // The number in the text differs each time, so no kernel equals an earlier one.
      const auto kernel =
          VLColorKernel::kernelWithString(bwFormat("kernel vec4 k(__sample s) { return s * %d.0; }", next));
      EXPECT_EQ(render(context, kernel->applyWithExtent(source->extent(), {source}), p), "");
    }
    // Gives freed heap memory back to the system; otherwise it would still count as resident.
    malloc_trim(0);
    double size = 0, resident = 0;
    // The second number is the resident size in pages; with pages of 4 KiB, 256 of them make a
    // megabyte. The first is read just to get past it.
    std::ifstream("/proc/self/statm") >> size >> resident;
    std::printf("%zu programs: %.1f MB\n", count, resident / 256);
    return resident / 256;
  };
  // The first 1500 programs are meant to fill the caches. The 2500 that follow may then add less
  // than 4 MB together; the result in between is printed but not checked.
  const double full = megabytesAfter(1500);
  megabytesAfter(2750);
  EXPECT_LT(megabytesAfter(4000), full + 4);
}

}  // namespace
}  // namespace VL
