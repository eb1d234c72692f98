// Keys of the compiler's messages that VLKernel::kernelsWithString returns, each as a dictionary.
#pragma once

inline constexpr const char* kVLKernelMessageType = "VLKernelMessageType";
inline constexpr const char* kVLKernelMessageLineNumber = "VLKernelMessageLineNumber";  // counted from 1
inline constexpr const char* kVLKernelMessageOffset = "kVLKernelMessageOffset";         // in bytes, within the text
inline constexpr const char* kVLKernelMessageDescription = "kVLKernelMessageDescription";

// Values of kVLKernelMessageType.
inline constexpr const char* kVLKernelMessageTypeNote = "VLKernelMessageTypeNote";
inline constexpr const char* kVLKernelMessageTypeRemark = "VLKernelMessageTypeRemark";
inline constexpr const char* kVLKernelMessageTypeWarning = "VLKernelMessageTypeWarning";
inline constexpr const char* kVLKernelMessageTypeError = "VLKernelMessageTypeError";
inline constexpr const char* kVLKernelMessageTypeFatal = "VLKernelMessageTypeFatal";

// For messages that you add yourself; the compiler uses none of these.
inline constexpr const char* kVLKernelMessageFilename = "VLKernelMessageFilename";
inline constexpr const char* kVLKernelMessageTypeSyntaxError = "kVLKernelMessageTypeSyntaxError";
inline constexpr const char* kVLKernelMessageTypeInternalError = "kVLKernelMessageTypeInternalError";
inline constexpr const char* kVLKernelMessageTypeFunctionName = "kVLKernelMessageTypeFunctionName";
