// TIFF files of other programs: all types of samples, with and without alpha, and palettes.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <map>

#include "Codexa/ImageSource.h"
#include "Codexa/Metadata/ExifBlock.h"
#include "Lattix/BitmapContext.h"
#include "Lattix/PixelRow.h"

namespace {

using Bytes = std::vector<uint8_t>;
using Pixel = std::array<float, 4>;
// The numbers of these enumerations are written to the tags as they are.
enum Format : uint16_t { Unsigned = 1, Signed = 2, Float = 3 };
// NoExtra isn't a value of the tag. It makes file() leave the tag out.
enum Extra : uint16_t { Unspecified = 0, Premultiplied = 1, Straight = 2, NoExtra };
enum Colors : uint16_t { Gray = 1, RGB = 2, Palette = 3, Inks = 5, LumaAndChroma = 6, Lab = 8 };

// Both sides are odd, so blocks of subsampled chroma don't fit evenly. read() relies on these
// sizes too.
constexpr size_t kWidth = 5, kHeight = 3;
constexpr uint16_t kMap = 320;

// Appends the bytes in the machine's own order. Tests that search a file for a list of numbers
// depend on the same order.
template <class T>
void append(Bytes& to, T value) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(&value);
  to.insert(to.end(), bytes, bytes + sizeof value);
}
LXTag shorts(const std::vector<uint16_t>& values) {
  LXTag tag{LXTagType::Short, {}};
  for (const uint16_t value : values) append(tag.bytes, value);
  return tag;
}

// Integers are written with the low byte first: 70000 with 32 bits becomes 70 11 01 00 in
// hexadecimal. Floats of 24 bits take this path too, so their value must be the bit pattern, as a
// number.
void appendSample(Bytes& to, Format format, int bits, double value) {
  const auto number = static_cast<int64_t>(value);
  if (format == Float && bits == 32) return append(to, static_cast<float>(value));
  if (format == Float && bits == 64) return append(to, value);
  for (int i = 0; i < bits; i += 8) to.push_back(static_cast<uint8_t>(number >> i));
}

// Returns a TIFF file whose pixels all have the same colour.
Bytes file(Colors colors, Format format, int bits, const std::vector<double>& pixel, Extra extra, bool planar,
           const LXTagDirectory& more = {}) {
  // Planar files have one strip per sample, others a single strip with the samples of each pixel
  // side by side. For RGB with 8 bits, that is three strips of 15 bytes or one of 45.
  const size_t samples = pixel.size(), planes = planar ? samples : 1;
  std::vector<Bytes> strips(planes);
  for (size_t i = 0; i < kWidth * kHeight; i++)
    for (size_t s = 0; s < samples; s++) appendSample(strips[planar ? s : 0], format, bits, pixel[s]);
  LXTagBlock tags;
  // The tags for bits and format need one number per sample, not one per file.
  const auto repeated = [&](size_t value) {
    return shorts(std::vector<uint16_t>(samples, static_cast<uint16_t>(value)));
  };
  tags.main = {{256, shorts({kWidth})},
               {257, shorts({kHeight})},
               {258, repeated(bits)},
               {259, shorts({1})},
               {262, shorts({colors})},
               {277, shorts({uint16_t(samples)})},
               {278, shorts({kHeight})},
               {339, repeated(format)},
               {284, shorts({uint16_t(planar ? 2 : 1)})},
               {273, {LXTagType::Long, Bytes(4 * planes)}},
               {279, {LXTagType::Long, {}}}};
  // insert() keeps what is there already, so a caller can add tags this way but not replace those
  // above.
  tags.main.insert(more.begin(), more.end());
  if (extra != NoExtra) tags.main[338] = shorts({extra});
  if (colors == LumaAndChroma) tags.main[530] = shorts({2, 4});  // chroma subsampling, horizontal and vertical
  if (colors == Palette) {
    // The map holds all reds, then all greens, then all blues, with 2^bits entries each. The
    // products wrap at 16 bits, which gives neighbouring entries and the three parts different
    // values.
    std::vector<uint16_t> map(size_t{3} << bits);
    for (size_t i = 0; i < map.size(); i++) map[i] = static_cast<uint16_t>(i * 4099);
    tags.main[kMap] = shorts(map);
  }
  for (const auto& strip : strips) append(tags.main[279].bytes, static_cast<uint32_t>(strip.size()));
  // The first writing only measures where the strips will begin. The offsets already take up their
  // final room as zeros, so filling them in doesn't move anything.
  size_t place = LXWriteTags(tags).size();
  tags.main[273].bytes.clear();
  // Each strip gets the current place, which then advances by the strip's length: place, place +
  // 15 and place + 30 for planar RGB with 8 bits.
  for (const auto& strip : strips)
    append(tags.main[273].bytes, static_cast<uint32_t>(std::exchange(place, place + strip.size())));
  Bytes whole = LXWriteTags(tags);
  // The strips must stay at the very end, in order. Several tests find them by counting back from
  // the end of the file.
  for (const auto& strip : strips) whole.insert(whole.end(), strip.begin(), strip.end());
  return whole;
}

