#pragma once
#include <optional>

#include "Basework/Dictionary.h"
#include "Codexa/ImageProperties.h"

namespace VL::Enhance {

// By the properties of a photo; nothing when they don't say.
inline std::optional<bool> flashFired(const Ref<BWDictionary>& properties) {
  const Ref<BWDictionary> exif = as<BWDictionary>((*properties)[kLXImagePropertyExifDictionary]);
  const Ref<BWObject> flash = (*exif)[kLXImagePropertyExifFlash];
  return flash ? std::optional(bool(flash->integerValue() & 1)) : std::nullopt;
}

}  // namespace VL::Enhance
