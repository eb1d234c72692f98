// How files store their pixels, and what is shown if some are missing.
#include <malloc.h>

#include "Codexa/ImageSource.h"
#include "hand-made-files.h"
#include "support/log-capture.h"

namespace {

// Fuji's strips are decoded on several threads. An exception that LibRaw throws there at the end of the data can't be
// caught.
TEST(RAWFiles, TruncatedCompressedStripsAreDamaged) {
  constexpr uint32_t kSide = 768, kTagsBefore = 2048;
  // Keeps the lowest bytes of the value, the highest of them first, and drops whatever lies above:
  // number(0x01100C, 3) gives 01 10 0C.
  const auto number = [](uint32_t v, int size) {  // big-endian
    std::string bytes;
    while (size-- > 0) bytes += static_cast<char>(v >> 8 * size);
    return bytes;
  };
  // An entry of a TIFF directory takes twelve bytes, 2 + 2 + 4 + 4. The offsets written out below
  // rely on that length.
  const auto tag = [&](uint32_t id, uint32_t type, uint32_t count, uint32_t value) {
    return number(id, 2) + number(type, 2) + number(count, 4) + number(value, 4);
  };
  // The header of a big-endian TIFF, whose last four bytes place the first directory at 8. The
  // length is passed because the text contains zeros, at which it would otherwise end.
  const std::string whole = std::string("MM\0*\0\0\0\x8", 8), side = number(kSide, 2), sides = side + side;
  // The literal is split after \x60, since the E of Exif would be read as a further hexadecimal
  // digit. Its twelfth byte is the literal's own final zero. Offsets count from the TIFF header:
  // the maker's name is at 8 + 2 + 2 × 12 + 4 = 38, and the model ten bytes later at 48.
  const std::string camera = std::string(
                                 "\xFF\xD8\xFF\xE1\0\x60"
                                 "Exif\0",
                                 12) +
                             whole + number(2, 2) + tag(271, 2, 9, 38) + tag(272, 2, 6, 48) + std::string(4, 0) +
                             std::string("FUJIFILM\0\0X-Pro1\0", 17);
  // Three entries, each made of an identifier, the length of its data and the data. The lengths 4,
  // 4 and 36 have to match what is appended, because the next entry is found by them.
  std::string mosaic = number(3, 4) + number(0x100, 2) + number(4, 2) + sides + number(0x121, 2) + number(4, 2) +
                       sides + number(0x131, 2) + number(36, 2);
  for (int i = 0; i < 36; i++) mosaic += static_cast<char>(i % 3);
  // The last number announces 1 << 20 = 1048576 bytes for the only strip, but just 500 follow, so
  // the decoder runs out of data in the middle of its work.
  std::string pixels =
      "IS" + number(0x01100C, 3) + sides + side + side + number(1, 1) + number(kSide / 6, 2) + number(1 << 20, 4);
  for (int i = 0; i < 500; i++) pixels += static_cast<char>(37 * i);
  // The outer directory has a single entry, which leads to the inner one at 8 + 2 + 12 + 4 = 26.
  // Offsets count from the beginning of this part, not from that of the file.
  std::string raw = whole + number(1, 2) + tag(0xF000, 13, 1, 26) + std::string(4, 0) + number(5, 2) +
                    tag(0xF001, 4, 1, kSide) + tag(0xF002, 4, 1, kSide) + tag(0xF003, 4, 1, 14) +
                    tag(0xF007, 4, 1, kTagsBefore) + tag(0xF008, 4, 1, static_cast<uint32_t>(pixels.size()));
  // The zeros bring the pixels to the offset that tag 0xF007 names, and also stand for the missing
  // offset of a next directory. The tags end at 26 + 2 + 5 × 12 = 88, so nothing is cut off.
  raw.resize(kTagsBefore);
  raw += pixels;
  std::string file = "FUJIFILMCCD-RAW 0201FF123456X-Pro1";
  file.resize(84);
  uint32_t place = 148;
  // The order must be that in which the parts are joined below, as each offset is the sum of the
  // lengths before it. The three pairs take 24 bytes from 84 on and end at 108, well before the
  // first part at 148.
  for (const std::string* part : std::initializer_list<const std::string*>{&camera, &mosaic, &raw}) {
    file += number(place, 4) + number(static_cast<uint32_t>(part->size()), 4);
    place += static_cast<uint32_t>(part->size());
  }
  file.resize(148);
  file += camera + mosaic + raw;
  const auto source = LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size()));
  // A file that isn't recognised wouldn't give an image either. With the type checked first, the
  // failure below has to come from the pixels.
  ASSERT_EQ(LXImageSourceGetType(source), kLXImageTypeCameraRAW);
  Ref<BWError> error;
  EXPECT_FALSE(LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error));
  EXPECT_EQ(error->code(), kLXImageErrorDamaged);
}

