// Directories of numbered tags, as they stand in TIFF files and in the Exif blocks of all others. For this layer.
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
  size_t wordSize() const;                // of the numbers whose bytes have an order
  double number(size_t index = 0) const;  // 0 where there is none
  size_t place() const;                   // a distance in the file; 0 for tags of another kind
  bool operator==(const LXTag&) const = default;
};
using LXTagDirectory = std::map<uint16_t, LXTag>;

inline constexpr uint16_t kLXMakerNoteTag = 0x927C;

struct LXTagBlock {
  LXTagDirectory main, exif, gps, interoperability;
  LXTagDirectory maker;  // the maker's own tags, where they form a directory of the kind read here
  // Most makers' notes hold places that count from the start of the block, and numbers in its byte order. 0 when it
  // isn't known where the note stood.
  size_t notePlace = 0;
  std::vector<uint8_t> noteTail;       // some makers count their note short of its last values
  bool bigEndian = false;              // the order to write in; values are little-endian here in either case
  std::span<const uint8_t> thumbnail;  // a JPEG file within the bytes that were read, or to write
  std::vector<uint16_t> lost;          // main tags whose values would lie behind the end of the bytes that were read
  bool isEmpty() const { return main.empty() && exif.empty() && gps.empty(); }
};

bool LXBeginsWithTags(std::span<const uint8_t>);
// Where the main directories stand, at most so many. A TIFF file has one for each page.
std::vector<size_t> LXPlacesOfTags(std::span<const uint8_t>, size_t most);
// False when the values of a directory have many times more bytes than the file, which then are the same again and
// again.
bool LXTagsFitTheFile(std::span<const uint8_t>, size_t place);
// Damage costs the tags that it hits, never more. Those of the first directory, unless another's place is given.
LXTagBlock LXReadTags(std::span<const uint8_t>, size_t place = 0);
LXTagDirectory LXReadTagDirectory(std::span<const uint8_t>, size_t place);  // one that a tag points to
// A maker's note keeps its place, or is left out where it can't and would mean something else.
std::vector<uint8_t> LXWriteTags(const LXTagBlock&);
