/*
 * Two processors find the shift that is in focus. The one on the CPU builds a histogram of samples
 * from the focus rectangle and writes the shift at a percentile, the bounds and a focal length as
 * one value, for a later step to apply. The one on the GPU does everything in one compute pass: it
 * finds the bounds, computes the lens and applies it to the shift map. Its functions hand their
 * results on in three small buffers, so their order matters.
 */
#include "depth/blur-map/lens-processors.h"

#include <array>
#include <cmath>

#include "Pixway/Half.h"
#include "Velorin/VLVector.h"
#include "core/log.h"
#include "depth/device-work.h"
#include "depth/tuning/tuning.h"
#include "filters/processor-pixels.h"
#include "filters/processor-rows.h"

namespace {

constexpr float kRelativeFocalLength = 0.836892f;  // relative to the longer side of the photo
constexpr int kLattice = 64;

LXRect rectOf(const Ref<BWDictionary>& arguments, const char* key) {
  return as<VLVector>((*arguments)[key])->LXRectValue();
}

// Has the same layout as the parameters of the compute function "slm_calc".
struct LensParameters {
  float left, top, width, height;
  float zeroShiftPercentile, simulatedFocalLength, aperture, referenceFocalLength, maxFGBlur, maxBlur;
  float relativeFocalLength;
};
static_assert(sizeof(LensParameters) == 44);

}  // namespace

// Reads the single pixel that holds p, without interpolation. p counts from the first pixel in
// memory, and a point outside or a format not listed here gives 0.
float sampleLinearWithOffset(VLImageProcessorInput& input, LXPoint p, int channel) {
  const LXRect& region = input.region();
  // In a region 10 pixels wide 9 is still read, but 9.5 gives 0. As a negated test it also turns
  // NaN away.
  if (!(p.x >= 0 && p.y >= 0 && p.x + 1 <= region.width && p.y + 1 <= region.height)) return 0;
  const void* row = static_cast<const uint8_t*>(input.baseAddress()) + static_cast<size_t>(p.y) * input.bytesPerRow();
  const auto x = static_cast<size_t>(p.x), inFour = 4 * x + static_cast<size_t>(channel);
  const auto byte = [&](size_t i) { return static_cast<float>(static_cast<const uint8_t*>(row)[i]) / 255; };
  const VLFormat format = input.format();
  if (format == kVLFormatRf) return static_cast<const float*>(row)[x];
  if (format == kVLFormatRGBAf) return static_cast<const float*>(row)[inFour];
  if (format == kVLFormatR8) return byte(x);
  if (format == kVLFormatRGBA8) return byte(inFour);
  // Red and blue trade places: channel 0 is at byte 2 and channel 2 at byte 0, while the odd
  // channels, green and alpha, stay.
  if (format == kVLFormatBGRA8) return byte(channel % 2 ? inFour : inFour ^ 2);
  if (format != kVLFormatRGBAh) return 0;
  const float value = PixwayFloatFromHalf(static_cast<const uint16_t*>(row)[inFour]);
  return value == 1 ? 0 : value;  // a half float of exactly 1 stands for a missing value
}

LXRect VLLensModelCalculatorCPU::roiForInput(int input, const Ref<BWDictionary>& arguments, const LXRect&) const {
  // The last row and column of a region can't be sampled, so the region has one more pixel on each side.
  return input == 0 ? LXRectInset(rectOf(arguments, "inputFocusRect"), -1, -1) : LXRect{0, 0, 1, 1};
}

VLFormat VLLensModelCalculatorCPU::formatForInputAtIndex(int input, const Ref<BWDictionary>&) const {
  return input == 0 ? VLFormat{} : kVLFormatRGBAf;
}

