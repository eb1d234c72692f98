#include "redeye/session/face-rendering.h"

#include "Quarn/Device.h"
#include "Quarn/Resource.h"
#include "Velorin/VLRenderTask.h"
#include "core/clock.h"
#include "redeye/masks/repair-log.h"

namespace VL::RedEye {
namespace {

constexpr std::string_view kBothEyes = "composite";

// Answers false, as a render that fails does.
template <class... A>
bool log(std::string_view format, const A&... a) {
  logRepair("-[VLDualRedEyeRepairSession repairFace:filter:]", format, a...);
  return false;
}

bool render(const RepairTarget& target, std::string_view part, const ImageRef& image, const LXRect& rect,
            const Ref<VLRenderDestination>& destination, LXPoint at) {
  const double start = now();
  Ref<BWError> error;
  const Ref<VLRenderTask> task = target.context->startTaskToRender(image, rect, destination, at, &error);
  if (!task)
    return part == kBothEyes ? log("Error in startTaskToRender: %@", error)
                             : log("Error in startTaskToRender (%s): %@", part, error);
  if (!target.commandBuffer) {
    const Ref<VLRenderInfo> info = task->waitUntilCompleted(&error);
    if (!info) return log("Error in waitUntilCompletedAndReturnError: %@", error);
    log("Kernel execution took %.3fms", 1000 * info->kernelExecutionTime());
  }
  log("startTaskToRender (%s) took %.3fms", part, 1000 * (now() - start));
  return true;
}

// The same pixels in memory of their own. A render in tiles would else read eyes that it has half repaired.
ImageRef renderedAside(const RepairTarget& target, const ImageRef& image) {
  const LXRect rect = image->extent();
  const auto width = size_t(rect.width), height = size_t(rect.height);
  Ref<VLRenderDestination> aside;
  Ref<QRNTexture> texture;
  Ref<BWData> bytes;
  const size_t rowBytes = width * 8;
  if (target.commandBuffer) {
    texture = QRNCreateSystemDefaultDevice()->newTextureWithDescriptor(
        {.pixelFormat = QRNPixelFormatRGBA16Float,
         .width = width,
         .height = height,
         .usage = QRNTextureUsageShaderRead | QRNTextureUsageShaderWrite});
    aside = VLRenderDestination::withQRNTexture(texture, target.commandBuffer);
  } else {
    uint8_t* memory = nullptr;
    bytes = BWData::withLength(rowBytes * height, &memory);
    aside = VLRenderDestination::withBitmapData(memory, width, height, rowBytes, ::kVLFormatRGBAh);
  }
  aside->setColorSpace(nullptr);
  if (!render(target, "aside", image, rect, aside, {})) return nullptr;
  const ImageRef copy = texture ? VLImage::imageWithQRNTexture(texture)
                                : VLImage::imageWithBitmapData(bytes, rowBytes, {rect.width, rect.height},
                                                               ::kVLFormatRGBAh, Ref<LXColorSpace>());
  return copy->imageByApplyingTransform(LXAffineTransformMakeTranslation(rect.x, rect.y));
}

}  // namespace

Ref<VLFilter> repairFilter(const VLDualRedEyeRepairTuning& tuning, const Ref<VLImage>& primary,
                           const Ref<VLImage>& secondary) {
  const Ref<VLFilter> filter = VLFilter::filterWithName("VLRedEyeRaw", tuning.repairTuning);
  filter->setValue(primary, "inputPrimary");
  filter->setValue(secondary, "inputSecondary");
  filter->setValue((*tuning.sessionTuning)["kUseFaceSegmentationMask"], "inputUseFaceSegmentationMask");
  return filter;
}

void customizeRepairFilter(const Ref<VLFilter>& filter, const RedEyeFace& face) {
  const auto& [left, right] = face.eyes;
  const BWDictionary::Entry inputs[] = {
      {"inputSize", LXPoint{left.rect.width, left.rect.height}},
      {"inputOriginLeft", LXPoint{left.rect.x, left.rect.y}},
      {"inputOriginRight", LXPoint{right.rect.x, right.rect.y}},
      {"inputAxisLongLeft", left.axisLong},
      {"inputAxisLongRight", right.axisLong},
      {"inputAxisShortLeft", left.axisShort},
      {"inputAxisShortRight", right.axisShort},
      {"inputPupilCenterLeft", left.pupil},
      {"inputPupilCenterRight", right.pupil},
      {"inputOrientationHint", face.faceOrientation},
      {"inputSkinMask", face.segmentation.skin},
      {"inputScleraMask", face.segmentation.sclera},
      {"inputIrisMask", face.segmentation.iris},
  };
  for (const auto& [key, value] : inputs) filter->setValue(value, key);
}

bool repairFace(const RedEyeFace& face, const Ref<VLFilter>& filter, const RepairTarget& target) {
  const LXRect left = face.eyes[0].rect, right = face.eyes[1].rect, shared = LXRectIntersection(left, right);
  log("Intersection: %f,%f,%f,%f", shared.x, shared.y, shared.width, shared.height);
  const double start = now();
  customizeRepairFilter(filter, face);
  const ImageRef eyes = filter->outputImage();
  log("Output image took %.3fms", 1000 * (now() - start));
  if (!eyes) return false;

  // What lies between the eyes comes from the primary.
  const ImageRef primary = as<VLImage>(filter->valueForKey("inputPrimary"));
  ImageRef image = eyes->imageByCompositingOverImage(primary)->imageByCroppingToRect(
      LXRectIntersection(face.aroundEyes(), primary->extent()));
  if (target.isAlsoRead) image = renderedAside(target, image);
  const auto write = [&](std::string_view part, const LXRect& rect) {
    return render(target, part, image, rect, target.destination, {rect.x, rect.y});
  };
  const bool written =
      image && (target.fullRect ? write(kBothEyes, face.aroundEyes()) : write("left", left) && write("right", right));
  // Also after a failure: what was encoded holds its memory until it has run.
  if (target.commandBuffer) target.commandBuffer->commit();
  return written;
}

}  // namespace VL::RedEye