TEST(RAWFiles, CompressedTilesMayBeOfAnySize) {
  const Tags camera{{271, text("Example")}, {50706, kVersion}};
  Tags mosaic = camera;
  mosaic[33421] = {Short, {2, 2}};
  mosaic[33422] = {Byte, {0, 1, 1, 2}};
  const struct {
    const char* name;
    int samples;
    Tags rows;
  } kKinds[] = {{"mosaic", 1, pictureTags(0, Mosaic, 1, 16, kPixels, mosaic)},
                {"gray", 1, pictureTags(0, Light, 1, 16, kPixels, camera)},
                {"all colours", 3, pictureTags(0, Light, 3, 16, kPixels, camera)}};
  // The picture has 64 × 48 pixels. Tiles 80 or 128 wide reach beyond its right edge, two rows of
  // 32 × 32 end at 64 and so below its bottom, and 48 × 64 exceeds both. The other sizes divide it
  // evenly.
  constexpr struct {
    int width, height;
  } kTiles[] = {{64, 48}, {80, 48}, {128, 48}, {32, 48}, {32, 32}, {48, 64}, {16, 16}};
  for (const auto& [name, samples, rows] : kKinds) {
    const int length = 64 * samples;
    // Here x counts values, not pixels: with three samples, x = 100 belongs to pixel 33. Beyond
    // the edges the two gradients stay at their last step, which fills the unused parts of tiles.
    // The largest value is 500 + 9000 + 5000 + 300 × 63 + 200 × 47 = 42800, which fits into 16
    // bits.
    const auto valueAt = [&](int x, int y) {
      return 500 + 9000 * (x & 1) + 5000 * (y & 1) + 300 * (std::min(x, length - 1) / samples) + 200 * std::min(y, 47);
    };
    std::vector<uint8_t> plain;
    // The low byte comes first: 42800, or 0xA730, is stored as 30 A7. These uncompressed rows are
    // what each size of tile is compared with.
    for (int i = 0; i < length * 48; i++)
      for (const int shift : {0, 8}) plain.push_back(uint8_t(valueAt(i % length, i / length) >> shift));
    const Developed expected(VLRAWFilter::filterWithImageData(tiffFile(rows, {}, plain)));
    for (const auto [width, height] : kTiles) {
      const Developed picture(VLRAWFilter::filterWithImageData(inTiles(rows, samples, width, height, valueAt)));
      EXPECT_LT(picture.largestDifference(expected), 1e-5) << width << " x " << height << ", " << name;
    }
    // Damage stays in its tile.
    const Developed damaged(VLRAWFilter::filterWithImageData(inTiles(rows, samples, 16, 16, valueAt, 5)));
    // Tiles of 16 × 16 lie four in a row, so the pixel at 24, 24 is in the middle of tile 1 × 4 +
    // 1 = 5, counted from 0. The one at 56, 40 is in tile 2 × 4 + 3 = 11 and has to keep its
    // value.
    EXPECT_LT(damaged.at(24, 24)[1], 0.1) << name;
    EXPECT_NEAR(damaged.at(56, 40)[1], expected.at(56, 40)[1], 0.01) << name;
  }
}

