/*
 * Renders the whole extent of an image in one shared context and writes the pixels as a losslessly
 * compressed TIFF. Both public functions lead to save(), where a flag chooses the pixel format and
 * the fallback color space.
 */
#include "depth/stage-dumps.h"

#include "Codexa/ImageDestination.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLContextOptions.h"
#include "core/log.h"
#include "core/private-file.h"

namespace {

// Made at the first dump and kept for the life of the process: the reference is deliberately never
// deleted, so no destructor runs at exit.
const Ref<VLContext>& dumpContext() {
  static const auto& context = *new Ref<VLContext>(
      VLContext::contextWithOptions({{kVLContextUseQuarnRenderer, VL_QUARN_SDOF() != 0},
                                     {kVLContextName, "VLDisparityRefinement-saveImageWithKeywords"},
                                     {kVLContextWorkingFormat, kVLFormatRGBAh}}));
  return context;
}

void save(const Ref<VLImage>& image, std::string_view path, bool isMap) {
  if (!VL_SAVE_IMAGES()) return;
  if (!image) return vl_logger_general().log(BWLog::Error, "Can't save nil image");
  // An infinite extent has no bitmap size, so the caller has to crop first.
  if (LXRectIsInfinite(image->extent())) return vl_logger_general().log(BWLog::Error, "infinite rect can't save image");

  // The color space has to suit the pixel format. A map with an RGB space gets linear gray, an
  // image with a monochrome one gets linear sRGB, and a missing space is filled in the same way.
  Ref<LXColorSpace> space = image->colorSpace();
  if (!space || LXColorSpaceGetModel(space) == (isMap ? kLXColorSpaceModelRGB : kLXColorSpaceModelMonochrome))
    space = LXColorSpaceCreateWithName(isMap ? kLXColorSpaceLinearGray : kLXColorSpaceLinearSRGB);
  const auto pixels = dumpContext()->createLXImage(image, image->extent(), isMap ? kVLFormatLf : kVLFormatRGBAh, space);
  const auto file = LXImageDestinationCreate(kLXImageTypeTIFF);
  if (!pixels || !file) return;
  constexpr int kLZW = 5;
  LXImageDestinationAddImage(
      file, pixels,
      {{kLXImageDestinationLossyCompressionQuality, 1.0},
       {kLXImagePropertyTIFFDictionary, BWDictionary::of({{kLXImagePropertyTIFFCompression, kLZW}})}});
  VL::writePrivately(LXImageDestinationFinalize(file)->text(), std::string(path));
}

}  // namespace

void saveImage(const Ref<VLImage>& image, std::string_view path) { save(image, path, false); }
void saveMap(const Ref<VLImage>& image, std::string_view path) { save(image, path, true); }
