/*
 * Moves entropy-coded data to another bit offset and builds the tables for Huffman codes. The
 * constructor lists the codes in ascending order, fills a table indexed by the next 12 bits, and
 * from it a second that passes several codes at once. Longer codes are searched in the list.
 */
#include "Codexa/JPEG/JPEGBits.h"

#include <algorithm>

void LXJPEGBitWriter::endWith(LXJPEGBitReader reader, const uint8_t* end) {
  while (reader.place() < end) {
    // Most data can be copied in runs of 32-bit words: those without a byte 0xFF, after which a zero has to be stuffed.
    uint32_t run[64], bits = 0;
    size_t count = 0;
    bool plain = true;
    while (plain && count < std::size(run) && reader.place() < end) {
      reader.fill();
      bits = reader.take(32);
      // The count_ pending bits go first; as many at the end of `bits` become pending, so count_
      // stays the same.
      const auto word = static_cast<uint32_t>((bits_ << 32 | bits) >> count_);
      if ((plain = !LXHasByteOfOnes(word))) run[count++] = __builtin_bswap32(word), bits_ = bits;
    }
    bytes.insert(bytes.end(), reinterpret_cast<uint8_t*>(run), reinterpret_cast<uint8_t*>(run + count));
    if (!plain) put(bits, 32);
  }
  while (reader.ahead() > 0) put(reader.take(1), 1);
  // With 3 bits pending, this completes a byte and leaves 2 ones unwritten; with none, it writes
  // nothing.
  put(0x7F, 7);
}

LXJPEGCodes::LXJPEGCodes(std::span<const uint8_t, 16> counts, const uint8_t* symbols) {
  uint32_t bits = 0;
  for (uint8_t length = 1; length <= 16; length++, bits <<= 1)
    for (int i = 0; i < counts[length - 1]; i++) all_.push_back({static_cast<uint16_t>(bits++), length, *symbols++});
  for (const Code& code : all_)
    if (const int spare = kLookAhead - code.length; spare >= 0)
      std::fill_n(&short_[code.bits << spare], 1 << spare, code);

  for (size_t ahead = 0; ahead < leaps_.size(); ahead++)
    for (Leap& leap = leaps_[ahead]; leap.bits < kLookAhead && leap.advance < kBlock;) {
      const Code code = short_[(ahead << leap.bits) % short_.size()];
      // Zeroes were shifted in, so a code must end within the 12 bits; its value needn't, being
      // only skipped.
      if (!code.length || leap.bits + code.length > kLookAhead) break;
      leap = {static_cast<uint8_t>(leap.bits + code.length + code.valueBits()),
              static_cast<uint8_t>(leap.advance + code.advance()), leap.advance};
    }
}

LXJPEGCodes::Code LXJPEGCodes::codeOf(int symbol) const {
  const auto found = std::ranges::find(all_, symbol, &Code::symbol);
  return found == all_.end() ? Code() : *found;
}

LXJPEGCodes::Code LXJPEGCodes::beginning(uint32_t sixteenBits) const {
  // Filled up with zeroes to 16 bits, the codes are in ascending order.
  const auto above = std::ranges::upper_bound(
      all_, sixteenBits, {}, [](const Code& code) { return uint32_t{code.bits} << (16 - code.length); });
  // The last code not above the bits is the only candidate.
  return above != all_.begin() && sixteenBits >> (16 - above[-1].length) == above[-1].bits ? above[-1] : Code();
}
