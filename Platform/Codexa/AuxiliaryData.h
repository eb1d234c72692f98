// Pictures that a file carries beside its main one: depth, mattes, gain maps.
#pragma once

#define LX_AUXILIARY_TYPES(X)       \
  X(Depth)                          \
  X(Disparity)                      \
  X(PortraitEffectsMatte)           \
  X(SemanticSegmentationSkinMatte)  \
  X(SemanticSegmentationHairMatte)  \
  X(SemanticSegmentationTeethMatte) \
  X(SemanticSegmentationGlassesMatte) X(SemanticSegmentationSkyMatte) X(HDRGainMap) X(ISOGainMap)
#define LX_AUXILIARY_TYPE(name) \
  inline constexpr const char* kLXImageAuxiliaryDataType##name = "kLXImageAuxiliaryDataType" #name;
LX_AUXILIARY_TYPES(LX_AUXILIARY_TYPE)
#undef LX_AUXILIARY_TYPE

// Each is described by a dictionary: its bytes; "Width", "Height", "BytesPerRow" and "PixelFormat" (a code of four
// characters); an LXImageMetadata; and for ISO gain maps a DQPixelBuffer with the same pixels.
inline constexpr const char* kLXImageAuxiliaryDataInfoData = "kLXImageAuxiliaryDataInfoData";
inline constexpr const char* kLXImageAuxiliaryDataInfoDataDescription = "kLXImageAuxiliaryDataInfoDataDescription";
inline constexpr const char* kLXImageAuxiliaryDataInfoMetadata = "kLXImageAuxiliaryDataInfoMetadata";
inline constexpr const char* kLXImageAuxiliaryDataInfoPixelBuffer = "kLXImageAuxiliaryDataInfoPixelBuffer";