// Returns the last pixel, unpremultiplied.
Pixel read(const Bytes& bytes) {
  const auto source = LXImageSourceCreateWithData(BWData::withBytes(bytes.data(), bytes.size()));
  const auto image = LXImageSourceCreateImageAtIndex(source, 0);
  // Stands for a refused file. The tests compare with this value, or with its first number.
  if (!image) return {-1, -1, -1, -1};
  const auto data = LXDataProviderCopyData(image->dataProvider());
  const auto layout = *LXPixelLayout::of(image->details());
  float row[4 * kWidth];
  // This reads the first kWidth pixels of the third row, which is the end of the image only for
  // files made by file(). An image must have at least this many columns and rows.
  layout.read(data->bytes() + (kHeight - 1) * image->bytesPerRow(), kWidth, row);
  const float* p = row + 4 * (kWidth - 1);
  // With alpha 0.6, a colour of 0.5 is stored as 0.3 if it is premultiplied; dividing restores
  // 0.5, so that tests can expect the same colour either way.
  const float divisor = layout.isPremultiplied() ? p[3] : 1;
  return {p[0] / divisor, p[1] / divisor, p[2] / divisor, p[3]};
}

// Returns a TIFF file with pages of one pixel, whose value is the page's number. All eight orientations take turns.
Bytes stack(size_t pages, bool bigEndian, bool big) {
  // Offsets and counts have 4 bytes in a classic TIFF file and 8 in a BigTIFF file.
  const size_t word = big ? 8 : 4;
  Bytes file;
  // Writes a number in the file's byte order, then zeros up to the given room. The padding follows
  // the number even in big-endian files, because a short value sits at the start of its field.
  const auto put = [&](size_t value, size_t size, size_t room = 0) {
    for (size_t i = 0; i < size; i++) file.push_back(static_cast<uint8_t>(value >> 8 * (bigEndian ? size - 1 - i : i)));
    file.resize(file.size() + (room > size ? room - size : 0));
  };
  file.assign(2, bigEndian ? 'M' : 'I');
  put(big ? 43 : 42, 2);
  // BigTIFF states the size of its offsets here, followed by two bytes that must be zero.
  if (big) put(8, 2, 4);
  // The first directory follows the header directly, which ends at byte 8 or, for BigTIFF, at byte
  // 16.
  put(2 * word, word);
  for (size_t page = 0; page < pages; page++) {
    const std::pair<size_t, size_t> tags[] = {
        {256, 1}, {257, 1}, {258, 16}, {259, 1}, {262, 1}, {273, 0}, {274, 1 + page % 8}, {277, 1}, {278, 1}, {279, 2}};
    // The pixel comes right after its directory: a count, ten entries and the offset of the next
    // directory. In a classic file this is 2 + 10 × 12 + 4 = 126 bytes.
    const size_t end = file.size() + (big ? 8 : 2) + std::size(tags) * (4 + 2 * word) + word;
    put(std::size(tags), big ? 8 : 2);
    for (const auto& [tag, value] : tags) {
      put(tag, 2);
      put(tag == 273 ? 4 : 3, 2);
      put(1, word);
      if (tag == 273)
        put(end, 4, word);
      else
        put(value, 2, word);
    }
    // The next directory begins after this page's two bytes of pixel data. An offset of 0 ends the
    // chain.
    put(page + 1 < pages ? end + 2 : 0, word);
    put(page, 2);
  }
  return file;
}

}  // namespace

