// Compiles the programs of a repair before there is a capture, from made-up faces of all three sizes.
#include <cmath>

#include "Velorin/VLDualRedEyeRepairSession.h"
#include "filters/filter-kit.h"
#include "redeye/masks/repair-log.h"
#include "redeye/session/face-rendering.h"

using namespace VL::RedEye;

namespace {

constexpr LXRect kPicture{0, 0, 4224, 3024};

ImageRef picture(const ImageRef& color) { return color->imageByCroppingToRect(kPicture); }

RedEyeFace faceWithEyesOfWidth(double width) {
  const double height = std::trunc(float(width) * 0.7), y = std::round(kPicture.height * 0.6);
  const auto eyeAt = [&](double x) {
    return EyeGeometry{{x, y, width, height}, vec(width, 0), vec(0, height), vec(x + width / 2, y + height / 2)};
  };
  const double middle = kPicture.width / 2, gap = std::round(width / 2);
  return {
      .eyes = {eyeAt(middle - gap - width), eyeAt(middle + gap)},
      .segmentation = {picture(VLImage::blueImage()), picture(VLImage::magentaImage()), picture(VLImage::cyanImage())}};
}

template <class... A>
bool failed(const std::string& why, const A&... a) {
  logRepair("-[VLDualRedEyeRepairSession prewarm]", "Prewarming failed: " + why, a...);
  return false;
}

}  // namespace

bool VLDualRedEyeRepairSession::prewarm() {
  if (!context) return failed("no context available");
  if (VLContext::loadArchive(kVLRedEyeRepairBinaryArchive)) return true;

  // Nothing is rendered, so nobody asks for the texture.
  const auto destination =
      VLRenderDestination::withWidth(size_t(kPicture.width), size_t(kPicture.height), QRNPixelFormatRGBA8Unorm, nullptr,
                                     [] { return Ref<QRNTexture>(); });
  if (!destination) return failed("could not allocate VLRenderDestination");

  const auto filter =
      repairFilter(*make<VLDualRedEyeRepairTuning>(5), picture(VLImage::redImage()), picture(VLImage::greenImage()));
  for (const double width : {17, 62, 135}) {
    const RedEyeFace face = faceWithEyesOfWidth(width);
    customizeRepairFilter(filter, face);
    const LXRect rect = face.aroundEyes();
    Ref<BWError> error;
    if (!context->prepareRender(filter->outputImage(), rect, destination, {rect.x, rect.y}, &error))
      return failed("prepareRender failed with error %@", error);
  }
  return true;
}
