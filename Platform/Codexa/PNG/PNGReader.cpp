#include <png.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>

#include "Codexa/DecodedPixels.h"
#include "Codexa/FileFormat.h"
#include "Codexa/FileInfo.h"
#include "Codexa/PNG/PNGChunks.h"
#include "Codexa/PNG/PNGRows.h"
#include "Codexa/Primaries.h"
#include "Lattix/Color/CodedSpaces.h"

namespace {

// Decodes one file with libpng. Its errors leave by longjmp, so no object that needs a destructor may be
// created between setjmp and the call.
class Decoder {
 public:
  explicit Decoder(std::span<const uint8_t> file)
      : rest_(file),
        png_(png_create_read_struct(
            PNG_LIBPNG_VER_STRING, nullptr, [](png_structp png, png_const_charp) { longjmp(png_jmpbuf(png), 1); },
            [](png_structp, png_const_charp) {})),
        info_(png_create_info_struct(png_)) {
    png_set_read_fn(png_, this, [](png_structp png, png_bytep to, size_t count) {
      static_cast<Decoder*>(png_get_io_ptr(png))->read(to, count);
    });
  }
  ~Decoder() { png_destroy_read_struct(&png_, &info_, nullptr); }
  Decoder(const Decoder&) = delete;
  Decoder& operator=(const Decoder&) = delete;
  png_structp png() const { return png_; }
  png_infop info() const { return info_; }

  bool readHeader() {
    if (!info_ || setjmp(png_jmpbuf(png_))) return false;
    png_set_user_limits(png_, PNG_UINT_31_MAX, PNG_UINT_31_MAX);
    constexpr uint8_t kReadApart[] = "iCCP\0tEXt\0zTXt\0iTXt\0eXIf\0sPLT";
    png_set_keep_unknown_chunks(png_, PNG_HANDLE_CHUNK_NEVER, kReadApart, sizeof kReadApart / 5);
    png_read_info(png_, info_);
    return true;
  }

  bool isGray() const { return !(png_get_color_type(png_, info_) & PNG_COLOR_MASK_COLOR); }

  // If a "tRNS" chunk precedes the palette, libpng drops its colours, but still reports the
  // chunk. So the colours are counted.
  bool hasTransparentColors() const {
    int count = 0;
    png_get_tRNS(png_, info_, nullptr, &count, nullptr);
    return count > 0;
  }

  // Whether the rows are stored in order, with the samples that the pixels have.
  bool isPlain(const LXPixelKind& kind) const {
    return png_get_bit_depth(png_, info_) >= 8 && png_get_color_type(png_, info_) != PNG_COLOR_TYPE_PALETTE &&
           isGray() == kind.gray && !hasTransparentColors() &&
           png_get_interlace_type(png_, info_) == PNG_INTERLACE_NONE;
  }

  bool readPixels(const LXDecodedPixels& pixels, uint8_t** rows) {
    const LXPixelKind& kind = pixels.kind();
    if (setjmp(png_jmpbuf(png_))) return readBehindRows_ > kMostBehindRows;
    png_set_expand(png_);
    if (!kind.gray && isGray()) png_set_gray_to_rgb(png_);
    if (kind.sampleBytes() == 2) png_set_swap(png_);
    if (!kind.gray && kind.alpha == LXAlpha::None) png_set_filler(png_, 0xffff, PNG_FILLER_AFTER);
    png_set_interlace_handling(png_);
    png_read_update_info(png_, info_);
    // The memory was allocated for the size that the file had when it was opened.
    if (png_get_image_height(png_, info_) != pixels.height() ||
        png_get_rowbytes(png_, info_) != pixels.width() * kind.bytes())
      return false;
    png_read_image(png_, rows);
    return true;
  }

 private:
  // After the last row, libpng decompresses all remaining data to find the end. A few
  // megabytes could keep it busy for hours.
  static constexpr size_t kMostBehindRows = 1 << 16;

