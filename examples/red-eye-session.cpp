// Repairs red eyes as a camera application does: in a pixel buffer, with a darker copy of the same exposure:
//
//   red-eye-session party.jpg out.png [tuning]     tuning 5 repairs more faces than the default, 0
//
// VL_LOG_DUALRED=1 logs why a face isn't repaired.
#include <Velorin/Velorin.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>

static int fail(const std::string& why) {
  std::fprintf(stderr, "%s\n", why.c_str());
  return 1;
}

int main(int count, char** words) {
  if (count != 3 && count != 4) return fail("red-eye-session <photo> <out.png> [<tuning>]");
  const auto photo = VLImage::imageWithContentsOfFile(words[1]);
  if (!photo) return fail(std::string("Can't read ") + words[1]);

  const auto context = VLContext::context();
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const auto bufferOf = [&](const Ref<VLImage>& image) {
    const auto buffer = DQPixelBufferCreate(uint64_t(photo->extent().width), uint64_t(photo->extent().height), 'BGRA');
    buffer->setAttachment(kDQImageBufferLXColorSpaceKey, sRGB);
    context->render(image, buffer);
    return buffer;
  };
  const auto primary = bufferOf(photo);
  const auto secondary = bufferOf(photo->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -std::log2(3.0)}}));

  const int orientation = std::max(VLOQgetOrientation(photo), 1);
  const auto faces =
      VLOQDetectFaces(photo, orientation, context,
                      {{kVLOQDetectOptionRequestLandmarks, true}, {kVLOQDetectOptionRequestSegments, true}});
  // No camera writes these. Without the first, the session takes it that the flash was forced in daylight.
  const Ref<BWDictionary> metadata{{VLDualRedEyeRepairMetadataKey_WouldAutoFlashTurnOn, true},
                                   {VLDualRedEyeRepairMetadataKey_ExifOrientation, orientation},
                                   {"Tuning", count == 4 ? std::atoi(words[3]) : 0}};

  const auto session = make<VLDualRedEyeRepairSession>();
  if (!session->setPrimary(primary, faces, metadata)) return fail("There is no face to repair.");
  if (!session->repairPrimaryWithSecondary(secondary)) return fail("The repair failed.");

  Ref<BWError> error;
  if (!context->writePNGRepresentationOfImage(
          VLImage::imageWithDQPixelBuffer(primary)->imageByApplyingOrientation(orientation),
          BWURL::fileURLWithPath(words[2]), kVLFormatRGBA8, sRGB, nullptr, &error))
    return fail(words[2] + (": " + error->localizedDescription()));
}
