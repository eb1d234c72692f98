// Pictures that a file carries beside its main one: depth, mattes, gain maps.
#pragma once

inline constexpr const char* kLXImageAuxiliaryDataTypeDepth = "kLXImageAuxiliaryDataTypeDepth";
inline constexpr const char* kLXImageAuxiliaryDataTypeDisparity = "kLXImageAuxiliaryDataTypeDisparity";
inline constexpr const char* kLXImageAuxiliaryDataTypePortraitEffectsMatte =
    "kLXImageAuxiliaryDataTypePortraitEffectsMatte";
inline constexpr const char* kLXImageAuxiliaryDataTypeSemanticSegmentationSkinMatte =
    "kLXImageAuxiliaryDataTypeSemanticSegmentationSkinMatte";
inline constexpr const char* kLXImageAuxiliaryDataTypeSemanticSegmentationHairMatte =
    "kLXImageAuxiliaryDataTypeSemanticSegmentationHairMatte";
inline constexpr const char* kLXImageAuxiliaryDataTypeSemanticSegmentationTeethMatte =
    "kLXImageAuxiliaryDataTypeSemanticSegmentationTeethMatte";
inline constexpr const char* kLXImageAuxiliaryDataTypeSemanticSegmentationGlassesMatte =
    "kLXImageAuxiliaryDataTypeSemanticSegmentationGlassesMatte";
inline constexpr const char* kLXImageAuxiliaryDataTypeSemanticSegmentationSkyMatte =
    "kLXImageAuxiliaryDataTypeSemanticSegmentationSkyMatte";
inline constexpr const char* kLXImageAuxiliaryDataTypeHDRGainMap = "kLXImageAuxiliaryDataTypeHDRGainMap";
inline constexpr const char* kLXImageAuxiliaryDataTypeISOGainMap = "kLXImageAuxiliaryDataTypeISOGainMap";

// Each is described by a dictionary: its bytes; "Width", "Height", "BytesPerRow" and "PixelFormat" (a code of four
// characters); an LXImageMetadata; and for ISO gain maps a DQPixelBuffer with the same pixels.
inline constexpr const char* kLXImageAuxiliaryDataInfoData = "kLXImageAuxiliaryDataInfoData";
inline constexpr const char* kLXImageAuxiliaryDataInfoDataDescription = "kLXImageAuxiliaryDataInfoDataDescription";
inline constexpr const char* kLXImageAuxiliaryDataInfoMetadata = "kLXImageAuxiliaryDataInfoMetadata";
inline constexpr const char* kLXImageAuxiliaryDataInfoPixelBuffer = "kLXImageAuxiliaryDataInfoPixelBuffer";
