/*
 * Decides whether two repairs belong to one face, and joins what they changed so that one eye
 * isn't repaired alone. For the first, each repair is reduced to a pupil position and an expected
 * distance to the other eye, both in pixels of the given image, which makes the two forms
 * comparable. For the second, a processor looks for a changed pixel in each input and copies both
 * inputs only if each has one. The two steps share no state.
 */
#include "redeye/corrections/pair-of-eyes.h"

#include "Velorin/VLImageProcessorKernel.h"
#include "filters/processor-pixels.h"
#include "redeye/bitmap/processor-bitmap.h"
#include "redeye/hull-engine/stored-repair.h"
#include "redeye/point-engine/engine.h"
#include "redeye/point-engine/stored-repair.h"

namespace VL::RedEye {
namespace {

struct RepairedEye {
  LXPoint pupil;
  double toOther = 0;  // the distance to the face's other eye; 0 when that isn't known
};

std::optional<RepairedEye> eyeOf(const Any& repair, LXSize size) {
  if (const auto hull = HullEngine::checkedRepair(repair)) {
    // Hull coordinates are in pixels of the image in which the repair was found. Each axis is
    // scaled by itself: for a width of 2000 then and 1000 now, x is halved.
    const double x = size.width / hull->imageSize.width, y = size.height / hull->imageSize.height;
    const LXPoint pupil = HullEngine::centroidOf(hull->pupil.hull);
    const LXPoint across = hull->face.eyes[1].point - hull->face.eyes[0].point;
    return RepairedEye{{x * pupil.x, y * pupil.y}, std::hypot(x * across.x, y * across.y)};
  }
  const auto point = PointEngine::checkedRepair(repair);
  // A readable point repair can still be refused for an image of this size, which shows as a null
  // rectangle.
  if (!point || LXRectIsNull(VLRedEyeRepair::supportRectangleWithRepair(repair, size))) return std::nullopt;
  // The point form holds shares of the image, with y from the other edge, and the distance as a
  // share of the diagonal. In an image of 3000 by 4000 the diagonal is 5000, so 0.05 means 250
  // pixels.
  return RepairedEye{{size.width * point->bitmaskX, size.height * (1 - point->bitmaskY)},
                     point->interocularDistance * std::hypot(size.width, size.height)};
}

class BothOrNeitherProcessor final : public VLImageProcessorKernel {
  VL_PROCESSOR(BothOrNeitherProcessor)
  VLFormat formatForInputAtIndex(int, const Ref<BWDictionary>&) const override { return ::kVLFormatRGBAh; }
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return ::kVLFormatRGBAh; }
  // A tile might contain just one of the eyes, and the other would then seem unrepaired.
  bool allowPartialOutputRegion() const override { return false; }
  // Each input is wanted in full for the same reason, whatever region is rendered.
  LXRect roiForInput(int input, const Ref<BWDictionary>& arguments, const LXRect&) const override {
    return as<VLVector>((*as<BWArray>((*arguments)["extents"]))[size_t(input)])->LXRectValue();
  }

  bool processWithInputs(const Inputs& inputs, const Ref<BWDictionary>&, const Ref<VLImageProcessorOutput>& output,
                         Ref<BWError>*) const override {
    clearOutput(*output.get());
    const PixelsInMemory result(*output.get());
    std::vector<vec4> row;
    // Calls f(column, row, color) for what a repair has changed, until that answers true.
    const auto anyChanged = [&](VLImageProcessorInput& input, auto&& f) {
      const LXRect shared = LXRectIntersection(input.region(), output->region());
      const PixelsInMemory pixels(input, shared);
      const auto left = size_t(shared.x - output->region().x), bottom = size_t(shared.y - output->region().y);
      row.resize(pixels.width());
      for (size_t y = 0; y < pixels.height(); y++) {
        pixels.read(0, y, pixels.width(), row.data());
        // An alpha above 0 marks a changed pixel. The positions passed on are those of the output,
        // as an input may cover only part of it.
        for (size_t x = 0; x < pixels.width(); x++)
          if (row[x].w > 0 && f(left + x, bottom + y, row[x])) return true;
      }
      return false;
    };
    const auto isRepaired = [&](const auto& input) {
      return anyChanged(*input.get(), [](size_t, size_t, const vec4&) { return true; });
    };
    // If either input is without a change, the cleared output is the finished result, and this
    // counts as success.
    if (!std::ranges::all_of(inputs, isRepaired)) return true;
    // Where both inputs have changed the same pixel, the second one's colour stays. Answering
    // false keeps the walk going to the last pixel.
    for (const auto& input : inputs)
      anyChanged(*input.get(), [&](size_t x, size_t y, const vec4& color) {
        result.write(x, y, 1, &color);
        return false;
      });
    return true;
  }
};

}  // namespace

bool areOfOneFace(const Any& repair, const Any& other, LXSize imageSize) {
  constexpr double kLeast = 0.75, kMost = 1.25;  // what gazes and given points leave of a distance
  const std::optional<RepairedEye> a = eyeOf(repair, imageSize), b = eyeOf(other, imageSize);
  if (!a || !b) return false;
  const double distance = length(a->pupil - b->pupil);
  // Both repairs must agree with the measured distance. If one expects 100 pixels, anything
  // between 75 and 125 will do. An unknown distance of 0 can't match, since no distance is below
  // 0.
  return std::ranges::all_of(std::array{a->toOther, b->toOther},
                             [&](double toOther) { return distance > kLeast * toOther && distance < kMost * toOther; });
}

Ref<VLImage> bothOrNeither(const Ref<VLImage>& changedPixels, const Ref<VLImage>& others) {
  if (!changedPixels || !others) return nullptr;
  const LXRect first = changedPixels->extent(), second = others->extent();
  return BothOrNeitherProcessor::shared().applyWithExtent(LXRectUnion(first, second), {changedPixels, others},
                                                          {{"extents", BWArray::of(first, second)}});
}

}  // namespace VL::RedEye
