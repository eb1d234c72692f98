// The options with which contexts are made; those marked * can also be read and changed later, by the same keys.
// Switches count when they are true or false, or the numbers 1 or 0.
#pragma once

// An LXColorSpace *, or the null object. A working space must be an RGB space; the null object turns colour matching
// off.
inline constexpr const char* kVLContextWorkingColorSpace = "working_color_space";
inline constexpr const char* kVLContextOutputColorSpace = "output_color_space";
// How results are kept between the steps of a render: kVLFormatRGBAh, RGBAf, RGBA8 or BGRA8. Bytes hold light only in
// textures with the sRGB curve, which the device has: OpenGL and OpenCL take them where colour matching is off, the
// software renderer never. They keep half floats instead.
inline constexpr const char* kVLContextWorkingFormat = "working_format";
// Switch, on: what is written into memory has its colours multiplied with alpha.
inline constexpr const char* kVLContextOutputPremultiplied = "output_premultiplied";

// Which backend renders. Without these options it is the fastest: the device of <Quarn/Quarn.h>, where that runs.
// True for OpenCL on the processor; without a driver for that, the device at low priority. The number 2 for the
// software renderer, which leaves to the device what has more than 512 x 512 pixels, and what has processors or
// textures in it.
inline constexpr const char* kVLContextUseSoftwareRenderer = "software_renderer";
// True for the device or no context at all, false for OpenGL. OpenGL and OpenCL leave to the device what reads pictures
// larger than their textures as a whole.
inline constexpr const char* kVLContextUseQuarnRenderer = "kVLContextUseQuarnRenderer";
// An LXLContext whose textures an OpenGL context shall know, when it is made without one.
inline constexpr const char* kVLContextOpenGLShareContext = "share_context";
// Switches. Where the processors are too few for all that renders, on the device or in software, contexts of low
// priority give way to the others, and all give way to those of high priority.
inline constexpr const char* kVLContextPriorityRequestLow = "priority_request_low";
inline constexpr const char* kVLContextPriorityRequestHigh = "priority_request_high";

// Megabytes for the results between the steps of a render, which is cut into pieces to keep to them. A render fails
// rather than pass the limit; it passes the target where smaller pieces would gain little.
inline constexpr const char* kVLContextMemoryLimit = "kVLContextMemoryLimit";
inline constexpr const char* kVLContextIntermediateMemoryTarget = "kVLContextIntermediateMemoryTarget";
inline constexpr const char* kVLContextPlexaMemoryPoolID = "kVLContextPlexaMemoryPoolID";
// Switch, on: results of steps that other renders may need again are kept.
inline constexpr const char* kVLContextCacheIntermediates = "kVLContextCacheIntermediates";

inline constexpr const char* kVLContextName = "kVLContextName";  // a text that shows up in logs
inline constexpr const char* kVLContextHighQualityDownsample = "high_quality_downsample";  // * switch
inline constexpr const char* kVLContextAllowClampToAlpha = "kVLContextAllowClampToAlpha";  // * switch
inline constexpr const char* kVLContextHLGOpticalScale = "kVLContextHLGOpticalScale";      // * a number
inline constexpr const char* kVLContextEnableBlending = "kVLContextEnableBlending";        // switch

// Accepted from callers that state them; nothing depends on them.
inline constexpr const char* kVLContextQuality = "quality";  // * a number
inline constexpr const char* kVLContextLossyCompressedIntermediates =
    "kVLContextLossyCompressedIntermediates";  // * switch
inline constexpr const char* kVLContextAllowLowPower = "kVLContextAllowLowPower";
inline constexpr const char* kVLContextAllowHalfPrecision = "kVLContextAllowHalfPrecision";
inline constexpr const char* kVLContextDefaultLXImageFormat = "default_LXImage_format";
inline constexpr const char* kVLContextColorCubeSize = "color_cube_size";
inline constexpr const char* kVLContextDisableSoftwareFallback = "disable_software_fallback";
inline constexpr const char* kVLContextParametricColorMatching = "parametric_color_matching";
inline constexpr const char* kVLContextInlineAffineTransforms = "inline_affine_matrices";
