/*
 * Divides XMP that is too long for one JPEG segment into a first part and continuation segments,
 * and joins such parts again. For writing, LXDivideXMP and LXContinueXMP choose what goes where
 * and leave the cutting to continued. For reading, LXXMPContinuations gathers the segments, and
 * its `of` picks those with the digest named in the first part; LXMetadataWithContinuation merges
 * the tags of both.
 */
#include "Codexa/JPEG/LongXMP.h"

#include <algorithm>
#include <map>
#include <numeric>

#include "Basework/Formats/BigEndian.h"
#include "Basework/Formats/Digest.h"

namespace {

using Tag = LXImageMetadataTag;
constexpr std::string_view kNoteSpace = "http://ns.adobe.com/xmp/note/", kNoteName = "HasExtendedXMP";
constexpr size_t kDigest = 32, kPlaces = 8;  // before each part: the digest, the whole length, the place of the part

Ref<BWData> xmpOf(Tag::Children tags) { return LXImageMetadataCreateXMPData(make<LXImageMetadata>(std::move(tags))); }

// Removes the xpacket wrapper, by which programs find XMP in unknown formats.
std::string_view bare(std::string_view xmp) {
  // Both ends must be found, in this order, or the text stays whole. The result is a view into
  // `xmp`, which must outlive it.
  const size_t begin = xmp.find("<x:xmpmeta"), end = xmp.rfind("<?xpacket");
  return begin < end && end != xmp.npos ? xmp.substr(begin, end - begin) : xmp;
}

Ref<Tag> noteOf(std::string digest) {
  return make<Tag>(Tag::Content{kNoteSpace, "xmpNote", kNoteName, Tag::Kind::Text, std::move(digest)});
}

LXLongXMP continued(Tag::Children first, std::string_view text, size_t mostBytes) {
  const std::string digest = bwDigest({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
  first.push_back(noteOf(digest));
  LXLongXMP divided{xmpOf(std::move(first)), {}};
  if (divided.first->length() > mostBytes) return {};
  // If 65504 bytes are allowed, 65504 - 35 - 32 - 8 = 65429 remain for text, so 100000 bytes give
  // parts at 0 and 65429.
  const size_t most = mostBytes - kLXXMPContinuationSignature.size() - kDigest - kPlaces;
  for (size_t at = 0; at < text.size(); at += most) {
    const std::string_view part = text.substr(at, most);
    auto& segment =
        divided.segments.emplace_back(kLXXMPContinuationSignature.begin(), kLXXMPContinuationSignature.end());
    segment.insert(segment.end(), digest.begin(), digest.end());
    BWAppendBig(segment, static_cast<uint32_t>(text.size()));
    BWAppendBig(segment, static_cast<uint32_t>(at));
    segment.insert(segment.end(), part.begin(), part.end());
  }
  return divided;
}

}  // namespace

void LXXMPContinuations::add(std::span<const uint8_t> segment) {
  // Shorter segments hold no text, and without them `of` can split off the digest and numbers
  // unchecked. Only spans are kept, so the file's bytes must outlive this object.
  if (segment.size() > kDigest + kPlaces) segments_.push_back(segment);
}

std::vector<uint8_t> LXXMPContinuations::of(std::span<const uint8_t> xmp) const {
  // The digest is the value of an attribute or element "HasExtendedXMP".
  std::string_view text(reinterpret_cast<const char*>(xmp.data()), xmp.size());
  text.remove_prefix(std::min(text.find(kNoteName), text.size()));
  // Stops at the quote before an attribute's value or the > before an element's text. If there is
  // none, the digest becomes empty and matches no segment.
  text.remove_prefix(std::min(text.find_first_of("\"'>"), text.size()));
  const std::string_view digest = text.substr(std::min<size_t>(1, text.size()), kDigest);
  // Being sorted, the map lets segments come in any order. A repeated offset replaces the earlier
  // part.
  std::map<size_t, std::span<const uint8_t>> parts;  // by their offset in the continuation
  for (const auto s : segments_)
    if (std::ranges::equal(s.first(kDigest), digest)) parts[BWBigNumber(s, kDigest + 4)] = s.subspan(kDigest + kPlaces);
  std::vector<uint8_t> whole;
  for (const auto& [place, part] : parts) {
    // A gap or an overlap gives nothing rather than damaged XMP.
    if (place != whole.size()) return {};
    whole.insert(whole.end(), part.begin(), part.end());
  }
  return whole;
}

LXLongXMP LXDivideXMP(const Tag::Children& tags, size_t staying, size_t mostBytes) {
  LXLongXMP divided{xmpOf(tags), {}};
  if (!divided.first || divided.first->length() <= mostBytes) return divided;
  // Move the longest tags to the continuation until the others fit.
  std::vector<size_t> lengths, byLength(tags.size() - staying);
  const size_t frame = xmpOf({})->length();
  for (const auto& tag : tags) lengths.push_back(xmpOf({tag})->length() - frame);
  std::iota(byLength.begin(), byLength.end(), staying);
  std::ranges::sort(byLength, std::greater(), [&](size_t i) { return lengths[i]; });
  // Includes the reference, with 32 zeros in place of the digest, which isn't known yet.
  size_t left =
      xmpOf({noteOf(std::string(kDigest, '0'))})->length() + std::accumulate(lengths.begin(), lengths.end(), size_t{0});
  std::vector<bool> goes(tags.size());
  for (const size_t i : byLength) {
    if (left <= mostBytes) break;
    goes[i] = true;
    left -= lengths[i];
  }
  Tag::Children first, second;
  for (size_t i = 0; i < tags.size(); i++) (goes[i] ? second : first).push_back(tags[i]);
  const auto continuation = xmpOf(std::move(second));
  // `left` was only a sum of single lengths. The real first part is measured in continued, which
  // returns nil if it is too long.
  return continued(std::move(first), bare(continuation->text()), mostBytes);
}

LXLongXMP LXContinueXMP(const Tag::Children& tags, const Ref<BWData>& unread, size_t mostBytes) {
  // With no tags to add, XMP that fits is written unchanged and needs no continuation.
  if (tags.empty() && unread->length() <= mostBytes) return {unread, {}};
  return continued(tags, bare(unread->text()), mostBytes);
}

Ref<LXImageMetadata> LXMetadataWithContinuation(const Ref<LXImageMetadata>& metadata,
                                                const Ref<LXImageMetadata>& continuation) {
  Tag::Children tags = metadata->tags();
  std::erase_if(tags, [](const auto& tag) { return tag->space() == kNoteSpace && tag->name() == kNoteName; });
  const auto& more = continuation->tags();
  tags.insert(tags.end(), more.begin(), more.end());
  return make<LXImageMetadata>(std::move(tags));
}
