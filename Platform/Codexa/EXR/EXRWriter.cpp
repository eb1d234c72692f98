#include <OpenEXR/openexr.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "Codexa/EXR/EXRAttributes.h"
#include "Codexa/EXR/EXRColors.h"
#include "Codexa/EXR/EXRContext.h"
#include "Codexa/EXR/EXRHeader.h"
#include "Codexa/EXR/EXRPipeline.h"
#include "Codexa/EXR/EXRWindow.h"
#include "Codexa/FileFormat.h"
#include "Codexa/ImageRows.h"
#include "Codexa/Metadata/FileRecord.h"
#include "Lattix/BitmapContext.h"

namespace {

// Pictures in other spaces are converted.
Ref<LXImage> linear(const Ref<LXImage>& image) {
  if (LXChromaticitiesForEXR(image) || LXColorSpaceGetName(image->colorSpace()) == kLXColorSpaceExtendedLinearGray)
    return image;
  const LXPixelKind half{LXSample::Float16, false, LXAlpha::Premultiplied};
  const auto context =
      LXBitmapContextCreate(nullptr, LXImageDescriptionOf(half, image->width(), image->height(),
                                                          LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB)));
  const LXRect all{0, 0, static_cast<double>(image->width()), static_cast<double>(image->height())};
  return context && LXContextDrawImage(context, all, image) ? LXBitmapContextCreateImage(context) : nullptr;
}

// The frame that the picture fills, and how that is seen.
struct Frame {
  exr_attr_box2i_t window{};
  exr_attr_v2f_t center{};
  float width = 1, pixelAspect = 1;

  Frame(const LXImage& image, const LXEXRContext& before) {
    window.max.x = static_cast<int32_t>(image.width()) - 1;
    window.max.y = static_cast<int32_t>(image.height()) - 1;
    exr_attr_box2i_t old;
    if (!before) return;
    exr_get_pixel_aspect_ratio(before, 0, &pixelAspect);
    if (exr_get_display_window(before, 0, &old) != EXR_ERR_SUCCESS || LXEXRWindow(old).width != image.width() ||
        LXEXRWindow(old).height != image.height())
      return;
    window = old;
    exr_get_screen_window_center(before, 0, &center);
    exr_get_screen_window_width(before, 0, &width);
  }
};

// Readers take a chunk of as many bytes as its pixels have for the pixels themselves. The library stores those for
// chunks that compression makes larger, but not for those that keep their size.
exr_result_t compress(exr_encode_pipeline_t* p) {
  const auto result = (*static_cast<decltype(p->compress_fn)*>(p->encoding_user_data))(p);
  if (result == EXR_ERR_SUCCESS && p->compressed_bytes == p->packed_bytes)
    std::memcpy(p->compressed_buffer, p->packed_buffer, p->packed_bytes);
  return result;
}

