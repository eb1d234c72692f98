// Owners for what libheif hands out.
#pragma once
#include <libheif/heif.h>

#include <memory>

#include "Codexa/Modules.h"

// With the release function as a template argument, the deleter stores nothing, and each alias
// below is a type of its own. unique_ptr doesn't call it for null.
template <auto release>
struct Releaser {
  template <class T>
  void operator()(T* p) const {
    release(p);
  }
};
using Context = std::unique_ptr<heif_context, Releaser<heif_context_free>>;
using Handle = std::unique_ptr<heif_image_handle, Releaser<heif_image_handle_release>>;
using Image = std::unique_ptr<heif_image, Releaser<heif_image_release>>;
using Encoder = std::unique_ptr<heif_encoder, Releaser<heif_encoder_release>>;
using ColorProfile = std::unique_ptr<heif_color_profile_nclx, Releaser<heif_nclx_color_profile_free>>;

// Compares only the main code. The subcode and message, which tell more about a failure, are left
// to the caller.
inline bool isGood(const heif_error& e) { return e.code == heif_error_Ok; }

bool describe(codexa::File, std::vector<codexa::HEIFPicture>&);
bool decode(codexa::File, const codexa::HEIFPicture&, const codexa::MakePixels&);
bool encode(std::span<const codexa::HEIFInput>, std::vector<uint8_t>& file, std::vector<uint32_t>& items);
std::vector<heif_item_id> standingAlone(heif_context*);
