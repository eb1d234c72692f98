/*
 * Prints, stores, searches and edits trees of metadata tags. They are stored as XMP data, so
 * encoding fails for names and texts that XMP can't express. Lookup walks down the tree by a path,
 * while editing makes new metadata from a changed copy of the top-level tags.
 */
#include "Codexa/Metadata.h"

#include <algorithm>
#include <charconv>

#include "Basework/Coder.h"

BW_CLASS_IMPLEMENT(LXImageMetadataTag, BWObject)
BW_CLASS_IMPLEMENT(LXImageMetadata, BWObject)

std::string LXImageMetadataTag::description() const {
  // LXRemovedKeywords compares these texts to see whether a tag has changed, so a value left out
  // here would go unnoticed there.
  std::string out = bwFormat("%s:%s = ", prefix(), name());
  if (kind() == Kind::Text) return out + text();
  out += isArray() ? "(" : "{";
  for (auto& child : children())
    out += " " + (isArray() && child->kind() == Kind::Text ? child->text() : child->description());
  return out + (isArray() ? " )" : " }");
}

std::string LXImageMetadata::description() const {
  std::string out;
  for (auto& tag : tags_) out += tag->description() + "\n";
  return out;
}

void LXImageMetadata::encodeWithCoder(BWCoder& coder) const {
  if (tags_.empty()) return;
  const auto xmp = LXImageMetadataCreateXMPData(make<LXImageMetadata>(tags_));
  if (!xmp) return coder.fail("Metadata have a name or a text that can't stand in XMP.");
  coder.encodeObject(xmp, "XMP");
}

bool LXImageMetadata::initWithCoder(BWCoder& coder) {
  const auto xmp = coder.decode<BWData>("XMP");
  const auto read = xmp ? LXImageMetadataCreateFromXMPData(*xmp) : nullptr;
  tags_ = read->tags();
  return read || !xmp;
}

Ref<LXImageMetadataTag> LXImageMetadataCopyTagWithPath(const Ref<LXImageMetadata>& metadata, std::string_view path) {
  Ref<LXImageMetadataTag> found;
  const auto all = metadata->tags();
  const auto* among = &all;
  // Each round takes one name and the indices behind it. For "exif:Flash.Fired", the first finds
  // the structure at the top level, and the second looks for "Fired" among its children. An empty
  // path finds nothing.
  while (!path.empty()) {
    const size_t end = std::min(path.find_first_of(".["), path.size());
    const std::string_view whole = path.substr(0, end);
    const size_t colon = whole.find(':');
    const std::string_view prefix = colon == whole.npos ? "" : whole.substr(0, colon);
    const std::string_view name = colon == whole.npos ? whole : whole.substr(colon + 1);
    // Without a prefix, the first tag of that name wins, whatever its namespace.
    const auto tag = std::find_if(among->begin(), among->end(), [&](auto& t) {
      return t->name() == name && (prefix.empty() || t->prefix() == prefix);
    });
    if (tag == among->end()) return nullptr;
    found = *tag;
    path.remove_prefix(end);
    // Indices count from 0 and may follow one another, as in "a[0][1]". One that is no number,
    // isn't closed, is too large or stands behind something other than a list makes the whole
    // result nil.
    while (path.starts_with('[')) {
      size_t index = 0;
      const auto r = std::from_chars(path.data() + 1, path.data() + path.size(), index);
      const size_t used = r.ptr - path.data();
      if (r.ec != std::errc() || used == path.size() || path[used] != ']' || !found->isArray() ||
          index >= found->children().size())
        return nullptr;
      found = found->children()[index];
      path.remove_prefix(used + 1);
    }
    if (path.starts_with('.')) path.remove_prefix(1);
    // This points into `found`, which therefore has to stay until the next search is done.
    among = &found->children();
  }
  return found;
}

Ref<LXImageMetadata> LXImageMetadataCreateWithTag(const Ref<LXImageMetadata>& metadata,
                                                  const Ref<LXImageMetadataTag>& tag) {
  LXImageMetadataTag::Children tags = metadata->tags();
  // The prefix doesn't count here. The new tag goes to the end, not to the place of the old one.
  std::erase_if(tags, [&](auto& old) { return old->space() == tag->space() && old->name() == tag->name(); });
  if (tag) tags.push_back(tag);
  return make<LXImageMetadata>(std::move(tags));
}