bool encode(const LXEXRContext& f, const Ref<LXImage>& image, const LXPixelKind& kind, const BWDictionary& properties,
            bool& havePixels) {
  const auto height = static_cast<int32_t>(image->height());
  const auto record = as<LXFileRecord>(properties[kLXImagePropertyFileRecord]);
  LXEXRContext before;
  if (record && !record->scene.empty()) before.openToRead(record->scene);
  const Frame frame(*image, before);
  const exr_pixel_type_t type = kind.sample == LXSample::Float32 ? EXR_PIXEL_FLOAT : EXR_PIXEL_HALF;
  int part;
  bool good =
      exr_add_part(f, "", EXR_STORAGE_SCANLINE, &part) == EXR_ERR_SUCCESS &&
      exr_initialize_required_attr(f, part, &frame.window, &frame.window, frame.pixelAspect, &frame.center, frame.width,
                                   EXR_LINEORDER_INCREASING_Y, EXR_COMPRESSION_ZIP) == EXR_ERR_SUCCESS;
  // More effort saves little of a photograph's file and takes several times as long.
  good = good && exr_set_zip_compression_level(f, part, 1) == EXR_ERR_SUCCESS;
  const bool alpha = kind.alpha != LXAlpha::None;
  const LXEXRPicture picture = kind.gray ? LXEXRPicture{{"Y", "A"}, true} : LXEXRPicture{{"R", "G", "B", "A"}};
  for (const char* channel : kind.gray ? std::initializer_list<const char*>{"A", "Y"}
                                       : std::initializer_list<const char*>{"A", "B", "G", "R"})
    if (*channel != 'A' || alpha)
      good = good && exr_add_channel(f, part, channel, type, EXR_PERCEPTUALLY_LOGARITHMIC, 1, 1) == EXR_ERR_SUCCESS;
  good = good &&
         (kind.gray ||
          exr_attr_set_chromaticities(f, part, "chromaticities", LXChromaticitiesForEXR(image)) == EXR_ERR_SUCCESS) &&
         LXWriteEXRAttributes(f, properties);
  int32_t lines = 0;
  good =
      good && exr_write_header(f) == EXR_ERR_SUCCESS && exr_get_scanlines_per_chunk(f, part, &lines) == EXR_ERR_SUCCESS;

  LXImageRows rows(image, kind);
  const size_t rowBytes = image->width() * kind.bytes();
  std::vector<uint8_t> chunkRows(rowBytes * lines);
  exr_encode_pipeline_t p = EXR_ENCODE_PIPELINE_INITIALIZER;
  decltype(p.compress_fn) ofLibrary = nullptr;
  for (int32_t y = 0; good && y < height; y += lines) {
    for (int32_t i = 0; i < std::min(lines, height - y); i++) {
      const uint8_t* row = rows.next();
      if (!row) {
        exr_encoding_destroy(f, &p);
        return havePixels = false;
      }
      std::memcpy(&chunkRows[i * rowBytes], row, rowBytes);
    }
    exr_chunk_info_t chunk;
    good = exr_write_scanline_chunk_info(f, part, frame.window.min.y + y, &chunk) == EXR_ERR_SUCCESS &&
           (y ? exr_encoding_update(f, part, &chunk, &p) : exr_encoding_initialize(f, part, &chunk, &p)) ==
               EXR_ERR_SUCCESS;
    if (!good) break;
    LXPlaceEXRChannels(p, picture, kind, chunkRows.data(), rowBytes);
    if (!y) {
      good = exr_encoding_choose_default_routines(f, part, &p) == EXR_ERR_SUCCESS;
      ofLibrary = std::exchange(p.compress_fn, compress);
      p.encoding_user_data = &ofLibrary;
    }
    good = good && exr_encoding_run(f, part, &p) == EXR_ERR_SUCCESS;
  }
  exr_encoding_destroy(f, &p);
  return good;
}

}  // namespace

Ref<BWData> LXWriteEXR(const LXImageDestination& d, Ref<BWError>* error) {
  const auto image = linear(d.image);
  if (!image) return LXImageFail(error, kLXImageErrorNoPixels, "The picture's pixels can't be had.");
  LXPixelKind kind = LXPixelKindOf(image);
  if (!kind.isFloat()) kind.sample = kind.sample == LXSample::Integer8 ? LXSample::Float16 : LXSample::Float32;
  if (kind.alpha != LXAlpha::None) kind.alpha = LXAlpha::Premultiplied;
  LXEXRContext f;
  bool havePixels = true;
  std::vector<uint8_t> bytes;
  int32_t chunks = 0;
  if (f.openToWrite() && encode(f, image, kind, *d.properties, havePixels) &&
      exr_get_chunk_count(f, 0, &chunks) == EXR_ERR_SUCCESS)
    bytes = f.close();
  if (!havePixels) return LXImageFail(error, kLXImageErrorNoPixels, "The picture's pixels can't be had.");
  if (bytes.empty()) return LXImageFail(error, kLXImageErrorUnsupported, "The OpenEXR file could not be made.");
  if (const auto record = as<LXFileRecord>((*d.properties)[kLXImagePropertyFileRecord])) {
    const auto header = LXEXRHeaderWithKept(bytes, record->scene);
    // The library ends a header at a damaged value without a word, and would look for the pixels there.
    int32_t count = 0;
    if (LXEXRContext f; f.openToRead(header) && exr_get_attribute_count(f, 0, &count) == EXR_ERR_SUCCESS &&
                        static_cast<size_t>(count) == LXCountEXRAttributes(header))
      LXReplaceEXRHeader(bytes, header, static_cast<size_t>(chunks));
  }
  return LXDataWithVector(std::move(bytes));
}
