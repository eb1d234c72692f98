/*
 * Runs a processor over the whole rectangle of one eye. The rectangle travels as the argument
 * "roi", from which both the region of each input and the bitmaps are derived. Pixel inputs become
 * bitmaps for the subclass to draw from, while centres are read from a single pixel on demand.
 */
#include "redeye/two-image/eye-processor.h"

#include <cmath>

#include "Velorin/VLVector.h"
#include "filters/processor-pixels.h"
#include "redeye/bitmap/processor-bitmap.h"

namespace VL::RedEye {
namespace {

constexpr LXRect kFirstPixel{0, 0, 1, 1};

LXRect eyeRectIn(const BWDictionary& arguments) { return as<VLVector>(arguments["roi"])->LXRectValue(); }

}  // namespace

Ref<VLImage> EyeProcessor::applyToEye(const LXRect& eye, const std::vector<Ref<VLImage>>& inputs,
                                      const Ref<BWDictionary>& given) const {
  const LXRect rect = LXRectIntegral(eye);
  if (LXRectIsInfinite(rect)) return nullptr;
  const Ref<BWDictionary> arguments{{"roi", rect}};
  arguments->addEntriesFrom(*given);
  return applyWithExtent(rect, inputs, arguments);
}

// Turns image coordinates, where y points up, into column and row: in a rectangle at 200, 100 with
// height 40, the centre 215, 110 becomes column 15, row 29. If the pixel can't be read, the result
// stays NaN.
LXPoint EyeProcessor::Eye::center(size_t input, LXPoint offset) const {
  const PixelsInMemory held(*inputs[input].get(), kFirstPixel);
  vec4 p{NAN, NAN, 0, 0};
  if (held) held.read(0, 0, 1, &p);
  return {std::round(p.x) - offset.x - rect.x, rect.height - 1 - (std::round(p.y) - offset.y - rect.y)};
}

// Written as a negated condition so that NaN is refused too. The upper bounds are exclusive, so
// the truncated numbers are valid indices.
std::optional<IPoint> EyeProcessor::Eye::pixelAt(LXPoint p) const {
  if (!(p.x >= 0 && p.x < rect.width && p.y >= 0 && p.y < rect.height)) return std::nullopt;
  return IPoint{int32_t(p.x), int32_t(p.y)};
}

VLFormat EyeProcessor::formatForInputAtIndex(int input, const Ref<BWDictionary>&) const {
  return inputFormats()[size_t(input)];
}

// Ignores the part that a render asks for, since drawing needs the whole eye.
LXRect EyeProcessor::roiForInput(int input, const Ref<BWDictionary>& arguments, const LXRect&) const {
  return formatForInputAtIndex(input, arguments) == kCenterFormat ? kFirstPixel : eyeRectIn(*arguments);
}

bool EyeProcessor::processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& arguments,
                                     const Ref<VLImageProcessorOutput>& output, Ref<BWError>*) const {
  // Cleared first, so that leaving early below still gives zeros.
  clearOutput(*output.get());
  Eye eye{inputs, *arguments, eyeRectIn(*arguments), std::vector<Bitmap>(inputs.size())};
  for (size_t i = 0; i < inputs.size(); i++) {
    if (formatForInputAtIndex(int(i), arguments) == kCenterFormat) continue;
    eye.pixels[i] = bitmapOfInput(*inputs[i].get(), eye.rect);
    if (!eye.pixels[i]) return !inputs[i]->baseAddress();  // an image that misses the eye is no failure
  }
  // The result takes its shape from the first input, which therefore has to be pixels and not a
  // centre.
  const Bitmap& first = eye.pixels[0];
  Bitmap result = initBitmap(first.width, first.height, first.samplesPerPixel);
  if (!result) return false;
  if (draw(eye, result)) writeToOutput(result, eye.rect, *output.get());
  return true;
}

}  // namespace VL::RedEye