// Map software omits blank strips, and may store the value that stands for missing data.
TEST(TIFFSamples, MissingStripsAreBlank) {
  // Sets the length and the offset of the given strips to 0 in a finished file. The data itself
  // stays, so a reader that ignored the zeros and guessed the place would show the colour.
  const auto withoutStrips = [](const std::vector<size_t>& strips, const LXTagDirectory& more = {}) {
    Bytes bytes = file(RGB, Unsigned, 8, {51, 102, 153}, NoExtra, true, more);
    constexpr uint32_t kStrip = kWidth * kHeight;
    const auto end = static_cast<uint32_t>(bytes.size());
    // The first list is the three lengths of 15 bytes, the second the three offsets, counted back
    // from the end of the file.
    for (const auto& values :
         {std::array{kStrip, kStrip, kStrip}, {end - 3 * kStrip, end - 2 * kStrip, end - kStrip}}) {
      Bytes list;
      for (const uint32_t value : values) append(list, value);
      const auto found = std::ranges::search(bytes, list);
      for (const size_t strip : strips) std::fill_n(found.begin() + 4 * strip, 4, uint8_t{0});
    }
    return bytes;
  };
  constexpr Pixel kNone = {-1, -1, -1, -1};
  // The tag holds the value for missing data as text, with a zero at its end.
  const LXTagDirectory zero = {{42113, {LXTagType::Text, {'0', 0}}}},
                       other = {{42113, {LXTagType::Text, {'2', '5', '5', 0}}}};
  // The samples 51, 102 and 153 are 0.2, 0.4 and 0.6 of 255. A missing strip turns its channel
  // into 0, or into 1 if the tag says 255. With no strip left, the file is refused.
  EXPECT_EQ(read(withoutStrips({1})), (Pixel{0.2f, 0, 0.6f, 1}));
  EXPECT_EQ(read(withoutStrips({0, 2}, zero)), (Pixel{0, 0.4f, 0, 1}));
  EXPECT_EQ(read(withoutStrips({1}, other)), (Pixel{0.2f, 1, 0.6f, 1}));
  EXPECT_EQ(read(withoutStrips({0, 1, 2})), kNone);
}

// The file has only the last of its 40,000 rows. The image would take 1.6 GB.
TEST(TIFFSamples, HugeImagesWithoutMostOfTheirDataAreRefused) {
  constexpr uint16_t kSide = 40'000;
  LXTagBlock tags;
  // Two strips: one of 39,999 rows with offset and length 0, and one with the single row that is
  // left.
  tags.main = {{256, shorts({kSide})}, {257, shorts({kSide})},     {258, shorts({8})},
               {259, shorts({1})},     {262, shorts({Gray})},      {273, {LXTagType::Long, Bytes(8)}},
               {277, shorts({1})},     {278, shorts({kSide - 1})}, {279, shorts({0, kSide})}};
  const auto place = static_cast<uint32_t>(LXWriteTags(tags).size());
  // Only the second offset is filled in. It was measured with the same number of bytes in the tag,
  // so it stays right.
  std::memcpy(&tags.main[273].bytes[4], &place, sizeof place);
  Bytes bytes = LXWriteTags(tags);
  bytes.resize(place + kSide, 7);
  EXPECT_EQ(read(bytes)[0], -1);
}

