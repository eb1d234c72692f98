// Processors between passes that the device runs later. Each reader must get finished pixels, in every kind of context.
#include "Velorin/VLImageProcessorKernel.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "core/settings.h"
#include "support/device.h"
#include "support/log-capture.h"
#include "support/software-context.h"

namespace {

using In = const Ref<VLImageProcessorInput>&;
using Out = const Ref<VLImageProcessorOutput>&;
constexpr int kWidth = 300, kHeight = 200;
// For processors that read their inputs as textures and never through baseAddress(), so the pixels
// needn't be brought to the CPU first.
const Ref<BWDictionary> unsynchronized = {{kVLImageProcessorSynchronizeInputs, false}};

Ref<VLImage> processed(const Ref<VLImage>& image, const char* name, const Ref<BWDictionary>& options,
                       VLImage::ProcessorBlock block) {
  return image->imageWithExtent(image->extent(), name, 1, kVLFormatRGBAf, kVLFormatRGBAf, options, nullptr,
                                std::move(block));
}
// Rows are stored from the top while y grows upwards. In a region with y = 0 and a height of 200,
// y = 0 is in row 199 and y = 199 in row 0. The step between rows is bytesPerRow(), which may be
// more than the width needs.
vec4& pixel(const void* base, const VLImageProcessorInOut& p, double x, double y) {
  const LXRect& r = p.region();
  const auto* row = static_cast<const char*>(base) + size_t(r.y + r.height - 1 - y) * p.bytesPerRow();
  return const_cast<vec4*>(reinterpret_cast<const vec4*>(row))[size_t(x - r.x)];
}

// Each step halves the colours and adds its row's number to red, so that steps in the wrong order or upside down show.
vec4 step(vec4 c, double y) { return c * 0.5f + vec4{float(y) / 1024, 0, 0, 0}; }
// Walks the output's region and looks each pixel up in both buffers by its place in the image, as
// the input's region may start elsewhere or be larger. It has to contain the output's region.
void stepOnCPU(In in, Out out) {
  const LXRect r = out->region();
  for (double y = r.y; y < r.y + r.height; y++)
    for (double x = r.x; x < r.x + r.width; x++)
      pixel(out->baseAddress(), *out, x, y) = step(pixel(in->baseAddress(), *in, x, y), y);
}
void stepOnGPU(In in, Out out) {
  // Compiled on the first call and kept for the rest of the process. The reference is never
  // deleted, so nothing is torn down at exit.
  static const auto& pipeline =
      *new Ref(device()->newComputePipelineStateWithFunction(device()
                                                                 ->newLibraryWithSource(R"(
using namespace quarn;
kernel void half_(texture2d<float, access::read> from, texture2d<float, access::write> to, constant int4& place,
                  uint2 p [[thread_position_in_grid]]) {
  to.write(from.read(p + uint2(place.x, place.y)) * 0.5 + float4(float(place.z - int(p.y)) / 1024, 0, 0, 0), p);
})",
                                                                                        {})
                                                                 ->newFunctionWithName("half_")));
  const LXRect from = in->region(), to = out->region();
  // The first two numbers lead from a pixel of the output to the same one in the input, with rows
  // counted from the top edges. If the input ends at y = 200 and the output at 150, that is 50
  // rows. The third is the y of the output's top row: with a height of 200 it is 199, so row 0
  // adds 199/1024 to red and row 199 adds 0, as step() does.
  const int32_t place[] = {int32_t(to.x - from.x), int32_t(LXRectGetMaxY(from) - LXRectGetMaxY(to)),
                           int32_t(LXRectGetMaxY(to)) - 1, 0};
  // The work is only encoded into the output's command buffer and not committed here, so the
  // pixels don't exist yet when this function returns.
  const auto encoder = out->quarnCommandBuffer()->computeCommandEncoder();
  encoder->setComputePipelineState(pipeline);
  encoder->setTexture(in->quarnTexture(), 0);
  encoder->setTexture(out->quarnTexture(), 1);
  encoder->setBytes(place, sizeof place, 0);
  // The grid is given in threads and not in groups, so a width of 300 needn't be a multiple of 32.
  encoder->dispatchThreads({uint64_t(to.width), uint64_t(to.height), 1}, {32, 8, 1});
  encoder->endEncoding();
}
Ref<VLImage> onCPU(const Ref<VLImage>& image) { return processed(image, "cpu", nullptr, stepOnCPU); }
Ref<VLImage> onGPU(const Ref<VLImage>& image) { return processed(image, "gpu", unsynchronized, stepOnGPU); }
// Puts a pass of a program with a result of its own between processors. It halves the colours but
// not alpha, and dim() is the same sum for the expected pixels.
Ref<VLImage> dimmed(const Ref<VLImage>& image) {
  return image->_imageByApplyingColorMatrixRed({0.5, 0, 0}, {0, 0.5, 0}, {0, 0, 0.5}, {})
      ->_imageByRenderingToIntermediate();
}
vec4 dim(vec4 c) { return {c.x / 2, c.y / 2, c.z / 2, c.w}; }

