/*
 * Replays one recorded repair on an image and gives back just the pixels that differ. The
 * dictionary's form picks the engine; the engine names the rectangle it needs, and the image is
 * moved to the origin, put into the encoding chosen for that engine and cropped to that rectangle.
 * A processor then lets the engine work on a copy of the pixels and writes the places where copy
 * and original disagree. Finally the result is converted back and shifted to where the image was.
 * The filter wraps the same path for a single repair.
 */
#include "redeye/corrections/correction.h"

#include <cstring>

#include "Velorin/VLImageProcessorKernel.h"
#include "Velorin/kernel/processor-arguments.h"
#include "core/timer.h"
#include "filters/filter-kit.h"
#include "filters/processor-pixels.h"
#include "redeye/bitmap/complaint.h"
#include "redeye/bitmap/processor-bitmap.h"
#include "redeye/hull-engine/engine.h"
#include "redeye/point-engine/engine.h"

namespace VL::RedEye {
namespace {

// The processor gets a copy of the repair, as the caller may change the dictionary before the image is rendered. No
// engine reads anything deeper than a hull's points.
Ref<BWObject> deepCopy(const Ref<BWObject>& object, int depth = 5) {
  // Containers at the depth limit come out empty, which bounds the recursion however deeply a
  // dictionary is nested. A hull's points fit: the repair is copied at 5, "convexHull" at 4,
  // "hullBody" at 3, a point at 2, and its numbers are reached at 1.
  if (const auto dictionary = as<BWDictionary>(object)) {
    const auto copy = make<BWDictionary>();
    if (depth > 0)
      for (const auto& [key, value] : *dictionary) copy->set(key, deepCopy(value, depth - 1));
    return copy;
  }
  if (const auto array = as<BWArray>(object)) {
    const auto copy = make<BWArray>();
    if (depth > 0)
      for (const auto& value : *array) copy->push_back(deepCopy(value, depth - 1));
    return copy;
  }
  // Numbers, texts and other leaves are shared with the original, not copied.
  return object;
}

// Replays a repair on an image whose corner is at the origin. The constructor reads the processor's arguments.
struct Replay {
  Ref<BWDictionary> repair;
  std::string cameraModel;
  LXRect picture, support;

  // The keys must match those that repairedPixels puts into the arguments. A camera model is
  // present even if the caller had none, as "undefined" stands in for it.
  explicit Replay(const BWDictionary& arguments)
      : repair(as<BWDictionary>(arguments["repair"])),
        cameraModel(arguments["cameraModel"]->description()),
        picture(as<VLVector>(arguments["imageExtent"])->LXRectValue()),
        support(as<VLVector>(arguments["support"])->LXRectValue()) {}

  bool isHull() const { return formOfRepair(repair) == RepairForm::Hull; }
  int engineVersion() const { return isHull() ? 3 : 1; }

  // The pixels are those of the support rectangle, as BGRA bytes.
  void run(Bitmap& pixels) const {
    if (isHull()) {
      // The buffer holds the support rectangle alone, so the engine is told the size of the whole
      // picture separately.
      VLRedEyeRepair3 engine(pixels.baseAddress, support, pixels.rowBytes,
                             {{"imageExtent", BWArray::of(0, 0, picture.width, picture.height)}});
      engine.executeRepair(repair);
      return engine.repairExternalBuffer();
    }
    // The point engine gets its pixels with red first. They are swapped back afterwards, as
    // writeChanges compares them byte by byte with the BGRA original; without the second swap
    // nearly every coloured pixel would count as changed.
    swapRedAndBlue(pixels);
    VLRedEyeRepair engine(pixels.baseAddress, support, {picture.width, picture.height}, pixels.rowBytes, cameraModel);
    engine.executeRepair(repair);
    engine.repairExternalBuffer();
    swapRedAndBlue(pixels);
  }
};

// Writes the changed pixels. Those that aren't opaque are skipped: composited over the image, their alpha would count
// twice. An alpha of 250 or more counts as opaque, because some programs write that into photos.
void writeChanges(const Bitmap& before, const Bitmap& after, const Replay& replay, VLImageProcessorOutput& output) {
  const LXRect &rect = replay.support, &region = output.region(), shared = LXRectIntersection(rect, region);
  const PixelsInMemory pixels(output);
  if (!pixels || LXRectIsEmpty(shared)) return;
  constexpr uint8_t kOpaque = 250;
  // Bitmap rows run from the top, output rows from the bottom. With a rectangle from y = 10 to 30
  // and a shared region that starts at y = 12, the bottom row is 30 - 1 - 12 = 17, and the loop
  // goes up from there.
  const auto firstColumn = int32_t(shared.x - rect.x), bottomRow = int32_t(LXRectGetMaxY(rect) - 1 - shared.y);
  const auto left = size_t(shared.x - region.x), bottom = size_t(shared.y - region.y);
  for (int32_t y = 0; y < int32_t(shared.height); y++) {
    const uint8_t *was = before.pixel(firstColumn, bottomRow - y), *is = after.pixel(firstColumn, bottomRow - y);
    for (size_t x = 0; x < size_t(shared.width); x++, was += 4, is += 4) {
      // Only the three colour bytes are compared, so a change of alpha alone isn't written.
      if (was[3] < kOpaque || !std::memcmp(was, is, 3)) continue;
      // Dividing by the original alpha instead of 255 makes up for the alpha of 1 that is written:
      // 125 beside an alpha of 250 becomes 0.5. The indices 2, 1, 0 turn BGRA into RGB.
      const auto changed = [&](int i) { return float(is[i]) / float(was[3]); };
      const vec4 color{changed(2), changed(1), changed(0), 1};
      pixels.write(left + x, bottom + size_t(y), 1, &color);
    }
  }
}

class RedEyeCorrectionProcessor final : public VLImageProcessorKernel {
  VL_PROCESSOR(RedEyeCorrectionProcessor)
  VLFormat formatForInputAtIndex(int, const Ref<BWDictionary>&) const override { return ::kVLFormatBGRA8; }
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return ::kVLFormatRGBAh; }
  bool allowPartialOutputRegion() const override { return false; }  // otherwise the engine would run for each tile
  // The engine needs its whole support rectangle, whichever region is asked for.
  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect&) const override {
    return Replay(*arguments).support;
  }
  std::string logDescription(const Ref<BWDictionary>& arguments) const override {
    return "VLRedEyeCorrections " + std::to_string(digestOfArguments(arguments));
  }

