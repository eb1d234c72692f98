/*
 * Reads TIFF and BigTIFF directories of either byte order into tags whose numbers are
 * little-endian. LXReadTags starts at a main IFD and follows the offsets in its tags to the Exif,
 * GPS and interoperability directories, then looks at MakerNote and at the next IFD for a
 * thumbnail. One Reader serves them all, so they share its budget and its list of lost tags. The
 * functions that build a Reader check the header with LXBeginsWithTags first, as readerOf looks at
 * the first four bytes unasked.
 */
#include <algorithm>
#include <cstring>

#include "Codexa/Budget.h"
#include "Codexa/Metadata/ExifBlock.h"

namespace {

constexpr uint16_t kExif = 0x8769, kGPS = 0x8825, kInteroperability = 0xA005, kInteroperabilityIndex = 1,
                   kThumbnail = 0x0201, kThumbnailSize = 0x0202;
// Layers of an image editor's document, often many times as large as the image; not used here.
constexpr uint16_t kLayers = 0x935C;
constexpr size_t kMostTags = 1000;

// A type that is unknown has the size 0, and `directory` skips its tags.
constexpr size_t unitSize(uint16_t type) {
  constexpr uint8_t sizes[] = {0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8, 4, 0, 0, 8, 0, 8};
  return type < std::size(sizes) ? sizes[type] : 0;
}
// Rationals are two numbers of 4 bytes each.
constexpr size_t wordSize(uint16_t type) { return type == 5 || type == 10 ? 4 : unitSize(type); }

// Converts offsets, and BigTIFF's numbers of 8 bytes, to numbers of 4 bytes. Empty if one is too large for that.
LXTag inUsualForm(uint16_t type, std::vector<uint8_t> bytes) {
  constexpr uint16_t kPlace = 13, kLong8 = 16;
  // Lower types keep their bytes, and an offset is just renamed to Long. The others have numbers
  // of 8 bytes, already little-endian, so the upper half is the last 4 bytes and must be 0.
  if (type < kLong8) return {type == kPlace ? LXTagType::Long : static_cast<LXTagType>(type), std::move(bytes)};
  LXTag tag{LXTagType::Long, {}};
  for (size_t i = 0; i < bytes.size(); i += 8) {
    if (std::any_of(&bytes[i] + 4, &bytes[i] + 8, [](uint8_t b) { return b != 0; })) return {};
    tag.bytes.insert(tag.bytes.end(), &bytes[i], &bytes[i] + 4);
  }
  return tag;
}

class Reader {
 public:
  // In BigTIFF, counts and offsets have 8 bytes.
  Reader(std::span<const uint8_t> bytes, bool bigEndian, bool big = false)
      : bytes_(bytes),
        bigEndian_(bigEndian),
        word_(big ? 8 : 4),
        head_(big ? 8 : 2),
        entry_(4 + 2 * word_),
        budget_(bytes.size()) {}

  // The first offset stands at byte 4, in BigTIFF at byte 8.
  size_t first() const { return number(word_, word_); }
  // The offset of the next IFD; 0 if there is none.
  size_t next(size_t at) const { return at ? number(at + head_ + entry_ * number(at, head_), word_) : 0; }

  // Sets `note` to the bytes of MakerNote.
  LXTagDirectory directory(size_t at, std::span<const uint8_t>* note = nullptr) {
    LXTagDirectory tags;
    const size_t count = number(at, head_);
    // An offset of 0 means that there is no such directory, so callers can pass the result of
    // place() unchecked.
    if (at == 0 || count > kMostTags) return tags;
    for (size_t i = 0, entry = at + head_; i < count && entry + entry_ <= bytes_.size(); i++, entry += entry_) {
      const auto type = static_cast<uint16_t>(number(entry + 2, 2));
      // The count is limited to one more than the file's size: still too large to fit, but too
      // small to overflow the product.
      const size_t size = unitSize(type) * std::min<size_t>(number(entry + 4, word_), bytes_.size() + 1);
      // A value that fits into the offset's field stands there itself. In plain TIFF two Shorts
      // do, while three need 6 bytes and an offset.
      const size_t place = size <= word_ ? entry + 4 + word_ : number(entry + 4 + word_, word_);
      const auto tag = static_cast<uint16_t>(number(entry, 2));
      if (size == 0 || tag == kLayers) continue;
      // The offset is tested first, or the subtraction could wrap around. Bytes are spent from the
      // budget before they are copied.
      if (place > bytes_.size() || size > bytes_.size() - place || !budget_.spend(size)) {
        lost.push_back(tag);
        continue;
      }
      const auto part = bytes_.subspan(place, size);
      // The raw bytes, not the converted copy: LXReadTags computes the note's offset from this
      // pointer.
      if (tag == kLXMakerNoteTag && note) *note = part;
      auto value = inUsualForm(type, littleEndian(part, wordSize(type)));
      if (!value.bytes.empty()) tags[tag] = std::move(value);
    }
    return tags;
  }