// With these files LibRaw would run for hours, or end the process.
TEST(RAWFiles, ImpossiblePixelDataCountAsDamaged) {
  std::map<std::string, Ref<BWData>> files;
  auto tile = losslessJPEG(64, 48, 2, [](int, int) { return 1000; });
  constexpr size_t kSides = 45;  // the offset of the tile's height, which is followed by its width
  // Both sides become 65535, and their product is about 4.3 billion. Tag 279 below still gives the
  // tile's true length, so the contradiction is only in the tile's own header.
  std::fill_n(tile.begin() + kSides, 4, uint8_t{0xFF});
  files["a tile of four gigapixels"] = tiffFile(pictureTags(0, Mosaic, 1, 16, kPixels,
                                                            {{259, {Short, {7}}},
                                                             {271, text("Example")},
                                                             {279, {Long, {double(tile.size())}}},
                                                             {33421, {Short, {2, 2}}},
                                                             {33422, {Byte, {0, 1, 1, 2}}},
                                                             {50706, kVersion}}),
                                                {}, tile);

  // A file of a Phase One back: its tags, then its corrections, then empty rows.
  const auto corrected = [](uint32_t count, uint32_t tag, uint32_t length) {
    constexpr uint32_t kSide = 64, kCorrections = 256;
    // The 12 is the offset in bytes of the directory, which starts with the number of its entries,
    // 10. That number has to change with the list below.
    std::vector<uint32_t> words{0x49494949, 0x52617700, 12, 10, 0};
    for (const auto& [id, value] : std::initializer_list<std::pair<uint32_t, uint32_t>>{{0x108, kSide},
                                                                                        {0x109, kSide},
                                                                                        {0x10C, kSide},
                                                                                        {0x10D, kSide},
                                                                                        {0x10E, 1},
                                                                                        {0x10F, 1024},
                                                                                        {0x110, kCorrections},
                                                                                        {0x112, 1024},
                                                                                        {0x222, kSide / 2},
                                                                                        {0x224, kSide / 2}})
      words.insert(words.end(), {id, 4, 4, value});
    // So far there are 5 + 10 × 4 = 45 words. Filling up to 64 words brings the corrections to
    // byte 256, where tag 0x110 says they are. With more than 14 tags, this would cut some off.
    words.resize(kCorrections / 4);
    // Offsets in this block count from its own beginning: 12 leads to the number of entries, and
    // 128 to the entry's data, at byte 384 of the file. Only the zeros added by the next line are
    // there.
    words.insert(words.end(), {0x4949, 0, 12, count, 0, tag, length, 128});
    words.resize(4096);
    return BWData::withBytes(words.data(), 4 * words.size());
  };
  files["two billion bytes of defects"] = corrected(1, 0x400, INT32_MAX);
  files["a division by zero"] = corrected(1, 0x41F, 256);

  for (const auto& [name, file] : files) {
    const auto source = LXImageSourceCreateWithData(file);
    EXPECT_EQ(LXImageSourceGetType(source), kLXImageTypeCameraRAW) << name;
    // The second attempt uses the same source, so whatever a failed one leaves behind must not
    // change the answer.
    for (int attempts = 0; attempts < 2; attempts++) {
      Ref<BWError> error;
      EXPECT_FALSE(LXImageSourceCreateImageAtIndex(source, 0, nullptr, &error)) << name;
      EXPECT_EQ(error->code(), kLXImageErrorDamaged) << name;
    }
  }
  // The same file without an entry can be read, which shows that the two refusals above are due to
  // the corrections and not to the rest of the file.
  EXPECT_TRUE(LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(corrected(0, 0, 0)), 0));
}

