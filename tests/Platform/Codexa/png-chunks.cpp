// Chunks of PNG files that Velorin reads and writes itself, because libpng treats them differently.
#include <gtest/gtest.h>

#include <cstring>

#include "Basework/Formats/BigEndian.h"
#include "Codexa/DecodedPixels.h"
#include "Codexa/ImageDestination.h"
#include "Codexa/ImageSource.h"
#include "Codexa/Metadata/FileRecord.h"
#include "Codexa/Metadata/PhotoResources.h"
#include "Codexa/PNG/PNGChunks.h"

namespace {

// Makes a PNG file of 2 × 2 pixels with 16 bits per sample. `first` goes into the first two
// samples of the top row: two neighbouring pixels if the image is gray, otherwise red and green of
// one pixel.
Ref<BWData> fileIn(const Ref<LXColorSpace>& space, std::array<uint16_t, 2> first = {}, bool gray = false) {
  const LXDecodedPixels pixels(2, 2, {LXSample::Integer16, gray, gray ? LXAlpha::None : LXAlpha::Straight});
  std::ranges::copy(first, reinterpret_cast<uint16_t*>(pixels.row(0)));
  const auto destination = LXImageDestinationCreate(kLXImageTypePNG);
  LXImageDestinationAddImage(destination, pixels.image(space), nullptr);
  return LXImageDestinationFinalize(destination);
}

// Inserts chunks directly after the header, and so before the chunks that the file already has.
// Several tests depend on this order.
Ref<LXImageSource> sourceWith(const Ref<BWData>& file, std::initializer_list<std::vector<uint8_t>> more) {
  // The signature has 8 bytes, and the IHDR chunk 25: length, type, 13 bytes of data and checksum.
  constexpr size_t kHeader = 33;
  std::string bytes(file->text().substr(0, kHeader));
  for (const auto& chunk : more) bytes.append(chunk.begin(), chunk.end());
  bytes += file->text().substr(kHeader);
  return LXImageSourceCreateWithData(BWData::withBytes(bytes.data(), bytes.size()));
}

std::span<const uint8_t> bytesOf(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

}  // namespace

TEST(PNGChunks, AnyProfileIsWrittenAndRead) {
  // libpng refuses profiles with another white point in the header, though nothing depends on it.
  const auto usual = LXColorSpaceCopyICCData(LXColorSpaceCreateWithName(kLXColorSpaceAdobeRGB1998));
  std::string odd(usual->text());
  // Byte 71 of an ICC header is the lowest one of the illuminant's X, a fixed-point number with 16
  // fractional bits. The change is thus just 16/65536, and the rest of the profile stays valid.
  odd[71] ^= 0x10;
  const auto profile = BWData::withBytes(odd.data(), odd.size());
  const auto file = fileIn(LXColorSpaceCreateWithICCData(profile));
  ASSERT_TRUE(file);
  const auto image = LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(file), 0);
  // The profile must come back byte for byte, not as a similar colour space.
  EXPECT_TRUE(LXColorSpaceCopyICCData(image->colorSpace())->isEqual(*profile));
}

