#include <expat.h>

#include <map>
#include <memory>

#include "Codexa/Metadata.h"

namespace {

using Kind = LXImageMetadataTag::Kind;
constexpr std::string_view kRDF = "http://www.w3.org/1999/02/22-rdf-syntax-ns#";
constexpr std::string_view kXML = "http://www.w3.org/XML/1998/namespace";
constexpr char kSeparator = '|';
constexpr size_t kDepth = 64;

struct Name {
  std::string_view space, local;
  explicit Name(const char* joined) : local(joined) {
    const size_t separator = local.rfind(kSeparator);
    if (separator == local.npos) return;
    space = local.substr(0, separator);
    local.remove_prefix(separator + 1);
  }
  bool isRDF(std::string_view name) const { return space == kRDF && local == name; }
};

class Reader {
 public:
  Reader() : parser_(XML_ParserCreateNS(nullptr, kSeparator), &XML_ParserFree) {
    XML_Parser p = parser_.get();
    XML_SetUserData(p, this);
    XML_SetElementHandler(
        p, [](void* self, const char* name, const char** a) { static_cast<Reader*>(self)->start(Name(name), a); },
        [](void* self, const char*) { static_cast<Reader*>(self)->end(); });
    XML_SetCharacterDataHandler(
        p, [](void* self, const char* text, int length) { static_cast<Reader*>(self)->text({text, size_t(length)}); });
    XML_SetStartNamespaceDeclHandler(p, [](void* self, const char* prefix, const char* space) {
      if (prefix && space) static_cast<Reader*>(self)->prefixes_[space] = prefix;
    });
    // Metadata has no use for entities, and they can make a small text huge.
    XML_SetEntityDeclHandler(p, [](void* self, const char*, int, const char*, int, const char*, const char*,
                                   const char*, const char*) { static_cast<Reader*>(self)->stop(); });
  }

  Ref<LXImageMetadata> read(std::span<const uint8_t> xmp) {
    if (xmp.size() > INT32_MAX) return nullptr;
    const char* text = reinterpret_cast<const char*>(xmp.data());
    const bool good = XML_Parse(parser_.get(), text, static_cast<int>(xmp.size()), true) == XML_STATUS_OK;
    return good && sawRDF_ ? make<LXImageMetadata>(std::move(tags_)) : nullptr;
  }

 private:
  // What an element stands for. Fields are the elements right below a description or a structure.
  enum class Role { Outside, RDF, Description, Tag, Array, Ignored };
  struct Element {
    Role role = Role::Outside;
    LXImageMetadataTag::Content content;
  };

  void stop() { XML_StopParser(parser_.get(), XML_FALSE); }

  void start(const Name& name, const char** attributes) {
    if (elements_.size() == kDepth) return stop();
    Element e;
    Element outside;
    Element& parent = elements_.empty() ? outside : elements_.back();
    switch (parent.role) {
      case Role::Outside:
        if (name.isRDF("RDF")) e.role = Role::RDF;
        break;
      case Role::RDF: e.role = name.isRDF("Description") ? Role::Description : Role::Ignored; break;
      case Role::Description: e.role = Role::Tag; break;
      case Role::Tag: e.role = inTag(parent.content, name); break;
      case Role::Array: e.role = name.isRDF("li") ? Role::Tag : Role::Ignored; break;
      case Role::Ignored: e.role = Role::Ignored;
    }
    sawRDF_ |= e.role == Role::RDF;
    if (e.role == Role::Array || parent.role == Role::Array)  // elements go by the name of their array
      e.content = {parent.content.space, parent.content.prefix, parent.content.name};
    else if (e.role == Role::Tag)
      nameTag(e.content, name);
    if (e.role == Role::Tag || e.role == Role::Description) readAttributes(e, attributes);
    elements_.push_back(std::move(e));
  }

  // The value of a tag may be an array or a description of its fields.
  static Role inTag(LXImageMetadataTag::Content& tag, const Name& name) {
    static constexpr std::pair<const char*, Kind> arrays[] = {
        {"Seq", Kind::Sequence}, {"Bag", Kind::Bag}, {"Alt", Kind::Alternatives}};
    for (auto& [array, kind] : arrays) {
      if (!name.isRDF(array)) continue;
      tag.kind = kind;
      return Role::Array;
    }
    if (name.isRDF("Description")) {
      tag.kind = Kind::Structure;
      return Role::Description;
    }
    return tag.kind == Kind::Structure ? Role::Tag : Role::Ignored;
  }

  void nameTag(LXImageMetadataTag::Content& tag, const Name& name) const {
    tag.space = name.space;
    tag.name = name.local;
    const auto prefix = prefixes_.find(tag.space);
    if (prefix != prefixes_.end()) tag.prefix = prefix->second;
  }

  void readAttributes(Element& e, const char** attributes) const {
    for (; *attributes; attributes += 2) {
      const Name name(attributes[0]);
      if (name.isRDF("parseType") && std::string_view(attributes[1]) == "Resource") e.content.kind = Kind::Structure;
      if (name.isRDF("resource")) e.content.text = attributes[1];
      if (name.space.empty() || name.space == kRDF || name.space == kXML) continue;
      LXImageMetadataTag::Content field;
      nameTag(field, name);
      field.text = attributes[1];
      e.content.kind = Kind::Structure;
      e.content.children.push_back(make<LXImageMetadataTag>(std::move(field)));
    }
  }

  void text(std::string_view part) {
    if (elements_.empty()) return;
    Element& e = elements_.back();
    if (e.role == Role::Tag && e.content.kind == Kind::Text) e.content.text += part;
  }

  void end() {
    Element e = std::move(elements_.back());
    elements_.pop_back();
    if (elements_.empty()) return;
    Element& parent = elements_.back();
    auto& siblings = parent.role == Role::RDF ? tags_ : parent.content.children;
    if (e.role == Role::Tag) {
      if (e.content.kind != Kind::Text) e.content.text.clear();
      siblings.push_back(make<LXImageMetadataTag>(std::move(e.content)));
    } else if (e.role == Role::Description || e.role == Role::Array) {
      std::move(e.content.children.begin(), e.content.children.end(), std::back_inserter(siblings));
    }
  }

  std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser_;
  std::map<std::string, std::string, std::less<>> prefixes_;
  std::vector<Element> elements_;
  LXImageMetadataTag::Children tags_;
  bool sawRDF_ = false;
};

}  // namespace

Ref<LXImageMetadata> LXImageMetadataCreateFromXMPData(std::span<const uint8_t> xmp) { return Reader().read(xmp); }