  void read(uint8_t* to, size_t count) {
    if (count > rest_.size()) png_error(png_, "too short");
    if (hasAllRows() && (readBehindRows_ += count) > kMostBehindRows) png_error(png_, "more than the picture");
    std::memcpy(to, rest_.data(), count);
    rest_ = rest_.subspan(count);
  }

  bool hasAllRows() const {
    constexpr int kPasses = 7;
    if (png_get_interlace_type(png_, info_) != PNG_INTERLACE_NONE) return png_get_current_pass_number(png_) == kPasses;
    const uint32_t height = png_get_image_height(png_, info_);
    return height && png_get_current_row_number(png_) == height;
  }

  std::span<const uint8_t> rest_;
  png_structp png_;
  png_infop info_;
  size_t readBehindRows_ = 0;
};

// The colour space of a "cICP" chunk; nil for Y'CbCr and for unknown code points.
Ref<LXColorSpace> codedSpace(const LXPNGChunks& chunks, bool gray) {
  const auto& code = chunks.color;
  if (code.empty() || code[2] != 0) return nullptr;
  return LXColorSpaceCreateWithCode({code[0], code[1]}, gray ? kLXColorSpaceModelMonochrome : kLXColorSpaceModelRGB);
}

// Converts colours from video's narrow range to the full range. Alpha always has the full range.
void widenRange(const LXDecodedPixels& pixels) {
  const size_t components = pixels.kind().components(), colors = pixels.kind().gray ? 1 : 3;
  const auto widen = [&]<class T>(T* row) {
    constexpr int kUnit = 1 << 8 * (sizeof(T) - 1), kMost = std::numeric_limits<T>::max();
    for (T* pixel = row; pixel != row + pixels.width() * components; pixel += components)
      for (size_t c = 0; c < colors; c++) {
        const int64_t value = std::clamp(pixel[c] - 16 * kUnit, 0, 219 * kUnit);
        pixel[c] = static_cast<T>((value * kMost + 219 * kUnit / 2) / (219 * kUnit));
      }
  };
  for (size_t y = 0; y < pixels.height(); y++)
    if (pixels.kind().sampleBytes() == 1)
      widen(pixels.row(y));
    else
      widen(reinterpret_cast<uint16_t*>(pixels.row(y)));
}

// By the PNG standard's precedence: "cICP", "iCCP", "sRGB", then "gAMA" with "cHRM".
Ref<LXColorSpace> spaceOf(const Decoder& d, const LXPNGChunks& chunks, const LXTagBlock& tags, bool gray) {
  if (const auto coded = codedSpace(chunks, gray)) return coded;
  const auto& profile = chunks.profile;
  const auto space = LXColorSpaceCreateWithICCData(BWData::withBytes(profile.data(), profile.size()));
  if (LXColorSpaceGetModel(space) == (gray ? kLXColorSpaceModelMonochrome : kLXColorSpaceModelRGB)) return space;
  int intent;
  if (png_get_sRGB(d.png(), d.info(), &intent)) return LXUntaggedColorSpace(gray);
  double gamma;
  if (!png_get_gAMA(d.png(), d.info(), &gamma) || gamma <= 0) return LXColorSpaceByTags(tags, gray);
  LXPrimaries p = kLXPrimariesOfSRGB;
  png_get_cHRM(d.png(), d.info(), &p.white.x, &p.white.y, &p.red.x, &p.red.y, &p.green.x, &p.green.y, &p.blue.x,
               &p.blue.y);
  // Programs write the gamma 1/2.2 for the sRGB curve.
  if (std::abs(gamma - 0.45455) < 0.001 && (gray || LXPrimariesAreAlike(p, kLXPrimariesOfSRGB)))
    return LXUntaggedColorSpace(gray);
  const auto calibrated =
      gray ? LXColorSpaceCreateCalibratedGray({LXChromaticityToXYZ(kLXPrimariesOfSRGB.white), {}, 1 / gamma})
           : LXColorSpaceWithPrimaries(p, 1 / gamma);
  return calibrated ? calibrated : LXUntaggedColorSpace(gray);
}

// PNG stores whole pixels per metre: 300 dpi become 11811, which would be read as 299.9994 dpi.
double dotsPerInch(uint32_t perMetre) {
  constexpr double kMetersPerInch = 0.0254;
  const double exact = perMetre * kMetersPerInch, whole = std::round(exact), ofWhole = whole / kMetersPerInch;
  return perMetre == std::round(ofWhole) || perMetre == std::floor(ofWhole) ? whole : exact;
}

class Reader : public LXFileReader {
 public:
  explicit Reader(const Ref<BWData>& file) : file_(file) {}