TEST(RAWFiles, LogWhatCannotBeRead) {
  const auto mosaic = [](double bits, double format) {
    return pictureTags(0, Mosaic, 1, bits, kPixels,
                       {{271, text("Example")},
                        {339, {Short, {format}}},
                        {33421, {Short, {2, 2}}},
                        {33422, {Byte, {0, 1, 1, 2}}},
                        {50706, kVersion}});
  };
  // Both directories refer to the same pixels. The preview needs 3 × 64 × 48 bytes and a mosaic of
  // 32 bits needs 4 × 64 × 48, so there are enough for either.
  const auto withPreview = [&](const Tags& beside) {
    return tiffFile(pictureTags(1, Colors, 3, 8, kPixels, {{330, kPlaceBeside}, {50706, kVersion}}), beside,
                    std::vector<uint8_t>(4 * 64 * 48, 0x30));
  };
  // Tag 51009 holds a list of opcodes. Its four zero bytes are the number of opcodes, so it
  // contains no polynomial.
  const auto lossy = pictureTags(
      0, Light, 3, 8, kPixels,
      {{259, {Short, {34892}}}, {271, text("Example")}, {50706, kVersion}, {51009, {Undefined, {0, 0, 0, 0}}}});
  auto deflated = mosaic(16, 1);
  deflated[259] = {Short, {8}};
  auto fourByFour = mosaic(16, 1);
  fourByFour[33421] = {Short, {4, 4}};
  // Each colour fills a square of 2 × 2 sites, so the pattern repeats only after four pixels.
  fourByFour[33422] = {Byte, {0, 0, 1, 1, 0, 0, 1, 1, 1, 1, 2, 2, 1, 1, 2, 2}};
  const auto apart =
      pictureTags(0, Light, 3, 16, kPixels, {{271, text("Example")}, {284, {Short, {2}}}, {50706, kVersion}});
  auto inStrips = mosaic(16, 1);
  inStrips[259] = {Short, {7}};
  // The second strip begins after 64 × 48 = 3072 bytes, which is half of the 6144 that pixels of
  // 16 bits take.
  inStrips[273] = {Long, {kPixels, kPixels + 3072}};
  auto interlaced = mosaic(16, 1);
  interlaced[50975] = {Short, {2}};
  const auto whole = kGray.dng();
  const Shot sixBySix{.scene = kGray.scene, .sixBySix = true, .others = {{33421, {Long, {6, 6}}}}};
  // Each text is a part of the message expected for the file beside it. The filling covers at
  // least all the samples of 64 × 48 pixels, so that missing data can't be the reason, except in
  // the last row, whose file loses its final 500 bytes.
  const std::pair<Ref<BWData>, const char*> rows[] = {
      {sixBySix.dng(), "of a kind that can't be read"},
      {tiffFile(fourByFour, {}, std::vector<uint8_t>(2 * 64 * 48, 0x30)), "such a mosaic"},
      {tiffFile(apart, {}, std::vector<uint8_t>(6 * 64 * 48, 0x30)), "each colour by itself"},
      {tiffFile(inStrips, {}, std::vector<uint8_t>(2 * 64 * 48, 0x30)), "such an order"},
      {tiffFile(interlaced, {}, std::vector<uint8_t>(2 * 64 * 48, 0x30)), "such an order"},
      {tiffFile(deflated, {}, std::vector<uint8_t>(2 * 64 * 48, 0x30)), "deflated"},
      {tiffFile(mosaic(16, kFloatingPoint), {}, std::vector<uint8_t>(2 * 64 * 48, 0x30)), "floating point"},
      {withPreview(mosaic(32, kFloatingPoint)), "floating point"},
      {withPreview(mosaic(32, 1)), "of a kind that can't be read"},
      {tiffFile(lossy, {}, std::vector<uint8_t>(4 * 64 * 48, 0x30)), "without a polynomial for each colour"},
      {whole->subdata(0, whole->length() - 500), "damaged"}};
  for (const auto& [file, reason] : rows) {
    // Each file gets a capture of its own, or a message about an earlier one could satisfy the
    // check.
    const LogCapture log;
    EXPECT_FALSE(VLImage::imageWithData(file));
    EXPECT_TRUE(log.has(reason)) << log.text();
    // The filter fails in another way than VLImage: there is still an output image, but its extent
    // is empty.
    EXPECT_TRUE(LXRectIsEmpty(VLRAWFilter::filterWithImageData(file)->outputImage()->extent()));
  }
  const LogCapture log;
  VLFilter::filterWithName("VLRAWFilterImpl")->outputImage();
  EXPECT_EQ(log.text(), "") << "without a file there is nothing to say";
}

