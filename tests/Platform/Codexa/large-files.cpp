// Files that are encoded and decoded in pieces. The results must equal those of libjpeg and libpng.
#include <gtest/gtest.h>
#include <png.h>

#include <random>

extern "C" {
#include <jpeglib.h>
}

#include "Codexa/FileFormat.h"
#include "Codexa/ImageDestination.h"
#include "Codexa/ImageRows.h"
#include "Codexa/ImageSource.h"
#include "Codexa/JPEG/JPEGBands.h"
#include "Codexa/PNG/PNGRows.h"

namespace {

using Bytes = std::vector<uint8_t>;
// 611 is 38 * 16 + 3 and 901 is 56 * 16 + 5, so the 16-pixel blocks at the right and lower edges
// are only partly filled.
constexpr size_t kWidth = 611, kHeight = 901;  // several strips and bands, and no whole number of blocks

// Returns gradients, edges and noise. All bits of unused bytes are set.
Bytes pixelsOf(const LXPixelKind& kind) {
  // The fixed seed makes each call with the same kind return the same bytes. The tests rely on
  // this: they call the function again for the expected pixels instead of passing them around.
  std::minstd_rand random(1);
  Bytes bytes;
  for (size_t y = 0; y < kHeight; y++)
    for (size_t x = 0; x < kWidth; x++)
      for (size_t i = 0; i < kind.bytes(); i++) {
        // Bands of 50 rows alternate between vertical and horizontal gradients, and columns of 100
        // pixels between noise of 0 to 1 and of 0 to 59. The hard edges come from the cast to
        // eight bits: for x = 150, y = 60, i = 1 the slope is 450 + 70 = 520, which wraps to 8, so
        // the byte lies between 8 and 67.
        const size_t slope = (y / 50 % 2 ? x * 3 : y * 3) + 70 * i, noise = random() % (x / 100 % 2 ? 60 : 2);
        bytes.push_back(i < kind.packedBytes() ? static_cast<uint8_t>(slope + noise) : 0xff);
      }
  return bytes;
}

// Encodes the pixels of pixelsOf() with the library's own writer. Without properties the writer
// uses its defaults.
Ref<BWData> written(const char* type, const LXPixelKind& kind, const Ref<BWDictionary>& properties = nullptr) {
  const Bytes bytes = pixelsOf(kind);
  const auto space = LXUntaggedColorSpace(kind.gray);
  const auto destination = LXImageDestinationCreate(type);
  LXImageDestinationAddImage(destination,
                             LXImageCreate(LXImageDescriptionOf(kind, kWidth, kHeight, space),
                                           LXDataProviderCreateWithData(BWData::withBytes(bytes.data(), bytes.size()))),
                             properties);
  return LXImageDestinationFinalize(destination);
}

// An empty result means that no image could be made, which the tests for damaged files check. The
// factor only has an effect if the JPEG reader opens the file; everything else goes through the
// general image source at full size.
Bytes decoded(std::span<const uint8_t> file, int factor = 1) {
  const auto data = BWData::withBytes(file.data(), file.size());
  const auto reader = LXIsJPEG(file) ? LXOpenJPEG(data, nullptr) : nullptr;  // its smaller images equal libjpeg's
  const auto image = reader ? reader->image(0, static_cast<size_t>(factor), nullptr)
                            : LXImageSourceCreateImageAtIndex(LXImageSourceCreateWithData(data), 0);
  if (!image) return {};
  const auto pixels = LXDataProviderCopyData(image->dataProvider());
  return {pixels->bytes(), pixels->bytes() + pixels->length()};
}

// What byLibjpeg() varies. The sampling factors are those of the first component, `ownCodes`
// requests Huffman tables computed for the image, and `unitsToRestart` counts the MCUs between
// restart markers, where 0 means none.
struct JPEGKind {
  bool gray;
  int samplingX, samplingY, quality;
  bool ownCodes = false;
  unsigned unitsToRestart = 0;
};

// Compresses the pixels that written() also uses, so both encoders can be compared.
Bytes byLibjpeg(const JPEGKind& kind) {
  Bytes pixels = pixelsOf({.gray = kind.gray});
  jpeg_error_mgr errors;
  jpeg_compress_struct j{};
  j.err = jpeg_std_error(&errors);
  jpeg_create_compress(&j);
  // Twice the size of the pixels, so that libjpeg stays within this buffer. If it needed more, it
  // would allocate another one and `file` would not hold the whole result.
  Bytes file(pixels.size() * 2);
  uint8_t* memory = file.data();
  unsigned long length = file.size();
  jpeg_mem_dest(&j, &memory, &length);
  j.image_width = kWidth, j.image_height = kHeight;
  j.input_components = kind.gray ? 1 : 4;
  j.in_color_space = kind.gray ? JCS_GRAYSCALE : JCS_EXT_RGBX;
  // The defaults depend on the input colour space, so that must be set before. They also overwrite
  // the quality, sampling and coding fields, so those must be set after.
  jpeg_set_defaults(&j);
  jpeg_set_quality(&j, kind.quality, TRUE);
  // The chroma components keep their default factors of 1, so 2 and 2 here halve the chroma in
  // both directions.
  j.comp_info[0].h_samp_factor = kind.samplingX, j.comp_info[0].v_samp_factor = kind.samplingY;
  j.optimize_coding = kind.ownCodes, j.restart_interval = kind.unitsToRestart;
  jpeg_start_compress(&j, TRUE);
  for (uint8_t* row = pixels.data(); j.next_scanline < kHeight; row += kWidth * j.input_components)
    jpeg_write_scanlines(&j, &row, 1);
  jpeg_finish_compress(&j);
  jpeg_destroy_compress(&j);
  file.resize(length);
  return file;
}

// Decodes with libjpeg as the reference. The constructor goes as far as starting the
// decompression, so the output size is known then, and pixels() reads the rows. The object keeps
// pointers to the file's bytes and to its own `errors`, so the bytes must outlive it and it must
// not be copied.
struct Libjpeg : jpeg_decompress_struct {
  jpeg_error_mgr errors;
  explicit Libjpeg(std::span<const uint8_t> file, int factor = 1) : jpeg_decompress_struct{} {
    err = jpeg_std_error(&errors);
    // Keeps warnings off the console. They are still counted in `num_warnings`. Fatal errors keep
    // libjpeg's default handler, which ends the process, so only files that libjpeg can get
    // through may be passed.
    errors.output_message = [](j_common_ptr) {};
    jpeg_create_decompress(this);
    jpeg_mem_src(this, file.data(), file.size());
    jpeg_read_header(this, TRUE);
    // Four bytes per pixel, as in pixelsOf(). This and the scale must be set between reading the
    // header, which resets them, and starting the decompression.
    if (num_components > 1) out_color_space = JCS_EXT_RGBX;
    // The output size is rounded up: a factor of 8 turns 611 x 901 into 77 x 113.
    scale_denom = factor;
    jpeg_start_decompress(this);
  }
  ~Libjpeg() { jpeg_destroy_decompress(this); }
  // Can be called once per object, because the rows are consumed as they are read.
  Bytes pixels() {
    Bytes bytes(size_t{output_width} * output_height * output_components);
    for (uint8_t* row = bytes.data(); output_scanline < output_height; row += output_width * output_components)
      jpeg_read_scanlines(this, &row, 1);
    return bytes;
  }
};

Bytes byLibpng(const LXPixelKind& kind) {
  Bytes pixels = pixelsOf(kind), file;
  png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
  png_infop info = png_create_info_struct(png);
  const auto append = [](png_structp png, png_bytep bytes, size_t count) {
    auto& file = *static_cast<Bytes*>(png_get_io_ptr(png));
    file.insert(file.end(), bytes, bytes + count);
  };
  png_set_write_fn(png, &file, append, nullptr);
  png_set_IHDR(png, info, kWidth, kHeight, 8 * static_cast<int>(kind.sampleBytes()),
               (kind.gray ? 0 : PNG_COLOR_MASK_COLOR) | (kind.alpha == LXAlpha::None ? 0 : PNG_COLOR_MASK_ALPHA), 0, 0,
               0);
  png_set_compression_level(png, 1);
  // Allowing all filters before the first row makes libpng keep the previous row. Without it, the
  // filters that need that row could not be chosen later.
  png_set_filter(png, 0, PNG_ALL_FILTERS);
  png_write_info(png, info);
  // The pixels have an unused fourth sample that the file must not contain; libpng drops it while
  // writing.
  if (kind.packedBytes() < kind.bytes()) png_set_filler(png, 0, PNG_FILLER_AFTER);
  // PNG stores 16-bit samples with the high byte first, while the pixels have the low byte first.
  // Samples of eight bits are not affected.
  png_set_swap(png);
  for (size_t y = 0; y < kHeight; y++) {
    // Forces one filter per row in the cycle none, sub, up, average, Paeth, none, sub. Row 9, for
    // example, gives 9 % 7 % 5 = 2, which is up. For the first row libpng chooses by itself.
    if (y > 0) png_set_filter(png, 0, PNG_FILTER_NONE << y % 7 % 5);
    png_write_row(png, &pixels[y * kWidth * kind.bytes()]);
  }
  png_write_end(png, nullptr);
  png_destroy_write_struct(&png, &info);
  return file;
}

// Decodes only with the fast decoder. The reader would use libpng if that fails.
Bytes rowsOfPNG(std::span<const uint8_t> file, const LXPixelKind& kind) {
  std::vector<std::span<const uint8_t>> chunks;
  // Steps through the chunks behind the 8-byte signature. Each has 12 bytes besides its data:
  // length, type and check sum.
  for (size_t at = 8, length; at < file.size(); at += 12 + length) {
    length = png_get_uint_32(&file[at]);
    // The span starts at the type and ends after the check sum, hence 8 bytes more than the data.
    // The check sum covers the type as well, so the decoder needs both.
    if (!std::memcmp(&file[at + 4], "IDAT", 4)) chunks.push_back(file.subspan(at + 4, length + 8));
  }
  const LXDecodedPixels pixels(kWidth, kHeight, kind);
  Bytes bytes;
  // If the decoder fails, the result stays empty and can't equal the expected pixels.
  if (LXDecodePNGRows(chunks, pixels))
    for (size_t y = 0; y < kHeight; y++)
      bytes.insert(bytes.end(), pixels.row(y), pixels.row(y) + kWidth * kind.bytes());
  return bytes;
}

constexpr LXPixelKind kKinds[] = {{LXSample::Integer8, false},  {LXSample::Integer8, false, LXAlpha::Straight},
                                  {LXSample::Integer8, true},   {LXSample::Integer16, true, LXAlpha::Straight},
                                  {LXSample::Integer16, false}, {LXSample::Integer16, false, LXAlpha::Straight}};

}  // namespace