TEST(TIFFSamples, EachPageOfAStackHasItsOwnPixelsAndTags) {
  constexpr size_t kPages = 10100;
  for (const bool bigEndian : {false, true})
    for (const bool big : {false, true}) {
      const Bytes bytes = stack(kPages, bigEndian, big);
      const auto source = LXImageSourceCreateWithData(BWData::withBytes(bytes.data(), bytes.size()));
      ASSERT_EQ(LXImageSourceGetCount(source), kPages);
      // Page 258 is 0x0102, whose two bytes differ, so a wrong byte order would show. Its
      // orientation is 1 + 258 % 8 = 3.
      for (const size_t page : {size_t{0}, size_t{1}, size_t{258}, kPages - 1}) {
        const auto image = LXImageSourceCreateImageAtIndex(source, page);
        ASSERT_TRUE(image) << page;
        uint16_t value;
        // The number is compared in the machine's order, whichever order the file has.
        std::memcpy(&value, LXDataProviderCopyData(image->dataProvider())->bytes(), sizeof value);
        EXPECT_EQ(value, page);
        EXPECT_EQ((*LXImageSourceCopyPropertiesAtIndex(source, page))[kLXImagePropertyOrientation]->intValue(),
                  static_cast<int>(1 + page % 8));
      }
    }
}

