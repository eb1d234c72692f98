// Keys and constants of filters and their attributes.
#pragma once

// Keys of VLFilter::attributes(), for the filter and for each input.
inline constexpr const char* kVLAttributeFilterName = "VLAttributeFilterName";
// Through the control sets further down, each value is the constant's own name without the leading
// k. Dictionaries find entries by this text, so a changed value still compiles but no longer
// matches attributes that were stored or typed with the old one.
inline constexpr const char* kVLAttributeFilterDisplayName = "VLAttributeFilterDisplayName";
inline constexpr const char* kVLAttributeDescription = "VLAttributeDescription";
inline constexpr const char* kVLAttributeFilterCategories = "VLAttributeFilterCategories";
// The suffix after the underscore is part of the key. This key and the next are therefore two
// entries, and the attributes of one filter can hold both.
inline constexpr const char* kVLAttributeFilterAvailable_Ossa = "VLAttributeFilterAvailable_Ossa";
inline constexpr const char* kVLAttributeFilterAvailable_Pell = "VLAttributeFilterAvailable_Pell";
inline constexpr const char* kVLAttributeReferenceDocumentation = "VLAttributeReferenceDocumentation";
// The values for kVLAttributeType are listed in the next group; this key has no such list here.
inline constexpr const char* kVLAttributeClass = "VLAttributeClass";
inline constexpr const char* kVLAttributeType = "VLAttributeType";
inline constexpr const char* kVLAttributeDisplayName = "VLAttributeDisplayName";
inline constexpr const char* kVLAttributeDefault = "VLAttributeDefault";
// A key apart from kVLAttributeDefault, so the two values of one input can differ.
inline constexpr const char* kVLAttributeIdentity = "VLAttributeIdentity";
inline constexpr const char* kVLAttributeMin = "VLAttributeMin";
inline constexpr const char* kVLAttributeMax = "VLAttributeMax";
// The slider's limits are entries apart from kVLAttributeMin and kVLAttributeMax, so a control can
// offer a narrower range than the one given there.
inline constexpr const char* kVLAttributeSliderMin = "VLAttributeSliderMin";
inline constexpr const char* kVLAttributeSliderMax = "VLAttributeSliderMax";
// Easily confused with kVLAttributeFilterName and kVLAttributeDisplayName. All three are plain
// const char*, so the compiler accepts the wrong one and the lookup goes to another entry.
inline constexpr const char* kVLAttributeName = "VLAttributeName";

// Values of kVLAttributeType.
inline constexpr const char* kVLAttributeTypeTime = "VLAttributeTypeTime";
// Compare types by their text, for example through std::string_view. With ==, two const char* are
// compared by address, and a type that was built or read at run time has an address of its own
// even if the text is equal.
inline constexpr const char* kVLAttributeTypeScalar = "VLAttributeTypeScalar";
inline constexpr const char* kVLAttributeTypeDistance = "VLAttributeTypeDistance";
inline constexpr const char* kVLAttributeTypeAngle = "VLAttributeTypeAngle";
inline constexpr const char* kVLAttributeTypeBoolean = "VLAttributeTypeBoolean";
// Integer and count are values of their own beside the scalar type, so code that picks a control
// for numbers has to test for each of them.
inline constexpr const char* kVLAttributeTypeInteger = "VLAttributeTypeInteger";
inline constexpr const char* kVLAttributeTypeCount = "VLAttributeTypeCount";
inline constexpr const char* kVLAttributeTypePosition = "VLAttributeTypePosition";
inline constexpr const char* kVLAttributeTypeOffset = "VLAttributeTypeOffset";
// This text begins with the whole of "VLAttributeTypePosition". A test for that prefix would match
// both types, so compare the full string.
inline constexpr const char* kVLAttributeTypePosition3 = "VLAttributeTypePosition3";
inline constexpr const char* kVLAttributeTypeRectangle = "VLAttributeTypeRectangle";
inline constexpr const char* kVLAttributeTypeColor = "VLAttributeTypeColor";
// Not a variant that a test for kVLAttributeTypeColor would catch: "VLAttributeTypeOpaqueColor" is
// a different string. Code that treats all colour inputs alike must look for both.
inline constexpr const char* kVLAttributeTypeOpaqueColor = "VLAttributeTypeOpaqueColor";
inline constexpr const char* kVLAttributeTypeImage = "VLAttributeTypeImage";
inline constexpr const char* kVLAttributeTypeTransform = "VLAttributeTypeTransform";
inline constexpr const char* kVLAttributeTypeGradient = "VLAttributeTypeGradient";

