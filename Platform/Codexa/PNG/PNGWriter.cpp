#include <png.h>

#include <algorithm>

#include "Codexa/FileFormat.h"
#include "Codexa/Metadata/FileMetadata.h"
#include "Codexa/PNG/PNGStrips.h"
#include "Codexa/Strips.h"

namespace {

struct Extras {
  Ref<BWData> profile;
  bool isSRGB = false;
  std::vector<uint8_t> exif;
  std::string xmp;
  uint32_t dotsPerMeterX = 0, dotsPerMeterY = 0;
};

// libpng writes what stands before the pixels.
class Header {
 public:
  Header()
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
  ~Header() { png_destroy_write_struct(&png_, &info_); }
  Header(const Header&) = delete;
  Header& operator=(const Header&) = delete;

  // The library leaves its functions by a jump, so nothing that needs a destructor is made between here and there.
  bool write(const LXImage& image, const LXPixelKind& kind, Extras& extras) {
    if (!info_ || setjmp(png_jmpbuf(png_))) return false;
    png_set_user_limits(png_, PNG_UINT_31_MAX, PNG_UINT_31_MAX);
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
    return true;
  }
  std::span<const uint8_t> bytes() const { return bytes_; }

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
  Extras extras{.profile = LXColorSpaceCopyEquivalentICCData(d.image->colorSpace()),
                .isSRGB = LXColorSpaceGetName(d.image->colorSpace()) == kLXColorSpaceSRGB};
  if (const LXTagBlock tags = LXTagsForFile(LXPictureOf(d)); !tags.isEmpty()) extras.exif = LXWriteTags(tags);
  if (const auto xmp = LXXMPForFile(LXPictureOf(d))) extras.xmp = xmp->text();
  const auto dots = [&](const char* key) {
    return static_cast<uint32_t>(std::clamp((*d.properties)[key]->doubleValue() / 0.0254 + 0.5, 0.0, 1e6));
  };
  extras.dotsPerMeterX = dots(kLXImagePropertyDPIWidth);
  extras.dotsPerMeterY = dots(kLXImagePropertyDPIHeight);
  Header header;
  if (d.image->width() * kind.bytes() > kLXLongestPNGRow || !header.write(*d.image, kind, extras))
    return LXImageFail(error, kLXImageErrorUnsupported, "The picture doesn't fit into a PNG file.");
  const auto chunks = LXEncodePNGPixels(d.image, kind);
  if (chunks.empty()) return LXImageFail(error, kLXImageErrorNoPixels, "The picture's pixels can't be had.");
  std::vector pieces{header.bytes()};
  pieces.insert(pieces.end(), chunks.begin(), chunks.end());
  return LXDataByJoining(pieces, error);
}
