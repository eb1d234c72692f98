/*
 * Checks two operations on pixel memory: filling a surface with black, and splitting packed luma
 * and chroma pixels into separate planes. A test makes a surface for each case, runs one call on
 * it and reads the result back through typed pointers into its planes. The copy is checked first
 * for averages, rounding and bit positions, then for its limits at the edges. Expected bytes and
 * words assume a little-endian machine.
 */
#include "surface/planes.h"

#include <gtest/gtest.h>

#include <cstring>

#include "Pixway/Half.h"
#include "surface/surface.h"

namespace {

// The pointer doesn't keep the surface alive. A temporary surface passed here lasts until the end
// of the full expression, so its samples must be read within that expression.
template <class T>
T* plane(const Ref<Plexa>& s, size_t i) {
  return static_cast<T*>(PlexaGetBaseAddressOfPlane(s, i));
}

}  // namespace

TEST(ClearSurface, FillsWithTheBlackOfTheFormat) {
  // Four expected bytes repeat through a plane. For 'p420', 64 | 64 << 10 | 64 << 20 is
  // 0x04010040, which is stored as 64, 0, 1, 4.
  const struct {
    uint32_t code;
    std::array<uint8_t, 4> first, second;
  } cases[] = {
      {'BGRA', {0, 0, 0, 0}, {}},
      {'420f', {0, 0, 0, 0}, {128, 128, 128, 128}},
      {'444v', {16, 16, 16, 16}, {128, 128, 128, 128}},
      {'xf20', {0, 0, 0, 0}, {0, 0x80, 0, 0x80}},
      {'tv22', {0, 0x10, 0, 0x10}, {0, 0x80, 0, 0x80}},
      {'p420', {64, 0, 1, 4}, {0, 2, 8, 32}},  // three times 64, three times 512
      {'pf44', {0, 0, 0, 0}, {0, 2, 8, 32}},
      {'hf20', {0, 0, 0, 0}, {0, 0, 0, 0}},
      {'2vuy', {128, 16, 128, 16}, {}},
      {'yuvf', {0, 128, 0, 128}, {}},
      {'y408', {0, 16, 128, 128}, {}},
  };
  for (auto& c : cases) {
    const auto surface = CreateSurface(5, 3, 12, c.code, false);
    // A byte that ClearSurface skips keeps this 1 and fails below, row padding included. Among the
    // expected bytes, just the third luma byte of 'p420' is itself 1.
    std::memset(PlexaGetBaseAddress(surface), 1, PlexaGetAllocSize(surface));
    ClearSurface(surface);
    // The plane count can be 0 for a surface with a single plane, whose pixels are still reached
    // as plane 0.
    for (size_t i = 0; i < std::max<size_t>(PlexaGetPlaneCount(surface), 1); i++)
      for (uint64_t at = 0; at < PlexaGetPlane(surface, i).size; at++)
        ASSERT_EQ(plane<uint8_t>(surface, i)[at], (i ? c.second : c.first)[at % 4]) << c.code << " at " << at;
  }
}

