// Captions, keywords and the like by the standard of the press as XMP, for files that have no place for them in their
// own form. For this layer.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "Codexa/Metadata.h"

// The fields of a record, by their numbers, and the properties of XMP that say the same.
struct LXPressProperty {
  uint8_t field;
  const char *space, *prefix, *name;
  LXImageMetadataTag::Kind kind = LXImageMetadataTag::Kind::Text;
};
std::span<const LXPressProperty> LXPressProperties();

// Those that XMP doesn't tell already; its lists of keywords are completed.
LXImageMetadataTag::Children LXPropertiesOfPressRecord(std::span<const uint8_t> record,
                                                       const LXImageMetadataTag::Children& there);

// Of a field that stands there several times, such as keywords, all, as LXJoinedTexts joins them.
std::string LXPressTextOf(std::span<const uint8_t> record, uint8_t field);
inline constexpr uint8_t kLXPressPreviewFields[] = {200, 201, 202};  // a small form of the picture, and its kind
std::vector<uint8_t> LXPressRecordWithout(std::span<const uint8_t> record, std::span<const uint8_t> fields);
std::string LXJoinedTexts(std::span<const std::string>);  // as camera tags hold several authors
// A text or number, or a list of them, as one text. None of anything else.
std::optional<std::string> LXTextOfProperty(const Ref<BWObject>&);
// The records have room for so many bytes of a text.
bool LXIsCutFrom(std::string_view text, std::string_view whole);
