/*
 * Recognizes PNG files and reads them with libpng. LXOpenPNG checks the chunk lengths, then has a
 * Reader take the size, colours and metadata from what precedes the pixels. The pixels are decoded
 * anew for each request, by a fresh Decoder that starts at the beginning of the file, because a
 * Decoder consumes its input and can't go back. Errors in libpng arrive as jumps, which the
 * Decoder turns into a result of false.
 */
#include <png.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "Codexa/DecodedPixels.h"
#include "Codexa/FileFormat.h"
#include "Codexa/FileInfo.h"

namespace {

constexpr char kXMPKeyword[] = "XML:com.adobe.xmp";

// Whether the chunks are as long as they say: libpng takes the memory before it looks.
bool isWhole(std::span<const uint8_t> file) {
  // The signature takes 8 bytes, and a chunk has 12 besides its content: length, type and
  // checksum. The loop's condition keeps the subtraction below from wrapping around, and the check
  // of the length keeps `at` within the file. What follows "IEND" isn't looked at.
  for (size_t at = 8; at + 12 <= file.size();) {
    const size_t length = size_t{file[at]} << 24 | file[at + 1] << 16 | file[at + 2] << 8 | file[at + 3];
    if (length > file.size() - at - 12) return false;
    if (std::memcmp(&file[at + 4], "IEND", 4) == 0) return true;
    at += 12 + length;
  }
  return false;
}

// libpng at work on one file. It leaves its functions by a jump, so nothing that needs a destructor is made between
// here and there.
class Decoder {
 public:
  // The members are initialized in the order of their declaration, and info_ needs png_. Errors
  // jump to the latest setjmp; warnings are dropped.
  explicit Decoder(std::span<const uint8_t> file)
      : rest_(file),
        png_(png_create_read_struct(
            PNG_LIBPNG_VER_STRING, nullptr, [](png_structp png, png_const_charp) { longjmp(png_jmpbuf(png), 1); },
            [](png_structp, png_const_charp) {})),
        info_(png_create_info_struct(png_)) {
    // libpng keeps `this`, so a Decoder must stay where it was made and can't be copied.
    png_set_read_fn(png_, this, [](png_structp png, png_bytep to, size_t count) {
      auto& rest = static_cast<Decoder*>(png_get_io_ptr(png))->rest_;
      // png_error doesn't return, so the copy below only runs when enough bytes are left.
      if (count > rest.size()) png_error(png, "too short");
      std::memcpy(to, rest.data(), count);
      rest = rest.subspan(count);
    });
  }
  ~Decoder() { png_destroy_read_struct(&png_, &info_, nullptr); }
  Decoder(const Decoder&) = delete;
  Decoder& operator=(const Decoder&) = delete;
  png_structp png() const { return png_; }
  png_infop info() const { return info_; }

  bool readHeader() {
    // info_ is null if either structure couldn't be made. The jump is only valid while this
    // function runs, which is why readPixels sets its own.
    if (!info_ || setjmp(png_jmpbuf(png_))) return false;
    // This lifts libpng's default limit of a million pixels on each side.
    png_set_user_limits(png_, PNG_UINT_31_MAX, PNG_UINT_31_MAX);
    png_read_info(png_, info_);
    return true;
  }

  // Call this once, after readHeader. There must be a pointer for each row of the picture, with
  // room for the width in pixels of this kind.
  bool readPixels(const LXPixelKind& kind, uint8_t** rows) {
    if (setjmp(png_jmpbuf(png_))) return false;
    // Palettes become RGB, gray below 8 bits becomes 8 bits, and transparency in "tRNS" becomes an
    // alpha channel, to match the kind that Reader::open announces.
    png_set_expand(png_);
    // PNG stores 16 bits big-endian, LXSample little-endian.
    if (kind.sampleBytes() == 2) png_set_swap(png_);
    // Colour takes four components even without alpha, so the fourth is filled.
    if (!kind.gray && kind.alpha == LXAlpha::None) png_set_filler(png_, 0xffff, PNG_FILLER_AFTER);
    png_set_interlace_handling(png_);
    png_read_update_info(png_, info_);
    png_read_image(png_, rows);
    // Reading on to "IEND" lets damage behind the pixels be noticed. Texts found there aren't
    // kept.
    png_read_end(png_, nullptr);
    return true;
  }

 private:
  std::span<const uint8_t> rest_;
  png_structp png_;
  png_infop info_;
};

// The first description that works wins: "sRGB", then a usable ICC profile, then gamma with
// primaries. A profile that gives no space falls through to the gamma.
Ref<LXColorSpace> spaceOf(const Decoder& d, bool gray) {
  png_charp name;
  png_bytep profile;
  png_uint_32 length;
  int intent, compression;
  if (png_get_sRGB(d.png(), d.info(), &intent)) return LXUntaggedColorSpace(gray);
  if (png_get_iCCP(d.png(), d.info(), &name, &compression, &profile, &length))
    if (const auto space = LXColorSpaceCreateWithICCData(BWData::withBytes(profile, length))) return space;
  double wx, wy, rx, ry, gx, gy, bx, by, gamma;
  // The file has the exponent of encoding, the colour space that of decoding: 0.45455 becomes 2.2.
  if (!png_get_gAMA(d.png(), d.info(), &gamma) || gamma <= 0) return LXUntaggedColorSpace(gray);
  const bool primaries = png_get_cHRM(d.png(), d.info(), &wx, &wy, &rx, &ry, &gx, &gy, &bx, &by);
  // Gives XYZ with Y at 1; D65 becomes about 0.950, 1, 1.089.
  const auto white = [&](double x, double y) { return std::array{x / y, 1.0, (1 - x - y) / y}; };
  const auto d65 = white(0.3127, 0.3290);
  if (gray) return LXColorSpaceCreateCalibratedGray({d65, {}, 1 / gamma});
  // The usual gamma stands for the sRGB curve.
  if (!primaries && std::abs(gamma - 0.45455) < 0.001) return LXUntaggedColorSpace(false);
  double m[9];
  // An unusual gamma without primaries doesn't describe a colour space, so it is ignored.
  if (!primaries || !png_get_cHRM_XYZ(d.png(), d.info(), &m[0], &m[1], &m[2], &m[3], &m[4], &m[5], &m[6], &m[7], &m[8]))
    return LXUntaggedColorSpace(false);
  LXCalibratedRGBData data{white(wx, wy), {}, {1 / gamma, 1 / gamma, 1 / gamma}, {}};
  std::copy(m, m + 9, data.matrix.begin());
  return LXColorSpaceCreateCalibratedRGB(data);
}

// open() must succeed before the other methods are used, since they rely on info_.
class Reader : public LXFileReader {
 public:
  explicit Reader(const Ref<BWData>& file) : file_(file) {}

