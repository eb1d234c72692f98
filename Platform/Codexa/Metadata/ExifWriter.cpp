/*
 * Serializes a block of tags into a TIFF structure: an 8-byte header, then IFDs and their values,
 * with offsets that count from the start of the output. LXWriteTags first decides whether the
 * MakerNote has to stay at a given offset, then has one Writer put out the nested IFDs, the main
 * one and last the thumbnail's. The Writer grows the caller's vector and fits its blocks around
 * the fixed note. Tag values are little-endian in memory and are turned while they are copied, if
 * the file is big-endian.
 */
#include <algorithm>
#include <cstring>
#include <string_view>

#include "Codexa/Metadata/ExifBlock.h"

namespace {

constexpr uint16_t kExif = 0x8769, kGPS = 0x8825, kInteroperability = 0xA005;
constexpr size_t kHeader = 8;

// Data that must keep their offset. Everything else is written before or after them.
struct Fixed {
  size_t place = SIZE_MAX, size = 0;
};

class Writer {
 public:
  Writer(std::vector<uint8_t>& out, bool bigEndian = false, Fixed note = {})
      : out_(out), bigEndian_(bigEndian), note_(note), before_(out.size()), behind_(note.place + note.size) {}

  // Writes an IFD and returns its offset. Its last 4 bytes before the values are the offset of the next IFD, so far 0.
  size_t directory(const LXTagDirectory& tags) {
    // The count takes 2 bytes, an entry 12 and the link 4: 3 tags take 42 bytes, with the link at
    // start + 38. Positions are kept as indices, because taking room for the values can reallocate
    // the output.
    const size_t start = take(2 + 12 * tags.size() + 4);
    set(start, tags.size(), 2);
    size_t entry = start + 2;
    nextLink_ = entry + 12 * tags.size();
    for (auto& [tag, value] : tags) {
      set(entry, tag, 2);
      set(entry + 2, static_cast<uint16_t>(value.type), 2);
      set(entry + 4, value.count(), 4);
      // A value of up to 4 bytes stands in the entry itself. A longer one is placed elsewhere, and
      // the entry gets its offset.
      size_t place = entry + 8;
      if (value.bytes.size() > 4) {
        // The fixed note bypasses take, since its room, tail included, was set aside in the
        // constructor.
        place = tag == kLXMakerNoteTag && note_.size ? reach(note_.place, note_.size) : take(value.bytes.size());
        set(entry + 8, place, 4);
      }
      copy(value, place);
      entry += 12;
    }
    return start;
  }
  // The next call of directory replaces this, so read it before writing another IFD.
  size_t nextLink() const { return nextLink_; }
  size_t add(std::span<const uint8_t> bytes) {
    const size_t place = take(bytes.size());
    std::ranges::copy(bytes, out_.begin() + static_cast<ptrdiff_t>(place));
    return place;
  }
  void set(size_t at, uint64_t value, size_t size) {
    for (size_t i = 0; i < size; i++) out_[at + i] = static_cast<uint8_t>(value >> 8 * (bigEndian_ ? size - 1 - i : i));
  }

 private:
  // Reserves `size` bytes at an even offset.
  size_t take(size_t size) {
    // A block goes before the note if it ends there in time, else behind it. With 8 bytes written
    // and a note of 50 bytes at 100, a block of 42 goes to 8, one of 60 to 150, and one of 10
    // still to 50. Without a note, place is SIZE_MAX and all blocks go before it.
    size_t& end = before_ + before_ % 2 + size <= note_.place ? before_ : behind_;
    const size_t place = end + end % 2;
    end = place + size;
    return reach(place, size);
  }
  size_t reach(size_t place, size_t size) {
    // The maximum keeps a block placed before the note from cutting off what is behind it. Gaps
    // are filled with zeros.
    out_.resize(std::max(out_.size(), place + size));
    return place;
  }
  void copy(const LXTag& value, size_t place) {
    uint8_t* to = out_.data() + place;
    std::ranges::copy(value.bytes, to);
    const size_t word = value.wordSize();
    if (bigEndian_ && word > 1)
      for (size_t i = 0; i + word <= value.bytes.size(); i += word) std::reverse(to + i, to + i + word);
  }

