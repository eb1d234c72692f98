// Converts Exif tags to properties under their standard names, and back. Internal to Codexa.
#pragma once
#include "Basework/Dictionary.h"
#include "Codexa/Metadata/ExifBlock.h"

// XMP's namespaces for copies of Exif tags.
inline constexpr std::string_view kLXTIFFSpace = "http://ns.adobe.com/tiff/1.0/";
inline constexpr std::string_view kLXExifSpace = "http://ns.adobe.com/exif/1.0/";
inline constexpr std::string_view kLXNewerExifSpace = "http://cipa.jp/exif/1.0/";  // for tags that came with Exif 2.3

void LXAddTagProperties(const LXTagBlock&, BWDictionary& properties);
// Converts properties to Exif tags, without those that describe the written file itself. Tags of the original file that
// have no name here are kept, unless the dictionary that they belong to was removed.
LXTagBlock LXTagsWithProperties(const Ref<BWDictionary>& properties);
// The tag that a property of XMP copies, by its namespace and name; null when there is none.
const LXTag* LXTagOfXMPProperty(const LXTagBlock&, std::string_view space, std::string_view name);
LXTag LXTagWithNumber(LXTagType, double);
// Changes the block's byte order, for files whose samples are little-endian. A MakerNote that depends on the old byte
// order is then left out.
void LXMakeLittleEndian(LXTagBlock&);
