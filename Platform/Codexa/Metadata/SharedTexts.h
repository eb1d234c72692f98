// Titles, captions, authors, rights and keywords, which a file tells in up to five places, dates, lenses and owners,
// which it tells in up to three, stars, and cities, headlines and the like, which it tells in two. Who changes one of
// them means all, and most programs look at one place only. For this layer.
#pragma once
#include "Codexa/Metadata/FileRecord.h"

// In the language for readers of any other. A list is one text, as camera tags hold several authors.
std::string LXTextOfXMP(const Ref<LXImageMetadata>&, std::string_view space, std::string_view name);

// Where the old text still stands after it was changed elsewhere.
struct LXOldTexts {
  std::vector<uint16_t> tags;                                             // of the main directory
  std::vector<std::pair<std::string_view, std::string_view>> properties;  // of XMP, by namespace and name
  std::vector<uint8_t> pressFields;
  std::vector<std::string_view> keywords;  // of texts
  bool has(const LXImageMetadataTag&) const;
};
// The tags are those of the properties. Who removes a whole dictionary of them, or the XMP, says nothing of the rest.
LXOldTexts LXFindOldTexts(const BWDictionary& properties, const LXTagBlock&);