// The first steps are read by processors of both kinds and by a program.
Ref<VLImage> recipe() {
  // The composite reads this three times. The longest branch goes from the device to the CPU, on
  // to the CPU again and back to the device, so each kind of handover occurs.
  const auto shared = dimmed(onGPU(dimmed(VL::testPicture(kWidth, kHeight))));
  return onGPU(shared)
      ->imageByCompositingOverImage(dimmed(onGPU(onCPU(onCPU(onGPU(shared))))))
      ->imageByCompositingOverImage(shared);
}
// Repeats recipe() step by step and has to change along with it. For a test colour with an alpha
// of 1, the shared part has 0.5, one more step gives 0.25 and four more give 0.03125. No layer
// hides the ones below, so a mistake in any of them shows.
vec4 recipeColor(int x, int y) {
  const auto over = [](vec4 a, vec4 b) { return a + b * (1 - a.w); };
  const vec4 shared = dim(step(dim(VL::testColor(x, y)), y));
  return over(over(step(shared, y), dim(step(step(step(step(shared, y), y), y), y))), shared);
}

// Whether intermediates are cached and how much memory they may take must not change a pixel.
const Ref<BWDictionary> kOptions[] = {nullptr,
                                      {{kVLContextCacheIntermediates, false}},
                                      {{kVLContextMemoryLimit, 2}},
                                      {{kVLContextMemoryLimit, 2}, {kVLContextCacheIntermediates, false}}};

TEST(ProcessorOrder, HoldsOnEveryRenderer) {
  const auto image = recipe();
  for (const int software : {0, 1, 2})
    for (const auto& more : kOptions) {
      const auto options = exactOptions(more);
      options->set(kVLContextUseSoftwareRenderer, software);
      SCOPED_TRACE(options->description());
      // Only 1 asks for the context of softwareOrDefault's software case. With 0 and 2 the option
      // alone tells the renderers apart.
      const auto context = softwareOrDefault(software == 1, options);
      // The second round may find intermediates that the first one left in the context, and has to
      // come out the same.
      for (int again = 0; again < 2; again++) expectRendered(context, image, kWidth, kHeight, recipeColor);
    }
}

TEST(ProcessorOrder, HoldsAmongIntermediatesWithoutSurfaces) {
  // The override has to be in place before the context is made and stay until the picture is
  // rendered.
  const VL::SettingOverride setting("VL_PLEXA_INTERMEDIATES", "0");
  expectRendered(VLContext::contextWithOptions(exactOptions()), recipe(), kWidth, kHeight, recipeColor);
}

TEST(ProcessorOrder, HoldsWhileTheQueueIsBusy) {
  const auto image = recipe();
  for (const auto& more : kOptions)
    for (const bool clientCommits : {false, true}) {
      SCOPED_TRACE(more->description() + (clientCommits ? " in a client's command buffer" : ""));
      const auto queue = device()->newCommandQueue();
      const auto context = VLContext::contextWithQRNCommandQueue(queue, exactOptions(more));
      const auto texture = newTexture(kWidth, kHeight);
      const auto commands = clientCommits ? queue->commandBuffer() : nullptr;
      const auto destination = VLRenderDestination::withQRNTexture(texture, commands);
      // Preparation is done before the gate exists, so it is the render itself that meets a busy
      // queue.
      ASSERT_TRUE(context->prepareRender(image, image->extent(), destination, {}));
      Gate gate(queue);
      // This has to come before the render starts. The recipe has steps on the CPU that need
      // pixels from earlier passes, and starting the task may wait for them; with the gate still
      // shut nothing would open it.
      gate.openSoon();
      const auto task = context->startTaskToRender(image, destination);
      commands->commit();
      ASSERT_TRUE(task->waitUntilCompleted());
      expectTexture(texture, recipeColor);
    }
}

