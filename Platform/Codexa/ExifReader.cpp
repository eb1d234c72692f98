/*
 * Reads the directories of a block with a TIFF header into tag maps. LXReadTags checks the header,
 * follows the chain to the wanted page and reads its main directory, whose link tags lead to the
 * Exif and GPS directories; the Exif one in turn leads to the maker's note. Reader checks
 * positions against the end of the bytes and turns values into little-endian order, so that LXTag
 * can decode them later without knowing the file's byte order.
 */
#include <algorithm>
#include <cstring>

#include "Codexa/ExifBlock.h"

namespace {

constexpr uint16_t kExif = 0x8769, kGPS = 0x8825, kMakerNote = 0x927C, kThumbnail = 0x0201, kThumbnailSize = 0x0202;
// A directory that claims more tags is taken as empty. The limit on pages bounds the walk along
// the chain, which may link in a circle.
constexpr size_t kMostTags = 1000, kMostPages = 10000;

constexpr size_t unitSize(uint16_t type) {
  // Indexed by TIFF type. Unknown types get 0, which makes directory() skip the entry.
  constexpr uint8_t sizes[] = {0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8, 4};
  return type < std::size(sizes) ? sizes[type] : 0;
}
// Rationals are two numbers of 4 bytes each.
constexpr size_t wordSize(uint16_t type) { return type == 5 || type == 10 ? 4 : unitSize(type); }

class Reader {
 public:
  Reader(std::span<const uint8_t> bytes, bool bigEndian) : bytes_(bytes), bigEndian_(bigEndian) {}

  // Takes up to 4 bytes: 01 02 is 0x0102 in big-endian order, else 0x0201. Past the end it gives
  // 0, which reads as no directory or no entries.
  uint32_t number(size_t at, size_t size) const {
    uint32_t v = 0;
    if (at > bytes_.size() || size > bytes_.size() - at) return 0;
    for (size_t i = 0; i < size; i++) v |= uint32_t{bytes_[at + i]} << 8 * (bigEndian_ ? size - 1 - i : i);
    return v;
  }

  // Where the next directory stands; 0 for none.
  size_t next(size_t at) const { return number(at + 2 + 12 * number(at, 2), 4); }

  // `note` is told where the maker's note stands.
  LXTagDirectory directory(size_t at, std::span<const uint8_t>* note = nullptr) const {
    LXTagDirectory tags;
    const size_t count = number(at, 2);
    if (at == 0 || count > kMostTags) return tags;
    // An entry has 12 bytes: tag, type, count, then the value or its offset. A table cut off by
    // the end of the bytes keeps its whole entries.
    for (size_t entry = at + 2; entry < at + 2 + 12 * count && entry + 12 <= bytes_.size(); entry += 12) {
      const auto type = static_cast<uint16_t>(number(entry + 2, 2));
      const uint64_t size = uint64_t{unitSize(type)} * number(entry + 4, 4);
      // Up to 4 bytes stand in the entry itself: two Shorts do, while one Rational, of 8 bytes, is
      // found through its offset.
      const size_t value = size <= 4 ? entry + 8 : number(entry + 8, 4);
      // Comparing with what remains after `value` avoids a sum that could overflow.
      if (size == 0 || value > bytes_.size() || size > bytes_.size() - value) continue;
      const auto part = bytes_.subspan(value, size);
      const auto tag = static_cast<uint16_t>(number(entry, 2));
      // The note gets the bytes as stored, since it has a byte order of its own.
      if (tag == kMakerNote && note) *note = part;
      // Type 13, TIFF's offset of a directory, becomes 4, a plain 32-bit number. A repeated tag
      // replaces the earlier one.
      tags[tag] = {static_cast<LXTagType>(type == 13 ? 4 : type), littleEndian(part, wordSize(type))};
    }
    return tags;
  }

 private:
  std::vector<uint8_t> littleEndian(std::span<const uint8_t> part, size_t word) const {
    std::vector<uint8_t> out(part.begin(), part.end());
    // Words are reversed one by one: the Rational 00 00 00 48 00 00 00 01 becomes 48 00 00 00 01
    // 00 00 00, its numerator still first.
    if (bigEndian_ && word > 1)
      for (size_t i = 0; i + word <= out.size(); i += word) std::reverse(&out[i], &out[i] + word);
    return out;
  }

