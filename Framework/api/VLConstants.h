// The keys and words of filters and their attributes.
#pragma once

// What filters tell of themselves and of each input: kVLAttributeDefault is "VLAttributeDefault".
#define VL_ATTRIBUTE_KEYS(X) \
  X(FilterName)              \
  X(FilterDisplayName)       \
  X(Description)             \
  X(FilterCategories)        \
  X(FilterAvailable_Ossa)    \
  X(FilterAvailable_Pell)    \
  X(ReferenceDocumentation)  \
  X(Class) X(Type) X(DisplayName) X(Default) X(Identity) X(Min) X(Max) X(SliderMin) X(SliderMax) X(Name)
#define VL_ATTRIBUTE_TYPES(X) \
  X(Time)                     \
  X(Scalar)                   \
  X(Distance)                 \
  X(Angle)                    \
  X(Boolean)                  \
  X(Integer) X(Count) X(Position) X(Offset) X(Position3) X(Rectangle) X(Color) X(OpaqueColor) X(Image) X(Transform)
// The kinds of effect, in the order in which they are listed, ...
#define VL_EFFECT_CATEGORIES(X) \
  X(GeometryAdjustment)         \
  X(DistortionEffect)           \
  X(Blur)                       \
  X(Sharpen)                    \
  X(ColorAdjustment)            \
  X(ColorEffect)                \
  X(Stylize) X(HalftoneEffect) X(TileEffect) X(Generator) X(Reduction) X(Gradient) X(Transition) X(CompositeOperation)
// ... and what else filters are fit for. Filters of the private category are not listed unless it is asked for.
#define VL_OTHER_CATEGORIES(X) \
  X(TavrinPrivate)             \
  X(BuiltIn)                   \
  X(StillImage)                \
  X(Video) X(Interlaced) X(NonSquarePixels) X(HighDynamicRange) X(FilterGenerator) X(LightingEffect) X(XMPSerializable)

#define VL_CONSTANT(name) inline constexpr const char* kVLAttribute##name = "VLAttribute" #name;
VL_ATTRIBUTE_KEYS(VL_CONSTANT)
#undef VL_CONSTANT
#define VL_CONSTANT(name) inline constexpr const char* kVLAttributeType##name = "VLAttributeType" #name;
VL_ATTRIBUTE_TYPES(VL_CONSTANT)
VL_CONSTANT(Gradient)  // a category's word too
#undef VL_CONSTANT
#define VL_CONSTANT(name) inline constexpr const char* kVLCategory##name = "VLCategory" #name;
VL_EFFECT_CATEGORIES(VL_CONSTANT)
VL_OTHER_CATEGORIES(VL_CONSTANT)
#undef VL_CONSTANT

// How much of an input's control a user interface shows at first.
inline constexpr const char* kVLUIParameterSet = "VLUIParameterSet";
inline constexpr const char* kVLUISetBasic = "VLUISetBasic";
inline constexpr const char* kVLUISetIntermediate = "VLUISetIntermediate";
inline constexpr const char* kVLUISetAdvanced = "VLUISetAdvanced";
inline constexpr const char* kVLUISetDevelopment = "VLUISetDevelopment";

// Inputs: kVLInputRadiusKey is "inputRadius".
#define VL_INPUT_KEYS(X)                                                                                               \
  X(Angle)                                                                                                             \
  X(AspectRatio)                                                                                                       \
  X(BackgroundImage)                                                                                                   \
  X(Bias)                                                                                                              \
  X(Brightness)                                                                                                        \
  X(Center)                                                                                                            \
  X(Color)                                                                                                             \
  X(Contrast)                                                                                                          \
  X(DepthImage)                                                                                                        \
  X(DisparityImage) X(EV) X(Extent) X(GradientImage) X(Image) X(Intensity) X(MaskImage) X(MatteImage) X(Radius)        \
      X(Refraction) X(Saturation) X(Scale) X(ShadingImage) X(Sharpness) X(TargetImage) X(Time) X(Transform) X(Weights) \
          X(Width)
#define VL_CONSTANT(name) inline constexpr const char* kVLInput##name##Key = "input" #name;
VL_INPUT_KEYS(VL_CONSTANT)
#undef VL_CONSTANT
inline constexpr const char* kVLInputVersionKey = "__inputVersion";
inline constexpr const char* kVLOutputImageKey = "outputImage";

// Options of -[VLFilter apply].
inline constexpr const char* kVLApplyOptionExtent = "extent";           // four numbers
inline constexpr const char* kVLApplyOptionDefinition = "definition";   // a VLFilterShape or four numbers; goes first
inline constexpr const char* kVLApplyOptionUserInfo = "user_info";      // for the filter's regionOf
inline constexpr const char* kVLApplyOptionColorSpace = "color_space";  // the space of the kernel's results