TEST(RAWFiles, LossyFilesMayHaveMaskedPixels) {
  constexpr int kLeft = 10, kTop = 8;
  // Counted from the top, the square covers rows 24 to 31 and columns 26 to 33. Once 8 rows and 10
  // columns are removed, it covers 16 to 23 in both directions.
  const auto bright = VLImage::whiteImage()->imageByCroppingToRect({kLeft + 16, 16, 8, 8});  // y counts from the bottom
  const auto jpeg = VLContext::context()->JPEGRepresentationOfImage(
      bright->imageByCompositingOverImage(VLImage::grayImage()->imageByCroppingToRect({0, 0, 64, 48})),
      LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  // Tag 50829 lists top, left, bottom and right. The last two are ends and not sizes, so 64 - 10 =
  // 54 columns and 48 - 8 = 40 rows remain.
  const auto file = tiffFile(pictureTags(0, Light, 3, 8, kPixels,
                                         {{259, {Short, {34892}}},
                                          {271, text("Example")},
                                          {279, {Long, {double(jpeg->length())}}},
                                          {50706, kVersion},
                                          {50829, {Long, {kTop, kLeft, 48, 64}}}}),
                             {}, {jpeg->bytes(), jpeg->bytes() + jpeg->length()});
  const Developed picture(VLRAWFilter::filterWithImageData(file));
  ASSERT_EQ(std::pair(picture.width, picture.height), std::pair(64 - kLeft, 48 - kTop));
  // Of the nine points only 20, 20 is within the square. If the masked pixels were still there,
  // 28, 28 would be the bright one.
  for (const int x : {12, 20, 28})
    for (const int y : {12, 20, 28}) EXPECT_EQ(picture.green(x, y) > 0.8, x == 20 && y == 20) << x << ' ' << y;
}

// LibRaw fills in missing pixels, and libjpeg would print a message about them.
TEST(RAWFiles, LogThatMissingPixelsAreGuessed) {
  const auto jpeg = VLContext::context()->JPEGRepresentationOfImage(
      VLImage::grayImage()->imageByCroppingToRect({0, 0, 64, 48}), LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  // Only the JPEG stream ends too early. Tag 279 gets the shortened length, so the file around it
  // is consistent.
  std::vector<uint8_t> pixels(jpeg->bytes(), jpeg->bytes() + jpeg->length() - 40);
  const auto file = tiffFile(
      pictureTags(
          0, Light, 3, 8, kPixels,
          {{259, {Short, {34892}}}, {271, text("Example")}, {279, {Long, {double(pixels.size())}}}, {50706, kVersion}}),
      {}, pixels);
  const LogCapture log;
  // Has to start before the image is decoded, and lasts until GetCapturedStderr ends it.
  testing::internal::CaptureStderr();
  EXPECT_TRUE(VLImage::imageWithData(file));
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  EXPECT_TRUE(log.has("guessed")) << log.text();
}

// Memory that a decoder leaves uninitialised could show another image of the process.
TEST(RAWFiles, ShowNoFreedMemory) {
  const auto file = kGray.dng();
  // Looks for the first place where the tag's two bytes stand, low byte first: 03 01 is tag 259,
  // and 8E 82 is tag 33422. An entry's value follows after 2 + 2 + 4 = 8 bytes, so an offset of 8
  // changes the compression, and 9 the second colour of the pattern.
  const auto changed = [&](uint8_t tag, size_t at, uint8_t value) {
    std::vector<uint8_t> bytes(file->bytes(), file->bytes() + file->length());
    const auto found = std::ranges::search(bytes, std::initializer_list<uint8_t>{tag, uint8_t(tag == 3 ? 1 : 0x82)});
    *(found.begin() + ptrdiff_t(at)) = value;
    return BWData::withBytes(bytes.data(), bytes.size());
  };
  // Pixels that are wrongly marked as compressed, and a mosaic that isn't a Bayer pattern.
  for (const auto& damaged : {changed(3, 8, 7), changed(0x8E, 9, 65)}) {
    Ref<BWData> shown[2];
    for (const int filling : {0, 1}) {
      // With M_PERTURB glibc fills freed memory with this byte and new memory with its complement.
      // Uninitialised pixels would therefore differ between the two rounds.
      mallopt(M_PERTURB, filling ? 0xF0 : 0xFA);
      const auto source = LXImageSourceCreateWithData(damaged);
      EXPECT_EQ(LXImageSourceGetType(source), kLXImageTypeCameraRAW);
      shown[filling] = LXDataProviderCopyData(LXImageGetDataProvider(
          LXImageSourceCreateImageAtIndex(source, 0, {{kLXImageSourceRawReconstructionDefaults, true}})));
    }
    // The setting holds for the whole process, so it is reset before the assertion, which may
    // leave the test.
    mallopt(M_PERTURB, 0);
    ASSERT_TRUE(shown[0]);
    EXPECT_TRUE(shown[0]->text() == shown[1]->text());
  }
}

// Leaves 512 KiB of a known byte on the stack, where the next calls put their local variables. It
// must not be inlined, or the array would belong to the caller's frame. The empty assembler
// statement makes the compiler keep a fill whose result nobody reads.
[[gnu::noinline]] void fillStack(uint8_t value) {
  std::array<uint8_t, 512 << 10> room;
  std::ranges::fill(room, value);
  asm volatile("" ::"r"(room.data()) : "memory");
}

// Pentax's files contain the lengths of their codes. If these are missing, LibRaw's table on the stack stays
// uninitialised.
TEST(RAWFiles, ShowNoStackMemory) {
  constexpr double kPentax = 65535;
  std::vector<uint8_t> codes(2 * 64 * 48);
  for (size_t i = 0; i < codes.size(); i++) codes[i] = static_cast<uint8_t>(i * i / 7);
  const auto made = tiffFile(
      pictureTags(
          0, Mosaic, 1, 12, kPixels,
          {{259, {Short, {kPentax}}}, {271, text("PENTAX")}, {33421, {Short, {2, 2}}}, {33422, {Byte, {0, 1, 1, 2}}}}),
      {}, codes);
  // LibRaw then looks for the lengths at the beginning of the file, so the directory has to move to the end.
  std::vector<uint8_t> bytes(made->bytes(), made->bytes() + made->length());
  constexpr size_t kDirectory = 8, kLengths = 24;
  const size_t end = bytes.size();
  bytes.resize(end + 512);
  // The copy has to be made before the old place is overwritten. Offsets within the directory
  // count from the beginning of the file, so they remain valid after the move.
  std::copy_n(bytes.begin() + kDirectory, 512, bytes.begin() + ptrdiff_t(end));
  // The header's bytes 4 to 7 hold the directory's offset, lowest byte first: 0xA000 would become
  // 00 A0 00 00.
  for (size_t i = 0; i < 4; i++) bytes[4 + i] = static_cast<uint8_t>(end >> 8 * i);
  // Clears bytes 8 to 31, and the next line then sets 24 to 28, so the two can't change places.
  // Here kLengths serves as a number of bytes, and below as an offset.
  std::fill_n(bytes.begin() + kDirectory, kLengths, uint8_t{0});
  std::fill_n(bytes.begin() + kLengths, 5, uint8_t{12});
  const auto file = BWData::withBytes(bytes.data(), bytes.size());
  Ref<BWData> shown[2];
  for (const int i : {0, 1}) {
    const auto source = LXImageSourceCreateWithData(file);
    ASSERT_EQ(LXImageSourceGetType(source), kLXImageTypeCameraRAW);
    // Comes directly before the decoding, because other calls in between would write over the same
    // part of the stack.
    fillStack(i ? 2 : 4);
    shown[i] = LXDataProviderCopyData(LXImageGetDataProvider(
        LXImageSourceCreateImageAtIndex(source, 0, {{kLXImageSourceRawReconstructionDefaults, true}})));
  }
  ASSERT_TRUE(shown[0]);
  EXPECT_TRUE(shown[0]->text() == shown[1]->text());
}

// Sony's rows are read into a buffer of their own.
TEST(RAWFiles, RowsBeyondTheEndAreEmpty) {
  constexpr double kSony = 32767;
  // At 8 bits a row of 64 pixels takes 64 bytes. With 40 bytes in all, even the first row is
  // incomplete.
  const auto file = tiffFile(pictureTags(0, Mosaic, 1, 8, kPixels,
                                         {{259, {Short, {kSony}}},
                                          {271, text("SONY")},
                                          {272, text("DSLR-A700")},
                                          {33421, {Short, {2, 2}}},
                                          {33422, {Byte, {0, 1, 1, 2}}}}),
                             {}, std::vector<uint8_t>(40, 1));
  Ref<BWData> shown[2];
  for (const int i : {0, 1}) {
    // 85 and 170 are complements, 01010101 and 10101010, so every bit of uninitialised memory
    // differs between the rounds.
    mallopt(M_PERTURB, i ? 170 : 85);
    shown[i] = LXDataProviderCopyData(LXImageGetDataProvider(LXImageSourceCreateImageAtIndex(
        LXImageSourceCreateWithData(file), 0, {{kLXImageSourceRawReconstructionDefaults, true}})));
  }
  mallopt(M_PERTURB, 0);
  ASSERT_TRUE(shown[0]);
  EXPECT_TRUE(shown[0]->text() == shown[1]->text());
}

// LibRaw decodes lossy tiles into a buffer of 64 values. Several values for each pixel would overwrite the pointers
// behind it.
TEST(RAWFiles, LossyTilesOfSeveralValuesAreRefused) {
  // The marker that begins the frame header of a lossless JPEG. With 0xC1 as its second byte, it
  // announces a lossy one.
  const std::vector<uint8_t> lossless{0xFF, 0xC3};
  for (const auto& [photometric, samples] : {std::pair(Mosaic, 2), {Light, 3}}) {
    auto tile = losslessJPEG(64 * samples, 48, samples, [](int, int) { return 1000; });
    // Takes the tile by reference and builds a new file at each call, so the second call sees the
    // changed marker.
    const auto picture = [&] {
      Tags tags = pictureTags(0, photometric, samples, 16, kPixels,
                              {{259, {Short, {7}}}, {271, text("Example")}, {50706, kVersion}});
      if (photometric == Mosaic) tags.insert({{33421, {Short, {2, 2}}}, {33422, {Byte, {0, 1, 1, 2}}}});
      const auto source = LXImageSourceCreateWithData(tiffFile(tags, {}, tile));
      return LXImageSourceCreateImageAtIndex(source, 0);
    };
    // The unchanged tile has to be readable, so that the refusal below can only be due to the
    // marker.
    EXPECT_TRUE(picture()) << samples;
    *(std::ranges::search(tile, lossless).begin() + 1) = 0xC1;
    EXPECT_FALSE(picture()) << samples;
  }
}

TEST(RAWFiles, FourColorSensorsReadTheSameAfterDevelopment) {
  std::vector<uint8_t> pixels(2 * 64 * 48);
  // Even places are low bytes and odd ones high bytes, so the values run from 0x3000 to 0x30FE,
  // all above the black level of 4096 in tag 50714.
  for (size_t i = 0; i < pixels.size(); i++) pixels[i] = uint8_t(i % 2 ? 0x30 : i);
  const auto file = tiffFile(pictureTags(0, Mosaic, 1, 16, kPixels,
                                         {{271, text("Example")},
                                          {33421, {Short, {2, 2}}},
                                          {33422, {Byte, {0, 1, 2, 3}}},
                                          {50706, kVersion},
                                          {50710, {Byte, {0, 1, 2, 3}}},
                                          {50714, {Long, {4096}}}}),
                             {}, pixels);
  // Each call opens a source of its own. If asked to, it first develops the picture from that
  // source, so any change this makes to the source's stored values would show in the data read
  // afterwards.
  const auto sensor = [&](bool after) {
    const auto source = LXImageSourceCreateWithData(file);
    if (after) EXPECT_TRUE(LXImageSourceCreateImageAtIndex(source, 0));
    return LXDataProviderCopyData(LXImageGetDataProvider(
        LXImageSourceCreateImageAtIndex(source, 0, {{kLXImageSourceRawReconstructionDefaults, true}})));
  };
  ASSERT_TRUE(sensor(false));
  EXPECT_TRUE(sensor(false)->text() == sensor(true)->text());
}

}  // namespace
