/*
 * Turns an image into the bytes of a scanline OpenEXR file with one part and ZIP compression.
 * LXWriteEXR brings the pixels into a colour space that the header can describe and settles on
 * half or float samples; encode then writes the header and, after it, the chunks from the top row
 * down. Both work on one LXEXRContext, whose bytes are taken only once every step has succeeded.
 * At the end, the finished header may be exchanged for one built from those bytes and the scene in
 * the image's file record.
 */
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

// Converts images to linear sRGB, unless their colour space can be written.
Ref<LXImage> linear(const Ref<LXImage>& image) {
  // Linear gray passes as it is, since writeHeader needs no chromaticities for gray pixels.
  if (LXChromaticitiesForEXR(image) || LXColorSpaceGetName(image->colorSpace()) == kLXColorSpaceExtendedLinearGray)
    return image;
  // Half floats keep values below 0 and above 1, which the extended colour space allows and
  // integers would clip.
  const LXPixelKind half{LXSample::Float16, false, LXAlpha::Premultiplied};
  const auto context =
      LXBitmapContextCreate(nullptr, LXImageDescriptionOf(half, image->width(), image->height(),
                                                          LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB)));
  const LXRect all{0, 0, static_cast<double>(image->width()), static_cast<double>(image->height())};
  // Null if there is no context or the drawing fails; LXWriteEXR reports both as missing pixels.
  return context && LXContextDrawImage(context, all, image) ? LXBitmapContextCreateImage(context) : nullptr;
}

constexpr int kPart = 0;
bool isGood(exr_result_t result) { return result == EXR_ERR_SUCCESS; }

// The display window and the screen window: those of the file that the image came from, if it still has that size.
struct Frame {
  exr_attr_box2i_t window{};
  exr_attr_v2f_t center{};
  float width = 1, pixelAspect = 1;

  // Starts with a window at (0, 0) and returns early, keeping the defaults, when there is nothing
  // usable to take over. The maximum is the last pixel, not the one after it: a width of 100 gives
  // max.x = 99.
  Frame(const LXImage& image, const Ref<LXFileRecord>& record) {
    window.max.x = static_cast<int32_t>(image.width()) - 1;
    window.max.y = static_cast<int32_t>(image.height()) - 1;
    LXEXRContext before;
    if (!record || record->scene.empty() || !before.openToRead(record->scene)) return;
    exr_attr_box2i_t old;
    // Read before the sizes are compared, so a resized image keeps its pixel aspect ratio but not
    // its old window.
    exr_get_pixel_aspect_ratio(before, kPart, &pixelAspect);
    if (!isGood(exr_get_display_window(before, kPart, &old)) || LXEXRWindow(old).width != image.width() ||
        LXEXRWindow(old).height != image.height())
      return;
    // The origin may differ from 0, so chunk lines have to be counted from window.min.y.
    window = old;
    exr_get_screen_window_center(before, kPart, &center);
    exr_get_screen_window_width(before, kPart, &width);
  }
};

// Defines the part, its channels and its attributes, and writes the header last, because it has to
// be complete by then. The same window serves as data window and display window.
bool writeHeader(const LXEXRContext& f, const Ref<LXImage>& image, const LXPixelKind& kind, const Frame& frame,
                 const Ref<BWDictionary>& properties) {
  int part;
  if (!isGood(exr_add_part(f, "", EXR_STORAGE_SCANLINE, &part)) ||
      !isGood(exr_initialize_required_attr(f, part, &frame.window, &frame.window, frame.pixelAspect, &frame.center,
                                           frame.width, EXR_LINEORDER_INCREASING_Y, EXR_COMPRESSION_ZIP)) ||
      // More effort saves little of a photograph's file and takes several times as long.
      !isGood(exr_set_zip_compression_level(f, part, 1)))
    return false;
  const exr_pixel_type_t type = kind.sample == LXSample::Float32 ? EXR_PIXEL_FLOAT : EXR_PIXEL_HALF;
  // The names are in alphabetical order, as EXR files store them. Gray without alpha gets only Y.
  for (const char* channel : kind.gray ? std::initializer_list<const char*>{"A", "Y"}
                                       : std::initializer_list<const char*>{"A", "B", "G", "R"})
    if ((*channel != 'A' || kind.alpha != LXAlpha::None) &&
        !isGood(exr_add_channel(f, part, channel, type, EXR_PERCEPTUALLY_LOGARITHMIC, 1, 1)))
      return false;
  if (!kind.gray && !isGood(exr_attr_set_chromaticities(f, part, "chromaticities", LXChromaticitiesForEXR(image))))
    return false;
  return LXWriteEXRAttributes(f, {properties, image->width(), image->height(), image->colorSpace()}) &&
         isGood(exr_write_header(f));
}

// Readers take a chunk for uncompressed if it has as many bytes as its pixels. The library stores the pixels themselves
// if compression makes a chunk larger, but not if its size stays the same.
exr_result_t compress(exr_encode_pipeline_t* p) {
  // The user data is the address of ChunkWriter's pointer to the library's function, hence the
  // cast and the extra dereference.
  const auto result = (*static_cast<decltype(p->compress_fn)*>(p->encoding_user_data))(p);
  if (result == EXR_ERR_SUCCESS && p->compressed_bytes == p->packed_bytes)
    std::memcpy(p->compressed_buffer, p->packed_buffer, p->packed_bytes);
  return result;
}

