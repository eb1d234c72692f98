/*
 * Reads XMP into a tree of metadata tags in one pass of expat. The callbacks keep a stack of open
 * elements: start() gives an element its role, which depends on its parent's, text() fills the top
 * one, and end() pops it and hands the finished tag to the element around it or to the top-level
 * list. Namespace declarations are on a second stack that shrinks with the first. Nesting, the
 * length of namespaces and the work are limited, and going over a limit gives no result at all
 * rather than a part of it.
 */
#include <expat.h>

#include <algorithm>
#include <map>
#include <memory>
#include <unordered_map>

#include "Codexa/Budget.h"
#include "Codexa/Metadata.h"

namespace {

using Kind = LXImageMetadataTag::Kind;
constexpr std::string_view kRDF = "http://www.w3.org/1999/02/22-rdf-syntax-ns#";
constexpr std::string_view kXMLPrefix = "xml", kNamespaceAttribute = "xmlns";
constexpr size_t kDepth = 64, kLongestNamespace = 1000;
// A tag takes 150 bytes of memory. Photos that were edited for years have one for every 11 bytes of text.
constexpr size_t kCostOfTag = 64;

struct Namespace {
  Ref<BWString> prefix, space;
};
struct Name {
  Namespace in;
  std::string_view prefix, local;
  bool isRDF(std::string_view name) const { return local == name && in.space->str() == kRDF; }
  bool isLanguage() const { return prefix == kXMLPrefix && local == "lang"; }
};

class Reader {
 public:
  // expat could resolve the prefixes, but it would write out the whole namespace for each name.
  explicit Reader(size_t size) : parser_(XML_ParserCreate(nullptr), &XML_ParserFree), budget_(size) {
    XML_Parser p = parser_.get();
    // expat takes plain functions, so the lambdas capture nothing and find the Reader through the
    // user data. The Reader must therefore stay at its address while it parses.
    XML_SetUserData(p, this);
    XML_SetElementHandler(
        p, [](void* self, const char* name, const char** a) { static_cast<Reader*>(self)->start(name, a); },
        [](void* self, const char*) { static_cast<Reader*>(self)->end(); });
    XML_SetCharacterDataHandler(
        p, [](void* self, const char* text, int length) { static_cast<Reader*>(self)->text({text, size_t(length)}); });
    // Metadata has no use for entities and default attributes, and they can make a small text huge.
    XML_SetStartDoctypeDeclHandler(p, [](void* self, const char*, const char*, const char*, int hasDeclarations) {
      if (hasDeclarations) static_cast<Reader*>(self)->stop();
    });
  }

  Ref<LXImageMetadata> read(std::span<const uint8_t> xmp) {
    if (xmp.size() > INT32_MAX) return nullptr;
    while (!xmp.empty() && xmp.back() == 0) xmp = xmp.first(xmp.size() - 1);  // some programs append a terminating zero
    const char* text = reinterpret_cast<const char*>(xmp.data());
    // The whole text is passed at once and marked as final, so an element that is left open is an
    // error.
    const bool good = XML_Parse(parser_.get(), text, static_cast<int>(xmp.size()), true) == XML_STATUS_OK;
    dropRepeated(tags_);
    return good && !stopped_ && sawRDF_ ? make<LXImageMetadata>(std::move(tags_)) : nullptr;
  }

 private:
  // What an XML element stands for. Fields are the elements right below a description or a structure.
  enum class Role { Outside, RDF, Description, Tag, Array, Ignored };
  struct Element {
    Role role = Role::Outside;
    LXImageMetadataTag::Content content;
    size_t namespaces = 0;  // how many were declared before this element
  };

  // Valid XMP has each property, and each field of a structure, only once. Some programs write them twice; thousands
  // would all be compared with the same Exif tag, or with each other.
  static void dropRepeated(LXImageMetadataTag::Children& tags) {
    constexpr int kMost = 10;
    std::map<std::pair<std::string_view, std::string_view>, int> counts;
    // Of 12 tags with the same name and namespace, the first 10 stay, in their order.
    std::erase_if(tags, [&](const auto& tag) { return ++counts[{tag->space(), tag->name()}] > kMost; });
  }

  void stop() {
    // expat may still make some callbacks after it is told to stop, so the handlers check this
    // flag themselves.
    stopped_ = true;
    XML_StopParser(parser_.get(), XML_FALSE);
  }

  void declareNamespaces(const char** attributes) {
    for (; *attributes; attributes += 2) {
      std::string_view name = attributes[0];
      if (!name.starts_with(kNamespaceAttribute)) continue;
      name.remove_prefix(kNamespaceAttribute.size());
      // "xmlns" is kept with an empty prefix, for names that have none; "xmlns:dc" gives "dc"; a
      // name such as "xmlnsx" is no declaration.
      if (!name.empty() && name[0] != ':') continue;
      const std::string_view space = attributes[1];
      if (space.size() > kLongestNamespace) return stop();
      namespaces_.push_back({name.substr(!name.empty()), space});
    }
  }

  Name nameOf(std::string_view text) {
    // The search below may pass all declarations in scope, so a lookup costs as many units as
    // there are. It goes from the newest back, so that an inner declaration hides an outer one
    // with the same prefix.
    spend(namespaces_.size());
    const size_t colon = text.find(':');
    const bool prefixed = colon != text.npos;
    Name name{{}, text.substr(0, prefixed ? colon : 0), text.substr(prefixed ? colon + 1 : 0)};
    const auto found = std::ranges::find(namespaces_.rbegin(), namespaces_.rend(), name.prefix,
                                         [](const Namespace& n) -> std::string_view { return n.prefix->str(); });
    if (found != namespaces_.rend())
      name.in = *found;
    else if (prefixed && name.prefix != kXMLPrefix)
      stop();
    return name;
  }