TEST(LargeFiles, JPEGInStripsEqualsAFileInOnePiece) {
  for (const JPEGKind& kind : {JPEGKind{false, 2, 2, 85}, {false, 2, 1, 85}, {false, 1, 1, 85}, {true, 1, 1, 85}}) {
    // No quality is passed, so the writer's default has to match the 85 that libjpeg is given.
    const auto file = written(kLXImageTypeJPEG, {.gray = kind.gray},
                              {{kLXImagePropertyJPEGChromaSubsamplingX, kind.samplingX},
                               {kLXImagePropertyJPEGChromaSubsamplingY, kind.samplingY}});
    Libjpeg reader(*file);
    // Both files are decoded by libjpeg and only the pixels are compared, so headers and coding
    // may differ.
    EXPECT_TRUE(reader.pixels() == Libjpeg(byLibjpeg(kind)).pixels()) << kind.samplingX << kind.samplingY;
    // Must follow the call of pixels(), since only then has all of the file been read.
    EXPECT_EQ(reader.errors.num_warnings, 0);
  }
}

TEST(LargeFiles, JPEGInBandsIsDecodedLikeTheWhole) {
  // The restart intervals differ in how they fall on the rows. With 2 x 2 sampling a row has 39
  // MCUs, so 39 restarts once per row and 6 several times within it, while 1 restarts after every
  // block.
  const JPEGKind kinds[] = {{false, 2, 2, 85},          {false, 2, 1, 100},        {false, 1, 2, 20, true},
                            {false, 1, 1, 95, true},    {true, 1, 1, 85},          {false, 2, 2, 85, false, 39},
                            {false, 2, 2, 85, true, 6}, {true, 1, 1, 85, false, 1}};
  for (const JPEGKind& kind : kinds) {
    SCOPED_TRACE(&kind - kinds);
    const Bytes file = byLibjpeg(kind);
    const Libjpeg whole(file);
    ASSERT_TRUE(LXJPEGBands::suit(file, whole));
    LXJPEGBands bands(file, whole);
    size_t count = 0;
    while (bands.next()) count++;
    // More than one band is required, as otherwise nothing would have been split.
    EXPECT_TRUE(bands.isComplete() && count > 1) << count;
    for (const int factor : {1, 2, 8}) EXPECT_TRUE(decoded(file, factor) == Libjpeg(file, factor).pixels()) << factor;
  }
}

