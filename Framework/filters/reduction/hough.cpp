// The Hough transform: straight lines of an image become bright pixels in a table of all lines. Its x axis is the
// distance from the region's corner, its y axis the angle.
#include <cmath>

#include "Quarn/Quarn.h"
#include "core/log.h"
#include "filters/bank-processor.h"
#include "filters/processor-pixels.h"
#include "filters/processor-rows.h"
#include "filters/reduction/area-histogram.h"
#include "filters/reduction/hough.vlkl.h"

namespace {

// A distance is a byte and can't exceed the 256 columns. An angle is a byte too, but there are
// only 180 rows, so angles need a limit when they are used as an index.
constexpr uint32_t kDistances = 256, kAngles = 180;
constexpr LXRect kTable{0, 0, kDistances, kAngles};

// The votes of the largest region still fit into 32 bits.
void countInMemory(VLImageProcessorInput& input, const LXRect& area, VLImageProcessorOutput& output) {
  // Mirrors a pixel of kVLFormatBGRA8 in memory: blue is the weight, green the angle and red the
  // distance. The order of the fields must follow that format.
  struct Vote {
    uint8_t weight, angle, distance, unused;
  };
  const PixelsInMemory votes(input, area);
  // Each band counts in a table of its own, so bands share no counters; the tables are added up
  // below.
  const auto bands = resultsOfBands(votes.height(), [&](size_t first, size_t end) {
    std::vector<uint32_t> counters(kDistances * kAngles);
    // A vote of angle 2 and distance 10 goes to counter 2 * 256 + 10 = 522. Angles above 179 count
    // in the last row, and pixels without weight are skipped.
    for (size_t y = first; y < end; ++y)
      for (const Vote& vote : std::span(votes.row<const Vote>(y), votes.width()))
        if (vote.weight)
          counters[std::min<uint32_t>(vote.angle, kAngles - 1) * kDistances + vote.distance] += vote.weight;
    return counters;
  });
  auto* table = static_cast<uint8_t*>(output.baseAddress());
  if (!table) return;
  for (size_t angle = 0; angle < kAngles; ++angle) {
    uint32_t sums[kDistances] = {};
    for (const auto& band : bands)
      for (size_t x = 0; x < kDistances; ++x) sums[x] += band[angle * kDistances + x];
    // Rows are written in reverse: angle 179 is the first in memory and angle 0 the last.
    auto* row = reinterpret_cast<float*>(table + (kAngles - 1 - angle) * output.bytesPerRow());
    // Weights are bytes, so dividing by 255 makes a full vote count as 1.
    for (size_t x = 0; x < kDistances; ++x) row[x] = static_cast<float>(sums[x]) / 255;
  }
}

// Does the work of countInMemory with two compute passes on one command buffer. The first fills
// the counters and the second reads them, so their order matters.
void countOnDevice(VLImageProcessorInput& input, const LXRect&, VLImageProcessorOutput& output) {
  const Ref<QRNCommandBuffer> commands = output.quarnCommandBuffer();
  const auto counters = commands->device()->newBufferWithLength(kDistances * kAngles * sizeof(uint32_t));
  const auto run = [&](const char* function, const Ref<QRNTexture>& texture) {
    const auto encoder = commands->computeCommandEncoder();
    encoder->setComputePipelineState(pipelineOfFunction(function));
    encoder->setBuffer(counters, 0, 0);
    encoder->setBytes(&kDistances, sizeof kDistances, 1);
    encoder->setBytes(&kAngles, sizeof kAngles, 2);
    encoder->setTexture(texture, 0);
    // One thread runs for each pixel of the texture: for each vote in the first pass, and for each
    // cell of the table in the second.
    encoder->dispatchThreads({texture->width(), texture->height(), 1}, {256, 4, 1});
    encoder->endEncoding();
  };
  run("computeHoughHistogram", input.quarnTexture());
  run("convertHoughHistogram", output.quarnTexture());
}

Ref<VLImage> counted(const Ref<VLImage>& votes, const char* name, bool onDevice) {
  const LXRect area = votes->extent();
  // Packs the size of the area into one number, the width in the upper 32 bits and the height in
  // the lower. Neither exceeds 4096, so they can't overlap, and areas of different sizes get
  // different digests.
  const uint64_t digest = static_cast<uint64_t>(area.width) << 32 | static_cast<uint64_t>(area.height);
  // Any cell may get votes from anywhere, so the whole area is requested whatever part is wanted,
  // and partial output is ruled out. Only the version in memory needs its inputs synchronized.
  const auto table = votes->imageWithExtent(
      kTable, name, digest, kVLFormatBGRA8, kVLFormatRf,
      {{kVLImageProcessorSynchronizeInputs, !onDevice}, {kVLImageProcessorAllowPartialOutputRegion, false}},
      [=](int, const LXRect&) { return area; },
      [=](const Ref<VLImageProcessorInput>& input, const Ref<VLImageProcessorOutput>& output) {
        (onDevice ? countOnDevice : countInMemory)(*input, area, *output);
      });
  return withTopRowFirst(table, kTable);
}

// Edges are found first, then a kernel turns each pixel into one vote for a line, and counted()
// adds up the votes. It is set up for both the device and memory, and the two ways must give the
// same table.
class VLAreaHoughTransform final : public VLFilter {
  VL_FILTER(
      VLAreaHoughTransform, VLFilter, "18", "15.0", {Reduction, Video, StillImage, BuiltIn, TavrinPrivate},
      "Answers how much of the edges in a rectangle lies on each straight line: in a column for each 256th of the "
      "rectangle's diagonal that the line is away from its lower left corner, and a row, from the bottom, for each "
      "degree of the line's normal. Blur hard edges first.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputExtent);
  VL_INPUT(BWNumber, inputGradientMin, .type = Scalar, .def = 0.1, .min = 0, .sliderMin = 0, .sliderMax = 1,
           .about = "Weaker edges don't count.");
  VL_INPUT(BWNumber, inputGradientMax, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0, .sliderMax = 1,
           .about = "Edges of this strength count in full.");

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    const LXRect area = netExtent(inputImage, inputExtent);
    constexpr double kMostSize = 4096;
    // This limit keeps the counters from overflowing: 4096 * 4096 votes of 255 make 4278190080,
    // just below 2 to the power of 32.
    if (std::max(area.width, area.height) > kMostSize)
      return vl_logger_filter().log(BWLog::Error, "VLAreaHoughTransform area width or height is greater than 4096."),
             nullptr;
    if (LXRectIsEmpty(area)) return VLImage::imageWithColor(VLColor::clearColor())->imageByCroppingToRect(kTable);

    const LXRect all{0, 0, area.width, area.height};
    // The area's lower left corner moves to the origin, because distances are measured from there.
    const auto gradients = inputImage->imageBySettingProperties(make<BWDictionary>())
                               ->imageByApplyingTransform({1, 0, 0, 1, -area.x, -area.y})
                               ->imageByCroppingToRect(all)
                               ->imageByApplyingFilter("VLGaborGradients");
    if (gradients->extent() != all) return nullptr;
    const double low = std::max(0.f, inputGradientMin->floatValue());
    // The upper bound stays above the lower one even if the inputs are swapped: 0.5 and 0.2 become
    // 0.5 and 0.50001, which is nearly a hard threshold.
    const double high = std::max<double>(low + 0.00001, inputGradientMax->floatValue());
    // The diagonal sets the scale of the distances: for 300 x 400 pixels it is 500, so a column is
    // 500 / 256, or about 2 pixels, wide.
    const auto votes =
        kernelImage(VL::_prepHoughTransform, all, {gradients, std::hypot(all.width, all.height), low, high});
    // Without alpha, a single channel can't be transparent outside the extent: it is clamped and cropped.
    return VLImage::imageForRenderingWithQuarn(counted(votes, "VLAreaHoughTransformQuarn", true),
                                               counted(votes, "VLAreaHoughTransform", false))
        ->imageByClampingToExtent()
        ->imageByCroppingToRect(kTable);
  }
};

}  // namespace