  std::span<const uint8_t> bytes_;
  bool bigEndian_;
};

// A name and a version in 12 bytes, the byte order in two, then a directory whose offsets count from the note's start.
LXTagDirectory readMakerNote(std::span<const uint8_t> note) {
  constexpr size_t kStart = 14;
  // The shortest note holds the 14 bytes and a directory's count. If the Exif directory has no
  // note, the span is empty and ends here too.
  if (note.size() < kStart + 2 || (std::memcmp(&note[12], "MM", 2) && std::memcmp(&note[12], "II", 2))) return {};
  return Reader(note, note[12] == 'M').directory(kStart);
}

}  // namespace

size_t LXTag::count() const { return bytes.size() / unitSize(static_cast<uint16_t>(type)); }

// Copies the bytes into a number as they are, which relies on Reader's little-endian order and on
// a processor of the same order.
double LXTag::number(size_t index) const {
  if (index >= count()) return 0;
  const uint8_t* at = &bytes[index * unitSize(static_cast<uint16_t>(type))];
  const auto as = [at]<class T>(T v, size_t offset = 0) {
    std::memcpy(&v, at + offset, sizeof v);
    return static_cast<double>(v);
  };
  const auto ratio = [](double a, double b) { return b == 0 ? 0 : a / b; };
  switch (type) {
    case LXTagType::Short: return as(uint16_t{});
    case LXTagType::Long: return as(uint32_t{});
    case LXTagType::Rational: return ratio(as(uint32_t{}), as(uint32_t{}, 4));
    case LXTagType::SignedLong: return as(int32_t{});
    case LXTagType::SignedRational: return ratio(as(int32_t{}), as(int32_t{}, 4));
    case LXTagType::Float: return as(float{});
    case LXTagType::Double: return as(double{});
    default: break;
  }
  // Types 6 and 8 are signed numbers of one and two bytes. What remains, such as text, gives the
  // value of a byte.
  switch (static_cast<uint16_t>(type)) {
    case 6: return as(int8_t{});
    case 8: return as(int16_t{});
    default: return *at;
  }
}

// Gives 0 for a tag that is empty or of another type, which directory() answers with an empty
// result.
size_t LXTag::place() const {
  return type == LXTagType::Long || type == LXTagType::Short ? static_cast<size_t>(number()) : 0;
}

LXTagBlock LXReadTags(std::span<const uint8_t> bytes, size_t page) {
  LXTagBlock block;
  if (bytes.size() < 8 || (std::memcmp(bytes.data(), "II*\0", 4) && std::memcmp(bytes.data(), "MM\0*", 4)))
    return block;
  const Reader reader(bytes, bytes[0] == 'M');
  size_t at = reader.number(4, 4);
  // Stops at 0, the end of the chain: page 3 of a file with two directories has no tags.
  for (; page > 0 && page < kMostPages && at; page--) at = reader.next(at);
  block.main = reader.directory(at);
  const auto linked = [&](uint16_t tag) { return block.main[tag].place(); };
  std::span<const uint8_t> note;
  // Fills `note`, so it must come before readMakerNote().
  block.exif = reader.directory(linked(kExif), &note);
  block.gps = reader.directory(linked(kGPS));
  block.maker = readMakerNote(note);
  // Looking up a missing link has added an empty entry. This removes it, as well as real links,
  // whose offsets hold only within these bytes.
  block.main.erase(kExif);
  block.main.erase(kGPS);
  // In Exif blocks the second directory describes a small picture.
  const auto second = reader.directory(reader.next(at));
  const auto start = second.find(kThumbnail), size = second.find(kThumbnailSize);
  if (start != second.end() && size != second.end()) {
    // An offset of 900 and a length of 200 in a block of 1000 bytes give no thumbnail, as only 100
    // bytes remain.
    const auto from = start->second.place(), length = size->second.place();
    if (from <= bytes.size() && length <= bytes.size() - from) block.thumbnail = bytes.subspan(from, length);
  }
  return block;
}