  bool processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& arguments,
                         const Ref<VLImageProcessorOutput>& output, Ref<BWError>*) const override {
    const Replay replay(*arguments);
    const SignpostTimer timer(vl_signpost_log_render(), output->contextID(), 0, "VLRedEyeCorrection_processor", 33,
                              "version %d", replay.engineVersion());
    // Has to come before writeChanges, which skips unchanged pixels and relies on their being
    // transparent already.
    clearOutput(*output.get());
    const Bitmap before = bitmapOfInput(*inputs[0].get(), replay.support);
    // The engine writes into its buffer, so the original is kept apart for the comparison. If the
    // copy can't be made, the processor reports failure.
    Bitmap after = copyOfBitmap(before);
    if (!after) return false;
    replay.run(after);
    writeChanges(before, after, replay, *output.get());
    return true;
  }
};

class VLRedEyeCorrection final : public VLFilter {
  VL_FILTER(VLRedEyeCorrection, VLFilter,
            .about = "Replays one repair of a red eye, and gives only the changed pixels.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWString, inputCameraModel);
  VL_INPUT(BWDictionary, inputCorrectionInfo, .about = "The repair, as it was recorded.");

  bool isIdentity() override { return !inputCorrectionInfo; }
  Ref<VLImage> output() override {
    if (!inputImage || !inputCorrectionInfo) return inputImage;
    // An unknown form gives nil, whereas a known form with nothing to replay gives the input
    // image.
    if (formOfRepair(inputCorrectionInfo) == RepairForm::Unknown) return nullptr;
    const Ref<VLImage> changed = repairedPixels(inputImage, inputCorrectionInfo, inputCameraModel);
    return changed ? changed : Ref<VLImage>(inputImage);
  }
};

}  // namespace

RepairForm formOfRepair(const Any& repair) {
  const Ref<BWDictionary> dictionary = as<BWDictionary>(repair);
  // The hull must be tested first: a hull repair that was read from metadata has "pointX" as well,
  // and would otherwise go to the point engine.
  if ((*dictionary)["convexHull"]) return RepairForm::Hull;
  if ((*dictionary)["pointX"]) return RepairForm::Point;
  complain("red-eye repair dictionary is of unknown type");
  return RepairForm::Unknown;
}

Ref<VLImage> repairedPixels(const Ref<VLImage>& image, const Ref<BWObject>& repair, const Ref<BWString>& cameraModel) {
  const RepairForm form = formOfRepair(repair);
  const LXRect extent = image->extent(), picture{0, 0, extent.width, extent.height};
  if (form == RepairForm::Unknown || LXRectIsEmpty(extent) || LXRectIsInfinite(extent)) return nullptr;
  const LXSize size{extent.width, extent.height};
  const bool isHull = form == RepairForm::Hull;
  const LXRect support = isHull ? VLRedEyeRepair3::supportRectangleWithRepair(repair, size)
                                : VLRedEyeRepair::supportRectangleWithRepair(repair, size);
  // The support rectangle may reach beyond the picture. Only the part inside becomes output, and
  // if there is none the repair has nothing to change.
  const LXRect reached = LXRectIntersection(support, picture);
  if (LXRectIsEmpty(reached)) return nullptr;

  // The crop and the "support" argument must be the same rectangle, because the processor
  // addresses its bitmap by it.
  const auto replayedOn = [&](const Ref<VLImage>& encoded) {
    return RedEyeCorrectionProcessor::shared().applyWithExtent(
        reached, {encoded->imageByCroppingToRect(support)},
        {{"repair", deepCopy(repair)},
         {"cameraModel", cameraModel ? cameraModel->str() : "undefined"},
         {"imageExtent", picture},
         {"support", support}});
  };
  // Engines count from a corner at the origin, so the image's own offset is taken away here and
  // given back at the end.
  const Ref<VLImage> source = atOrigin(image);
  // The hull engine works on Display P3 values, the point engine on values with the sRGB tone
  // curve. In the second case the curve is undone afterwards, so that the result is linear again
  // like its source.
  const Ref<VLImage> changed =
      isHull ? inColorSpace(source, LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3), replayedOn)
             : replayedOn(source->imageByApplyingFilter("VLLinearToSRGBToneCurve"))
                   ->imageByApplyingFilter("VLSRGBToneCurveToLinear");
  return changed->imageByApplyingTransform(LXAffineTransformMakeTranslation(extent.x, extent.y));
}

}  // namespace VL::RedEye
