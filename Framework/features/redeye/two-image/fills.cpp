// Two private filters that grow the mask of a pupil from its centre.
#include "filters/filter-kit.h"
#include "redeye/bitmap/rounding.h"
#include "redeye/bitmap/seed-fill.h"
#include "redeye/masks/mask-graph.h"
#include "redeye/masks/mask-planes.h"
#include "redeye/masks/repair-log.h"
#include "redeye/two-image/eye-processor.h"

namespace VL::RedEye {
namespace {

// Holds what both fills share: the order of their two inputs, the reading of the threshold, and
// the choice of the pixel to start from. Each subclass asks seedOf for that pixel and returns
// false without drawing when there is none.
class FillProcessor : public EyeProcessor {
 protected:
  // Indices into the images given to applyToEye, so these, inputFormats and the lists in both
  // filters must keep one order.
  enum { kPlane, kCenter };
  std::vector<VLFormat> inputFormats() const override { return {::kVLFormatR8, kCenterFormat}; }
  static int32_t integer(const Eye& eye, const char* key) { return truncateToInt(eye.arguments[key]->doubleValue()); }
  // A threshold beyond 255 counts as 255. Nothing passes the seed fill then, because no byte is
  // greater.
  static uint8_t thresholdOf(const Eye& eye) { return clampToByte(integer(eye, "kThreshold")); }
  // Returns the pixel at the centre. Nothing if that lies outside the eye, or in the lower left corner, where the
  // centroid of an empty mask lies.
  static std::optional<IPoint> seedOf(const Eye& eye) {
    // An empty optional never equals a point, so it is returned as it is. In an eye 40 pixels high
    // the refused corner is (0, 39), even if a real pupil were centred there.
    const std::optional<IPoint> seed = eye.pixelAt(eye.center(kCenter));
    return seed == IPoint{0, eye.pixels[kPlane].height - 1} ? std::nullopt : seed;
  }
};

class ConvexFillProcessor final : public FillProcessor {
  VL_PROCESSOR(ConvexFillProcessor)

  bool draw(const Eye& eye, Bitmap& result) const override {
    const auto log = [](const auto&... a) {
      logRepair("+[ConvexFillProcessor processWithInputs:arguments:output:error:]", a...);
      return false;
    };
    // Is kept besides the seed, so that the message can show the coordinates when no pixel belongs
    // to them.
    const LXPoint center = eye.center(kCenter);
    const std::optional<IPoint> seed = seedOf(eye);
    if (!seed)
      return log("[abort] Convex fill failed due to invalid centroid: %d, %d", truncateToInt(center.x),
                 truncateToInt(center.y));
    log("Convex fill seeding from (%d,%d)", seed->x, seed->y);

    const size_t area = convexFill(eye.pixels[kPlane], result, thresholdOf(eye), *seed);
    // Both limits are allowed values: with 20 and 400, areas of 20 and 400 pass, 19 and 401 don't.
    // The limits are signed and the area isn't, hence std::cmp_greater and std::cmp_less; a plain
    // comparison would turn a limit of -1 into a huge number.
    const int32_t least = integer(eye, "kAreaThresholdLo"), most = integer(eye, "kAreaThresholdHi");
    // Comes first, because an area of 0 would pass a lower limit of 0.
    if (!area) return log("[abort] Empty seed fill!");
    if (std::cmp_greater(area, most)) return log("[abort] Convex fill reached upper bound: %zu > %d", area, most);
    if (std::cmp_less(area, least)) return log("[abort] Convex fill reached lower bound: %zu < %d", area, least);
    // Comes after the tests, so that the disc doesn't count towards the area.
    radialSplatR8(result, integer(eye, "kSplatArea"), *seed);
    return true;
  }
};

class VLSeedFillProcessor final : public FillProcessor {
  VL_PROCESSOR(VLSeedFillProcessor)

  bool draw(const Eye& eye, Bitmap& result) const override {
    const Bitmap& plane = eye.pixels[kPlane];
    // Strictly above: with a threshold of 127, a pixel of 127 stays out and one of 128 belongs.
    const auto belongs = [&, threshold = thresholdOf(eye)](int32_t x, int32_t y) { return plane.at(x, y) > threshold; };
    const std::optional<IPoint> seed = seedOf(eye);
    if (!seed || !belongs(seed->x, seed->y)) return false;
    // The fill collects its pixels here. They all become 255 in the result, however strong they
    // were in the plane.
    Bitmask mask(plane.width, plane.height);
    seedFill(mask, seed->x, seed->y, belongs);
    mask.forEachSetBit(mask.bounds(), [&](int32_t x, int32_t y) { result.at(x, y) = 255; });
    return true;
  }
};

class VLConvexFill final : public VLFilter {
  VL_FILTER(VLConvexFill, VLFilter,
            .about = "Keeps of a mask the roundish part around a point, if its area is plausible.")
  VL_INPUT(VLImage, inputImage, .about = "The mask, cropped to the eye.");
  VL_INPUT(VLImage, inputCenter, .about = "Holds x in red and y in green.");
  VL_INPUT(BWNumber, inputThreshold, .about = "From 0 to 255.");
  VL_INPUT(VLVector, inputAreaThresholdLoHi, .about = "The least and the largest area, in pixels.");
  VL_INPUT(BWNumber, inputSplat, .about = "The area of a disc that is added around the point.");

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    return ConvexFillProcessor::shared().applyToEye(inputImage->extent(), {inputImage, inputCenter},
                                                    {{"kThreshold", inputThreshold},
                                                     {"kAreaThresholdLo", inputAreaThresholdLoHi->X()},
                                                     {"kAreaThresholdHi", inputAreaThresholdLoHi->Y()},
                                                     {"kSplatArea", inputSplat}});
  }
};

class VLSeedFill final : public VLFilter {
  VL_FILTER(VLSeedFill, VLFilter, .about = "Marks what hangs together with a point and is above a threshold.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputCenter, .about = "Holds x in red and y in green.");
  VL_INPUT(BWNumber, inputThreshold, .about = "From 0 to 255.");
  VL_INPUT(VLVector, inputExtent);
  VL_INPUT(BWNumber, inputSplat,
           .about = "A disc around the point counts too: its diameter, in shorter sides of the extent.");

  Ref<VLImage> output() override {
    const LXRect rect = inputExtent->LXRectValue();
    const float splat = inputSplat->floatValue();
    // The maximum can only raise pixels, so the disc can close a hole at the centre, where the
    // fill would otherwise end at its seed. It is added before the threshold is applied and must
    // pass it too.
    const Ref<VLImage> plane = splat > 0
                                   ? RRmaximumRh(inputImage, RRradialCentroidMask(inputCenter, rect, splat, 1, true))
                                   : Ref<VLImage>(inputImage);
    return VLSeedFillProcessor::shared().applyToEye(rect, {plane, inputCenter}, {{"kThreshold", inputThreshold}});
  }
};

}  // namespace
}  // namespace VL::RedEye