bool VLLensModelCalculatorCPU::processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& arguments,
                                                 const Ref<VLImageProcessorOutput>& output, Ref<BWError>*) const {
  if (inputs.size() < 2 || !inputs[0] || !inputs[1]) return false;
  const LXPoint bounds = placeInMemory(*inputs[1], {0, 0, 1, 1});
  const float least = sampleLinearWithOffset(*inputs[1], bounds, 0),
              most = sampleLinearWithOffset(*inputs[1], bounds, 1);
  // The range is a divisor below. The negated comparison also rejects NaN, and a bound of exactly
  // 1 is not accepted.
  if (least == 1 || most == 1 || !(std::abs(most - least) >= 0.001f)) return false;

  const LXRect focus = rectOf(arguments, "inputFocusRect");
  std::array<int, 256> bins{};
  for (int j = 0; j < kLattice; ++j)
    for (int i = 0; i < kLattice; ++i) {
      // The points are the centres of the cells, from 0.5 / 64 to 63.5 / 64 of the rectangle, so
      // none lies on its rim.
      const LXRect point{focus.x + focus.width * (i + 0.5) / kLattice, focus.y + focus.height * (j + 0.5) / kLattice};
      const float shift = sampleLinearWithOffset(*inputs[0], placeInMemory(*inputs[0], point), 0);
      // With bounds of 0 and 0.5 a shift of 0.1 goes to bin 51. A point outside the input is read
      // as 0 and counted like any other shift.
      ++bins[static_cast<size_t>(countOf((shift - least) * 255 / (most - least), 255))];
    }
  std::string counts;
  for (const int count : bins) counts += bwFormat("%d, ", count);
  vl_logger_filter().log(BWLog::Debug, "focus = \n%s", counts);

  const auto tuning = as<BWDictionary>((*arguments)["inputTuningParameters"]);
  const float wanted = std::floor(SDOFSimpleLensModelValue("zeroShiftPercentile", tuning) * kLattice * kLattice);
  size_t taken = 0;
  // Bins are added from the least shift up, and taken ends one past the last one added. A
  // percentile of 0.3 wants floor(1228.8) = 1228 samples; if the first bins hold 1000, 200 and
  // 100, taken is 3, and the shift is 3 / 255 of the range above the least. The limit of 255 keeps
  // it from passing the greatest.
  for (int count = 0; static_cast<float>(count) < wanted && taken < 255;) count += bins[taken++];

  const vec4 result{least, least + (most - least) * static_cast<float>(taken) / 255, kRelativeFocalLength, most};
  const PixelsInMemory pixels(*output);
  for (size_t y = 0; y < pixels.height(); ++y)
    for (size_t x = 0; x < pixels.width(); ++x) pixels.write(x, y, 1, &result);
  return true;
}

LXRect VLLensModelKernelQuarnProcessor::roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect&) const {
  return LXRectIntegral(rectOf(arguments, "focusRect"));
}

bool VLLensModelKernelQuarnProcessor::processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& arguments,
                                                        const Ref<VLImageProcessorOutput>& output,
                                                        Ref<BWError>* error) const {
  if (inputs.empty() || !inputs[0]) return false;
  const auto commands = output->quarnCommandBuffer();
  const auto shifts =
      textureOfRect(*inputs[0], LXRectIntersection(roiForInput(0, arguments, {}), inputs[0]->region()), commands);
  if (!shifts) return false;

  const auto tuning = as<BWDictionary>((*arguments)["inputTuningParameters"]);
  const auto tuned = [&](const char* key) { return SDOFSimpleLensModelValue(key, tuning); };
  const auto given = [&](const char* key, float otherwise) {
    return (*arguments)[key] ? (*arguments)[key]->floatValue() : otherwise;
  };
  // An argument wins over the tuning. The aperture has a third choice, simulatedAperture, for when
  // the tuned aperture isn't positive.
  LensParameters parameters{given("roi_left", tuned("fallbackFocusROI_left")),
                            given("roi_top", tuned("fallbackFocusROI_top")),
                            given("roi_width", tuned("fallbackFocusROI_width")),
                            given("roi_height", tuned("fallbackFocusROI_height")),
                            tuned("zeroShiftPercentile"),
                            tuned("simulatedFocalLength"),
                            given("aperture", tuned("aperture") > 0 ? tuned("aperture") : tuned("simulatedAperture")),
                            6600,
                            tuned("maxFGBlur"),
                            SDOFRenderingValue("maxBlur", tuning),
                            kRelativeFocalLength};
  // Mirrors the rectangle where the top row isn't first: a top of 0.2 with a height of 0.3 becomes
  // 1 - 0.2 - 0.3 = 0.5.
  if (!topRowFirst()) parameters.top = 1 - parameters.top - parameters.height;
  const auto width = static_cast<uint32_t>(countOf(given("width", 2016), kMostReferenceSize)),
             height = static_cast<uint32_t>(countOf(given("height", 1512), kMostReferenceSize));

  const auto device = commands->device();
  const auto running = device->newBufferWithLength(8), bounds = device->newBufferWithLength(16),
             lens = device->newBufferWithLength(16);
  if (!running || !bounds || !lens) return false;
  ComputePass pass(commands, error);
  pass.textures({shifts, output->quarnTexture()}).buffer(running, 0).buffer(bounds, 1);
  pass.function("slm_shiftmap_calcminmax0").cover({1, 1});
  // Rounds up, so that a remainder of fewer than four is still covered: 2016 gives 504, and 2017
  // gives 505.
  dispatchInWholeGroups(pass, "slm_shiftmap_calcminmax1", (width + 3) / 4, (height + 3) / 4);
  pass.function("slm_shiftmap_calcminmax2").cover({1, 1});
  pass.encoder().setThreadgroupMemoryLength(2048, 0);
  pass.function("slm_calc").bytes(parameters, 0).buffer(lens, 2).bytes(tuned("shiftDeadZone"), 3);
  // The lens may take index 0 only after slm_calc is dispatched, because that function has its
  // parameters there; slm_apply then finds the lens in their place.
  pass.groups({1, 1}, {kLattice, 1}).buffer(lens, 0);
  dispatchInWholeGroups(pass, "slm_apply", width, height);
  return pass.end();
}
