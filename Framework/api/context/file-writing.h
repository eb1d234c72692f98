// Shared by all kinds of image files: what they can hold, what may fail, and how they are written.
#pragma once
#include <functional>

#include "Velorin/VLImage.h"
#include "format/pixel-format-type.h"

enum class FileFailure : int64_t {
  NoExtent = 1,
  WrongSpace,
  NotWritten,
  // Failures of files with 10 bits.
  PhotoWithoutExtent,
  PhotoInWrongSpace,
  NoPixelBuffer,
  NotRendered,
  NoSession,
  NotOpened,
  NotAdded,
  NotClosed,
};

std::nullptr_t fail(Ref<BWError>*, FileFailure, const std::string& text, const Ref<BWError>& reason = nullptr);
// Like fail(), for failures that are logged elsewhere.
std::nullptr_t failAfterTelling(Ref<BWError>*, FileFailure, const std::string& text,
                                const Ref<BWError>& reason = nullptr);
Ref<BWError> because(const char* text);

bool hasExtent(const VLImage&);
bool canCreateDataRepresentation(const VLImage&, const Ref<LXColorSpace>&, VL::PixelFormat, Ref<BWError>*);
bool isGray(const Ref<LXColorSpace>&);
VL::PixelFormat opaqueFormatFor(const Ref<LXColorSpace>&);

// Makes the data and writes it to a file. `name` is the kind of file. Returns false, with the reason, if either fails.
bool writeFile(const char* name, const Ref<BWURL>&, Ref<BWError>*,
               const std::function<Ref<BWData>(Ref<BWError>*)>& make);
