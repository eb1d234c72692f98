// Keys of the properties that an image source returns and a destination takes. A key in braces, such as "{Exif}", has a
// dictionary with the values of that standard under their standard names: "FNumber", "DateTimeOriginal", "Latitude".
#pragma once

inline constexpr const char* kLXImagePropertyPixelWidth = "PixelWidth";
inline constexpr const char* kLXImagePropertyPixelHeight = "PixelHeight";
// The Exif orientation, 1 to 8. "{TIFF}" has a copy of it. You may change either; if you change both, this one is used.
inline constexpr const char* kLXImagePropertyOrientation = "Orientation";
inline constexpr const char* kLXImagePropertyDepth = "Depth";  // bits of a component
inline constexpr const char* kLXImagePropertyHasAlpha = "HasAlpha";
inline constexpr const char* kLXImagePropertyIsFloat = "IsFloat";
inline constexpr const char* kLXImagePropertyColorModel = "ColorModel";
inline constexpr const char* kLXImagePropertyColorModelRGB = "RGB";
inline constexpr const char* kLXImagePropertyColorModelGray = "Gray";
inline constexpr const char* kLXImagePropertyProfileName = "ProfileName";
inline constexpr const char* kLXImagePropertyDPIWidth = "DPIWidth";
inline constexpr const char* kLXImagePropertyDPIHeight = "DPIHeight";
inline constexpr const char* kLXImagePropertyMetadata = "{XMP}";  // an LXImageMetadata
// Everything else that the file contained, for files written later. It is used together with the dictionaries below: if
// you remove "{GPS}", the location isn't written at all.
inline constexpr const char* kLXImagePropertyFileRecord = "{File}";
// For a destination: true if the image was cropped or warped, or became a part of a larger
// one, since the file was read.
inline constexpr const char* kLXImagePropertyIsCropped = "IsCropped";
// For a destination: how the image was rotated or mirrored since the file was read, as an Exif orientation. Without
// this key that is derived from the file's orientation and the current one.
inline constexpr const char* kLXImagePropertyTurn = "Turn";
// For a destination: true if the image was cropped or rotated after "{XMP}" was set, so that
// positions in the XMP no longer fit.
inline constexpr const char* kLXImagePropertyIsMovedSinceMetadata = "IsMovedSinceMetadata";

inline constexpr const char* kLXImagePropertyTIFFDictionary = "{TIFF}";
inline constexpr const char* kLXImagePropertyTIFFCompression = "Compression";  // for a destination: 5 (LZW), or none
inline constexpr const char* kLXImagePropertyTIFFModel = "Model";
inline constexpr const char* kLXImagePropertyExifDictionary = "{Exif}";
inline constexpr const char* kLXImagePropertyExifFlash = "Flash";
inline constexpr const char* kLXImagePropertyExifCustomRendered = "CustomRendered";
// Files store unsigned degrees, minutes and seconds, with the hemisphere in a "Ref" such as "LatitudeRef".
// You may also give signed degrees. Put those into a new dictionary, because an old "Ref" would still
// apply to numbers without a sign.
inline constexpr const char* kLXImagePropertyGPSDictionary = "{GPS}";
inline constexpr const char* kLXImagePropertyMakerTavrinDictionary = "{MakerTavrin}";  // keys: tag numbers as text

// Read-only: derived from the XMP, and only the XMP is written. "Regions" has a list of regions, each with a type, the
// "X" and "Y" of its centre from the top left, a "Width" and a "Height", all from 0 to 1.
inline constexpr const char* kLXImagePropertyExifAuxDictionary = "{ExifAux}";
inline constexpr const char* kLXImagePropertyExifAuxROIRegionList = "RegionList";
inline constexpr const char* kLXImagePropertyExifAuxROIRegionType = "Type";
inline constexpr const char* kLXImagePropertyExifAuxROIRegionFocusType = "Focus";

inline constexpr const char* kLXImagePropertyJPEGDictionary = "{JPEG}";
// How many pixels share a colour sample, across and down.
inline constexpr const char* kLXImagePropertyJPEGChromaSubsamplingX = "ChromaSubsamplingX";
inline constexpr const char* kLXImagePropertyJPEGChromaSubsamplingY = "ChromaSubsamplingY";
