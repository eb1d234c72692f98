// Why an image file can't be read or written.
#pragma once
#include "Basework/Error.h"

inline constexpr const char* kLXImageErrorDomain = "LXImageErrorDomain";

enum LXImageError : int64_t {
  kLXImageErrorUnknownType = 1,    // no format that is known here
  kLXImageErrorDamaged = 2,        // the data end too early or contradict themselves
  kLXImageErrorUnsupported = 3,    // a sound file, or a picture, of a kind that is not supported
  kLXImageErrorMissingModule = 4,  // the code for the format is not installed
  kLXImageErrorNoMemory = 5,
  kLXImageErrorNoPixels = 6,  // the image to write can't give its pixels
};

// Sets the caller's error, or logs it if `slot` is null. Returns nil.
inline std::nullptr_t LXImageFail(Ref<BWError>* slot, LXImageError code, std::string_view reason) {
  BWError::set(slot, kLXImageErrorDomain, code, reason);
  return nullptr;
}