// The four bytes of the checksum after the pixels may be missing, but no pixels.
TEST(PNGChunks, TheChecksumOfThePixelsMayBeMissing) {
  constexpr std::array<uint16_t, 2> kFirst = {1000, 50000};
  const auto whole = fileIn(LXColorSpaceCreateWithName(kLXColorSpaceGenericGrayGamma2_2), kFirst, true);
  const auto text = whole->text();
  // The data start after the chunk's type. Before "IEND" are four bytes of its length and four of
  // the checksum of IDAT, so 8 less is the end of the data. This presumes a single IDAT chunk.
  const size_t start = text.find("IDAT") + 4, end = text.find("IEND") - 8;
  // The compressed data end with a checksum of four bytes. Lacking 1 or 4 bytes damages only that,
  // but lacking 6 cuts off two bytes of the compressed pixels.
  for (const size_t lacking : {1, 4, 6}) {
    // The shortened data get a chunk of their own with a matching length and checksum, so only the
    // compressed stream is incomplete.
    const auto chunk = LXPNGChunk("IDAT", bytesOf(text.substr(start, end - start - lacking)));
    // `start - 8` leaves out the old chunk's length and type, and `end + 4` further down skips its
    // checksum.
    std::string bytes(text.substr(0, start - 8));
    bytes.append(chunk.begin(), chunk.end()).append(text.substr(end + 4));
    const auto source = LXImageSourceCreateWithData(BWData::withBytes(bytes.data(), bytes.size()));
    const auto image = LXImageSourceCreateImageAtIndex(source, 0);
    ASSERT_EQ(static_cast<bool>(image), lacking <= 4) << lacking;
    if (image) EXPECT_EQ(std::memcmp(LXDataProviderCopyData(LXImageGetDataProvider(image))->bytes(), &kFirst, 4), 0);
  }
}

// Data after the last pixel isn't decompressed, because it may have gigabytes.
TEST(PNGChunks, DataAfterTheLastPixelIsIgnored) {
  // The pixels need only 18 bytes, or 22 if interlaced: 15 samples and a filter byte for each row
  // of each pass. The four blocks have 240000.
  constexpr uint16_t kStored = 60000;
  // These two bytes are the header of a zlib stream.
  std::vector<uint8_t> packed = {0x78, 0x01};
  for (int block = 0; block < 4; block++) {
    // An uncompressed block that isn't the last: a zero byte, the length with its low byte first,
    // and the complement of the length. For 60000, which is 0xEA60, this gives 60 EA 9F 15. The
    // length has 16 bits, so a block can't exceed 65535 bytes.
    packed.insert(packed.end(), {0, kStored & 0xff, kStored >> 8, ~kStored & 0xff, ~kStored >> 8 & 0xff});
    packed.insert(packed.end(), kStored, 0);
  }
  packed.push_back(0xff);  // not a valid block
  for (const uint8_t interlaced : {0, 1}) {
    // Width 5, height 3, 8 bits, gray. The last byte selects interlacing, where the last pixel is
    // reached in a different way.
    const uint8_t header[] = {0, 0, 0, 5, 0, 0, 0, 3, 8, 0, 0, 0, interlaced};
    std::string bytes("\x89PNG\r\n\x1a\n");
    for (const auto& chunk : {LXPNGChunk("IHDR", header), LXPNGChunk("IDAT", packed), LXPNGChunk("IEND", {})})
      bytes.append(chunk.begin(), chunk.end());
    const auto source = LXImageSourceCreateWithData(BWData::withBytes(bytes.data(), bytes.size()));
    EXPECT_TRUE(LXImageSourceCreateImageAtIndex(source, 0)) << int{interlaced};
  }
}

// In this order, libpng forgets the transparent colour, but still reports that there is one.
TEST(PNGChunks, ATransparentColourBeforeAPaletteIsIgnored) {
  const LXDecodedPixels pixels(5, 3, {LXSample::Integer8, false, LXAlpha::None});
  // A row has 20 bytes. Colour samples are four times their position, at most 4 * 58 = 232, so
  // they differ from each other and fit into a byte. The fourth byte of each pixel is 255.
  for (size_t i = 0; i < 5 * 3 * 4; i++) pixels.row(i / 20)[i % 20] = static_cast<uint8_t>(i % 4 == 3 ? 255 : 4 * i);
  const auto destination = LXImageDestinationCreate(kLXImageTypePNG);
  LXImageDestinationAddImage(destination, pixels.image(nullptr), nullptr);
  // Both chunks have a plausible size: six bytes are one transparent colour with 16 bits per
  // sample, and three bytes are one palette entry.
  const auto source = sourceWith(LXImageDestinationFinalize(destination),
                                 {LXPNGChunk("tRNS", bytesOf("123456")), LXPNGChunk("PLTE", bytesOf("rgb"))});
  const auto image = LXImageSourceCreateImageAtIndex(source, 0);
  ASSERT_TRUE(image);
  // Rows are compared one by one because the decoded image may have padding after the 20 bytes.
  for (size_t y = 0; y < 3; y++)
    EXPECT_EQ(std::memcmp(LXDataProviderCopyData(LXImageGetDataProvider(image))->bytes() + y * image->bytesPerRow(),
                          pixels.row(y), 20),
              0);
}

