// Finds outdated copies of texts. A file has titles, captions, authors, rights and keywords in up to five places, such
// as Exif, XMP and IPTC; dates, lenses and owners in up to three; ratings, cities, headlines and the like in two. If an
// application changes one copy, the others must not be written any more, because most programs only look at one place.
// Internal to Codexa.
#pragma once
#include "Codexa/Metadata/FileRecord.h"

// Returns the text of an XMP property in the default language. The texts of a list are joined.
std::string LXTextOfXMP(const Ref<LXImageMetadata>&, std::string_view space, std::string_view name);

// The places that still have the old text after it was changed elsewhere.
struct LXOldTexts {
  std::vector<uint16_t> tags;                                             // tags of the main IFD
  std::vector<std::pair<std::string_view, std::string_view>> properties;  // XMP properties, by namespace and name
  std::vector<uint8_t> pressFields;
  std::vector<std::string_view> keywords;  // keywords of LXFileTexts
  bool has(const LXImageMetadataTag&) const;
};
// The tags must have been made from the properties. If a whole dictionary or the XMP was removed,
// its texts don't count as changed.
LXOldTexts LXFindOldTexts(const BWDictionary& properties, const LXTagBlock&);
