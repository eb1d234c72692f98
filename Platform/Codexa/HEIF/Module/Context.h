// Owners for what libheif hands out. The faults that this folder works around are those of libheif 1.15. Builds with a
// newer version work around them as well, because nobody has tested yet which of them it still has.
#pragma once
#include <libheif/heif.h>

#include <memory>

#include "Basework/Process/ExitGuard.h"
#include "Basework/Process/Owned.h"
#include "Codexa/Modules.h"

using Context = BWOwned<heif_context, heif_context_free>;
using Handle = BWOwned<heif_image_handle, heif_image_handle_release>;
using Image = BWOwned<heif_image, heif_image_release>;
using Encoder = BWOwned<heif_encoder, heif_encoder_release>;
using ColorProfile = BWOwned<heif_color_profile_nclx, heif_nclx_color_profile_free>;

// Whether an image is cropped to fewer pixels than are stored.
inline bool isCropped(const heif_image_handle* h) {
  return heif_image_handle_get_width(h) != heif_image_handle_get_ispe_width(h) ||
         heif_image_handle_get_height(h) != heif_image_handle_get_ispe_height(h);
}
inline bool isGood(const heif_error& e) { return e.code == heif_error_Ok; }

bool describe(codexa::File, uint32_t besideMain, std::vector<codexa::HEIFPicture>&);
bool decode(codexa::File, const codexa::HEIFPicture&, const codexa::MakePixels&, codexa::OpenHEIF&);
bool encode(std::span<const codexa::HEIFInput>, std::vector<uint8_t>& file, std::vector<uint32_t>& items);

// Initializes libheif. Construct an object before you call libheif.
class LibraryUse {
 public:
  LibraryUse();  // throws std::bad_alloc once the process ends

 private:
  const BWExitGuard<heif_context> guard_;
};

std::vector<heif_item_id> standingAlone(heif_context*);
void addHEVCDecoder();
// While an object exists, libheif decodes HEVC on this thread without starting others, also for tiles, alpha and
// auxiliary images. libheif's own option for choosing a decoder only applies to the image itself.
class HEVCOnThisThread {
 public:
  HEVCOnThisThread();
  ~HEVCOnThisThread();
  HEVCOnThisThread(const HEVCOnThisThread&) = delete;
  HEVCOnThisThread& operator=(const HEVCOnThisThread&) = delete;
};
void decodeIntoGray();  // from now on: parts that a damaged file lacks are gray
