#include "Codexa/HEIF/CodedSize.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "Basework/Formats/BigEndian.h"

namespace {

using Bytes = std::span<const uint8_t>;

// Reads bits, the highest of each byte first. After the end it returns zeroes.
class Bits {
 public:
  explicit Bits(Bytes bytes) : bytes_(bytes) {}

  uint32_t take(int count) {
    uint32_t v = 0;
    for (; count > 0; count--, at_++)
      v = v << 1 | (at_ / 8 < bytes_.size() ? bytes_[at_ / 8] >> (7 - at_ % 8) & 1U : 0U);
    return v;
  }
  void skip(size_t count) { at_ += count; }
  // Exp-Golomb: ue(v) in HEVC, uvlc() in AV1.
  uint32_t readUE() {
    int zeroes = 0;
    while (zeroes < 32 && take(1) == 0) zeroes++;
    return zeroes == 32 ? UINT32_MAX : (1U << zeroes) - 1 + take(zeroes);
  }

 private:
  Bytes bytes_;
  size_t at_ = 0;
};

// The beginning of a NAL unit without its emulation prevention bytes: each 3 after two zeroes.
std::vector<uint8_t> withoutEscapes(Bytes unit) {
  constexpr size_t kEnough = 512;  // bytes; the headers read here are shorter
  std::vector<uint8_t> plain;
  int zeroes = 0;
  for (const uint8_t byte : unit.first(std::min(unit.size(), kEnough))) {
    const bool escape = zeroes >= 2 && byte == 3;
    if (!escape) plain.push_back(byte);
    zeroes = byte ? 0 : zeroes + 1;
  }
  return plain;
}

LXCodedSize sizeInSequenceHeader(Bytes content) {
  Bits bits(content);
  bits.skip(3 + 1);  // profile, still picture
  if (bits.take(1)) {
    bits.skip(5);  // level
  } else {
    int delayBits = 0;
    if (bits.take(1)) {  // timing
      bits.skip(32 + 32);
      if (bits.take(1)) bits.readUE();
      if (bits.take(1)) {  // decoder model
        delayBits = static_cast<int>(bits.take(5)) + 1;
        bits.skip(32 + 5 + 5);
      }
    }
    const bool hasDelays = bits.take(1);
    for (uint32_t points = bits.take(5) + 1; points > 0; points--) {
      bits.skip(12);
      constexpr uint32_t kLastWithoutTier = 7;
      if (bits.take(5) > kLastWithoutTier) bits.skip(1);
      if (delayBits && bits.take(1)) bits.skip(2 * delayBits + 1);
      if (hasDelays && bits.take(1)) bits.skip(4);
    }
  }
  const int widthBits = static_cast<int>(bits.take(4)) + 1, heightBits = static_cast<int>(bits.take(4)) + 1;
  const uint32_t width = bits.take(widthBits) + 1, height = bits.take(heightBits) + 1;
  return {width, height, width, height};
}

}  // namespace

void LXCodedSize::add(const LXCodedSize& other) {
  width = std::max(width, other.width), height = std::max(height, other.height);
  shownWidth = std::max(shownWidth, other.shownWidth), shownHeight = std::max(shownHeight, other.shownHeight);
  times += other.times;
  lacksFactors |= other.lacksFactors;
}

