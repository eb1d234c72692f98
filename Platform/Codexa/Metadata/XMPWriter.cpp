/*
 * Writes a tree of metadata tags as an XMP packet. A first pass over the whole tree picks a prefix
 * for each namespace, because they are declared at the top, before any tag is written. The second
 * pass looks the prefixes up while it writes attributes and nested elements. A name or text that
 * can't be written only clears a flag on the way, and at the end the whole packet is dropped for
 * it.
 */
#include <algorithm>
#include <map>
#include <set>

#include "Basework/Formats/XML.h"
#include "Codexa/Metadata.h"
#include "Codexa/Metadata/GainMapXMP.h"

namespace {

using Kind = LXImageMetadataTag::Kind;

bool isXMLName(std::string_view name) {
  // A colon is refused, as it separates the prefix from the name. Bytes from 0x80 on belong to
  // UTF-8 characters outside ASCII, and pass without a closer look.
  const auto is = [](char c, bool first) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || static_cast<unsigned char>(c) >= 0x80 ||
           (!first && ((c >= '0' && c <= '9') || c == '-' || c == '.'));
  };
  return !name.empty() && is(name[0], true) &&
         std::all_of(name.begin(), name.end(), [&](char c) { return is(c, false); });
}

// XMP allows a text in both forms, but widely used readers of gain maps look for attributes only.
bool isAttribute(const Ref<LXImageMetadataTag>& tag) {
  return tag->kind() == Kind::Text && (tag->space() == kLXGainMapSpace || tag->space() == kLXContainerItemSpace);
}

constexpr const char* kRDF = "http://www.w3.org/1999/02/22-rdf-syntax-ns#";

class Writer {
 public:
  Ref<BWData> write(const LXImageMetadataTag::Children& tags) {
    for (auto& tag : tags) gatherSpaces(*tag);
    out_ =
        "<?xpacket begin=\"\xef\xbb\xbf\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>\n"
        "<x:xmpmeta xmlns:x=\"adobe:ns:meta/\">\n"
        "<rdf:RDF xmlns:rdf=\"" +
        std::string(kRDF) + "\">\n<rdf:Description rdf:about=\"\"";
    for (auto& [space, prefix] : prefixes_) {
      if (space == kRDF) continue;
      out_ += bwFormat(" xmlns:%s=\"", prefix);
      append(space);
      out_ += '"';
    }
    writeAttributes(tags);
    out_ += ">\n";
    for (auto& tag : tags)
      if (!isAttribute(tag)) writeTag(*tag, prefixes_[tag->space()] + ":" + tag->name());
    out_ += "</rdf:Description>\n</rdf:RDF>\n</x:xmpmeta>\n<?xpacket end=\"w\"?>";
    return good_ ? BWData::withBytes(out_.data(), out_.size()) : nullptr;
  }

 private:
  void append(std::string_view text) { good_ &= bwAppendXMLText(out_, text); }

  // Gives each namespace a prefix of its own: the tag's, unless another has it, or it is so long that it would make up
  // most of the text. The elements of arrays need no name.
  void gatherSpaces(const LXImageMetadataTag& tag, bool isElement = false) {
    good_ &= isElement || (isXMLName(tag.name()) && !tag.space().empty());
    if (!isElement && !prefixes_.contains(tag.space())) {
      constexpr size_t kLongest = 64;
      const std::string wanted = isXMLName(tag.prefix()) && tag.prefix().size() <= kLongest ? tag.prefix() : "ns";
      // If two namespaces want "dc", the second gets "dc_1". The counter is shared by all
      // prefixes, so the next clash, over "ns" for example, gives "ns_2".
      std::string prefix = wanted;
      while (!taken_.insert(prefix).second) prefix = bwFormat("%s_%zu", wanted, ++numbered_);
      prefixes_[tag.space()] = prefix;
    }
    for (auto& child : tag.children()) gatherSpaces(*child, tag.isArray());
  }

  void writeAttributes(const LXImageMetadataTag::Children& tags) {
    std::set<std::string> written;  // a repeated attribute would make the whole text invalid
    for (auto& tag : tags) {
      const std::string name = prefixes_[tag->space()] + ":" + tag->name();
      // A repeat is left out altogether, not written as an element instead: write() skips each tag
      // that can be an attribute.
      if (!isAttribute(tag) || !written.insert(name).second) continue;
      out_ += bwFormat(" %s=\"", name);
      append(tag->text());
      out_ += '"';
    }
  }

  void writeTag(const LXImageMetadataTag& tag, const std::string& element) {
    const auto begin = [&] {
      out_ += "<" + element;
      if (tag.language().empty()) return;
      out_ += " xml:lang=\"";
      append(tag.language());
      out_ += '"';
    };
    // All children must fit, because RDF allows no fields as attributes next to
    // rdf:parseType="Resource"; in a mix, they all become elements. An empty structure is kept
    // out, as all_of() is true for it and nothing would tell that it is a structure.
    if (tag.kind() == Kind::Structure && !tag.children().empty() && std::ranges::all_of(tag.children(), isAttribute)) {
      begin();
      writeAttributes(tag.children());
      out_ += "/>\n";
      return;
    }
    // Indexed by Kind, so the order must be that of the enum. Kinds with null have no container
    // element around their value.
    static constexpr const char* arrays[] = {nullptr, "rdf:Seq", "rdf:Bag", "rdf:Alt", nullptr};
    const char* array = arrays[static_cast<int>(tag.kind())];
    begin();
    out_ += tag.kind() == Kind::Structure ? " rdf:parseType=\"Resource\">" : ">";
    if (array) out_ += bwFormat("<%s>", array);
    append(tag.text());
    for (auto& child : tag.children())
      writeTag(*child, array ? "rdf:li" : prefixes_[child->space()] + ":" + child->name());
    if (array) out_ += bwFormat("</%s>", array);
    out_ += bwFormat("</%s>\n", element);
  }

  std::map<std::string, std::string> prefixes_{{kRDF, "rdf"}};  // "rdf" is for values that have qualifiers
  // The packet itself uses "rdf" and "x", and XML reserves the other two. A tag's namespace that
  // wants "x" gets a number added.
  std::set<std::string> taken_{"rdf", "x", "xml", "xmlns"};
  size_t numbered_ = 0;
  std::string out_;
  bool good_ = true;
};

}  // namespace

Ref<BWData> LXImageMetadataCreateXMPData(const Ref<LXImageMetadata>& metadata) {
  return metadata ? Writer().write(metadata->tags()) : nullptr;
}