// Writes the rows of one chunk after the other.
class ChunkWriter {
 public:
  // Keeps a reference to the file, which the destructor uses too, so the context must outlive the
  // writer.
  ChunkWriter(const LXEXRContext& file, const LXPixelKind& kind, size_t rowBytes)
      : file_(file),
        kind_(kind),
        picture_(kind.gray ? LXEXRPicture{{"Y", "A"}, true} : LXEXRPicture{{"R", "G", "B", "A"}}),
        rowBytes_(rowBytes) {}
  ~ChunkWriter() { exr_encoding_destroy(file_, &pipeline_); }
  // A copy would destroy the same pipeline twice, and its user data would point into the other
  // object.
  ChunkWriter(const ChunkWriter&) = delete;
  ChunkWriter& operator=(const ChunkWriter&) = delete;

  // Encodes one chunk, whose first row is `line` in the data window's coordinates. The first call
  // sets up the pipeline and later calls reuse it.
  bool write(int32_t line, uint8_t* rows) {
    const bool isFirst = !ofLibrary_;
    exr_chunk_info_t chunk;
    if (!isGood(exr_write_scanline_chunk_info(file_, kPart, line, &chunk)) ||
        !isGood((isFirst ? exr_encoding_initialize : exr_encoding_update)(file_, kPart, &chunk, &pipeline_)))
      return false;
    LXPlaceEXRChannels(pipeline_, picture_, kind_, rows, rowBytes_);
    if (isFirst) {
      // The library picks its routines from the channels' layout, so they must be placed before.
      // This also sets compress_fn, so our own function can only be put in afterwards.
      if (!isGood(exr_encoding_choose_default_routines(file_, kPart, &pipeline_))) return false;
      ofLibrary_ = std::exchange(pipeline_.compress_fn, compress);
      pipeline_.encoding_user_data = &ofLibrary_;
    }
    return isGood(exr_encoding_run(file_, kPart, &pipeline_));
  }

 private:
  const LXEXRContext& file_;
  const LXPixelKind kind_;
  const LXEXRPicture picture_;
  const size_t rowBytes_;
  exr_encode_pipeline_t pipeline_ = EXR_ENCODE_PIPELINE_INITIALIZER;
  // Null until the first chunk has set up the pipeline, which is how write() recognises the first
  // call.
  decltype(pipeline_.compress_fn) ofLibrary_ = nullptr;
};

// Sets havePixels to false only if the image runs out of rows, so that the caller can tell this
// from a failure to write.
bool encode(const LXEXRContext& f, const Ref<LXImage>& image, const LXPixelKind& kind,
            const Ref<BWDictionary>& properties, bool& havePixels) {
  const Frame frame(*image, as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]));
  int32_t lines = 0;
  if (!writeHeader(f, image, kind, frame, properties) || !isGood(exr_get_scanlines_per_chunk(f, kPart, &lines)))
    return false;
  const auto height = static_cast<int32_t>(image->height());
  const size_t rowBytes = image->width() * kind.bytes();
  LXImageRows rows(image, kind);
  ChunkWriter chunks(f, kind, rowBytes);
  std::vector<uint8_t> chunk(rowBytes * lines);
  // With 40 rows and 16 lines per chunk, chunks start at y = 0, 16 and 32, and the last one fills
  // only 8 rows. If window.min.y is -20, they're written as lines -20, -4 and 12.
  for (int32_t y = 0; y < height; y += lines) {
    for (int32_t i = 0; i < std::min(lines, height - y); i++) {
      const uint8_t* row = rows.next();
      if (!row) return havePixels = false;
      std::memcpy(&chunk[i * rowBytes], row, rowBytes);
    }
    if (!chunks.write(frame.window.min.y + y, chunk.data())) return false;
  }
  return true;
}

}  // namespace

Ref<BWData> LXWriteEXR(const LXImageDestination& d, Ref<BWError>* error) {
  const auto image = linear(d.image);
  if (!image) return LXImageFail(error, kLXImageErrorNoPixels, "The picture's pixels can't be had.");
  LXPixelKind kind = LXPixelKindOf(image);
  // Half has steps of 1/2048 just below 1, fine enough for 8-bit values, but about 32 neighbouring
  // 16-bit values would fall together there. Wider integers therefore become 32-bit floats.
  if (!kind.isFloat()) kind.sample = kind.sample == LXSample::Integer8 ? LXSample::Float16 : LXSample::Float32;
  // OpenEXR's colours are by convention premultiplied.
  if (kind.alpha != LXAlpha::None) kind.alpha = LXAlpha::Premultiplied;
  LXEXRContext f;
  bool havePixels = true;
  std::vector<uint8_t> bytes;
  int32_t chunks = 0;
  // The chunks must be counted while the context is still open. If any step fails, `bytes` stays
  // empty.
  if (f.openToWrite() && encode(f, image, kind, d.properties, havePixels) &&
      isGood(exr_get_chunk_count(f, kPart, &chunks)))
    bytes = f.close();
  if (!havePixels) return LXImageFail(error, kLXImageErrorNoPixels, "The picture's pixels can't be had.");
  if (bytes.empty()) return LXImageFail(error, kLXImageErrorUnsupported, "The OpenEXR file could not be made.");
  if (const auto record = as<LXFileRecord>((*d.properties)[kLXImagePropertyFileRecord])) {
    const auto header = LXEXRHeaderWithKept(bytes, record->scene);
    // The library takes a damaged value for the end of the header, without an error, and would look for the pixels
    // there. A different number of attributes shows that.
    int32_t count = 0;
    // If the new header fails this test, the file keeps the one that encode wrote. The chunk count
    // matters because the offset table has one entry per chunk, counted from the file's start, and
    // a header of another length moves the chunks.
    if (LXEXRContext f; f.openToRead(header) && isGood(exr_get_attribute_count(f, kPart, &count)) &&
                        static_cast<size_t>(count) == LXCountEXRAttributes(header))
      LXReplaceEXRHeader(bytes, header, static_cast<size_t>(chunks));
  }
  return LXDataWithVector(std::move(bytes));
}