  // The size of all values of an IFD, without those that are larger than the file.
  uint64_t bytesOfValues(size_t at) const {
    uint64_t sum = 0;
    // The count may be any number in a damaged file, so the loop also ends where the bytes do.
    for (size_t count = number(at, head_), entry = at + head_; count > 0 && entry < bytes_.size();
         count--, entry += entry_) {
      const uint64_t size = unitSize(static_cast<uint16_t>(number(entry + 2, 2))) *
                            std::min<uint64_t>(number(entry + 4, word_), bytes_.size() + 1);
      if (size <= bytes_.size()) sum += size;
    }
    return sum;
  }

  // The offset at which the last value of an IFD ends.
  size_t end(size_t at) const {
    size_t end = 0;
    for (size_t count = number(at, head_), entry = at + head_; count > 0 && count <= kMostTags;
         count--, entry += entry_) {
      const size_t size = unitSize(static_cast<uint16_t>(number(entry + 2, 2))) * number(entry + 4, word_);
      // Smaller values stand within the entry and have no end of their own.
      if (size > word_) end = std::max(end, size + number(entry + 4 + word_, word_));
    }
    return end;
  }

  std::vector<uint16_t> lost;  // tags whose values would lie behind the end of the bytes

 private:
  uint64_t number(size_t at, size_t size) const {
    uint64_t v = 0;
    // Reading outside gives 0, which callers take as an empty directory or the end of the chain.
    if (at > bytes_.size() || size > bytes_.size() - at) return 0;
    for (size_t i = 0; i < size; i++) v |= uint64_t{bytes_[at + i]} << 8 * (bigEndian_ ? size - 1 - i : i);
    return v;
  }

  std::vector<uint8_t> littleEndian(std::span<const uint8_t> part, size_t word) const {
    std::vector<uint8_t> out(part.begin(), part.end());
    // Each word is turned by itself, so a fraction keeps its numerator in front.
    if (bigEndian_ && word > 1)
      for (size_t i = 0; i + word <= out.size(); i += word) std::reverse(&out[i], &out[i] + word);
    return out;
  }

  std::span<const uint8_t> bytes_;
  bool bigEndian_;
  size_t word_, head_, entry_;  // bytes of an offset, of an IFD's count, of an IFD entry
  codexa::Budget budget_;       // values that overlap could be the whole file a thousand times
};

Reader readerOf(std::span<const uint8_t> bytes) { return {bytes, bytes[0] == 'M', bytes[2] == '+' || bytes[3] == '+'}; }

// A name and a version in 12 bytes, the byte order in two, then a directory whose offsets count from the note's start.
LXTagDirectory readMakerNote(std::span<const uint8_t> note) {
  constexpr size_t kStart = 14;
  if (note.size() < kStart + 2 || (std::memcmp(&note[12], "MM", 2) && std::memcmp(&note[12], "II", 2))) return {};
  // This Reader sees just the note, so its offsets count from there, and it has a budget of its
  // own.
  return Reader(note, note[12] == 'M').directory(kStart);
}

}  // namespace

size_t LXTag::count() const { return bytes.size() / unitSize(static_cast<uint16_t>(type)); }

size_t LXTag::wordSize() const { return ::wordSize(static_cast<uint16_t>(type)); }

