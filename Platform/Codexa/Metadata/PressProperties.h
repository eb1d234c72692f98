// IPTC records: captions, keywords and the like. They become XMP in files that can't store the record itself. Internal
// to Codexa.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "Codexa/Metadata.h"

// The fields of an IPTC record, by number, and the XMP properties with the same meaning.
struct LXPressProperty {
  uint8_t field;
  const char *space, *prefix, *name;
  LXImageMetadataTag::Kind kind = LXImageMetadataTag::Kind::Text;
};
std::span<const LXPressProperty> LXPressProperties();

// Returns the fields that `there` lacks as XMP properties. If it has a list, such as keywords,
// the missing entries are added.
LXImageMetadataTag::Children LXPropertiesOfPressRecord(std::span<const uint8_t> record,
                                                       const LXImageMetadataTag::Children& there);

// Returns the text of a field. If the record has the field several times, as for keywords,
// LXJoinedTexts joins the texts.
std::string LXPressTextOf(std::span<const uint8_t> record, uint8_t field);
inline constexpr uint8_t kLXPressPreviewFields[] = {200, 201, 202};  // a preview, and its format
std::vector<uint8_t> LXPressRecordWithout(std::span<const uint8_t> record, std::span<const uint8_t> fields);
std::string LXJoinedTexts(std::span<const std::string>);  // separated by "; ", as Exif has several authors
// Converts a text, a number, or a list of these to one text. Nullopt for anything else.
std::optional<std::string> LXTextOfProperty(const Ref<BWObject>&);
// Whether `text` is equal to `whole`, or its beginning: IPTC fields have a limited length.
bool LXIsCutFrom(std::string_view text, std::string_view whole);