// A small file may have hundreds of profiles, so further ones aren't decompressed.
TEST(PNGChunks, OnlyTheFirstProfileIsRead) {
  const auto file = fileIn(LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3));
  // The damaged profile comes before the good one for Display P3. As the second isn't tried, the
  // image counts as sRGB.
  const auto source = sourceWith(file, {LXPNGChunk("iCCP", bytesOf("damaged"))});
  EXPECT_EQ(LXColorSpaceGetName(LXImageSourceCreateImageAtIndex(source, 0)->colorSpace()), kLXColorSpaceSRGB);
}

TEST(PNGChunks, CICPCodesTakePrecedenceOverTheProfile) {
  // The names must survive a round trip, although the file has both a profile and codes.
  for (const char* name : {kLXColorSpaceITUR_2100_PQ, kLXColorSpaceITUR_2100_HLG, kLXColorSpaceDisplayP3_PQ}) {
    const auto file = fileIn(LXColorSpaceCreateWithName(name));
    EXPECT_NE(file->text().find("iCCP"), std::string_view::npos);  // for programs that don't read cICP
    const auto image = LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(file), 0);
    EXPECT_EQ(LXColorSpaceGetName(image->colorSpace()), name);
  }
  // The four bytes stand for primaries, transfer function, matrix and full range. A matrix other
  // than 0 makes the codes invalid for PNG, and the colour space of the file itself is used, which
  // is sRGB here.
  const struct {
    uint8_t code[4];
    const char* name;
  } codes[] = {{{9, 16, 0, 1}, kLXColorSpaceITUR_2100_PQ},
               // Several codes stand for the same transfer function.
               {{9, 15, 0, 1}, kLXColorSpaceITUR_2020},
               {{9, 1, 0, 1}, kLXColorSpaceITUR_2020},
               {{1, 6, 0, 1}, kLXColorSpaceITUR_709},
               {{12, 2, 0, 1}, kLXColorSpaceDisplayP3},
               // Y'CbCr, which PNG files can't have.
               {{9, 16, 9, 1}, kLXColorSpaceSRGB}};
  for (const auto& [code, name] : codes) {
    const auto source = sourceWith(fileIn(LXColorSpaceCreateWithName(kLXColorSpaceSRGB)), {LXPNGChunk("cICP", code)});
    EXPECT_EQ(LXColorSpaceGetName(LXImageSourceCreateImageAtIndex(source, 0)->colorSpace()), name);
  }
}

TEST(PNGChunks, TheNameOfAProfileCanMeanPQ) {
  const auto file = fileIn(LXColorSpaceCreateWithName(kLXColorSpaceITUR_2020));
  // This chunk contains nothing but a name: no terminator and no compressed profile. The name must
  // suffice, and it takes precedence over the real profile behind it.
  const auto named = LXPNGChunk("iCCP", bytesOf("ITUR_2100_PQ_FULL"));
  // If there are codes too, they win over the name as well as over the profile.
  const uint8_t code[] = {12, 13, 0, 1};
  for (const auto& [source, name] : {std::pair{sourceWith(file, {named}), kLXColorSpaceITUR_2100_PQ},
                                     {sourceWith(file, {named, LXPNGChunk("cICP", code)}), kLXColorSpaceDisplayP3}})
    EXPECT_EQ(LXColorSpaceGetName(LXImageSourceCreateImageAtIndex(source, 0)->colorSpace()), name);
}