TEST(LargeFiles, DamagedJPEGIsDecodedAsLibjpegDoes) {
  std::minstd_rand random(2);
  for (const unsigned unitsToRestart : {0, 13}) {
    const Bytes file = byLibjpeg({false, 2, 2, 85, false, unitsToRestart});
    // A file that lacks its end gives no image at all, rather than a partly filled one.
    EXPECT_TRUE(decoded(std::span(file).first(file.size() - 100)).empty());
    for (int i = 0; i < 10; i++) {
      Bytes changed = file;
      // Lies between 1000 and size - 1001, so the start and the end of the file stay as they are
      // and `at + 1` is valid.
      const size_t at = 1000 + random() % (file.size() - 2000);
      // Even rounds insert one of the markers RST0 to RST4 where it doesn't belong. Odd rounds
      // insert FF 00, which stands for a data byte of FF and so only changes the coded data.
      changed[at] = 0xFF, changed[at + 1] = i % 2 ? 0 : JPEG_RST0 + i / 2;
      EXPECT_TRUE(decoded(changed) == Libjpeg(changed).pixels()) << at;
    }
  }
}

TEST(LargeFiles, PNGRowsOfEveryFilterAreDecodedAndChecked) {
  for (const LXPixelKind& kind : kKinds) {
    Bytes file = byLibpng(kind);
    EXPECT_TRUE(rowsOfPNG(file, kind) == pixelsOf(kind)) << kind.packedBytes();
    // The IEND chunk takes the last 12 bytes, so this is the last byte before it. The compressed
    // pixels remain intact, and only the check sum can reveal the change.
    file[file.size() - 13] ^= 1;  // the check sum of the last pixels' chunk
    EXPECT_TRUE(decoded(file).empty());
  }
}

