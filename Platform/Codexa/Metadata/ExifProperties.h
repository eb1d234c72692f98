// Tags as properties, by the names of their standard, and back. For this layer.
#pragma once
#include "Basework/Dictionary.h"
#include "Codexa/Metadata/ExifBlock.h"

// The namespaces in which XMP repeats such tags.
inline constexpr std::string_view kLXTIFFSpace = "http://ns.adobe.com/tiff/1.0/";
inline constexpr std::string_view kLXExifSpace = "http://ns.adobe.com/exif/1.0/";
inline constexpr std::string_view kLXNewerExifSpace = "http://cipa.jp/exif/1.0/";  // of tags since version 2.3

void LXAddTagProperties(const LXTagBlock&, BWDictionary& properties);
// What the properties hold of a camera's tags, without those that only the written file can know. Tags that stand in
// the picture's first file and have no name here go with the dictionary that they belong to.
LXTagBlock LXTagsWithProperties(const Ref<BWDictionary>& properties);
// The tag that a property of XMP copies, by its namespace and name; null when there is none.
const LXTag* LXTagOfXMPProperty(const LXTagBlock&, std::string_view space, std::string_view name);
LXTag LXTagWithNumber(LXTagType, double);
// For files whose samples are little-endian. What a maker's note of the other order says is lost without its place.
void LXMakeLittleEndian(LXTagBlock&);
