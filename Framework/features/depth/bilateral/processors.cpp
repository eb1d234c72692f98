/*
 * Runs the bilateral solver as a processor, on the CPU or on the device. The shared base class
 * checks the inputs, builds the grid from the reference and hands both to the subclass's solve().
 * The CPU way turns half floats into rows of floats without gaps, solves, and writes halves back;
 * the GPU way encodes commands on textures. All of them use the rectangle of the output's region,
 * so that pixel i of each list is pixel i of the grid.
 */
#include "depth/bilateral/processors.h"

#include <climits>
#include <cmath>

#include "Pixway/Half.h"
#include "Velorin/VLVector.h"
#include "core/log.h"
#include "depth/device-work.h"
#include "depth/tuning/tuning.h"
#include "filters/processor-pixels.h"

namespace {

// The order in which the filter lists its images. Only the first has four bytes a pixel; the other
// two are half floats.
enum Input : size_t { kReference, kConfidence, kDisparity };

// Calls f(0) … f(count - 1) on all cores. Each core gets long runs of indices, and so touches memory pages of its own.
template <class F>
void inBands(size_t count, const F& f) {
  constexpr size_t kBands = 16;
  onAllCores(kBands, [&](size_t band) {
    // Neighbouring bands compute the same bound, so no index is left out or done twice. With a
    // count of 100, band 0 does 0 to 5 and band 3 does 18 to 24. With fewer than 16 indices, some
    // bands are empty.
    for (size_t i = band * count / kBands, end = (band + 1) * count / kBands; i < end; ++i) f(i);
  });
}

// Returns the first pixel of a rectangle in memory. The bilateral grid is built from rows in the order of memory, so
// that it also fits the textures.
const uint8_t* firstPixel(VLImageProcessorInput& input, const LXRect& rect, size_t bytesPerPixel) {
  const LXPoint place = placeInMemory(input, rect);
  return static_cast<const uint8_t*>(input.baseAddress()) + static_cast<size_t>(place.y) * input.bytesPerRow() +
         static_cast<size_t>(place.x) * bytesPerPixel;
}

PerPixel<float> floatsOf(VLImageProcessorInput& input, const LXRect& rect) {
  const auto width = static_cast<size_t>(rect.width), height = static_cast<size_t>(rect.height);
  const uint8_t* first = firstPixel(input, rect, sizeof(uint16_t));
  const size_t step = input.bytesPerRow();
  // A const PerPixel is a const span: its elements can still be written, here by several cores,
  // each to rows of its own.
  const PerPixel<float> values(width * height);
  inBands(height, [&](size_t y) {
    PixwayFloatsFromHalves(reinterpret_cast<const uint16_t*>(first + y * step), &values[y * width], width);
  });
  return values;
}

bool write(std::span<const float> values, VLImageProcessorOutput& output) {
  const auto width = static_cast<size_t>(output.region().width);
  auto* first = static_cast<uint8_t*>(output.baseAddress());
  if (!first) return false;
  const size_t step = output.bytesPerRow();
  // The number of rows follows from the values, so the width must not be 0. processWithInputs()
  // sees to that by refusing an empty region.
  inBands(values.size() / width, [&](size_t y) {
    PixwayHalvesFromFloats(&values[y * width], reinterpret_cast<uint16_t*>(first + y * step), width);
  });
  return true;
}

}  // namespace

// Any pixel of the solution can depend on the whole image, so each input is asked for in full,
// whatever part of the output is wanted.
LXRect FBSProcessor::roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect&) const {
  return LXRectIntegral(as<VLVector>((*arguments)["fullROI"])->LXRectValue());
}

bool FBSProcessor::processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& arguments,
                                     const Ref<VLImageProcessorOutput>& output, Ref<BWError>* error) const {
  const LXRect& all = output->region();
  // An input has to cover the whole output region, or the rows read from firstPixel() on would
  // leave its memory.
  const auto isThere = [&](const Ref<VLImageProcessorInput>& input) {
    return input && LXRectContainsRect(input->region(), all) && input->baseAddress();
  };
  if (inputs.size() != 3 || LXRectIsEmpty(all) || !std::ranges::all_of(inputs, isThere)) return false;

  const auto count = [&](const char* key, int most) { return countOf((*arguments)[key]->doubleValue(), most); };
  // At least 1, because the grid divides by the size of its cells.
  const auto size = [&](const char* key) { return static_cast<uint32_t>(std::max(count(key, INT_MAX), 1)); };
  const VLBilateralGridHash::Reference reference{firstPixel(*inputs[kReference], all, 4),
                                                 inputs[kReference]->bytesPerRow()};
  VLBilateralGridHash grid(static_cast<size_t>(all.width), static_cast<size_t>(all.height),
                           size("inputMaxNumVertices"));
  if (!grid.createWithReference(reference, {size("inputSigmaS"), size("inputSigmaRLuma"), size("inputSigmaRChroma")})) {
    vl_logger_performance().log(
        BWLog::Info,
        "%{public}s Returning disparity image; unable to create 3D bilateral grid hash. Please report this.", __func__);
    return write(floatsOf(*inputs[kDisparity], all), *output);
  }
  const BilateralSolver settings{(*arguments)["inputLambda"]->floatValue(),
                                 count("inputMaxNumIterations", kMostRounds)};
  // The problem refers to the local grid and to the inputs' memory, so solve() must be done with
  // both when it returns.
  return solve({grid, reference, settings, inputs, *output}, error);
}

bool FBSProcessorCPU::solve(const Problem& p, Ref<BWError>*) const {
  const auto disparity = floatsOf(*p.inputs[kDisparity], p.output.region()),
             confidence = floatsOf(*p.inputs[kConfidence], p.output.region());
  // Holes of stereo maps are often infinite, and one would spread over the whole solution. They are filled instead.
  inBands(disparity.size(), [&](size_t i) {
    // A confidence of 0 takes the pixel out of the sums for its vertex. The disparity has to be 0
    // too, since 0 times infinity is not a number.
    if (!std::isfinite(disparity[i]) || !std::isfinite(confidence[i])) disparity[i] = confidence[i] = 0;
  });
  return write(VLBilateralSolverCPU{p.settings}.solve(p.grid, p.reference, disparity, confidence), p.output);
}

bool FBSProcessorGPU::solve(const Problem& p, Ref<BWError>* error) const {
  const auto commands = p.output.quarnCommandBuffer();
  const auto texture = [&](Input i) { return textureOfRect(*p.inputs[i], p.output.region(), commands); };
  // The members of Textures come in another order than the inputs: here the disparity precedes the
  // confidence.
  const VLBilateralSolverGPU::Textures textures{texture(kReference), texture(kDisparity), texture(kConfidence),
                                                p.output.quarnTexture()};
  return textures.reference && textures.disparity && textures.confidence &&
         VLBilateralSolverGPU{p.settings}.encodeSolve(commands, p.grid, textures, error);
}
