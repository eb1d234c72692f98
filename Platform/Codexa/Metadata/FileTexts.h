// Texts for people that stand beside the tags: the comments of JPEG files, and what PNG files have under keywords.
// Internal to Codexa.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "Codexa/Metadata.h"

struct LXFileText {
  std::string keyword, text;  // a comment's text has the bytes that it had, whatever their encoding
  bool operator==(const LXFileText&) const = default;
};
using LXFileTexts = std::vector<LXFileText>;

inline constexpr std::string_view kLXCommentKeyword = "Comment", kLXDateKeyword = "Creation Time";

// Adds a text. A hostile file can have any number of them, so only a thousand are kept.
void LXAddText(LXFileTexts&, std::string_view keyword, std::string_view text);
// Text that isn't UTF-8 is taken for Latin-1, which old programs write.
std::string LXTextInUTF8(std::string_view);
// Converts texts to XMP properties, for formats that can't store them otherwise. Those that `there`
// contains already are left out.
LXImageMetadataTag::Children LXPropertiesOfTexts(const LXFileTexts&, const LXImageMetadataTag::Children& there);
