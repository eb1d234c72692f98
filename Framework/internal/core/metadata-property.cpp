/*
 * Turns plain values into metadata tags and back. Writers store values as text, and nest tags as
 * children for arrays and structures. Readers first find a tag by namespace and name, then parse
 * its text; the original class isn't recorded, so the caller picks the reader that fits. A
 * property that isn't found becomes nil or no value.
 */
#include "core/metadata-property.h"

#include "Basework/Dictionary.h"
#include "Basework/Formats/IgnoringCase.h"

using Tag = LXImageMetadataTag;
using Kind = Tag::Kind;

static Ref<Tag> tag(const MetadataName& n, Kind kind, std::string text, Tag::Children children = {}) {
  return make<Tag>(Tag::Content{n.space, n.prefix, n.name, kind, std::move(text), std::move(children)});
}

Ref<Tag> metadataPropertyWithBool(const MetadataName& n, bool value) {
  return tag(n, Kind::Text, value ? "True" : "False");
}

Ref<Tag> metadataPropertyWithDouble(const MetadataName& n, double value) {
  return tag(n, Kind::Text, bwTextFromDouble(value));
}

Ref<Tag> metadataPropertyWithString(const MetadataName& n, const Ref<BWString>& value) {
  return value ? tag(n, Kind::Text, value->str()) : nullptr;
}

Ref<Tag> metadataPropertyWithArray(const MetadataName& n, const Ref<BWArray>& values) {
  Tag::Children elements;
  // Elements repeat the array's namespace and name, and become text whatever class they had.
  for (auto& value : *values) elements.push_back(tag(n, Kind::Text, value->description()));
  return tag(n, Kind::Sequence, "", std::move(elements));
}

// Builds three levels: a sequence, a structure for each dictionary, and a text tag for each key.
// One dictionary with two keys gives one structure with two fields.
Ref<Tag> metadataPropertyWithArrayOfStructs(const MetadataName& n, std::string_view fieldSpace,
                                            std::string_view fieldPrefix, const Ref<BWArray>& dictionaries) {
  Tag::Children elements;
  for (auto& one : *dictionaries) {
    Tag::Children fields;
    for (auto& [key, value] : *as<BWDictionary>(one))
      fields.push_back(tag({fieldSpace, fieldPrefix, key}, Kind::Text, value->description()));
    elements.push_back(tag(n, Kind::Structure, "", std::move(fields)));
  }
  return tag(n, Kind::Sequence, "", std::move(elements));
}

static Ref<Tag> property(const Ref<BWArray>& properties, std::string_view space, std::string_view name) {
  for (auto& one : *properties)
    if (const auto t = as<Tag>(one); t && t->name() == name && t->space() == space) return t;
  return nullptr;
}

std::optional<bool> metadataPropertyArrayGetBool(const Ref<BWArray>& p, std::string_view space, std::string_view name) {
  const auto t = property(p, space, name);
  // Text other than "true", in whatever case, is false, so "1" is too; only a missing property
  // gives no value.
  return t ? std::optional(bwEqualIgnoringCase(t->text(), "TRUE")) : std::nullopt;
}

std::optional<double> metadataPropertyArrayGetDouble(const Ref<BWArray>& p, std::string_view space,
                                                     std::string_view name) {
  const auto t = property(p, space, name);
  return t ? std::optional(bwDoubleFromText(t->text())) : std::nullopt;
}

Ref<BWString> metadataPropertyArrayGetString(const Ref<BWArray>& p, std::string_view space, std::string_view name) {
  const auto t = property(p, space, name);
  // Unlike the two readers above, checks the kind, so a sequence or structure gives nil rather
  // than its text.
  return t && t->kind() == Kind::Text ? BWString::box(t->text()) : nullptr;
}

// Returns an array with `value` of each element of the property.
template <class F>
static Ref<BWArray> elements(const Ref<Tag>& t, F&& value) {
  if (!t) return nullptr;
  auto out = make<BWArray>();
  if (t->isArray())
    for (auto& element : t->children()) out->push_back(value(*element));
  return out;
}

Ref<BWArray> metadataPropertyArrayGetArrayOfStrings(const Ref<BWArray>& p, std::string_view space,
                                                    std::string_view name) {
  return elements(property(p, space, name), [](const Tag& element) { return BWString::box(element.text()); });
}

Ref<BWArray> metadataPropertyArrayGetArrayOfStructs(const Ref<BWArray>& p, std::string_view space,
                                                    std::string_view fieldSpace, std::string_view name) {
  return elements(property(p, space, name), [&](const Tag& element) {
    auto fields = make<BWDictionary>();
    for (auto& field : element.children()) {
      if (field->space() != fieldSpace) continue;
      const std::string& text = field->text();
      // "0.5" becomes the number 0.5, while "0.1 0.5" stays text. A single word takes the number
      // path too, so it doesn't come back as text.
      fields->set(field->name(), text.find(' ') == text.npos ? Any(bwDoubleFromText(text)) : Any(text));
    }
    return fields;
  });
}
