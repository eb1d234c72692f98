// Keys of what a file tells about its picture, and of what a destination is told. The dictionaries in braces hold the
// values of their standard under the standard's own names: "FNumber", "DateTimeOriginal", "Latitude".
#pragma once

inline constexpr const char* kLXImagePropertyPixelWidth = "PixelWidth";
inline constexpr const char* kLXImagePropertyPixelHeight = "PixelHeight";
// 1 to 8: which sides of the scene the first row and the first column are. "{TIFF}" repeats what the file said; a
// change there counts as long as this one still says it, too.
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
// What else the file told, for files written later. Each part goes with the dictionary below that it belongs to: who
// removes "{GPS}" removes the place altogether.
inline constexpr const char* kLXImagePropertyFileRecord = "{File}";
// For a destination: true when a part of what the properties tell about was cut off, or it is only a part of the
// picture, or was bent.
inline constexpr const char* kLXImagePropertyIsCropped = "IsCropped";
// For a destination: how the picture was turned since it lay as in the file that the properties come from, as the
// orientation that would show it so. Unless it is given, the orientations before and now tell.
inline constexpr const char* kLXImagePropertyTurn = "Turn";
// For a destination: true when the picture was cropped or turned after "{XMP}" was set, and marks in that lie
// elsewhere.
inline constexpr const char* kLXImagePropertyIsMovedSinceMetadata = "IsMovedSinceMetadata";

inline constexpr const char* kLXImagePropertyTIFFDictionary = "{TIFF}";
inline constexpr const char* kLXImagePropertyTIFFCompression = "Compression";  // for a destination: 5 (LZW), or none
inline constexpr const char* kLXImagePropertyTIFFModel = "Model";
inline constexpr const char* kLXImagePropertyExifDictionary = "{Exif}";
inline constexpr const char* kLXImagePropertyExifFlash = "Flash";
inline constexpr const char* kLXImagePropertyExifCustomRendered = "CustomRendered";
// Files hold degrees, minutes and seconds, and the side as a "Ref"; writers take signed numbers of degrees, too. Give
// those in a new dictionary: a "Ref" that was there holds for a number without a sign.
inline constexpr const char* kLXImagePropertyGPSDictionary = "{GPS}";
inline constexpr const char* kLXImagePropertyMakerTavrinDictionary = "{MakerTavrin}";  // by the tags' numbers, as text

// Read from the XMP, which alone is written. Its "Regions" hold a list; each region has a type, the "X" and "Y" of its
// centre from the top left, a "Width" and a "Height", all from 0 to 1.
inline constexpr const char* kLXImagePropertyExifAuxDictionary = "{ExifAux}";
inline constexpr const char* kLXImagePropertyExifAuxROIRegionList = "RegionList";
inline constexpr const char* kLXImagePropertyExifAuxROIRegionType = "Type";
inline constexpr const char* kLXImagePropertyExifAuxROIRegionFocusType = "Focus";

inline constexpr const char* kLXImagePropertyJPEGDictionary = "{JPEG}";
// How many pixels share a colour sample, across and down.
inline constexpr const char* kLXImagePropertyJPEGChromaSubsamplingX = "ChromaSubsamplingX";
inline constexpr const char* kLXImagePropertyJPEGChromaSubsamplingY = "ChromaSubsamplingY";