double LXTag::number(size_t index) const {
  // Also covers a tag without bytes, such as one that [] has just created.
  if (index >= count()) return 0;
  const uint8_t* at = &bytes[index * unitSize(static_cast<uint16_t>(type))];
  const auto as = [at]<class T>(T v, size_t offset = 0) {
    std::memcpy(&v, at + offset, sizeof v);
    return static_cast<double>(v);
  };
  // A denominator of 0 gives 0 instead of infinity or NaN.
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
  // Signed bytes and signed Shorts have no name in LXTagType but may occur in files.
  switch (static_cast<uint16_t>(type)) {
    case 6: return as(int8_t{});
    case 8: return as(int16_t{});
    default: return *at;
  }
}

size_t LXTag::place() const {
  const bool whole = type == LXTagType::Long || type == LXTagType::Short || type == LXTagType::SignedLong;
  return whole && number() > 0 ? static_cast<size_t>(number()) : 0;
}

bool LXBeginsWithTags(std::span<const uint8_t> bytes) {
  constexpr char marks[][5] = {"II*\0", "MM\0*", "II+\0", "MM\0+"};
  return bytes.size() >= 8 && std::ranges::any_of(marks, [&](auto& m) { return !std::memcmp(bytes.data(), m, 4); });
}

std::vector<size_t> LXPlacesOfTags(std::span<const uint8_t> bytes, size_t most) {
  std::vector<size_t> places;
  if (!LXBeginsWithTags(bytes)) return places;
  const Reader reader = readerOf(bytes);
  // The limit also ends a chain of IFDs that leads back to itself.
  for (size_t at = reader.first(); at && places.size() < most; at = reader.next(at)) places.push_back(at);
  return places;
}

bool LXTagsFitTheFile(std::span<const uint8_t> bytes, size_t place) {
  return !LXBeginsWithTags(bytes) || codexa::Budget(bytes.size()).spend(readerOf(bytes).bytesOfValues(place));
}

LXTagBlock LXReadTags(std::span<const uint8_t> bytes, size_t place) {
  LXTagBlock block;
  if (!LXBeginsWithTags(bytes)) return block;
  Reader reader = readerOf(bytes);
  const size_t at = place ? place : reader.first();
  block.main = reader.directory(at);
  // Copied now, before the other directories add their lost tags to the same list.
  block.lost = reader.lost;
  // If the tag is missing, [] creates an empty one, whose place() is 0, and the directory stays
  // empty. The erase calls below remove these entries along with the real links.
  const auto linked = [&](uint16_t tag) { return block.main[tag].place(); };
  std::span<const uint8_t> note;
  block.exif = reader.directory(linked(kExif), &note);
  block.gps = reader.directory(linked(kGPS));
  block.interoperability = reader.directory(block.exif[kInteroperability].place());
  block.exif.erase(kInteroperability);
  if (!block.interoperability.contains(kInteroperabilityIndex)) block.interoperability.clear();
  block.maker = readMakerNote(note);
  if (!note.empty()) {
    constexpr size_t kLongestTail = 64;
    block.notePlace = note.data() - bytes.data();
    // Reads the note as an IFD whose offsets count from the start of the block. If it lies at 1000
    // with 500 bytes and its last value ends at 1520, the 20 bytes behind it are kept as its tail.
    // A gap of more than 64 bytes is ignored.
    const size_t behind = block.notePlace + note.size(), end = std::min(reader.end(block.notePlace), bytes.size());
    if (end > behind && end - behind <= kLongestTail)
      block.noteTail.assign(bytes.begin() + behind, bytes.begin() + end);
  }
  block.bigEndian = bytes[0] == 'M';
  block.main.erase(kExif);
  block.main.erase(kGPS);
  // In Exif blocks the second IFD describes the thumbnail.
  const auto second = reader.directory(reader.next(at));
  const auto start = second.find(kThumbnail), size = second.find(kThumbnailSize);
  if (start != second.end() && size != second.end()) {
    const auto from = start->second.place(), length = size->second.place();
    // This is a view into the caller's bytes, which must outlive the block's use of it.
    if (from <= bytes.size() && length <= bytes.size() - from) block.thumbnail = bytes.subspan(from, length);
  }
  return block;
}

LXTagDirectory LXReadTagDirectory(std::span<const uint8_t> bytes, size_t place) {
  return LXBeginsWithTags(bytes) && place < bytes.size() ? readerOf(bytes).directory(place) : LXTagDirectory();
}
