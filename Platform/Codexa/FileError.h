// Why an image file can't be read or written.
#pragma once
#include "Basework/Error.h"

inline constexpr const char* kLXImageErrorDomain = "LXImageErrorDomain";

enum LXImageError : int64_t {
  kLXImageErrorUnknownType = 1,    // the format isn't recognised
  kLXImageErrorDamaged = 2,        // the data end too early or contradict themselves
  kLXImageErrorUnsupported = 3,    // the file is valid, but of a kind that can't be read or written
  kLXImageErrorMissingModule = 4,  // the module for the format isn't installed
  kLXImageErrorNoMemory = 5,
  kLXImageErrorNoPixels = 6,  // the pixels of the image to write couldn't be computed or read
};

// Sets the caller's error, or logs it if `slot` is null. Returns nil.
inline std::nullptr_t LXImageFail(Ref<BWError>* slot, LXImageError code, std::string_view reason) {
  BWError::set(slot, kLXImageErrorDomain, code, reason);
  return nullptr;
}
