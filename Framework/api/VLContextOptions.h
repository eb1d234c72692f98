// Options of new contexts. Those marked * can also be read and changed later, by VLContext::objectForKey and setObject.
// Switches are true or false, or the numbers 1 or 0.
#pragma once

// An LXColorSpace, or BWNull. The working space must be an RGB space; BWNull turns colour matching off.
inline constexpr const char* kVLContextWorkingColorSpace = "working_color_space";
inline constexpr const char* kVLContextOutputColorSpace = "output_color_space";
// The pixel format of intermediates: kVLFormatRGBAh (the default), RGBAf, RGBA8 or BGRA8. Linear values fit into 8 bits
// only in textures with the sRGB curve, which the device has. OpenGL and OpenCL use 8 bits if colour matching is off,
// the software renderer never; otherwise they use half floats.
inline constexpr const char* kVLContextWorkingFormat = "working_format";
// Switch, default true: colours written into memory are premultiplied with alpha.
inline constexpr const char* kVLContextOutputPremultiplied = "output_premultiplied";

// Chooses the backend. By default it is the fastest: the device of <Quarn/Quarn.h>, where that runs. `true` chooses
// OpenCL on the CPU; without a driver for that, the device at low priority. 2 chooses the software renderer, which
// leaves images of more than 512 × 512 pixels, processors and textures to the device.
inline constexpr const char* kVLContextUseSoftwareRenderer = "software_renderer";
// `true`: the device, or no context at all. `false`: OpenGL. OpenGL and OpenCL leave a render to the device if it must
// read an image larger than their textures as a whole.
inline constexpr const char* kVLContextUseQuarnRenderer = "kVLContextUseQuarnRenderer";
// An LXLContext whose textures a new OpenGL context can use, if it is made without an LXLContext of its own.
inline constexpr const char* kVLContextOpenGLShareContext = "share_context";
// Switches. If there are too few CPU cores for all renders on the device and in software, contexts of low priority
// yield to the others, and all yield to those of high priority.
inline constexpr const char* kVLContextPriorityRequestLow = "priority_request_low";
inline constexpr const char* kVLContextPriorityRequestHigh = "priority_request_high";

// In megabytes, for the intermediates of a render, which is cut into tiles to fit. A render that can't keep to the
// memory limit fails. A render may exceed the target, if smaller tiles would save little.
inline constexpr const char* kVLContextMemoryLimit = "kVLContextMemoryLimit";
inline constexpr const char* kVLContextIntermediateMemoryTarget = "kVLContextIntermediateMemoryTarget";
inline constexpr const char* kVLContextPlexaMemoryPoolID = "kVLContextPlexaMemoryPoolID";
// Switch, default true: keeps intermediates that later renders may need again.
inline constexpr const char* kVLContextCacheIntermediates = "kVLContextCacheIntermediates";

inline constexpr const char* kVLContextName = "kVLContextName";  // shown in logs
// * switch, default true: transforms that make an image smaller average all its pixels.
inline constexpr const char* kVLContextHighQualityDownsample = "high_quality_downsample";
// * switch, default true: integer formats get colours clamped to alpha.
inline constexpr const char* kVLContextAllowClampToAlpha = "kVLContextAllowClampToAlpha";
// * a factor for the scene light of HLG video; default 0.
inline constexpr const char* kVLContextHLGOpticalScale = "kVLContextHLGOpticalScale";
// Switch, default false: OpenGL contexts blend images with the old pixels of the destination.
inline constexpr const char* kVLContextEnableBlending = "kVLContextEnableBlending";

// Accepted, without effect:
inline constexpr const char* kVLContextQuality = "quality";  // * a number, which setObject() can change
inline constexpr const char* kVLContextLossyCompressedIntermediates =
    "kVLContextLossyCompressedIntermediates";  // * a switch, which setObject() can change
inline constexpr const char* kVLContextAllowLowPower = "kVLContextAllowLowPower";
inline constexpr const char* kVLContextAllowHalfPrecision = "kVLContextAllowHalfPrecision";
inline constexpr const char* kVLContextDefaultLXImageFormat = "default_LXImage_format";
inline constexpr const char* kVLContextColorCubeSize = "color_cube_size";
inline constexpr const char* kVLContextDisableSoftwareFallback = "disable_software_fallback";
inline constexpr const char* kVLContextParametricColorMatching = "parametric_color_matching";
inline constexpr const char* kVLContextInlineAffineTransforms = "inline_affine_matrices";