// A photo editor stores the layers of its document in a tag. They are often many times as large as the image.
TEST(TIFFSamples, LayersOfEditorsAreNotRead) {
  constexpr uint16_t kLayers = 0x935C;
  const std::map<uint16_t, LXTag> layers{{kLayers, {LXTagType::Undefined, Bytes(100'000, 7)}}};
  const Bytes bytes = file(RGB, Unsigned, 8, {51, 102, 255}, NoExtra, false, layers);
  EXPECT_EQ(read(bytes), (Pixel{0.2f, 0.4f, 1, 1}));
  // Reading the tags alone must drop the layers as well, not just decoding the image.
  EXPECT_FALSE(LXReadTags(bytes).main.contains(kLayers));
}

// CCITT Group 4 compression stores a row that equals the previous one in a single bit.
TEST(TIFFSamples, BlankPagesInTinyFilesAreRead) {
  constexpr uint16_t kSide = 10000;
  LXTagBlock tags;
  tags.main = {{256, shorts({kSide})}, {257, shorts({kSide})}, {258, shorts({1})},
               {259, shorts({4})},     {262, shorts({0})},     {273, {LXTagType::Long, Bytes(4)}},
               {277, shorts({1})},     {278, shorts({kSide})}, {279, shorts({kSide / 8})}};
  const auto place = static_cast<uint16_t>(LXWriteTags(tags).size());
  tags.main[273] = {LXTagType::Long, {static_cast<uint8_t>(place), static_cast<uint8_t>(place >> 8), 0, 0}};
  Bytes file = LXWriteTags(tags);
  // Each set bit is one row like the row before, beginning with an imagined white one. So 1250
  // bytes hold all 10,000 rows.
  file.resize(file.size() + kSide / 8, 0xff);
  const auto image =
      LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size())), 0);
  ASSERT_TRUE(image);
  // The last row is white only if decoding got that far. As tag 262 is 0 here, white is stored as
  // 0 in the file but read as 255.
  EXPECT_EQ(LXDataProviderCopyData(image->dataProvider())->bytes()[image->bytesPerRow() * (kSide - 1)], 255);
}

// Unsigned samples are scaled to 1, while signed and floating-point ones keep their numbers, so
// colours have to be compared through unit. Alpha is scaled in every case: for signed samples
// whose white is 255, a stored 153 must be read as 0.6.
TEST(TIFFSamples, AlphaIsFrom0To1WithEverySampleType) {
  const struct {
    Format format;
    int bits;
    double white, unit;  // the number that is opaque, and the one that is read as 1
  } kinds[] = {{Unsigned, 8, 255, 255},
               {Unsigned, 16, 65535, 65535},
               {Unsigned, 32, 4294967295, 4294967295},
               {Signed, 8, 127, 1},
               {Signed, 16, 32767, 1},
               {Signed, 32, 2147483647, 1},
               {Float, 32, 1, 1},
               {Float, 64, 1, 1},
               // Map software uses 255 for opaque pixels.
               {Signed, 16, 255, 1},
               {Signed, 32, 255, 1},
               {Float, 32, 255, 1}};
  for (const auto& k : kinds)
    for (const Colors colors : {Gray, RGB})
      for (const Extra extra : {NoExtra, Premultiplied, Straight})
        for (const bool planar : {false, true}) {
          const double alpha = extra == NoExtra ? 1 : 0.6, share = extra == Premultiplied ? alpha : 1;
          std::vector<double> pixel(colors == Gray ? 1 : 3);
          // The channels are 0.5, 0.75 and 1 of white. Premultiplied with 8 bits, the first is 255
          // × 0.6 × 0.5 = 76.5, stored as 76; divided by the alpha of 153 it gives 0.497, within
          // the tolerance.
          for (size_t i = 0; i < pixel.size(); i++) pixel[i] = k.white * share * (0.5 + 0.25 * static_cast<double>(i));
          if (extra != NoExtra) pixel.push_back(k.white * alpha);
          const Pixel got = read(file(colors, k.format, k.bits, pixel, extra, planar));
          const std::string name = bwFormat("format %d, %d bits, white %g, colours %d, alpha %d, planar %d", k.format,
                                            k.bits, k.white, colors, extra, planar);
          EXPECT_NEAR(got[3], alpha, 0.01) << name;
          for (size_t c = 0; c < (colors == Gray ? 1 : 3); c++)
            EXPECT_NEAR(got[c] * k.unit / k.white, 0.5 + 0.25 * static_cast<double>(c), 0.03) << name << c;
        }
}

TEST(TIFFSamples, LabelsWithAlphaKeepTheirNumbers) {
  // Half of the largest integer must be read as 0.5 in the test before, with the same type and
  // alpha. So the numbers in the file decide whether they are scaled; scaled, 70 would be almost
  // 0.
  const Pixel got = read(file(Gray, Unsigned, 32, {70, 4294967295}, Straight, false));
  EXPECT_EQ(got[0], 70);
  EXPECT_EQ(got[3], 1);
}

// Numerical software stores 64-bit integers by default.
TEST(TIFFSamples, LabelsOf64BitsKeepTheirNumbers) {
  for (const bool planar : {false, true}) {
    EXPECT_EQ(read(file(Gray, Signed, 64, {-70000}, NoExtra, planar)), (Pixel{-70000, 0, 0, 1}));
    EXPECT_EQ(read(file(Gray, Unsigned, 64, {70000}, NoExtra, planar)), (Pixel{70000, 0, 0, 1}));
    // The second number is 2^33, too large for 32 bits, yet a float holds it exactly.
    EXPECT_EQ(read(file(RGB, Unsigned, 64, {7, 8589934592, 2}, NoExtra, planar)), (Pixel{7, 8589934592, 2, 1}));
  }
}

// The samples are given as bit patterns.
TEST(TIFFSamples, FloatsMayHave24Bits) {
  for (const bool planar : {false, true}) {
    // One bit of sign, 7 of exponent with a bias of 63, and 16 of fraction. 0x470001 has the
    // exponent 71 - 63 = 8, so it is 256 × (1 + 1 / 65536) = 256 + 1 / 256.
    EXPECT_EQ(read(file(RGB, Float, 24, {0x3F0000, 0xBF8000, 0x470001}, NoExtra, planar)),
              (Pixel{1, -1.5, 256 + 1 / 256.0, 1}));
    // With an exponent of 0 there is no leading 1: the smallest number is 2^-62 × 2^-16 = 2^-78.
    EXPECT_EQ(read(file(Gray, Float, 24, {0x000001}, NoExtra, planar)), (Pixel{0x1p-78f, 0, 0, 1}));
  }
}

TEST(TIFFSamples, CountsInThreeChannelsKeepTheirNumbers) {
  // Three channels alone don't make the samples colours: 70000 must not be divided by the largest
  // integer.
  for (const bool planar : {false, true})
    EXPECT_EQ(read(file(RGB, Unsigned, 32, {7, 70000, 2}, NoExtra, planar)), (Pixel{7, 70000, 2, 1}));
}

// Maps mark missing data with the largest integer. If all other samples are 0, this integer is white.
TEST(TIFFSamples, TheLargestIntegerAmongLabelsIsALabel) {
  constexpr double kLargest = 4294967295;
  // A float rounds the largest integer to 4294967296, in the expected pixel too, so the comparison
  // can be exact.
  EXPECT_EQ(read(file(RGB, Unsigned, 32, {7, kLargest, 70000}, NoExtra, false)), (Pixel{7, kLargest, 70000, 1}));
  EXPECT_EQ(read(file(RGB, Unsigned, 32, {0, kLargest, 0}, NoExtra, false)), (Pixel{0, 1, 0, 1}));
}

// The file has three strips, one after the other.
TEST(TIFFSamples, StripsMayHaveWrongLengthsButMustNotOverlap) {
  // Each strip has 5 × 3 samples of 4 bytes, so 60.
  constexpr uint32_t kRight = kWidth * kHeight * 4, kHuge = 1 << 20;
  const Pixel colors{7, 70000, 2, 1}, none{-1, -1, -1, -1};
  const struct {
    std::array<uint32_t, 3> lengths;
    uint32_t moved;  // moves the last strip towards the one before
    Pixel wanted;
  } cases[] = {{{0, 0, 0}, 0, colors},
               {{kHuge, kHuge, kHuge}, 0, colors},
               {{kRight, 0, kHuge}, 0, colors},
               {{kRight - 4, 0, 0}, 0, none},
               {{0, 0, 0}, 4, none}};
  for (const auto& [lengths, moved, wanted] : cases) {
    Bytes bytes = file(RGB, Unsigned, 32, {7, 70000, 2}, NoExtra, true);
    const auto start = static_cast<uint32_t>(bytes.size() - 3 * kRight);
    // Finds three neighbouring numbers of a tag in the finished file and overwrites them. The size
    // doesn't change, so the other offsets stay valid.
    const auto replace = [&](const std::array<uint32_t, 3>& old, const std::array<uint32_t, 3>& values) {
      const auto* first = reinterpret_cast<const uint8_t*>(old.data());
      const auto place = std::search(bytes.begin(), bytes.end(), first, first + sizeof old);
      ASSERT_NE(place, bytes.end());
      std::memcpy(&*place, values.data(), sizeof values);
    };
    replace({kRight, kRight, kRight}, lengths);
    replace({start, start + kRight, start + 2 * kRight}, {start, start + kRight, start + 2 * kRight - moved});
    EXPECT_EQ(read(bytes), wanted) << lengths[0] << " " << moved;
  }
}

// Each strip is read completely, even if the image needs only a part of it.
TEST(TIFFSamples, AThousandStripsMustNotShareTheSameMegabyte) {
  constexpr size_t kLength = 1 << 20;
  constexpr uint16_t kOrder = 266, kReversed = 2;
  // All strips point to the same megabyte. Ten rows make 10 MB to read, which is accepted; a
  // thousand would make 1000 MB from a file of about one.
  for (const size_t rows : {10, 1000}) {
    LXTagBlock tags;
    tags.main = {{256, shorts({kWidth})},
                 {257, shorts({uint16_t(rows)})},
                 {258, shorts({8})},
                 {259, shorts({1})},
                 {262, shorts({Gray})},
                 {kOrder, shorts({kReversed})},
                 {277, shorts({1})},
                 {278, shorts({1})},
                 {273, {LXTagType::Long, Bytes(4 * rows)}}};
    for (size_t i = 0; i < rows; i++) append(tags.main[279].bytes, uint32_t(kLength));
    // The tag was created by the loop above, so its type must be set before the file is measured
    // and written.
    tags.main[279].type = LXTagType::Long;
    const size_t place = LXWriteTags(tags).size();
    tags.main[273].bytes.clear();
    for (size_t i = 0; i < rows; i++) append(tags.main[273].bytes, uint32_t(place));
    Bytes bytes = LXWriteTags(tags);
    // The order of bits is reversed in this file, so 0x80 is read as 0x01. This gives the 1 / 255
    // expected below.
    bytes.resize(place + kLength, 0x80);
    EXPECT_EQ(read(bytes)[0], rows < 1000 ? 1 / 255.0f : -1) << rows;
  }
}

// TIFF files don't use LERC's old format, whose decoder reads beyond the end of the data.
TEST(TIFFSamples, TheOldFormatOfLERCIsRefused) {
  constexpr uint16_t kCompression = 259, kLERC = 34887;
  Bytes bytes = file(Gray, Float, 64, {0}, NoExtra, false, {}), strip;
  const std::string_view name = "CntZImage ";
  strip.assign(name.begin(), name.end());
  for (const int v : {11, 8, int(kHeight), int(kWidth), 0, 0, 0, 0, 0, 0x3F800000, 0, 0, 0, 0x3F800000})
    append(strip, v);
  // The strip has 15 × 8 = 120 bytes at the end of the file. The 66 bytes made here replace its
  // beginning, and zeros remain after them.
  std::ranges::copy(strip, bytes.end() - ptrdiff_t(kWidth * kHeight * sizeof(double)));
  // This is the complete entry for uncompressed data: the tag, its type, a count of 1 in two
  // halves, and the value 1. Searching for all of it avoids a chance match.
  const uint16_t plain[] = {kCompression, 3, 1, 0, 1};
  const auto* first = reinterpret_cast<const uint8_t*>(plain);
  const auto entry = std::search(bytes.begin(), bytes.end(), first, first + sizeof plain);
  ASSERT_NE(entry, bytes.end());
  // The value follows two bytes of tag, two of type and four of count.
  std::memcpy(&entry[8], &kLERC, sizeof kLERC);
  EXPECT_EQ(read(bytes)[0], -1);
}

TEST(TIFFSamples, SubsampledChromaReachesTheEndOfAStrip) {
  // The blocks cover 2 × 4 pixels, so neither the 5 columns nor the 3 rows fill them. All samples
  // are 100, so their order in the strip doesn't matter. Red is 100 + 1.402 × (100 - 128) = 61.
  const Pixel got = read(file(LumaAndChroma, Unsigned, 8, {100, 100, 100}, NoExtra, false)), rgb{61, 130, 50, 255};
  for (int c = 0; c < 4; c++) EXPECT_NEAR(got[c] * 255, rgb[c], 1) << c;
}

// A blue of sRGB in Lab, relative to the white point D65. Profiles and most files use D50.
TEST(TIFFSamples, LabIsRelativeToTheFilesWhitePoint) {
  const auto shownWith = [](const LXTagDirectory& more) {
    // The lightness is 107 / 255 of 100, about 42. The last sample is -61 as a signed byte.
    const Bytes bytes = file(Lab, Unsigned, 8, {107, 26, 256 - 61}, NoExtra, false, more);
    const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
    const auto shown =
        LXBitmapContextCreate(nullptr, {kWidth, kHeight, 8, 32, 4 * kWidth, sRGB, kLXImageAlphaPremultipliedLast});
    LXContextDrawImage(
        shown, {0, 0, kWidth, kHeight},
        LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(BWData::withBytes(bytes.data(), bytes.size())), 0));
    return std::vector<int>(shown->data(), shown->data() + 3);
  };
  // Takes the coordinates in ten-thousandths, and stores each as a fraction.
  const auto white = [](uint32_t x, uint32_t y) {
    LXTag tag{LXTagType::Rational, {}};
    for (const uint32_t part : {x, 10000U, y, 10000U}) append(tag.bytes, part);
    return LXTagDirectory{{318, tag}};
  };
  const std::vector<int> blue = shownWith(white(3127, 3290)), plain = shownWith({});
  EXPECT_NEAR(blue[0], 60, 3);
  EXPECT_NEAR(blue[1], 90, 2);
  EXPECT_NEAR(blue[2], 200, 2);
  // Without the tag, the same numbers must give a visibly different blue. Otherwise the white
  // point would have had no effect.
  EXPECT_GT(std::abs(plain[0] - blue[0]) + std::abs(plain[2] - blue[2]), 5);
  EXPECT_EQ(shownWith(white(3457, 3585)), plain);
  // The coordinates of a colour can't add up to more than 1, and these make 1.8. The tag is then
  // treated as if it were absent.
  EXPECT_EQ(shownWith(white(9000, 9000)), plain);  // an impossible white point
}