LXCodedSize LXCodedSizeOfHEVCUnit(Bytes unit) {
  constexpr uint8_t kFirstWithoutPixels = 32, kSequenceParameters = 33, kPictureParameters = 34;
  // libde265 skips NAL units of other layers.
  const bool isLayer = unit.size() > 1 && (unit[0] & 1 || unit[1] >> 3);
  if (unit.size() < 3 || isLayer) return {};
  const uint8_t type = unit[0] >> 1 & 63;
  // Each slice may cover the image up to its end, over what earlier ones have drawn. A hostile file has many slices of
  // a few bytes each; their pixels cost a small part of what they do in photos.
  constexpr double kFurtherSlice = 1.0 / 16;
  if (type < kFirstWithoutPixels) return {.times = unit[2] >> 7 ? 1 : kFurtherSlice};
  // libde265 makes tables for the whole picture.
  if (type == kPictureParameters) return {.times = kFurtherSlice};
  if (type != kSequenceParameters) return {};
  const auto plain = withoutEscapes(unit);
  Bits bits(plain);
  bits.skip(16 + 4);
  const uint32_t layers = bits.take(3);  // temporal sub-layers beside the first
  bits.skip(1 + 88 + 8);                 // profile, level
  const uint32_t present = layers ? bits.take(16) : 0;
  for (uint32_t i = 0; i < layers; i++) {
    if (present >> (15 - 2 * i) & 1) bits.skip(88);
    if (present >> (14 - 2 * i) & 1) bits.skip(8);
  }
  bits.readUE();  // the ID of the parameter set
  const uint32_t chroma = bits.readUE();
  if (chroma == 3) bits.skip(1);
  LXCodedSize size;
  size.width = size.shownWidth = bits.readUE();
  size.height = size.shownHeight = bits.readUE();
  if (bits.take(1)) {
    const uint64_t across = chroma == 1 || chroma == 2 ? 2 : 1, down = chroma == 1 ? 2 : 1;
    const auto without = [&](uint32_t whole, uint64_t unitSize) {
      const uint64_t before = bits.readUE(), cut = (before + bits.readUE()) * unitSize;
      return static_cast<uint32_t>(whole - std::min<uint64_t>(whole, cut));
    };
    size.shownWidth = without(size.width, across);
    size.shownHeight = without(size.height, down);
  }
  const auto skipNumbers = [&](uint32_t count) {
    while (count-- > 0) bits.readUE();
  };
  skipNumbers(3);  // bit depths of luma and chroma, length of the picture order count
  const bool isToldOfEachLayer = bits.take(1);
  skipNumbers(isToldOfEachLayer ? 3 * (layers + 1) : 3);  // sizes of the decoded picture buffer
  skipNumbers(6);                                         // sizes of blocks
  const bool hasFactors = bits.take(1);
  size.lacksFactors = chroma == 3 && hasFactors;
  return size;
}

LXCodedSize LXCodedSizeOfHEVC(Bytes units) {
  LXCodedSize all;
  while (units.size() >= 4) {
    const size_t length = BWBigNumber(units);
    units = units.subspan(4);
    if (length > units.size()) break;
    all.add(LXCodedSizeOfHEVCUnit(units.first(length)));
    units = units.subspan(length);
  }
  return all;
}

LXCodedSize LXCodedSizeOfAV1(Bytes units) {
  constexpr uint8_t kSequenceHeader = 1, kFrameHeader = 3, kFrame = 6;
  // An image has a few OBUs. The decoder prints a line for each that it doesn't know.
  constexpr int kMostUnits = 1000;
  LXCodedSize largest;
  for (int count = 0; !units.empty(); count++) {
    if (count == kMostUnits) largest.times = HUGE_VAL;
    const uint8_t header = units[0];
    units = units.subspan(std::min<size_t>(units.size(), header & 4 ? 2 : 1));
    uint64_t length = units.size();
    if (header & 2) {
      length = 0;
      for (int shift = 0; shift < 56 && !units.empty(); shift += 7) {
        const uint8_t byte = units[0];
        units = units.subspan(1);
        length |= uint64_t{byte & 127U} << shift;
        if (byte < 128) break;
      }
    }
    if (length > units.size()) break;
    const int kind = header >> 3 & 15;
    if (kind == kFrameHeader || kind == kFrame) largest.times++;  // also hidden ones
    if (kind == kSequenceHeader) largest.add(sizeInSequenceHeader(units.first(length)));
    units = units.subspan(length);
  }
  return largest;
}
