/*
 * Compresses random bytes of several kinds and checks that LXInflate restores them, that the size
 * stays close to zlib's, that separate pieces form one stream and that equal input gives equal
 * output. The generators have fixed seeds, so each run tests the same bytes.
 */
#include "Codexa/PNG/Deflate.h"

#include <gtest/gtest.h>
#include <malloc.h>
#include <zlib.h>

#include <random>

#include "Basework/Formats/BigEndian.h"

using Bytes = std::vector<uint8_t>;

namespace {

// Random bytes with this number of different values, in runs of about this length. If `rare`, some values are so rare
// that they would get the longest codes.
struct Kind {
  size_t values, run;
  bool rare = false;
};

Bytes bytesOf(const Kind& kind, size_t count, std::minstd_rand& random) {
  Bytes bytes(count);
  uint8_t value = 0;
  for (uint8_t& byte : bytes) {
    if (random() % kind.run == 0) {
      value = static_cast<uint8_t>(random() % kind.values);
      // Counts the zero bits at the end, so 0 comes up half of the time, 1 a quarter, and so on.
      // The added bit limits the value to 30.
      if (kind.rare) value = static_cast<uint8_t>(std::countr_zero(random() | 1u << 30));
    }
    byte = value;
  }
  return bytes;
}

constexpr Kind kKinds[] = {{256, 1}, {256, 7}, {3, 1}, {20, 50}, {1, 1}, {1, 1, true}, {1, 20, true}};
constexpr size_t kCounts[] = {0, 1, 2, 9, 300, 5000, 70000, 400000};

}  // namespace

TEST(Deflate, DecompressesToTheSameBytes) {
  std::minstd_rand random(5);
  for (const Kind& kind : kKinds)
    for (const size_t count : kCounts) {
      const Bytes bytes = bytesOf(kind, count, random);
      const Bytes packed = LXDeflate(bytes);
      EXPECT_EQ(LXInflate(packed, count), bytes) << kind.values << " " << kind.run << " " << count;
      Bytes other(compressBound(count));
      uLongf length = other.size();
      compress(other.data(), &length, bytes.data(), count);
      // Where zlib needs 1000 bytes, up to 1250 are accepted.
      EXPECT_LE(packed.size(), length + length / 20 + 200) << kind.values << " " << kind.run << " " << count;
    }
}

TEST(Deflate, PiecesCanBeJoined) {
  std::minstd_rand random(6);
  Bytes all, stream{0x78, 0x01};
  for (const Kind& kind : kKinds) {
    const Bytes bytes = bytesOf(kind, 1000 + random() % 50000, random), piece = LXDeflatePiece(bytes);
    all.insert(all.end(), bytes.begin(), bytes.end());
    stream.insert(stream.end(), piece.begin(), piece.end());
  }
  // Pieces don't end the stream, so an empty last block is added. The checksum after it covers the
  // bytes of all pieces together.
  stream.insert(stream.end(), {3, 0});
  BWAppendBig(stream, static_cast<uint32_t>(adler32(1, all.data(), static_cast<uInt>(all.size()))));
  EXPECT_EQ(LXInflate(stream, all.size()), all);
}

// The result must not depend on earlier contents of the memory.
TEST(Deflate, EqualBytesMakeEqualStreams) {
  std::minstd_rand random(7);
  for (const Kind& kind : kKinds) {
    const Bytes bytes = bytesOf(kind, 100000, random), first = LXDeflatePiece(bytes);
    for (const int filling : {0x55, 0xAA}) {
      // Makes malloc fill memory with a pattern, so a result that used uninitialised memory would
      // differ from the first.
      mallopt(M_PERTURB, filling);
      EXPECT_EQ(LXDeflatePiece(bytes), first) << kind.values << " " << kind.run;
    }
    mallopt(M_PERTURB, 0);
  }
}