TEST(TIFFSamples, InksAndLabReportTheirFormatBeforeTheyAreDecoded) {
  // The four inks are written without an extra sample, so the fourth is an ink and not alpha.
  for (const auto& [colors, pixel] :
       std::map<Colors, std::vector<double>>{{Lab, {107, 26, 195}}, {Inks, {9, 90, 20, 5}}}) {
    const Bytes bytes = file(colors, Unsigned, 8, pixel, NoExtra, false);
    const auto source = LXImageSourceCreateWithData(BWData::withBytes(bytes.data(), bytes.size()));
    const uint64_t before = LXImageSourceGetBytesInUse();
    const auto later = LXImageSourceCreateImageAtIndex(
        source, 0, {{kLXImageSourceShouldCache, false}, {kLXImageSourceShouldCacheImmediately, false}});
    // Unchanged memory shows that nothing has been decoded. The format must be compared before the
    // pixels are read, since reading them decodes the image.
    EXPECT_EQ(LXImageSourceGetBytesInUse(), before) << colors;
    const auto now = LXImageSourceCreateImageAtIndex(source, 0);
    EXPECT_EQ(later->bitmapInfo(), now->bitmapInfo()) << colors;
    EXPECT_TRUE(bwEqual(later->colorSpace().get(), now->colorSpace().get())) << colors;
    const auto pixelsOf = [](const Ref<LXImage>& image) { return LXDataProviderCopyData(image->dataProvider()); };
    EXPECT_TRUE(bwEqual(pixelsOf(later).get(), pixelsOf(now).get())) << colors;
  }
}

TEST(TIFFSamples, PalettesKeepTheirTransparency) {
  for (const int bits : {8, 16})
    for (const Extra extra : {NoExtra, Unspecified, Straight})
      for (const bool planar : {false, true}) {
        const size_t index = 7, size = size_t{1} << bits;
        std::vector<double> pixel{index};
        // The alpha is 0.4 of the largest sample: 102 with 8 bits, 26214 with 16.
        if (extra != NoExtra) pixel.push_back(0.4 * static_cast<double>(size - 1));
        const Pixel got = read(file(Palette, Unsigned, bits, pixel, extra, planar));
        // Repeats the formula of file(). With 8 bits, green is entry 7 + 256 = 263, whose value
        // 263 × 4099 wraps to 29461, so about 0.45.
        for (int c = 0; c < 3; c++)
          EXPECT_NEAR(got[c], static_cast<uint16_t>((index + size * c) * 4099) / 65535.0, 1 / 250.0) << bits << c;
        // An extra sample of unspecified meaning isn't alpha, so the pixel stays opaque.
        EXPECT_NEAR(got[3], extra == Straight ? 0.4 : 1, 1 / 250.0) << bits << extra << planar;
      }
}
