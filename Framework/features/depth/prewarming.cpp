/*
 * Gets the depth blur effect ready before its first real render. A filter is rebuilt from each
 * string, and the context prepares to render its output without drawing it. After that, small
 * morphology filters are really rendered, in a context of their own and whether or not there were
 * strings. A string that fails is logged and doesn't keep the others from being prepared.
 */
#include "Dequel/PixelBuffer.h"
#include "Quarn/Quarn.h"
#include "Velorin/VLContextOptions.h"
#include "Velorin/VLDepthBlurEffect.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "core/log.h"
#include "depth/maps.h"

namespace {

void prepare(VLContext& context, const std::string& text) {
  const auto fail = [](const char* why) { vl_logger_api().log(BWLog::Error, why); };
  const auto filter = prewarmedFilterFromString(text);
  if (!filter) return fail("Unable to create filter from string.\n");
  const auto image = filter->outputImage();
  if (!image) return fail("Unable to create VLImage from filter for prewarming\n");
  const LXRect extent = image->extent();
  const LXSize most = context.outputImageMaximumSize();
  // Images that are infinite, empty or larger than the context can render get no destination. The
  // test also comes before the casts, which need a finite size. The callback may return a null
  // texture, as the destination is just used to prepare.
  const auto destination =
      hasFiniteArea(image) && extent.width <= most.width && extent.height <= most.height
          ? VLRenderDestination::withWidth(static_cast<size_t>(extent.width), static_cast<size_t>(extent.height),
                                           QRNPixelFormatRGBA8Unorm, nullptr, [] { return Ref<QRNTexture>(); })
          : nullptr;
  if (!destination) return fail("Unable to create render destination for prewarming\n");
  Ref<BWError> error;
  if (!context.prepareRender(image, extent, destination, {}, &error))
    vl_logger_api().log(BWLog::Error, "Error asking VL to prepare render = %{public}@", error);
}

// Renders morphological openings of masks with one and with two channels, by a large and by a small window.
void renderMorphology() {
  constexpr size_t kSide = 128;
  const auto context =
      VLContext::contextWithOptions({{kVLContextCacheIntermediates, false}, {kVLContextUseQuarnRenderer, true}});
  uint8_t* bytes = nullptr;
  // One buffer serves both formats. It has room for the larger pixels, 128 * 128 * 4 = 65536
  // bytes; the format with 2 bytes per pixel reads the first half.
  const auto zeroes = BWData::withLength(kSide * kSide * 4, &bytes);
  for (const auto& [format, code, pixelBytes] :
       {std::tuple<VLFormat, uint32_t, size_t>{kVLFormatRGh, '2C0h', 4}, {kVLFormatRh, 'L00h', 2}}) {
    auto image = VLImage::imageWithBitmapData(zeroes, kSide * pixelBytes, {kSide, kSide}, format,
                                              VLContext::defaultWorkingColorSpace());
    // A minimum followed by a maximum of the same window is an opening. The filters are chained,
    // so the window of 3 works on the result of the window of 125, and one render covers all four.
    for (const int window : {125, 3})
      for (const char* name : {"VLMorphologyRectangleMinimum", "VLMorphologyRectangleMaximum"})
        image = image->imageByApplyingFilter(name, {{"inputWidth", window}, {"inputHeight", window}});
    // Starts the render without waiting for it, and drops the result.
    context->startTaskToRender(image, VLRenderDestination::withPixelBuffer(DQPixelBufferCreate(kSide, kSide, code)));
  }
}

}  // namespace

void VLDepthBlurEffect::prewarm(const Ref<VLContext>& given, const std::vector<std::string>& strings) {
  if (VL_SKIP_PREWARMING_SDOF_RENDERING()) return;
  if (!strings.empty()) {
    // The caller's context is used as it is. Otherwise one is made for these strings and released
    // after the loop.
    const auto context = given ? given
                               : VLContext::contextWithOptions({{kVLContextWorkingFormat, kVLFormatRGBAh},
                                                                {kVLContextIntermediateMemoryTarget, 128},
                                                                {kVLContextCacheIntermediates, false},
                                                                {kVLContextUseQuarnRenderer, true}});
    for (const std::string& text : strings) prepare(*context, text);
  }
  renderMorphology();
}