// Categories by the kind of effect.
inline constexpr const char* kVLCategoryGeometryAdjustment = "VLCategoryGeometryAdjustment";
// These categories and the group after them are told apart by their text alone, so a new one needs
// a value that neither group has yet.
inline constexpr const char* kVLCategoryDistortionEffect = "VLCategoryDistortionEffect";
inline constexpr const char* kVLCategoryBlur = "VLCategoryBlur";
inline constexpr const char* kVLCategorySharpen = "VLCategorySharpen";
inline constexpr const char* kVLCategoryColorAdjustment = "VLCategoryColorAdjustment";
inline constexpr const char* kVLCategoryColorEffect = "VLCategoryColorEffect";
inline constexpr const char* kVLCategoryStylize = "VLCategoryStylize";
inline constexpr const char* kVLCategoryHalftoneEffect = "VLCategoryHalftoneEffect";
inline constexpr const char* kVLCategoryTileEffect = "VLCategoryTileEffect";
inline constexpr const char* kVLCategoryGenerator = "VLCategoryGenerator";
inline constexpr const char* kVLCategoryReduction = "VLCategoryReduction";
// Not to be mixed up with kVLAttributeTypeGradient: this one sorts filters, while that one is the
// type of an input.
inline constexpr const char* kVLCategoryGradient = "VLCategoryGradient";
inline constexpr const char* kVLCategoryTransition = "VLCategoryTransition";
inline constexpr const char* kVLCategoryCompositeOperation = "VLCategoryCompositeOperation";
// Other categories of filters. Private filters are listed only if you ask for their category.
inline constexpr const char* kVLCategoryTavrinPrivate = "VLCategoryTavrinPrivate";
// The attribute for categories is a plural, kVLAttributeFilterCategories, so a category from this
// group can stand beside one for the kind of effect.
inline constexpr const char* kVLCategoryBuiltIn = "VLCategoryBuiltIn";
inline constexpr const char* kVLCategoryStillImage = "VLCategoryStillImage";
inline constexpr const char* kVLCategoryVideo = "VLCategoryVideo";
inline constexpr const char* kVLCategoryInterlaced = "VLCategoryInterlaced";
inline constexpr const char* kVLCategoryNonSquarePixels = "VLCategoryNonSquarePixels";
inline constexpr const char* kVLCategoryHighDynamicRange = "VLCategoryHighDynamicRange";
inline constexpr const char* kVLCategoryFilterGenerator = "VLCategoryFilterGenerator";
inline constexpr const char* kVLCategoryLightingEffect = "VLCategoryLightingEffect";
inline constexpr const char* kVLCategoryXMPSerializable = "VLCategoryXMPSerializable";

// In which sets of controls a user interface shows an input.
inline constexpr const char* kVLUIParameterSet = "VLUIParameterSet";
// This and the following three are values to store under kVLUIParameterSet, which is the key.
inline constexpr const char* kVLUISetBasic = "VLUISetBasic";
inline constexpr const char* kVLUISetIntermediate = "VLUISetIntermediate";
inline constexpr const char* kVLUISetAdvanced = "VLUISetAdvanced";
inline constexpr const char* kVLUISetDevelopment = "VLUISetDevelopment";

// Keys of common inputs.
inline constexpr const char* kVLInputAngleKey = "inputAngle";
// From here on the text follows another pattern: the constant's name loses kVL and Key and starts
// in lower case, so kVLInputAspectRatioKey is "inputAspectRatio".
inline constexpr const char* kVLInputAspectRatioKey = "inputAspectRatio";
inline constexpr const char* kVLInputBackgroundImageKey = "inputBackgroundImage";
inline constexpr const char* kVLInputBiasKey = "inputBias";
inline constexpr const char* kVLInputBrightnessKey = "inputBrightness";
inline constexpr const char* kVLInputCenterKey = "inputCenter";
inline constexpr const char* kVLInputColorKey = "inputColor";
inline constexpr const char* kVLInputContrastKey = "inputContrast";
inline constexpr const char* kVLInputDepthImageKey = "inputDepthImage";
// Disparity grows as things come nearer, while depth shrinks. A map of one kind therefore can't
// simply be passed under the key of the other.
inline constexpr const char* kVLInputDisparityImageKey = "inputDisparityImage";
inline constexpr const char* kVLInputEVKey = "inputEV";
inline constexpr const char* kVLInputExtentKey = "inputExtent";
inline constexpr const char* kVLInputGradientImageKey = "inputGradientImage";
inline constexpr const char* kVLInputImageKey = "inputImage";
inline constexpr const char* kVLInputIntensityKey = "inputIntensity";
inline constexpr const char* kVLInputMaskImageKey = "inputMaskImage";
inline constexpr const char* kVLInputMatteImageKey = "inputMatteImage";
inline constexpr const char* kVLInputRadiusKey = "inputRadius";
inline constexpr const char* kVLInputRefractionKey = "inputRefraction";
inline constexpr const char* kVLInputSaturationKey = "inputSaturation";
inline constexpr const char* kVLInputScaleKey = "inputScale";
inline constexpr const char* kVLInputShadingImageKey = "inputShadingImage";
inline constexpr const char* kVLInputSharpnessKey = "inputSharpness";
inline constexpr const char* kVLInputTargetImageKey = "inputTargetImage";
inline constexpr const char* kVLInputTimeKey = "inputTime";
inline constexpr const char* kVLInputTransformKey = "inputTransform";
inline constexpr const char* kVLInputWeightsKey = "inputWeights";
inline constexpr const char* kVLInputWidthKey = "inputWidth";
// The two leading underscores break the pattern of this group. Code that collects inputs by the
// prefix "input" passes over this key, so it has to be asked for by its full text.
inline constexpr const char* kVLInputVersionKey = "__inputVersion";
// The one key of this group that names a result. Its prefix is "output", so a search for names
// that begin with "input" leaves it out.
inline constexpr const char* kVLOutputImageKey = "outputImage";

// Options of VLFilter::apply.
inline constexpr const char* kVLApplyOptionExtent = "extent";  // four numbers
// A VLFilterShape or four numbers; overrides "extent".
inline constexpr const char* kVLApplyOptionDefinition = "definition";
// Option keys are bare lower-case words joined by underscores, without the library's prefix. The
// text can't be derived as in the groups above: kVLApplyOptionUserInfo is "user_info", not
// "userInfo".
inline constexpr const char* kVLApplyOptionUserInfo = "user_info";      // passed to VLFilter::regionOf
inline constexpr const char* kVLApplyOptionColorSpace = "color_space";  // the space of the kernel's results
