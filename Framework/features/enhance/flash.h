#pragma once
#include <optional>

#include "Basework/Dictionary.h"
#include "Codexa/ImageProperties.h"

namespace VL::Enhance {

// Whether the flash fired, according to the photo's properties. Empty if they don't say.
inline std::optional<bool> flashFired(const Ref<BWDictionary>& properties) {
  const Ref<BWDictionary> exif = as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary]);
  const Ref<BWObject> flash = (*exif)[kLXImagePropertyExifFlash];
  return flash ? std::optional(bool(flash->integerValue() & 1)) : std::nullopt;
}

}  // namespace VL::Enhance
