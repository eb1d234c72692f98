// Keys of what a file tells about its picture, and of what a destination is told. The dictionaries in braces hold the
// values of their standard under the standard's own names: "FNumber", "DateTimeOriginal", "Latitude".
#pragma once

#define LX_PROPERTY(name, text) inline constexpr const char* kLXImageProperty##name = text;
LX_PROPERTY(PixelWidth, "PixelWidth")
LX_PROPERTY(PixelHeight, "PixelHeight")
LX_PROPERTY(Orientation, "Orientation")  // 1 to 8: which sides of the scene the first row and the first column are
LX_PROPERTY(Depth, "Depth")              // bits of a component
LX_PROPERTY(HasAlpha, "HasAlpha")
LX_PROPERTY(IsFloat, "IsFloat")
LX_PROPERTY(ColorModel, "ColorModel")
LX_PROPERTY(ColorModelRGB, "RGB")
LX_PROPERTY(ColorModelGray, "Gray")
LX_PROPERTY(ProfileName, "ProfileName")
LX_PROPERTY(DPIWidth, "DPIWidth")
LX_PROPERTY(DPIHeight, "DPIHeight")
LX_PROPERTY(Metadata, "{XMP}")  // an LXImageMetadata

LX_PROPERTY(TIFFDictionary, "{TIFF}")
LX_PROPERTY(TIFFCompression, "Compression")
LX_PROPERTY(TIFFModel, "Model")
LX_PROPERTY(ExifDictionary, "{Exif}")
LX_PROPERTY(ExifFlash, "Flash")
LX_PROPERTY(ExifCustomRendered, "CustomRendered")
LX_PROPERTY(GPSDictionary, "{GPS}")
LX_PROPERTY(MakerTavrinDictionary, "{MakerTavrin}")  // by the tags' numbers, as text

LX_PROPERTY(JPEGDictionary, "{JPEG}")
// How many pixels share a colour sample, across and down.
LX_PROPERTY(JPEGChromaSubsamplingX, "ChromaSubsamplingX")
LX_PROPERTY(JPEGChromaSubsamplingY, "ChromaSubsamplingY")
#undef LX_PROPERTY
