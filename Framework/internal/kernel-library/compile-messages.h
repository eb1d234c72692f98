// The messages of the kernel-language compiler, for people and for programs.
#pragma once
#include <string_view>

#include "Basework/Array.h"
#include "Quill/quill.h"

namespace VL {

// Keys of a message's dictionary, and the values of its type.
inline constexpr const char* kVLKernelMessageType = "VLKernelMessageType";
inline constexpr const char* kVLKernelMessageTypeNote = "VLKernelMessageTypeNote";
inline constexpr const char* kVLKernelMessageTypeRemark = "VLKernelMessageTypeRemark";
inline constexpr const char* kVLKernelMessageTypeWarning = "VLKernelMessageTypeWarning";
inline constexpr const char* kVLKernelMessageTypeError = "VLKernelMessageTypeError";
inline constexpr const char* kVLKernelMessageTypeFatal = "VLKernelMessageTypeFatal";
inline constexpr const char* kVLKernelMessageLineNumber = "VLKernelMessageLineNumber";
inline constexpr const char* kVLKernelMessageOffset = "kVLKernelMessageOffset";
inline constexpr const char* kVLKernelMessageDescription = "kVLKernelMessageDescription";
// For clients; the compiler leaves them out.
inline constexpr const char* kVLKernelMessageFilename = "VLKernelMessageFilename";
inline constexpr const char* kVLKernelMessageTypeSyntaxError = "kVLKernelMessageTypeSyntaxError";
inline constexpr const char* kVLKernelMessageTypeInternalError = "kVLKernelMessageTypeInternalError";
inline constexpr const char* kVLKernelMessageTypeFunctionName = "kVLKernelMessageTypeFunctionName";

// Writes the pool's messages to standard error, each with its line of the source and a caret, and appends them to the
// log when there is one. Whether there was an error.
bool check_and_emit_compile_errors(std::string_view source, const quill_kernelpool*, BWArray* messageLog);

}  // namespace VL
