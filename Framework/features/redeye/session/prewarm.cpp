// Compiles the programs of a repair before there is a capture: by repairing a made-up one, with faces of all three
// sizes.
#include <cmath>

#include "Basework/Null.h"
#include "filters/filter-kit.h"
#include "redeye/masks/mask-graph.h"
#include "redeye/masks/repair-log.h"
#include "redeye/session/capture.h"
#include "redeye/session/face-rendering.h"

using namespace VL::RedEye;

namespace {

constexpr LXRect kPicture{0, 0, 1024, 768};

Ref<DQPixelBuffer> blankBuffer(double width, double height, uint32_t format) {
  return DQPixelBufferCreate(uint64_t(width), uint64_t(height), format);
}

// As those of detected faces come.
constexpr double kMapSide = 256;
ImageRef blankSegment() {
  return VLImage::imageWithDQPixelBuffer(blankBuffer(kMapSide, kMapSide, 'L00f'),
                                         {{kVLImageColorSpace, BWNull::null()}});
}

// Segments end between pixels. When a face is turned away, an eye lies over their edge, which takes other programs.
RedEyeFace faceWithEyesOfWidth(double width, bool isTurned) {
  const double height = std::trunc(float(width) * 0.7), y = std::round(kPicture.height * 0.6);
  const auto eyeAt = [&](double x) {
    return EyeGeometry{{x, y, width, height}, vec(width, 0), vec(0, height), vec(x + width / 2, y + height / 2)};
  };
  const double middle = kPicture.width / 2, gap = std::round(width / 2);
  const double side = 4.3 * width, left = middle - side / 2 + (isTurned ? width : 0) + 0.3;
  const auto placed = [&](const ImageRef& segment) {
    return segment->imageByApplyingTransform({side / kMapSide, 0, 0, side / kMapSide, left, y - side / 2 + 0.3});
  };
  return {.eyes = {eyeAt(middle - gap - width), eyeAt(middle + gap)},
          .segmentation = {placed(blankSegment()), placed(RRmaximumRh(blankSegment(), blankSegment())),
                           placed(RRmaximumRh(blankSegment(), blankSegment()))}};
}

template <class... A>
bool failed(const std::string& why, const A&... a) {
  logRepair("-[VLDualRedEyeRepairSession prewarm]", "Prewarming failed: " + why, a...);
  return false;
}

}  // namespace

bool VLDualRedEyeRepairSession::prewarm() {
  if (!context) return failed("no context available");
  if (context->addArchive(kVLRedEyeRepairBinaryArchive)) return true;

  for (const uint32_t format : {uint32_t('BGRA'), uint32_t('420f')}) {
    const auto buffer = [&] { return blankBuffer(kPicture.width, kPicture.height, format); };
    const Ref<DQPixelBuffer> primary = buffer(), secondary = buffer();
    if (!primary || !secondary) return failed("could not allocate the pixel buffers");
    const RepairTarget target{.context = context,
                              .destination = VLRenderDestination::withPixelBuffer(primary),
                              .isAlsoRead = true,
                              .fullRect = true};
    for (const int number : {0, 5}) {
      const auto filter = repairFilter(*make<VLDualRedEyeRepairTuning>(number), capture_->imageOf(primary, nullptr),
                                       capture_->imageOf(secondary, nullptr));
      // The first two are both small, but take different programs.
      for (const double width : {17, 30, 40, 135})
        for (const bool isTurned : {false, true}) {
          const RedEyeFace face = faceWithEyesOfWidth(width, isTurned);
          focusStatsForRegion(primary, context, capture_->imageOf(primary, nullptr), face.aroundEyes());
          if (!repairFace(face, filter, target)) return failed("a face was not repaired");
        }
    }
  }
  return true;
}
