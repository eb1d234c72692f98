// IFDs: directories of numbered tags, in TIFF files and in the Exif blocks of other formats. Internal to Codexa.
#pragma once
#include <cstdint>
#include <map>
#include <span>
#include <vector>

enum class LXTagType : uint16_t {
  Byte = 1,
  Text = 2,
  Short = 3,
  Long = 4,
  Rational = 5,
  Undefined = 7,
  SignedLong = 9,
  SignedRational = 10,
  Float = 11,
  Double = 12,
};

struct LXTag {
  LXTagType type = LXTagType::Undefined;
  std::vector<uint8_t> bytes;  // little-endian

  size_t count() const;
  size_t wordSize() const;                // bytes of each number, to change their order
  double number(size_t index = 0) const;  // 0 if the tag has no such number
  size_t place() const;                   // the offset that the tag contains; 0 if it is of another type
  bool operator==(const LXTag&) const = default;
};
using LXTagDirectory = std::map<uint16_t, LXTag>;

inline constexpr uint16_t kLXMakerNoteTag = 0x927C;

struct LXTagBlock {
  LXTagDirectory main, exif, gps, interoperability;
  LXTagDirectory maker;  // the maker's own tags, if MakerNote is an IFD that can be read here
  // The offset of MakerNote in the block; 0 if it isn't known. The note should keep it: most makers' notes contain
  // offsets from the start of the block, and numbers in its byte order.
  size_t notePlace = 0;
  // Data after MakerNote that belong to it, since some makers write too short a length.
  std::vector<uint8_t> noteTail;
  bool bigEndian = false;              // the order to write in; values are little-endian here in either case
  std::span<const uint8_t> thumbnail;  // a JPEG file within the bytes that were read, or to write
  std::vector<uint16_t> lost;          // main tags whose values would lie behind the end of the bytes that were read
  bool isEmpty() const { return main.empty() && exif.empty() && gps.empty(); }
};

bool LXBeginsWithTags(std::span<const uint8_t>);
// Returns the offsets of the main IFDs, `most` at most. A TIFF file has one for each page.
std::vector<size_t> LXPlacesOfTags(std::span<const uint8_t>, size_t most);
// Returns false if the values of an IFD have many times more bytes than the file, because they overlap.
bool LXTagsFitTheFile(std::span<const uint8_t>, size_t place);
// Reads the tags of the first IFD, or of the one at `place`. Damaged tags are left out, all others are kept.
LXTagBlock LXReadTags(std::span<const uint8_t>, size_t place = 0);
// Reads the IFD at an offset that a tag contains.
LXTagDirectory LXReadTagDirectory(std::span<const uint8_t>, size_t place);
// Writes a block. If MakerNote can't keep its offset, it is left out, unless its own offsets count from its start.
std::vector<uint8_t> LXWriteTags(const LXTagBlock&);
