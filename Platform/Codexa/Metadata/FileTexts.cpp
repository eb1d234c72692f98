/*
 * Collects the texts that stand beside a file's tags, brings them to UTF-8 and turns those with
 * known keywords into XMP properties. LXPropertiesOfTexts goes through a table of keywords and
 * converts dates with LXDateInText, other texts with LXTextInUTF8.
 */
#include "Codexa/Metadata/FileTexts.h"

#include <algorithm>

#include "Basework/Formats/UTF8.h"
#include "Basework/Formats/XML.h"
#include "Codexa/Metadata/DatesInText.h"

using Tag = LXImageMetadataTag;

void LXAddText(LXFileTexts& texts, std::string_view keyword, std::string_view text) {
  constexpr size_t kMost = 1000;
  if (texts.size() < kMost && !text.empty()) texts.push_back({std::string(keyword), std::string(text)});
}

std::string LXTextInUTF8(std::string_view text) {
  // If there are only zeros, find_last_not_of returns npos, and npos + 1 wraps to 0, which leaves
  // an empty text.
  text = text.substr(0, text.find_last_not_of('\0') + 1);
  if (bwIsXMLText(text)) return std::string(text);
  std::string out;
  for (const char c : text) {
    const auto byte = static_cast<uint8_t>(c);
    // The byte is its own Latin-1 code point: 0xE9 becomes C3 A9. Control characters other than
    // newline and tab are dropped, carriage returns too.
    if (byte >= ' ' || byte == '\n' || byte == '\t') bwAppendUTF8(out, byte);
  }
  return out;
}

Tag::Children LXPropertiesOfTexts(const LXFileTexts& texts, const Tag::Children& there) {
  constexpr const char *kDublinCore = "http://purl.org/dc/elements/1.1/", *kExif = "http://ns.adobe.com/exif/1.0/",
                       *kBasic = "http://ns.adobe.com/xap/1.0/", *kPhotoshop = "http://ns.adobe.com/photoshop/1.0/";
  constexpr struct {
    std::string_view keyword;
    const char *space, *prefix, *name;
    Tag::Kind kind;
  } kProperties[] = {{"Title", kDublinCore, "dc", "title", Tag::Kind::Alternatives},
                     {"Author", kDublinCore, "dc", "creator", Tag::Kind::Sequence},
                     {"Description", kDublinCore, "dc", "description", Tag::Kind::Alternatives},
                     {"Copyright", kDublinCore, "dc", "rights", Tag::Kind::Alternatives},
                     {kLXCommentKeyword, kExif, "exif", "UserComment", Tag::Kind::Alternatives},
                     {"Software", kBasic, "xmp", "CreatorTool", Tag::Kind::Text},
                     {kLXDateKeyword, kPhotoshop, "photoshop", "DateCreated", Tag::Kind::Text}};
  Tag::Children wanted;
  for (const auto& p : kProperties) {
    // The first text with the keyword counts. A property that is there already wins over it,
    // compared by namespace and name, whatever its prefix.
    const auto found = std::ranges::find(texts, p.keyword, &LXFileText::keyword);
    const bool isTold =
        std::ranges::any_of(there, [&](auto& t) { return t->space() == p.space && t->name() == p.name; });
    if (found == texts.end() || isTold) continue;
    const std::string text = p.keyword == kLXDateKeyword ? LXDateInText(found->text) : LXTextInUTF8(found->text);
    if (text.empty()) continue;
    // A "Title" of "Sea" becomes a list of alternatives with one child, marked x-default. An
    // "Author" becomes a sequence of one, even if the text names several people.
    const char* language = p.kind == Tag::Kind::Alternatives ? "x-default" : "";
    Tag::Content property{p.space, p.prefix, p.name, p.kind};
    if (p.kind == Tag::Kind::Text)
      property.text = text;
    else
      property.children = {make<Tag>(Tag::Content{p.space, p.prefix, p.name, Tag::Kind::Text, text, {}, language})};
    wanted.push_back(make<Tag>(std::move(property)));
  }
  return wanted;
}