// The pixels contain luma, Cb and Cr in place of red, green and blue.
TEST(CopyYCC444, AveragesPixelsThatShareAChromaSample) {
  // Copies row by row, because the rows of the surface can be longer than the two packed pixels of
  // the source.
  const auto pixels = [](uint32_t code, const void* from, size_t size) {
    const auto s = CreateSurface(2, 2, 0, code, false);
    for (size_t y = 0; y < 2; y++)
      std::memcpy(plane<char>(s, 0) + y * PlexaGetBytesPerRow(s), static_cast<const char*>(from) + y * size / 2,
                  size / 2);
    return s;
  };
  const auto chromaOf = [](const Ref<Plexa>& source, uint32_t code) {
    const auto s = CreateSurface(2, 2, 0, code, false);
    EXPECT_EQ(CopyYCC444ToPlanes(source, s, 0, 0), kPlexaSuccess) << code;
    return s;
  };
  // Cb sums to 46 over the block, and 11.5 rounds up to 12. Cr sums to 81, and 20.25 rounds down
  // to 20. With '422v' only the pair in a row is averaged: 10 and 11 give 10.5, so 11.
  const uint8_t bytes[2][2][4] = {{{1, 10, 20}, {2, 11, 20}}, {{3, 12, 20}, {4, 13, 21}}};
  const auto rgba = pixels('RGBA', bytes, sizeof bytes);
  EXPECT_EQ(plane<uint8_t>(chromaOf(rgba, '420f'), 1)[0], 12);
  EXPECT_EQ(plane<uint8_t>(chromaOf(rgba, '420f'), 1)[1], 20);
  EXPECT_EQ(plane<uint8_t>(chromaOf(rgba, '422v'), 1)[0], 11);
  EXPECT_EQ(plane<uint8_t>(chromaOf(rgba, '444v'), 1)[2], 11);
  EXPECT_EQ(plane<uint8_t>(chromaOf(rgba, '444v'), 0)[1], 2);

  const uint16_t shorts[2][2][4] = {{{65535, 10, 20}, {0, 11, 20}}, {{32768, 12, 20}, {4, 13, 21}}};
  const auto rgba16 = pixels('l64r', shorts, sizeof shorts);
  EXPECT_EQ(plane<uint16_t>(chromaOf(rgba16, 'sf20'), 1)[0], 12);
  EXPECT_EQ(plane<uint32_t>(chromaOf(rgba16, 'pf20'), 0)[0], 1023u);
  // Word 8 starts the second row, 32 bytes on. Its luma 32768 of 65535 becomes 511.5 of 1023,
  // rounded to 512.
  EXPECT_EQ(plane<uint32_t>(chromaOf(rgba16, 'pf20'), 0)[8], 512u);

  const auto h = [](float v) { return PixwayHalfFromFloat(v); };
  // Cb of 1, 2, 3 and 4 averages to 2.5, so float samples above 1 must not be clamped.
  const uint16_t halves[2][2][4] = {{{h(2), h(1), 0}, {0, h(2), 0}}, {{0, h(3), 0}, {0, h(4), 0}}};
  EXPECT_EQ(plane<uint16_t>(chromaOf(pixels('RGhA', halves, sizeof halves), 'hf20'), 1)[0], h(2.5));

  const auto word = [](uint32_t y, uint32_t cb, uint32_t cr) { return y | cb << 10 | cr << 20; };
  const uint32_t bgr[2][2] = {{word(1, 10, 20), word(2, 11, 20)}, {word(3, 12, 20), word(4, 13, 20)}};
  const auto a2bgr = pixels('vl10', bgr, sizeof bgr);
  // 46 << 6 >> 2 is 736, or 11.5 times 64: the half survives in the low bits that a ten-bit sample
  // leaves free. 'p420' has no such bits and gets 12.
  EXPECT_EQ(plane<uint16_t>(chromaOf(a2bgr, 'x420'), 1)[0], 46 << 6 >> 2) << "the fraction stays";
  EXPECT_EQ(plane<uint32_t>(chromaOf(a2bgr, 'p420'), 1)[0], 12u | 20u << 10);
  // 'l10r' holds its channels in the opposite order, so the same word now yields 20 as luma.
  EXPECT_EQ(plane<uint16_t>(chromaOf(pixels('l10r', bgr, sizeof bgr), 'x444'), 0)[0], 20 << 6);
  EXPECT_EQ(CopyYCC444ToPlanes(rgba, CreateSurface(2, 2, 0, 'x420', false), 0, 0), kPlexaBadArgument);
  EXPECT_EQ(CopyYCC444ToPlanes(rgba, rgba, 0, 0), kPlexaBadArgument);
}

// An image that reaches over every edge changes its own part of the planes and nothing beside them.
TEST(CopyYCC444, StaysInsideTheDestination) {
  const auto source = CreateSurface(4, 4, 0, 'l64r', false);
  std::memset(PlexaGetBaseAddress(source), 0xFF, PlexaGetAllocSize(source));
  for (const uint32_t code : {'pf20', 'pf22', 'pf44'})
    for (const int64_t x : {-2, 0, 2, 8, -1000})
      for (const int64_t y : {-2, 0, 2, 8}) {
        const auto destination = CreateSurface(5, 5, 16, code, false);
        ASSERT_EQ(CopyYCC444ToPlanes(source, destination, x, y), kPlexaSuccess);
        for (size_t p = 0; p < 2; p++) {
          const PlexaPlane& layout = PlexaGetPlane(destination, p);
          // The offsets are even, so dividing them by 2 is exact for negative ones too.
          const int64_t divX = p && code != 'pf44' ? 2 : 1, divY = p && code == 'pf20' ? 2 : 1;
          const int64_t samples = p ? 2 : 1, words = static_cast<int64_t>(layout.bytesPerRow / 4);
          for (int64_t row = 0; row < static_cast<int64_t>(layout.height); row++)
            for (int64_t i = 0; i < words * 3; i++) {
              // Chroma samples alternate between Cb and Cr, so two share a column. On 'pf20' with
              // x 0, columns 0 and 1 are inside: samples 0 to 3, the last of them in the second
              // word.
              const int64_t column = i / samples;
              const bool inside = column < static_cast<int64_t>(layout.width) && column >= x / divX &&
                                  column < (x + 4) / divX && row >= y / divY && row < (y + 4) / divY;
              const uint32_t word = plane<uint32_t>(destination, p)[row * words + i / 3];
              ASSERT_EQ(word >> 10 * (i % 3) & 1023, inside ? 1023u : 0u) << code << p << " " << x << "," << y;
              ASSERT_EQ(word >> 30, 0u);
            }
        }
      }
}