// A processor on the CPU can't wait for a command buffer that the application has yet to commit. One on the device runs
// as a part of it.
TEST(ProcessorOrder, NothingIsReadBeforeItsCommandBufferFillsIt) {
  const auto queue = device()->newCommandQueue();
  const auto context = VLContext::contextWithQRNCommandQueue(queue, exactOptions());
  const auto first = newTexture(64, 48), second = newTexture(64, 48);
  // Nothing has been drawn into the texture yet. What a reader of this image sees depends on when
  // the render into `first` runs.
  const auto made = VLImage::imageWithQRNTexture(first);
  const auto taskFor = [&](const Ref<VLImage>& image, const Ref<QRNTexture>& to,
                           const Ref<QRNCommandBuffer>& commands) {
    return context->startTaskToRender(image, VLRenderDestination::withQRNTexture(to, commands));
  };
  // `sameBuffer` tells whether the texture is filled and read in one command buffer, and `works`
  // whether the reader is expected to succeed.
  struct Way {
    Ref<VLImage> image;
    bool sameBuffer, works;
  };
  // In a shared buffer the step on the device works, while one on the CPU fails, whether it reads
  // the texture directly or through a pass. With a buffer of its own for the filling, the same
  // step on the CPU works.
  for (const auto& [image, sameBuffer, works] :
       {Way{onGPU(made), true, true}, Way{onCPU(made), true, false}, Way{onCPU(dimmed(made)), true, false},
        Way{onCPU(made), false, true}}) {
    SCOPED_TRACE(testing::Message() << image->description() << sameBuffer);
    auto commands = queue->commandBuffer();
    const auto before = taskFor(VL::testPicture(), first, commands);
    if (!sameBuffer) {
      // Once this buffer is committed, a processor on the CPU can wait for it. The reader then
      // goes into a fresh one.
      commands->commit();
      commands = queue->commandBuffer();
    }
    const LogCapture log;
    const auto task = taskFor(image, second, commands);
    // Committed even when the reader was refused, because the render into `first` is in this
    // buffer too and must still complete.
    commands->commit();
    EXPECT_TRUE(before->waitUntilCompleted());
    Ref<BWError> error;
    // A refusal may show as a missing task or as a task that fails, and both count as not working.
    EXPECT_EQ(task && task->waitUntilCompleted(&error), works);
    if (!works) EXPECT_TRUE(log.has("commit it first")) << log.text();
    // Both ways that work consist of a single step, so one expected colour serves for them.
    if (works) expectTexture(second, [](int x, int y) { return step(VL::testColor(x, y), y); });
  }
}

TEST(ProcessorOrder, ProcessorsMayRenderThemselves) {
  const auto rendering = [](In in, Out out) {
    // The context for use inside a processor is another one than the context that runs it, but has
    // the same queue. Its work can therefore go into the output's command buffer.
    const auto inner = out->quarnContext();
    ASSERT_TRUE(inner);
    EXPECT_NE(inner->identifier(), out->contextID());
    EXPECT_EQ(inner->internalCommandQueue(), out->quarnCommandBuffer()->commandQueue());
    const auto image = dimmed(dimmed(VLImage::imageWithQRNTexture(in->quarnTexture())));
    // Encoded into the buffer that the outer render uses and not committed here, which keeps it in
    // order with the passes before and after.
    inner->render(image, out->quarnTexture(), out->quarnCommandBuffer(), image->extent(), nullptr);
  };
  const auto image = onCPU(processed(dimmed(VL::testPicture()), "rendering", unsynchronized, rendering));
  // One dim comes before the processor and two are inside it, so colours are at an eighth when the
  // step on the CPU halves them again. Alpha is halved just once, by that step.
  const auto expected = [](int x, int y) { return step(dim(dim(dim(VL::testColor(x, y)))), y); };
  expectRendered(VLContext::contextWithOptions(exactOptions()), image, 64, 48, expected);
  expectRendered(VLContext::contextWithOptions(exactOptions({{kVLContextUseSoftwareRenderer, 2}})), image, 64, 48,
                 expected);
}

