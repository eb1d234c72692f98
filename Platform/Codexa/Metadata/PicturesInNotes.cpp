#include "Codexa/Metadata/PicturesInNotes.h"

#include <algorithm>

namespace {

constexpr uint8_t kMark = 0xFF, kStart = 0xD8, kEnd = 0xD9, kScan = 0xDA, kFirstSegment = 0xC0;

// Returns the length of the JPEG file at the start of these bytes; 0 if there is none. Its first byte isn't checked,
// because some makers change it. A truncated file takes all bytes.
size_t lengthOfJPEG(std::span<const uint8_t> bytes) {
  constexpr size_t kLeast = 6;
  if (bytes.size() < kLeast || bytes[1] != kStart || bytes[2] != kMark) return 0;
  const auto isRestartOrValue = [](uint8_t b) { return b == 0 || (b >= 0xD0 && b <= 0xD7); };
  constexpr int kMostBeforeScan = 64;
  bool hasScan = false;
  int before = 0;
  for (size_t at = 2; at + 4 <= bytes.size() && before < kMostBeforeScan; before += !hasScan) {
    const uint8_t marker = bytes[at + 1];
    if (bytes[at] != kMark || marker < kFirstSegment) return hasScan ? at : 0;
    if (marker == kEnd) return hasScan ? at + 2 : 0;
    at += marker == kMark ? 1 : size_t{2} + (bytes[at + 2] << 8 | bytes[at + 3]);
    if (marker != kScan) continue;
    hasScan = true;
    while (at + 2 <= bytes.size() && (bytes[at] != kMark || isRestartOrValue(bytes[at + 1]))) at++;
    if (at + 2 <= bytes.size() && bytes[at + 1] == kEnd) return at + 2;
  }
  return hasScan ? bytes.size() : 0;
}

}  // namespace

void LXClearPicturesIn(std::span<uint8_t> note) {
  while (!note.empty()) {
    const size_t length = lengthOfJPEG(note);
    std::ranges::fill(note.first(length), uint8_t{0});
    note = note.subspan(std::max<size_t>(length, 1));
  }
}