  bool open() {
    Decoder d(*file_);
    if (!d.readHeader()) return false;
    info_.width = png_get_image_width(d.png(), d.info());
    info_.height = png_get_image_height(d.png(), d.info());
    info_.depth = png_get_bit_depth(d.png(), d.info());
    const int color = png_get_color_type(d.png(), d.info());
    // A palette has the colour bit set too, so it doesn't count as gray below.
    const bool alpha = color & PNG_COLOR_MASK_ALPHA || png_get_valid(d.png(), d.info(), PNG_INFO_tRNS);
    info_.kind = {info_.depth == 16 ? LXSample::Integer16 : LXSample::Integer8, !(color & PNG_COLOR_MASK_COLOR),
                  alpha ? LXAlpha::Straight : LXAlpha::None};
    info_.colorSpace = spaceOf(d, info_.kind.gray);
    readTexts(d);
    constexpr double kMetersPerInch = 0.0254;
    // Rounding restores the usual whole numbers: 2835 per metre gives 72.009, thus 72. Without a
    // resolution in metres libpng returns 0.
    info_.dotsPerInchX = std::round(png_get_x_pixels_per_meter(d.png(), d.info()) * kMetersPerInch);
    info_.dotsPerInchY = std::round(png_get_y_pixels_per_meter(d.png(), d.info()) * kMetersPerInch);
    return true;
  }

  Ref<BWDictionary> properties(size_t) const override { return LXPropertiesOf(info_); }

  Ref<LXImage> image(size_t, size_t, Ref<BWError>* error) const override {
    // Deflated data grow by a factor of 1032 at most.
    Decoder d(*file_);
    if (!d.readHeader()) return LXImageFail(error, kLXImageErrorDamaged, "The PNG file is damaged.");
    // This must come before memory is taken for the pixels, and before readPixels, which changes
    // the row size from the file's to the expanded one. Dividing by the height avoids a product
    // that could overflow: 1000 bytes and 1000 rows allow 1032 bytes a row.
    if (png_get_rowbytes(d.png(), d.info()) > file_->length() * 1032 / info_.height)
      return LXImageFail(error, kLXImageErrorDamaged, "The PNG file is too short for its size.");
    const LXDecodedPixels pixels(info_.width, info_.height, info_.kind);
    if (!pixels) return LXImageFail(error, kLXImageErrorNoMemory, "There is no memory for the picture.");
    // The vector is made out here because a jump inside readPixels would skip its destructor.
    std::vector<uint8_t*> rows(info_.height);
    for (size_t y = 0; y < rows.size(); y++) rows[y] = pixels.row(y);
    if (!d.readPixels(info_.kind, rows.data()))
      return LXImageFail(error, kLXImageErrorDamaged, "The PNG file is damaged.");
    return pixels.image(info_.colorSpace);
  }

 private:
  void readTexts(const Decoder& d) {
    png_uint_32 length = 0;
    png_bytep exif = nullptr;
    if (png_get_eXIf_1(d.png(), d.info(), &length, &exif)) info_.tags = LXReadTags({exif, length});
    info_.tags.thumbnail = {};
    png_textp texts = nullptr;
    const int count = png_get_text(d.png(), d.info(), &texts, nullptr);
    for (int i = 0; i < count; i++) {
      if (std::strcmp(texts[i].key, kXMPKeyword) != 0) continue;
      // libpng sets one of the two lengths, depending on the type of chunk, and leaves the other
      // at 0. The text is copied because libpng's own goes away with the decoder.
      const size_t size = std::max(texts[i].text_length, texts[i].itxt_length);
      xmp_.assign(texts[i].text, texts[i].text + size);
      info_.xmp = xmp_;
    }
  }

  Ref<BWData> file_;
  std::vector<uint8_t> xmp_;
  LXFileInfo info_;
};

}  // namespace

bool LXIsPNG(std::span<const uint8_t> file) { return file.size() >= 8 && png_sig_cmp(file.data(), 0, 8) == 0; }

std::unique_ptr<LXFileReader> LXOpenPNG(const Ref<BWData>& file, Ref<BWError>* error) {
  auto reader = std::make_unique<Reader>(file);
  // isWhole skips the signature, which libpng checks in readHeader.
  if (isWhole(*file) && reader->open()) return reader;
  return LXImageFail(error, kLXImageErrorDamaged, "The PNG file is damaged.");
}
