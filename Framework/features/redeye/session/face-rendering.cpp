#include "redeye/session/face-rendering.h"

#include "Basework/Null.h"
#include "Quarn/Device.h"
#include "Quarn/Resource.h"
#include "Velorin/VLRenderTask.h"
#include "Velorin/image/source-samples.h"
#include "core/clock.h"
#include "redeye/masks/repair-log.h"

namespace VL::RedEye {
namespace {

constexpr std::string_view kBothEyes = "composite";

// Returns false, so that a render that fails can return the result.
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
  if (!target.queue) {
    const Ref<VLRenderInfo> info = task->waitUntilCompleted(&error);
    if (!info) return log("Error in waitUntilCompletedAndReturnError: %@", error);
    log("Kernel execution took %.3fms", 1000 * info->kernelExecutionTime());
  }
  log("startTaskToRender (%s) took %.3fms", part, 1000 * (now() - start));
  return true;
}

// All that a repair reads of the photo: what its filters reach from the eyes, and the close-ups of the pupils.
LXRect surroundings(const RedEyeFace& face) {
  const auto& [left, right] = face.eyes;
  const LXPoint a = left.pupil->LXPointValue(), b = right.pupil->LXPointValue();
  const double reach = 32 + left.rect.width / 8, closeUp = std::hypot(a.x - b.x, a.y - b.y) / 3 + 2;
  const auto square = [&](LXPoint p) { return LXRect{p.x - closeUp, p.y - closeUp, 2 * closeUp, 2 * closeUp}; };
  return LXRectIntegral(LXRectUnion(LXRectInset(face.aroundEyes(), -reach, -reach), LXRectUnion(square(a), square(b))));
}

// Returns the primary, with all eyes repaired before that reach into the rectangle.
ImageRef primaryWithin(const LXRect& rect, const RepairSources& sources) {
  ImageRef primary = sources.primary;
  if (sources.output)
    for (const LXRect& repaired : sources.repaired)
      if (LXRectIntersectsRect(repaired, rect))
        primary = sources.output->imageByCroppingToRect(repaired)->imageByCompositingOverImage(primary);
  return primary;
}

Ref<QRNCommandBuffer> commandsFor(const RepairTarget& target) {
  return target.queue ? target.queue->commandBuffer() : nullptr;
}

// Renders a copy into separate memory. Otherwise a render in tiles would read eyes that it has half repaired. Bytes are
// copied exactly, because a tiny difference can change what is decided about an eye.
ImageRef renderedAside(const RepairTarget& target, const Ref<QRNCommandBuffer>& commands, const ImageRef& image,
                       bool areBytes) {
  const LXRect rect = image->extent();
  const auto width = size_t(rect.width), height = size_t(rect.height);
  const auto space = areBytes ? LXColorSpaceCreateWithName(kLXColorSpaceSRGB) : nullptr;
  // Sampled to the nearest pixel, as the images of a capture are.
  const Ref<BWDictionary> options{{kVLImageColorSpace, space ? Ref<BWObject>(space) : Ref<BWObject>(BWNull::null())},
                                  {kVLImageNearestSampling, true}};
  Ref<VLRenderDestination> aside;
  Ref<QRNTexture> texture;
  Ref<BWData> bytes;
  const VLFormat format = areBytes ? ::kVLFormatRGBA8 : ::kVLFormatRGBAh;
  const size_t rowBytes = width * (areBytes ? 4 : 8);
  if (commands) {
    texture = QRNCreateSystemDefaultDevice()->newTextureWithDescriptor(
        {.pixelFormat = QRNPixelFormatRGBA16Float,
         .width = width,
         .height = height,
         .usage = QRNTextureUsageShaderRead | QRNTextureUsageShaderWrite});
    aside = VLRenderDestination::withQRNTexture(texture, commands);
  } else {
    uint8_t* memory = nullptr;
    bytes = BWData::withLength(rowBytes * height, &memory);
    aside = VLRenderDestination::withBitmapData(memory, width, height, rowBytes, format);
  }
  aside->setColorSpace(space);
  if (!render(target, "aside", image, rect, aside, {})) return nullptr;
  const ImageRef copy = texture
                            ? VLImage::imageWithQRNTexture(texture, options)
                            : VLImage::imageWithBitmapData(bytes, rowBytes, {rect.width, rect.height}, format, options);
  return copy->imageByApplyingTransform(LXAffineTransformMakeTranslation(rect.x, rect.y));
}

}  // namespace

Ref<VLFilter> repairFilter(const VLDualRedEyeRepairTuning& tuning) {
  const Ref<VLFilter> filter = VLFilter::filterWithName("VLRedEyeRaw", tuning.repairTuning);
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

bool repairFace(const RedEyeFace& face, RepairSources& sources, const Ref<VLFilter>& filter,
                const RepairTarget& target) {
  const LXRect left = face.eyes[0].rect, right = face.eyes[1].rect, shared = LXRectIntersection(left, right);
  log("Intersection: %f,%f,%f,%f", shared.x, shared.y, shared.width, shared.height);
  const double start = now();
  customizeRepairFilter(filter, face);
  // The repair only reads copies of the images. So its compiled programs are the same wherever the face lies, and
  // however the photo is stored.
  const Ref<QRNCommandBuffer> copying = commandsFor(target);
  const LXRect around = surroundings(face);
  const auto copyOf = [&](const ImageRef& image, const ImageRef& stored) {
    const bool areBytes = !copying && SourceSamples(*stored).areBytes();
    return renderedAside(target, copying, image->imageByClampingToExtent()->imageByCroppingToRect(around), areBytes);
  };
  const ImageRef primary = copyOf(primaryWithin(around, sources), sources.primary),
                 secondary = copyOf(sources.secondary, sources.secondary);
  // The copies are committed even after a failure, because encoded commands hold their memory until they have run.
  if (copying) copying->commit();
  if (!primary || !secondary) return false;
  filter->setValue(primary, "inputPrimary");
  filter->setValue(sources.primary->extent(), "inputPhotoExtent");
  filter->setValue(secondary, "inputSecondary");
  const ImageRef eyes = filter->outputImage();
  log("Output image took %.3fms", 1000 * (now() - start));
  if (!eyes) return false;

  // The pixels between the eyes come from the primary.
  const ImageRef image = eyes->imageByCompositingOverImage(primary)->imageByCroppingToRect(face.aroundEyes());
  const Ref<QRNCommandBuffer> writing = commandsFor(target);
  const Ref<VLRenderDestination> destination = writing ? VLRenderDestination::withQRNTexture(target.texture, writing)
                                                       : VLRenderDestination::withPixelBuffer(target.buffer);
  if (writing) destination->setColorSpace(nullptr);  // no colour conversion: values are written as they were read
  const auto write = [&](std::string_view part, const LXRect& rect) {
    sources.repaired.push_back(rect);
    return render(target, part, image, rect, destination, {rect.x, rect.y});
  };
  const bool written =
      target.fullRect ? write(kBothEyes, face.aroundEyes()) : write("left", left) && write("right", right);
  if (writing) writing->commit();
  return written;
}

}  // namespace VL::RedEye
