#include <png.h>

#include <algorithm>

#include "Codexa/FileFormat.h"
#include "Codexa/ImageRows.h"
#include "Codexa/Metadata/FileMetadata.h"

namespace {

// More effort saves a few hundredths of a photograph's file and takes several times as long.
constexpr int kCompressionLevel = 1, kFilters = PNG_FILTER_SUB | PNG_FILTER_UP;

struct Extras {
  Ref<BWData> profile;
  bool isSRGB = false;
  std::vector<uint8_t> exif;
  std::string xmp;
  uint32_t dotsPerMeterX = 0, dotsPerMeterY = 0;
};

class Writer {
 public:
  Writer()
      : png_(png_create_write_struct(
            PNG_LIBPNG_VER_STRING, nullptr, [](png_structp png, auto) { longjmp(png_jmpbuf(png), 1); },
            [](png_structp, png_const_charp) {})),
        info_(png_create_info_struct(png_)) {
    png_set_write_fn(
        png_, &bytes_,
        [](png_structp png, png_bytep bytes, size_t count) {
          auto& out = *static_cast<std::vector<uint8_t>*>(png_get_io_ptr(png));
          out.insert(out.end(), bytes, bytes + count);
        },
        [](png_structp) {});
  }
  ~Writer() { png_destroy_write_struct(&png_, &info_); }
  Writer(const Writer&) = delete;
  Writer& operator=(const Writer&) = delete;

  // The library leaves its functions by a jump, so nothing that needs a destructor is made between here and there.
  bool begin(const LXImage& image, const LXPixelKind& kind, Extras& extras) {
    if (!info_ || setjmp(png_jmpbuf(png_))) return false;
    png_set_user_limits(png_, PNG_UINT_31_MAX, PNG_UINT_31_MAX);
    png_set_compression_level(png_, kCompressionLevel);
    png_set_filter(png_, PNG_FILTER_TYPE_BASE, kFilters);
    const bool alpha = kind.alpha != LXAlpha::None;
    const int color = (kind.gray ? 0 : PNG_COLOR_MASK_COLOR) | (alpha ? PNG_COLOR_MASK_ALPHA : 0);
    png_set_IHDR(png_, info_, static_cast<uint32_t>(image.width()), static_cast<uint32_t>(image.height()),
                 static_cast<int>(8 * kind.sampleBytes()), color, PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT,
                 PNG_FILTER_TYPE_DEFAULT);
    if (extras.isSRGB)
      png_set_sRGB(png_, info_, PNG_sRGB_INTENT_RELATIVE);
    else if (extras.profile)
      png_set_iCCP(png_, info_, "ICC profile", PNG_COMPRESSION_TYPE_BASE, extras.profile->bytes(),
                   static_cast<uint32_t>(extras.profile->length()));
    if (!extras.exif.empty())
      png_set_eXIf_1(png_, info_, static_cast<uint32_t>(extras.exif.size()), extras.exif.data());
    if (extras.dotsPerMeterX)
      png_set_pHYs(png_, info_, extras.dotsPerMeterX, extras.dotsPerMeterY, PNG_RESOLUTION_METER);
    if (!extras.xmp.empty()) {
      char key[] = "XML:com.adobe.xmp", none[] = "";
      png_text text{PNG_ITXT_COMPRESSION_NONE, key, extras.xmp.data(), 0, 0, none, none};
      png_set_text(png_, info_, &text, 1);
    }
    png_write_info(png_, info_);
    if (!kind.gray && !alpha) png_set_filler(png_, 0, PNG_FILLER_AFTER);
    if (kind.sampleBytes() == 2) png_set_swap(png_);
    return true;
  }
  bool row(const uint8_t* bytes) {
    if (setjmp(png_jmpbuf(png_))) return false;
    png_write_row(png_, bytes);
    return true;
  }
  Ref<BWData> end() {
    if (setjmp(png_jmpbuf(png_))) return nullptr;
    png_write_end(png_, nullptr);
    return LXDataWithVector(std::move(bytes_));
  }

 private:
  std::vector<uint8_t> bytes_;
  png_structp png_;
  png_infop info_;
};

}  // namespace

Ref<BWData> LXWritePNG(const LXImageDestination& d, Ref<BWError>* error) {
  LXPixelKind kind = LXPixelKindOf(d.image);
  if (kind.sample != LXSample::Integer8) kind.sample = LXSample::Integer16;
  if (kind.alpha != LXAlpha::None) kind.alpha = LXAlpha::Straight;
  LXImageRows rows(d.image, kind);
  Extras extras{.profile = LXColorSpaceCopyEquivalentICCData(rows.colorSpace()),
                .isSRGB = LXColorSpaceGetName(rows.colorSpace()) == kLXColorSpaceSRGB};
  if (const LXTagBlock tags = LXTagsForFile(LXPictureOf(d)); !tags.isEmpty()) extras.exif = LXWriteTags(tags);
  if (const auto xmp = LXXMPForFile(LXPictureOf(d))) extras.xmp = xmp->text();
  const auto dots = [&](const char* key) {
    return static_cast<uint32_t>(std::clamp((*d.properties)[key]->doubleValue() / 0.0254 + 0.5, 0.0, 1e6));
  };
  extras.dotsPerMeterX = dots(kLXImagePropertyDPIWidth);
  extras.dotsPerMeterY = dots(kLXImagePropertyDPIHeight);
  Writer writer;
  if (!writer.begin(*d.image, kind, extras))
    return LXImageFail(error, kLXImageErrorUnsupported, "The picture doesn't fit into a PNG file.");
  for (size_t y = 0; y < d.image->height(); y++) {
    const uint8_t* row = rows.next();
    if (!row) return LXImageFail(error, kLXImageErrorNoPixels, "The picture's pixels can't be had.");
    if (!writer.row(row)) return LXImageFail(error, kLXImageErrorNoMemory, "The PNG file could not be made.");
  }
  auto file = writer.end();
  if (!file) LXImageFail(error, kLXImageErrorNoMemory, "The PNG file could not be made.");
  return file;
}
