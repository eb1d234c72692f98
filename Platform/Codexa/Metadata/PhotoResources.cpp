/*
 * Searches, filters and builds sequences of image resource blocks. A single walker reads them and
 * ends at the first block that is malformed or cut off, so whatever follows that is neither found
 * nor copied. The filters copy the other blocks whole, names included. An IPTC record from a tag
 * of its own is wrapped in a block and added, unless the blocks already hold one that isn't empty.
 */
#include "Codexa/Metadata/PhotoResources.h"

#include <algorithm>
#include <string_view>

#include "Basework/Formats/BigEndian.h"

namespace {

constexpr uint16_t kPressRecord = 0x0404;
constexpr std::string_view kStart = "8BIM";

struct Resource {
  uint16_t kind;
  std::span<const uint8_t> whole, content;
};

bool isLetterOrDigit(uint8_t c) { return (c | 32) >= 'a' && (c | 32) <= 'z' ? true : c >= '0' && c <= '9'; }

// Calls f with each block: "8BIM" or another program's mark, its kind, a name after its length, the size of its
// content, the content. Names and contents are padded to an even length.
template <class F>
void forEachResource(std::span<const uint8_t> bytes, F f) {
  while (bytes.size() >= 12) {
    // The length byte and the name are padded together: names of 0, 3 and 4 letters take 2, 4 and
    // 6 bytes, so the size stands at 8, 10 or 12.
    const size_t sizeAt = 6 + (bytes[6] + 2) / 2 * 2;
    if (!std::ranges::all_of(bytes.first(4), isLetterOrDigit) || sizeAt + 4 > bytes.size()) return;
    const size_t start = sizeAt + 4, size = BWBigNumber(bytes, sizeAt);
    // Subtracting avoids start + size, which could overflow where size_t has 32 bits.
    if (size > bytes.size() - start) return;
    // The last block may lack its padding byte.
    const size_t end = std::min(start + size + size % 2, bytes.size());
    f(Resource{static_cast<uint16_t>(BWBigNumber(bytes, 4, 2)), bytes.first(end), bytes.subspan(start, size)});
    bytes = bytes.subspan(end);
  }
}

bool isOfTheOldFile(uint16_t kind) {
  constexpr uint16_t kinds[] = {0x03ED, 0x0409, 0x040C, 0x040F, 0x0422, 0x0423, 0x0424};
  return std::ranges::count(kinds, kind);
}
bool holds(uint16_t kind, LXDrawingsThatHold drawings) {
  constexpr uint16_t kGuides = 0x0408, kSlices = 0x041A, kFirstPath = 0x07D0, kClippingPath = 0x0BB7;
  // Guides and slices need All. Paths, the kinds from 0x07D0 to 0x0BB7, are dropped only for None,
  // and the remaining kinds hold in any case.
  if (kind == kGuides || kind == kSlices) return drawings == LXDrawingsThatHold::All;
  return drawings != LXDrawingsThatHold::None || kind < kFirstPath || kind > kClippingPath;
}

template <class Unwanted>
std::vector<uint8_t> resourcesWithout(std::span<const uint8_t> resources, Unwanted unwanted) {
  std::vector<uint8_t> kept;
  forEachResource(resources, [&](const Resource& r) {
    if (unwanted(r.kind)) return;
    kept.insert(kept.end(), r.whole.begin(), r.whole.end());
    // Adds the padding that the last block may lack, so that a block appended to the result starts
    // at an even position.
    kept.resize(kept.size() + kept.size() % 2);
  });
  return kept;
}

// Some programs give the IPTC record the type Long. In big-endian files, its bytes were then reversed in groups of 4
// when the tag was read, which is undone here.
std::vector<uint8_t> pressRecordIn(std::span<const uint8_t> tag) {
  constexpr uint8_t kMark = 0x1C;
  std::vector<uint8_t> record(tag.begin(), tag.end());
  // A record begins with kMark, so finding it fourth instead of first shows the reversal: 00 05 02
  // 1C becomes 1C 02 05 00. Up to 3 bytes behind the last full group stay as they are.
  if (record.size() >= 4 && record[0] != kMark && record[3] == kMark)
    for (size_t i = 0; i + 4 <= record.size(); i += 4) std::reverse(&record[i], &record[i] + 4);
  return record;
}

}  // namespace

std::vector<uint8_t> LXResourcesInTags(const LXTagDirectory& tags) {
  const auto bytes = [&](uint16_t tag) {
    const auto found = tags.find(tag);
    return found == tags.end() ? std::vector<uint8_t>() : found->second.bytes;
  };
  auto resources = bytes(kLXResourcesTag);
  const auto record = bytes(kLXPressRecordTag);
  if (record.empty() || !LXPressRecordOf(resources).empty()) return resources;
  const auto apart = LXResourcesWithPressRecord(pressRecordIn(record));
  resources.insert(resources.end(), apart.begin(), apart.end());
  return resources;
}

std::vector<uint8_t> LXResourcesForFile(std::span<const uint8_t> resources, LXDrawingsThatHold drawings) {
  return resourcesWithout(resources, [&](uint16_t kind) { return isOfTheOldFile(kind) || !holds(kind, drawings); });
}

std::vector<uint8_t> LXResourcesWithoutPressRecord(std::span<const uint8_t> resources) {
  return resourcesWithout(resources, [](uint16_t kind) { return kind == kPressRecord; });
}

std::span<const uint8_t> LXPressRecordOf(std::span<const uint8_t> resources) {
  std::span<const uint8_t> found;
  // An empty record doesn't count, so a later one can still be found. The result points into
  // `resources` and is valid only as long as they are.
  forEachResource(resources, [&](const Resource& r) {
    if (r.kind == kPressRecord && found.empty()) found = r.content;
  });
  return found;
}

std::vector<uint8_t> LXResourcesWithPressRecord(std::span<const uint8_t> record) {
  std::vector<uint8_t> bytes(kStart.begin(), kStart.end());
  // The first number holds the kind and an empty padded name, 04 04 00 00, the second the size of
  // the content. Both are written in big-endian order.
  for (const size_t part : {size_t{kPressRecord} << 16, record.size()})
    for (int shift = 24; shift >= 0; shift -= 8) bytes.push_back(static_cast<uint8_t>(part >> shift));
  bytes.insert(bytes.end(), record.begin(), record.end());
  bytes.resize(bytes.size() + bytes.size() % 2);
  return bytes;
}