  void start(const char* qualified, const char** attributes) {
    if (stopped_) return;
    if (elements_.size() == kDepth) return stop();
    Element e;
    // Counted before the element's own declarations are added, so that end() removes just those.
    // They must be added before nameOf() is called, as they apply to the element's own name too.
    e.namespaces = namespaces_.size();
    declareNamespaces(attributes);
    const Name name = nameOf(qualified);
    Element outside;
    Element& parent = elements_.empty() ? outside : elements_.back();
    switch (parent.role) {
      case Role::Outside:
        // Elements around rdf:RDF, such as x:xmpmeta, stay Outside, so that it is found below them
        // too.
        if (name.isRDF("RDF")) e.role = Role::RDF;
        break;
      case Role::RDF: e.role = name.isRDF("Description") ? Role::Description : Role::Ignored; break;
      case Role::Description: e.role = Role::Tag; break;
      case Role::Tag: e.role = inTag(parent.content, name); break;
      case Role::Array: e.role = name.isRDF("li") ? Role::Tag : Role::Ignored; break;
      case Role::Ignored: e.role = Role::Ignored;
    }
    sawRDF_ |= e.role == Role::RDF;
    if (e.role == Role::Array || parent.role == Role::Array)  // array elements get their array's name
      e.content = {parent.content.space, parent.content.prefix, parent.content.name};
    else if (e.role == Role::Tag)
      nameTag(e.content, name);
    spend(kCostOfTag);
    if (e.role == Role::Tag || e.role == Role::Description) readAttributes(e, attributes);
    // This has to come last, because parent may dangle once the vector has grown.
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
    // If rdf:parseType="Resource" or a field among the attributes has already made the tag a
    // structure, its fields may follow without a Description around them.
    return tag.kind == Kind::Structure ? Role::Tag : Role::Ignored;
  }

  void nameTag(LXImageMetadataTag::Content& tag, const Name& name) {
    tag.space = name.in.space;
    tag.prefix = name.in.prefix;
    auto known = names_.find(name.local);
    if (known == names_.end()) {
      const Ref<BWString> text = name.local;
      // The key views the string that the entry itself holds, not name.local, which points into
      // memory that expat reuses.
      known = names_.emplace(text->str(), text).first;
    }
    tag.name = known->second;
  }
  void spend(size_t cost) {
    if (!budget_.spend(cost)) stop();
  }

  void readAttributes(Element& e, const char** attributes) {
    for (; *attributes && !stopped_; attributes += 2) {
      if (std::string_view(attributes[0]).starts_with(kNamespaceAttribute)) continue;
      const Name name = nameOf(attributes[0]);
      if (name.isLanguage() && e.role == Role::Tag) e.content.language = attributes[1];
      if (name.isRDF("parseType") && std::string_view(attributes[1]) == "Resource") e.content.kind = Kind::Structure;
      if (name.isRDF("resource")) e.content.text = attributes[1];
      // RDF's own attributes, such as rdf:about, describe the element and are no fields, except
      // rdf:value, which holds the value of a tag with qualifiers.
      const bool isAboutTheElement = name.in.space->str() == kRDF && !name.isRDF("value");
      if (name.prefix.empty() || name.prefix == kXMLPrefix || isAboutTheElement) continue;
      // What is left is the short form of a field: dc:format="image/png" on a Description right
      // below rdf:RDF becomes a top-level tag once end() has moved it up.
      LXImageMetadataTag::Content field;
      nameTag(field, name);
      spend(kCostOfTag);
      field.text = attributes[1];
      e.content.kind = Kind::Structure;
      e.content.children.push_back(make<LXImageMetadataTag>(std::move(field)));
    }
  }

  void text(std::string_view part) {
    if (elements_.empty() || stopped_) return;
    Element& e = elements_.back();
    // expat may split one text over several calls, so the parts are joined.
    if (e.role == Role::Tag && e.content.kind == Kind::Text) e.content.text += part;
  }

  void end() {
    if (stopped_) return;
    Element e = std::move(elements_.back());
    elements_.pop_back();
    namespaces_.resize(e.namespaces);
    if (elements_.empty()) return;
    Element& parent = elements_.back();
    auto& siblings = parent.role == Role::RDF ? tags_ : parent.content.children;
    if (e.role == Role::Tag) {
      // Line breaks before the first child were taken for text, as the kind was still Text then.
      if (e.content.kind != Kind::Text) e.content.text.clear();
      // Arrays are left out because their elements share one name: a list of 200 keywords would
      // shrink to 10.
      if (e.content.kind == Kind::Structure) dropRepeated(e.content.children);
      siblings.push_back(make<LXImageMetadataTag>(std::move(e.content)));
    } else if (e.role == Role::Description || e.role == Role::Array) {
      // These are only wrappers, so their children move up. For a tag with an rdf:Bag, each rdf:li
      // goes to the Bag first, and to the tag when the Bag ends.
      std::move(e.content.children.begin(), e.content.children.end(), std::back_inserter(siblings));
    }
  }

  std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser_;
  std::vector<Namespace> namespaces_;  // the declarations in scope, the newest last
  std::vector<Element> elements_;
  LXImageMetadataTag::Children tags_;
  std::unordered_map<std::string_view, Ref<BWString>> names_;  // each name once, however many tags have it
  codexa::Budget budget_;
  bool sawRDF_ = false, stopped_ = false;
};

}  // namespace

Ref<LXImageMetadata> LXImageMetadataCreateFromXMPData(std::span<const uint8_t> xmp) {
  return Reader(xmp.size()).read(xmp);
}