// The levels are in units of 0.0001 cd/m². Reference white is 203 cd/m².
TEST(PNGChunks, PlausibleLightLevelsGiveTheHeadroom) {
  // For example, 4060000 units are 406 cd/m², and 406 / 203 gives a headroom of 2. A mean of 0
  // doesn't prevent this. There is no headroom if the space is neither PQ nor HLG, if the
  // brightest level is below reference white, or if the mean exceeds the brightest level. A
  // headroom of 20 is accepted for PQ, but not for HLG.
  const char *pq = kLXColorSpaceITUR_2100_PQ, *hlg = kLXColorSpaceITUR_2100_HLG;
  const struct {
    const char* space;
    uint32_t brightest, mean;
    float headroom;  // 0 for none
  } cases[] = {{pq, 4060000, 0, 2},          {pq, 4060000, 900000, 2},
               {hlg, 4060000, 900000, 2},    {kLXColorSpaceDisplayP3, 4060000, 900000, 0},
               {pq, 40600000, 4000000, 20},  {hlg, 40600000, 4000000, 0},
               {pq, 2030000, 0, 1},          {pq, 2030000, 640000, 0},
               {pq, 1000000, 0, 0},          {pq, 0, 0, 0},
               {pq, 4060000, 5000000, 0},    {pq, 100000000, 0, 0},
               {pq, UINT32_MAX, 4000000, 0}, {pq, UINT32_MAX, UINT32_MAX, 0}};
  for (const auto& c : cases) {
    std::vector<uint8_t> content;
    // The chunk has two big-endian numbers of 32 bits, the brightest level first.
    for (const uint32_t level : {c.brightest, c.mean}) BWAppendBig(content, level);
    const auto source = sourceWith(fileIn(LXColorSpaceCreateWithName(c.space)), {LXPNGChunk("cLLI", content)});
    // Both functions have the same signature, and a reduced image must have the same headroom as
    // the whole one.
    for (const auto create : {LXImageSourceCreateImageAtIndex, LXImageSourceCreateThumbnailAtIndex}) {
      const auto image = create(source, 0, {{kLXImageSourceThumbnailMaxPixelSize, 1}}, nullptr);
      // 0 can stand for a missing headroom because the smallest one expected here is 1.
      EXPECT_EQ(LXImageGetHeadroomInfo(image).value_or(0), c.headroom) << c.space << c.brightest << ' ' << c.mean;
    }
  }
}

TEST(PNGChunks, CICPCodesApplyToGrayAndVideoRange) {
  // The limits of video range with 8 bits, moved to the upper half of 16 bits: 4096 and 60160. In
  // video range they must be stretched to 0 and 65535, in full range they stay as they are.
  constexpr std::array<uint16_t, 2> kBlackAndWhite = {16 << 8, 235 << 8};
  for (const bool gray : {true, false})
    for (const uint8_t wholeRange : {0, 1}) {
      const auto space = LXColorSpaceCreateWithName(gray ? kLXColorSpaceGenericGrayGamma2_2 : kLXColorSpaceSRGB);
      const uint8_t code[] = {9, 16, 0, wholeRange};
      const auto source = sourceWith(fileIn(space, kBlackAndWhite, gray), {LXPNGChunk("cICP", code)});
      const auto image = LXImageSourceCreateImageAtIndex(source, 0);
      // The codes mean an RGB space, so gray files are expected to get it too.
      EXPECT_EQ(LXColorSpaceGetName(image->colorSpace()), kLXColorSpaceITUR_2100_PQ);
      const auto pixels = LXDataProviderCopyData(image->dataProvider());
      const auto* first = reinterpret_cast<const uint16_t*>(pixels->bytes());
      EXPECT_EQ(first[0], wholeRange ? kBlackAndWhite[0] : 0) << gray;
      // The second value of a gray file belongs to the second pixel, which starts at sample 4
      // because the decoded image has four samples per pixel. In a colour file, it is the green of
      // the first pixel.
      EXPECT_EQ(first[gray ? 4 : 1], wholeRange ? kBlackAndWhite[1] : 65535) << gray;
    }
}

