#include "Codexa/Metadata/PressProperties.h"

#include <algorithm>

#include "Basework/XML.h"

namespace {

using Tag = LXImageMetadataTag;
using Kind = Tag::Kind;

struct Property {
  uint8_t field;
  const char* name;
  Kind kind = Kind::Text;
};
constexpr Property kOfDublinCore[] = {{5, "title", Kind::Alternatives},
                                      {25, "subject", Kind::Bag},
                                      {80, "creator", Kind::Sequence},
                                      {116, "rights", Kind::Alternatives},
                                      {120, "description", Kind::Alternatives}};
constexpr Property kOfPhotoshop[] = {{15, "Category"},     {20, "SupplementalCategories", Kind::Bag},
                                     {40, "Instructions"}, {85, "AuthorsPosition"},
                                     {90, "City"},         {95, "State"},
                                     {101, "Country"},     {103, "TransmissionReference"},
                                     {105, "Headline"},    {110, "Credit"},
                                     {115, "Source"},      {122, "CaptionWriter"}};

// Old programs write Latin letters in one byte.
std::string inUTF8(std::string_view text) {
  std::string xml, out;
  if (bwAppendXMLText(xml, text)) return std::string(text);
  for (const char c : text) {
    const auto byte = static_cast<uint8_t>(c);
    if (byte >= 0x80)
      out += {static_cast<char>(0xC0 | byte >> 6), static_cast<char>(0x80 | (byte & 0x3F))};
    else if (byte >= ' ' || byte == '\n' || byte == '\t')
      out += c;
  }
  return out;
}

std::vector<std::string> textsOf(std::span<const uint8_t> record, uint8_t wanted) {
  constexpr uint8_t kMark = 0x1C, kApplication = 2;
  std::vector<std::string> texts;
  while (record.size() >= 5 && record[0] == kMark) {
    const size_t length = size_t{record[3]} << 8 | record[4];
    if (length > record.size() - 5) break;
    const std::string_view text(reinterpret_cast<const char*>(record.data()) + 5, length);
    if (record[1] == kApplication && record[2] == wanted) texts.push_back(inUTF8(text));
    record = record.subspan(5 + length);
  }
  return texts;
}

void add(Tag::Children& tags, std::span<const uint8_t> record, std::span<const Property> properties, const char* space,
         const char* prefix) {
  for (const Property& p : properties) {
    const auto texts = textsOf(record, p.field);
    if (texts.empty()) continue;
    Tag::Content property{space, prefix, p.name, p.kind, p.kind == Kind::Text ? texts[0] : "", {}, ""};
    const char* language = p.kind == Kind::Alternatives ? "x-default" : "";
    if (p.kind != Kind::Text)
      for (const std::string& text : texts)
        property.children.push_back(make<Tag>(Tag::Content{space, prefix, p.name, Kind::Text, text, {}, language}));
    tags.push_back(make<Tag>(std::move(property)));
  }
}

}  // namespace

Tag::Children LXPropertiesOfPressRecord(std::span<const uint8_t> record) {
  Tag::Children tags;
  add(tags, record, kOfDublinCore, "http://purl.org/dc/elements/1.1/", "dc");
  add(tags, record, kOfPhotoshop, "http://ns.adobe.com/photoshop/1.0/", "photoshop");
  return tags;
}