// Copies its input strip by strip.
class Strips final : public VLImageProcessorKernel {
  VL_PROCESSOR(Strips)
  static constexpr double kStrip = 16;
  bool synchronizeInputs() const override { return false; }
  // For a height of 48 the strips start at 0, 16 and 32. Each has the full 16 rows, so the height
  // of the region has to be a multiple of 16 or the last strip would reach beyond it.
  std::vector<LXRect> roiTileArrayForInput(int, const Ref<BWDictionary>&, const LXRect& r) const override {
    std::vector<LXRect> strips;
    for (double y = r.y; y < r.y + r.height; y += kStrip) strips.push_back({r.x, y, r.width, kStrip});
    return strips;
  }
  // Runs once for each strip, and each run fills its own part of the same output.
  bool processWithInputs(const Inputs& inputs, const Ref<BWDictionary>&, Out out, Ref<BWError>*) const override {
    const LXRect from = inputs[0]->region();
    // The region must be the strip itself and not the whole input, because the copy below starts
    // at the texture's origin. Strip 1 has to begin at y = 16.
    EXPECT_EQ(from, (LXRect{0, kStrip * double(inputs[0]->roiTileIndex()), 64, kStrip}));
    EXPECT_EQ(inputs[0]->roiTileCount(), 3u);
    const auto blit = out->quarnCommandBuffer()->blitCommandEncoder();
    // Texture rows count from the top: the strip from y = 0 to 16 goes to row 32, and the one from
    // 32 to 48 to row 0.
    blit->copyFromTexture(inputs[0]->quarnTexture(), 0, {}, {64, uint64_t(kStrip), 1}, out->quarnTexture(), 0,
                          {0, uint64_t(48 - LXRectGetMaxY(from)), 0});
    blit->endEncoding();
    return true;
  }
};

TEST(ProcessorOrder, TilesOfInputsAreCutOutOnceTheyAreRendered) {
  // The second reader makes the input larger than any strip.
  const auto input = dimmed(VL::testPicture());
  const auto image = Strips::shared().applyWithExtent(input->extent(), {input})->imageByCompositingOverImage(input);
  // The copy lies over its own source, so the result is c + c * (1 - a) = c * (2 - a). dim()
  // leaves alpha alone, so the test colour's alpha can be used.
  const auto expected = [](int x, int y) { return dim(VL::testColor(x, y)) * (2 - VL::testColor(x, y).w); };
  for (const bool software : {false, true})
    expectRendered(softwareOrDefault(software, exactOptions()), image, 64, 48, expected);
  const auto context = VLContext::contextWithOptions(exactOptions());
  // The same picture once more in a command buffer that the test commits itself, after render()
  // has returned.
  const auto commands = context->internalCommandQueue()->commandBuffer();
  const auto texture = newTexture(64, 48);
  context->render(image, texture, commands, image->extent(), nullptr);
  commands->commit();
  commands->waitUntilCompleted();
  expectTexture(texture, expected);
}

// Intermediates for processors have the opposite row order.
TEST(ProcessorOrder, IntermediatesOfProgramsAreNotPassedToProcessors) {
  const auto context = VLContext::contextWithOptions(exactOptions());
  // The function gets rows from the top: row 0 has a green of 63/64 and is y = 63 in the image.
  // Green is therefore y/64, and an upside-down read gives (63 - y)/64 instead.
  const auto source = floatPixels(64, 64, [](size_t x, size_t y) { return RGBA{0, (63. - y) / 64, 0, 1}; }).image();
  const auto kept = dimmed(source);
  const auto color = [](int, int y) { return dim(vec4{0, float(y) / 64, 0, 1}); };
  // The order of the two renders matters. A program reads `kept` first, so the context may still
  // hold that intermediate when the processor asks for the same image.
  expectRendered(context, dimmed(kept), 64, 64, [&](int x, int y) { return dim(color(x, y)); });
  expectRendered(context, onCPU(kept), 64, 64, [&](int x, int y) { return step(color(x, y), y); });
}