TEST(PNGChunks, MetadataInTextsIsRead) {
  constexpr std::string_view kXMP =
      R"(<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">)"
      R"(<rdf:Description xmlns:h="http://h/" h:Version="7"/></rdf:RDF></x:xmpmeta>)";
  // A minimal little-endian Exif block: the signature, a TIFF header that points to offset 8, and
  // a directory with one entry. "Zed" with its terminator fits into the four bytes of the entry,
  // so it needs no offset. The length must be given, since the text contains zeros.
  constexpr std::string_view kExif("Exif\0\0II*\0\x08\0\0\0\1\0\x0F\1\2\0\4\0\0\0Zed\0\0\0\0\0", 32);
  const auto source = sourceWith(fileIn(LXColorSpaceCreateWithName(kLXColorSpaceSRGB)),
                                 {LXPNGProfileChunk("exif", bytesOf(kExif)), LXPNGProfileChunk("xmp", bytesOf(kXMP))});
  const auto properties = LXImageSourceCopyPropertiesAtIndex(source, 0);
  EXPECT_EQ((*as<BWDictionary>((*properties)[kLXImagePropertyTIFFDictionary]))["Make"]->description(), "Zed");
  const auto metadata = as<LXImageMetadata>((*properties)[kLXImagePropertyMetadata]);
  EXPECT_EQ(LXImageMetadataCopyTagWithPath(metadata, "h:Version")->text(), "7");
}

// Most programs read captions only from the chunk "iptc". If one of them has changed the caption, the old one may still
// be in the chunk "8bim".
TEST(PNGChunks, CaptionsAreWrittenWhereOtherProgramsReadThem) {
  // Builds the image resources that are expected for a caption, with the other resources after it.
  const auto blocks = [](std::string_view caption, std::string_view others) {
    std::vector<uint8_t> all = LXResourcesWithPressRecord(bytesOf(caption));
    all.insert(all.end(), others.begin(), others.end());
    return all;
  };
  // The captions are IPTC datasets 2:120 with a length of 3. The path is resource 2000 with an
  // empty name and two bytes of data.
  constexpr std::string_view kNew("\x1C\2\x78\0\3new", 8), kOld("\x1C\2\x78\0\3old", 8),
      kPath("8BIM\7\xD0\0\0\0\0\0\2ab", 14);
  const auto plain = fileIn(LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  const auto own = LXPNGProfileChunk("iptc", bytesOf(kNew)), whole = LXPNGProfileChunk("8bim", blocks(kOld, kPath));
  // If both chunks have a caption, the one that comes first in the file wins, whatever its type.
  // The path exists only in "8bim" and must be kept in either order.
  for (const auto& [first, second, caption] : {std::tuple{own, whole, kNew}, {whole, own, kOld}}) {
    const auto source = sourceWith(plain, {first, second});
    const auto properties = LXImageSourceCopyPropertiesAtIndex(source, 0);
    const auto& resources = as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->resources;
    EXPECT_EQ(resources, blocks(caption, kPath));
    const auto destination = LXImageDestinationCreate(kLXImageTypePNG);
    LXImageDestinationAddImage(destination, LXImageSourceCreateImageAtIndex(source, 0), properties);
    const auto again = LXImageDestinationFinalize(destination);
    // The text is searched for the keyword, which isn't compressed, to make sure that the separate
    // chunk exists.
    EXPECT_NE(again->text().find("Raw profile type iptc"), std::string_view::npos);
    // The new file has the caption in a chunk of its own, yet reading it must give the same
    // resources: neither a second caption nor a lost path.
    EXPECT_EQ(LXReadPNGChunks(*again)->resources, resources);
  }
}