TEST(LargeFiles, PNGAndTIFFInStripsKeepEveryBit) {
  for (const LXPixelKind& kind : kKinds) {
    const Bytes pixels = pixelsOf(kind);
    const auto png = written(kLXImageTypePNG, kind);
    EXPECT_TRUE(rowsOfPNG(*png, kind) == pixels) << kind.packedBytes();

    png_image other{};
    other.version = PNG_IMAGE_VERSION;
    ASSERT_TRUE(png_image_begin_read_from_memory(&other, png->bytes(), png->length()));
    // The pixels are discarded, as only libpng's verdict on the file matters here. The buffer is
    // large enough because it also counts the unused samples.
    EXPECT_TRUE(png_image_finish_read(&other, nullptr, Bytes(pixels.size()).data(), 0, nullptr));
    EXPECT_EQ(other.warning_or_error, 0u) << other.message;

    // In TIFF, 5 stands for LZW and 1 for no compression, so the 8-bit kinds test LZW and the
    // 16-bit kinds plain strips.
    const auto compression = BWDictionary::of({{kLXImagePropertyTIFFCompression, kind.sampleBytes() == 1 ? 5 : 1}});
    EXPECT_TRUE(decoded(*written(kLXImageTypeTIFF, kind, {{kLXImagePropertyTIFFDictionary, compression}})) == pixels)
        << kind.packedBytes();
  }
}

// Text, which consists of repeated letters, and gradients with noise.
TEST(LargeFiles, PNGIsHardlyLargerThanLibpngMakesIt) {
  constexpr size_t kSide = 500;
  std::minstd_rand random(3);
  uint32_t letters[20][12];
  for (auto& letter : letters)
    for (uint32_t& row : letter) row = random();
  std::vector<size_t> text(kSide);
  for (size_t& letter : text) letter = random() % std::size(letters);
  for (const bool isText : {true, false}) {
    Bytes pixels;
    for (size_t y = 0; y < kSide; y++)
      for (size_t x = 0; x < kSide; x++) {
        // Cells are 10 x 14 pixels. Each line of 50 letters starts 31 letters after the one above,
        // so 19 letters of a line return in the next one at another place.
        const size_t letter = text[(y / 14 * 31 + x / 10) % text.size()];
        // A letter fills 8 x 12 pixels of its cell, and the rest stays white. Its columns are bits
        // 8 to 15 of the random row.
        const bool black = y % 14 < 12 && x % 10 < 8 && letters[letter][y % 14 % 12] >> (x % 10 + 8) & 1;
        const auto value = static_cast<uint8_t>(isText ? (black ? 0 : 255) : x / 3 + y / 4 + random() % 9);
        pixels.insert(pixels.end(), {value, value, static_cast<uint8_t>(isText ? value : value / 2), 255});
      }
    const LXPixelKind kind{LXSample::Integer8, false};
    const auto destination = LXImageDestinationCreate(kLXImageTypePNG);
    LXImageDestinationAddImage(
        destination,
        LXImageCreate(LXImageDescriptionOf(kind, kSide, kSide, LXUntaggedColorSpace(false)),
                      LXDataProviderCreateWithData(BWData::withBytes(pixels.data(), pixels.size()))),
        nullptr);
    Bytes packed;
    // libpng is given three bytes per pixel, so every fourth byte is left out.
    for (size_t i = 0; i < pixels.size(); i++)
      if (i % 4 != 3) packed.push_back(pixels[i]);
    png_image other{};
    other.version = PNG_IMAGE_VERSION;
    other.width = other.height = kSide;
    other.format = PNG_FORMAT_RGB;
    png_alloc_size_t size = 0;
    // Without a buffer, libpng only reports the size that the file would have.
    ASSERT_TRUE(png_image_write_to_memory(&other, nullptr, &size, 0, packed.data(), 0, nullptr));
    EXPECT_LE(static_cast<double>(LXImageDestinationFinalize(destination)->length()), 1.05 * static_cast<double>(size));
  }
}