TEST(ProcessorOrder, BlocksWithoutDigestsAreNeverTheSame) {
  const auto source = VL::testPicture();
  // Both images have an empty name, a digest of 0, and the same extent and formats. Only the
  // captured colour differs, which the framework can't see. Taken for one another, they would give
  // one colour over itself and not half red over green.
  const auto filling = [&](vec4 color) {
    return source->imageWithExtent({0, 0, 1, 1}, "", 0, kVLFormatRGBAf, kVLFormatRGBAf, nullptr, nullptr,
                                   [=](In, Out out) { pixel(out->baseAddress(), *out, 0, 0) = color; });
  };
  const auto image = filling({0.5, 0, 0, 0.5})->imageByCompositingOverImage(filling({0, 1, 0, 1}));
  expectRendered(VLContext::contextWithOptions(exactOptions()), image, 1, 1,
                 [](int, int) { return vec4{0.5, 0.5, 0, 1}; });
}

TEST(ProcessorOrder, FailedResultsAreNotCached) {
  for (const bool software : {false, true}) {
    const auto context = softwareOrDefault(software, exactOptions());
    // The block holds this variable by reference, so the image may only be rendered within this
    // turn of the loop. Name and digest stay the same when the value changes, so a kept result of
    // the failed run would be found again.
    bool fails = true;
    const auto source = floatPixels(8, 8, [](size_t, size_t) { return RGBA{1, 1, 1, 1}; }).image();
    // The two passes behind the processor have intermediates of their own, which must not outlive
    // the failure either.
    const auto image = dimmed(dimmed(processed(source, "moody", nullptr, [&](In in, Out out) {
      Ref<BWError> error;
      if (fails) BWError::set(&error, "test", 7, "not now");
      fails ? out->setError(error) : stepOnCPU(in, out);
    })));
    Pixels p(8, 8, kVLFormatRGBAf);
    const auto destination = VLRenderDestination::withBitmapData(p.bytes.data(), 8, 8, p.rowBytes, p.format);
    Ref<BWError> error;
    EXPECT_FALSE(context->startTaskToRender(image, destination)->waitUntilCompleted(&error));
    // The processor's own error arrives inside the task's error, as the underlying one.
    EXPECT_EQ(as<BWError>((*error->userInfo())[kBWUnderlyingErrorKey])->code(), 7);
    fails = false;
    // Same context and same image, now with success. At y = 0 the step gives 0.5 and the two dims
    // leave 0.125, while alpha stays at 0.5.
    expectRendered(context, image, 8, 8, [](int, int y) { return dim(dim(step({1, 1, 1, 1}, y))); });
  }
}

TEST(ProcessorBlock, RefusesWhatItCannotRun) {
  const auto image = VL::testPicture();
  const auto made = [&](LXRect extent, VLFormat in, VLFormat out, VLImage::ProcessorBlock block = stepOnCPU) {
    return image->imageWithExtent(extent, "", 0, in, out, nullptr, nullptr, block);
  };
  LogCapture log;
  EXPECT_TRUE(made({0, 0, 4, 4}, kVLFormatAllowSRGB, 0));
  EXPECT_TRUE(made({0, 0, 4, 4}, kVLFormatYCC420f, kVLFormatAllowSRGB));
  // An empty extent is dealt with before the block is looked at, so even a missing block gives the
  // empty image and no refusal.
  EXPECT_EQ(made({}, 0, 0, nullptr), VLImage::emptyImage());
  EXPECT_FALSE(made({0, 0, 4, 4}, 0, 0, nullptr));
  EXPECT_FALSE(made({0, 0, 4, 4}, kVLFormatRGBA8, 0));
  // This format is accepted for the input above but not for the output.
  EXPECT_FALSE(made({0, 0, 4, 4}, 0, kVLFormatYCC420f));
  for (const char* text : {"processor block must be provided.", "inputFormat must be 0", "outputFormat must be 0"})
    EXPECT_TRUE(log.has(text)) << text;
}

}  // namespace