  bool open() {
    auto chunks = LXReadPNGChunks(*file_);
    Decoder d(*file_);
    if (!chunks || !d.readHeader()) return false;
    chunks_ = std::move(*chunks);
    info_.width = png_get_image_width(d.png(), d.info());
    info_.height = png_get_image_height(d.png(), d.info());
    info_.depth = png_get_bit_depth(d.png(), d.info());
    const bool alpha = png_get_color_type(d.png(), d.info()) & PNG_COLOR_MASK_ALPHA || d.hasTransparentColors();
    // Gray colour spaces have no HDR curves, so such files are read as RGB.
    const bool gray = d.isGray() && !LXColorSpaceIsHDR(codedSpace(chunks_, false));
    info_.kind = {info_.depth == 16 ? LXSample::Integer16 : LXSample::Integer8, gray,
                  alpha ? LXAlpha::Straight : LXAlpha::None};
    info_.tags = LXReadTags(chunks_.exif);
    info_.colorSpace = spaceOf(d, chunks_, info_.tags, info_.kind.gray);
    info_.xmp = chunks_.xmp;
    info_.resources = chunks_.resources;
    info_.texts = chunks_.texts;
    info_.dotsPerInchX = dotsPerInch(png_get_x_pixels_per_meter(d.png(), d.info()));
    info_.dotsPerInchY = dotsPerInch(png_get_y_pixels_per_meter(d.png(), d.info()));
    return true;
  }

  Ref<BWDictionary> properties(size_t) const override { return LXPropertiesOf(info_, file_->length()); }

  std::optional<LXPictureForm> form(size_t) const override { return LXFormOf(info_); }

  LXLightLevel lightLevel(size_t) const override { return chunks_.light; }

  Ref<LXImage> image(size_t, size_t, Ref<BWError>* error) const override {
    // Deflated data grow by a factor of 1032 at most.
    Decoder d(*file_);
    if (!d.readHeader()) return LXImageFail(error, kLXImageErrorDamaged, "The PNG file is damaged.");
    if (png_get_rowbytes(d.png(), d.info()) > file_->length() * 1032 / info_.height)
      return LXImageFail(error, kLXImageErrorDamaged, "The PNG file is too short for its size.");
    const LXDecodedPixels pixels(info_.width, info_.height, info_.kind);
    if (!pixels) return LXImageFail(error, kLXImageErrorNoMemory, "There is no memory for the picture.");
    if (!d.isPlain(info_.kind) || !LXDecodePNGRows(chunks_.pixels, pixels)) {
      std::vector<uint8_t*> rows(info_.height);
      for (size_t y = 0; y < rows.size(); y++) rows[y] = pixels.row(y);
      if (!d.readPixels(pixels, rows.data()))
        return LXImageFail(error, kLXImageErrorDamaged, "The PNG file is damaged.");
    }
    if (codedSpace(chunks_, info_.kind.gray) && !chunks_.color[3]) widenRange(pixels);
    return pixels.image(info_.colorSpace);
  }

 private:
  Ref<BWData> file_;
  LXPNGChunks chunks_;
  LXFileInfo info_;
};

}  // namespace

bool LXIsPNG(std::span<const uint8_t> file) { return file.size() >= 8 && png_sig_cmp(file.data(), 0, 8) == 0; }

std::unique_ptr<LXFileReader> LXOpenPNG(const Ref<BWData>& file, Ref<BWError>* error) {
  auto reader = std::make_unique<Reader>(file);
  if (reader->open()) return reader;
  return LXImageFail(error, kLXImageErrorDamaged, "The PNG file is damaged.");
}
