/*
 * Logs what a red-eye repair was given and saves its images, observations and raw buffer bytes as
 * files for debugging. The functions in VL::RedEye test the level of VL_LOG_DUALRED and hand the
 * two pictures to dumpPicture, which tests it again for the costlier output. dump, dump420f and
 * dumpLinearPNG test no level themselves. Calls that share a date get file names with the same
 * stem, so their files can be matched by name.
 */
#include "redeye/session/dumps.h"

#include <ctime>

#include "Basework/Coder.h"
#include "Basework/Null.h"
#include "Plexa/SurfaceLock.h"
#include "Velorin/VLDualRedEyeRepairSession.h"
#include "core/private-file.h"
#include "redeye/masks/repair-log.h"

namespace {

void dumpPicture(const char* method, const char* which, const char* tag, const Ref<VLImage>& image,
                 const Ref<DQPixelBuffer>& buffer, VLDumpDate date) {
  const uint32_t format = PlexaGetPixelFormat(buffer->plexa());
  const auto attachments = make<BWDictionary>();
  for (const char* key :
       {kDQImageBufferLXColorSpaceKey, kDQImageBufferColorPrimariesKey, kDQImageBufferTransferFunctionKey,
        kDQImageBufferGammaLevelKey, kDQImageBufferYCbCrMatrixKey, kDQImageBufferAlphaChannelModeKey})
    attachments->set(key, buffer->attachment(key));
  using VL::RedEye::logRepair;
  // The four bytes of the format code are printed as characters from the highest down, so
  // 0x34323066 reads as 420f.
  if (buffer)
    logRepair(method, "pixelformat of %s image is %c%c%c%c", which, char(format >> 24), char(format >> 16),
              char(format >> 8), char(format));
  logRepair(method, "%s image colorspace %@ and attachments %@\n", which, image->colorSpace(), attachments);
  if (VL_LOG_DUALRED() >= 2) dump(image, tag, VLDualRedEyeRepairSession::_contextRGBAh(), date);
  if (VL_LOG_DUALRED() >= 3) dump420f(buffer, tag, date);
}

}  // namespace

std::string dumpfilepathWithTag(std::string_view tag, std::string_view extension, VLDumpDate date) {
  using namespace std::chrono;
  // Splitting at the whole second leaves 0 to 999 ms for the %03d field, even before 1970, because
  // floor rounds towards the past. A date of 12.007 s gives second 12 and the field 007.
  const auto second = floor<seconds>(date);
  const std::time_t time = system_clock::to_time_t(second);
  std::tm local{};
  localtime_r(&time, &local);
  char text[64] = "";
  std::strftime(text, sizeof text, "%G_%m_%d__%H_%M_%S", &local);
  return bwFormat("%s/__IMG__%s_%03d__redeye%s%s", VL_TEMP_DIR(), text,
                  duration_cast<milliseconds>(date - second).count(), tag, extension);
}

void dump(const Ref<VLImage>& image, std::string_view tag, const Ref<VLContext>& context, VLDumpDate date) {
  if (!image) return;
  const Ref<LXColorSpace> space = image->colorSpace() ? image->colorSpace() : VLContext::defaultRGBColorSpace();
  VL::writePrivately(context->TIFFRepresentationOfImage(image, kVLFormatRGBA8, space)->text(),
                     dumpfilepathWithTag(tag, ".tiff", date));
}

void dump420f(const Ref<DQPixelBuffer>& buffer, std::string_view tag, VLDumpDate date) {
  if (!buffer) return;
  const Ref<Plexa>& surface = buffer->plexa();
  std::string bytes;
  {
    // The inner block ends the lock before the file is written, so the surface is held just while
    // its bytes are copied.
    const SurfaceLock lock(surface, kPlexaLockReadOnly);
    // A surface that reports zero planes is still read once, as plane 0.
    for (size_t i = 0; i < std::max<size_t>(PlexaGetPlaneCount(surface), 1); i++) {
      const PlexaPlane& plane = PlexaGetPlane(surface, i);
      // Whole rows are copied, padding included, but no more than the plane's own size. The planes
      // follow each other without a header, so a reader of the file has to know their layout.
      bytes.append(static_cast<const char*>(PlexaGetBaseAddress(surface)) + plane.offset,
                   std::min(plane.height * plane.bytesPerRow, plane.size));
    }
  }
  VL::writePrivately(bytes, dumpfilepathWithTag(tag, ".420f", date));
}

void dumpLinearPNG(const Ref<VLImage>& image, const std::string& path) {
  const auto context =
      VLContext::_cachedContext("DualReEye_dumpLinearPNG", {{kVLContextWorkingColorSpace, BWNull::null()}});
  VL::writePrivately(
      context->PNGRepresentationOfImage(image, kVLFormatRGBA8, LXColorSpaceCreateWithName(kLXColorSpaceLinearSRGB))
          ->text(),
      path);
}

namespace VL::RedEye {

void dumpInputs(const Ref<VLImage>& primary, const Ref<DQPixelBuffer>& buffer, VLDumpDate date) {
  if (VL_LOG_DUALRED()) dumpPicture("-[VLDualRedEyeRepairSession dumpInputs]", "primary", "", primary, buffer, date);
}

// The tag "-raw" keeps this file apart from the primary's, whose tag is empty and which would
// otherwise get the same name for the same date.
void dumpSecondary(const Ref<VLImage>& secondary, const Ref<DQPixelBuffer>& buffer, VLDumpDate date) {
  if (VL_LOG_DUALRED() >= 2)
    dumpPicture("-[VLDualRedEyeRepairSession dumpSecondary]", "secondary", "-raw", secondary, buffer, date);
}

// The index keeps observations of one date apart: index 1 gives a name that ends in
// "__redeye-observation-1.archive".
void dumpObservation(const Ref<BWObject>& observation, size_t index, VLDumpDate date) {
  if (VL_LOG_DUALRED() < 2) return;
  Ref<BWError> error;
  if (const Ref<BWData> archive = bwArchivedData(observation, &error))
    VL::writePrivately(archive->text(), dumpfilepathWithTag(bwFormat("-observation-%d", index), ".archive", date));
  else
    logRepair("-[VLDualRedEyeRepairSession dumpObservation:index:]", "Failed to archive the observations: %@\n", error);
}

}  // namespace VL::RedEye