  std::vector<uint8_t>& out_;
  const bool bigEndian_;
  const Fixed note_;
  size_t before_, behind_;  // the ends of the data written before and after the note
  size_t nextLink_ = 0;
};

LXTag pointer(size_t to) {
  LXTag tag{LXTagType::Long, std::vector<uint8_t>(4)};
  for (size_t i = 0; i < 4; i++) tag.bytes[i] = static_cast<uint8_t>(to >> 8 * i);
  return tag;
}

// Writes a MakerNote that `readMakerNote` can read.
LXTag makerNote(const LXTagDirectory& tags) {
  // The IFD starts at 14, right behind these bytes without their terminator. Its offsets count
  // from the note's start, because the note is the Writer's whole output.
  constexpr char head[] = "Tavrin\0\0\0\0\0\1II";
  LXTag note{LXTagType::Undefined, std::vector<uint8_t>(head, head + sizeof head - 1)};
  Writer(note.bytes).directory(tags);
  return note;
}

// Whether the offsets in a MakerNote count from its own start.
bool standsAlone(const LXTag& note) {
  using namespace std::string_view_literals;
  const std::string_view text(reinterpret_cast<const char*>(note.bytes.data()), note.bytes.size());
  return std::ranges::any_of(std::initializer_list<std::string_view>{"Nikon\0\2"sv, "OLYMPUS\0"sv, "OM SYSTEM\0"sv,
                                                                     "FUJIFILM"sv, "PENTAX \0"sv},
                             [&](std::string_view head) { return text.starts_with(head); });
}

}  // namespace

std::vector<uint8_t> LXWriteTags(const LXTagBlock& block) {
  constexpr size_t kFarthestNote = 1 << 16;
  LXTagDirectory main = block.main, exif = block.exif;
  Fixed fixed;
  if (!block.maker.empty()) {
    exif[kLXMakerNoteTag] = makerNote(block.maker);
  } else if (const auto note = exif.find(kLXMakerNoteTag); note != exif.end() && block.notePlace) {
    // The output must reach as far as the note, so the limit bounds the padding to 64 KB. A note
    // that can't keep its place is dropped, unless its offsets count from its own start.
    if (block.notePlace >= kHeader && block.notePlace <= kFarthestNote && note->second.bytes.size() > 4)
      fixed = {block.notePlace, note->second.bytes.size() + block.noteTail.size()};
    else if (!standsAlone(note->second))
      exif.erase(note);
  }

  std::vector<uint8_t> out(kHeader);
  Writer writer(out, block.bigEndian, fixed);
  // The fourth byte of "II*" is the string's terminating zero.
  std::memcpy(out.data(), block.bigEndian ? "MM\0*" : "II*", 4);
  if (!exif.empty() && !block.interoperability.empty())
    exif[kInteroperability] = pointer(writer.directory(block.interoperability));
  if (!exif.empty()) main[kExif] = pointer(writer.directory(exif));
  if (!block.gps.empty()) main[kGPS] = pointer(writer.directory(block.gps));
  // The main IFD comes after those it points to, because its entries need their offsets.
  writer.set(4, writer.directory(main), 4);
  if (fixed.size)
    std::ranges::copy(block.noteTail, out.begin() + static_cast<ptrdiff_t>(fixed.place + fixed.size) -
                                          static_cast<ptrdiff_t>(block.noteTail.size()));
  if (!block.thumbnail.empty()) {
    // This is still the main IFD's link; writing the thumbnail's IFD below replaces it in the
    // Writer.
    const size_t link = writer.nextLink();
    const LXTag jpeg{LXTagType::Short, {6, 0}}, picture = pointer(writer.add(block.thumbnail));
    writer.set(link, writer.directory({{0x0103, jpeg}, {0x0201, picture}, {0x0202, pointer(block.thumbnail.size())}}),
               4);
  }
  return out;
}
