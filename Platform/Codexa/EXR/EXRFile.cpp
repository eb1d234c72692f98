/*
 * Reads and writes OpenEXR pictures in memory. Opening a file takes only its header, from which
 * the reader settles the size, pixel kind, colour space and whether the plain library or the
 * module will decode. The pixels are read when an image is asked for: first the stored window,
 * then, if it differs, a copy into the frame that is shown. Writing brings the picture into a
 * linear space, compresses it in bands of rows and closes the file, then puts back what was kept
 * of an earlier header, if the result can still be read.
 */
#include <OpenEXR/openexr.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string_view>
#include <utility>

#include "Codexa/DecodedPixels.h"
#include "Codexa/EXR/EXRAttributes.h"
#include "Codexa/EXR/EXRChannels.h"
#include "Codexa/EXR/EXRHeader.h"
#include "Codexa/FileFormat.h"
#include "Codexa/FileInfo.h"
#include "Codexa/ImageRows.h"
#include "Codexa/Metadata/FileRecord.h"
#include "Codexa/ModuleAccess.h"
#include "Codexa/Primaries.h"
#include "Lattix/BitmapContext.h"

namespace {

// Values are linear light; the primaries may differ.
constexpr struct {
  const char* name;
  exr_attr_chromaticities_t primaries;
} kSpaces[] = {
    {kLXColorSpaceExtendedLinearSRGB, {0.64f, 0.33f, 0.30f, 0.60f, 0.15f, 0.06f, 0.3127f, 0.3290f}},
    {kLXColorSpaceExtendedLinearDisplayP3, {0.68f, 0.32f, 0.265f, 0.69f, 0.15f, 0.06f, 0.3127f, 0.3290f}},
    {kLXColorSpaceExtendedLinearITUR_2020, {0.708f, 0.292f, 0.17f, 0.797f, 0.131f, 0.046f, 0.3127f, 0.3290f}},
};

// Errors are seen in the results of the calls; the library's default handler would print them as
// well.
void ignore(exr_const_context_t, int, const char*) {}

// Owns the library's context over borrowed input or its own output. Before it is opened it
// converts to a null context, which Frame uses to tell that there is no earlier file. It must stay
// in place while open, since the callbacks hold its address.
class File {
 public:
  File() = default;
  ~File() {
    if (context_) exr_finish(&context_);
  }
  File(const File&) = delete;
  File& operator=(const File&) = delete;
  operator exr_context_t() const { return context_; }

  bool openToRead(std::span<const uint8_t> bytes) {
    // The headers are checked before the library gets to parse them.
    if (!LXEXRHeadersAreShort(bytes)) return false;
    input_ = bytes;
    exr_context_initializer_t setup = EXR_DEFAULT_CONTEXT_INITIALIZER;
    setup.user_data = this;
    setup.error_handler_fn = &ignore;
    setup.size_fn = [](exr_const_context_t, void* self) {
      return static_cast<int64_t>(static_cast<File*>(self)->input_.size());
    };
    setup.read_fn = [](exr_const_context_t, void* self, void* to, uint64_t count, uint64_t at,
                       exr_stream_error_func_ptr_t) {
      const auto from = static_cast<File*>(self)->input_;
      // Reads that start at or behind the end give 0 bytes, and reads across it give what is left:
      // 64 bytes at 1000 of 1024 give 24.
      const uint64_t there = at < from.size() ? std::min<uint64_t>(count, from.size() - at) : 0;
      if (there) std::memcpy(to, from.data() + at, there);
      return static_cast<int64_t>(there);
    };
    return exr_start_read(&context_, "image", &setup) == EXR_ERR_SUCCESS;
  }

  bool openToWrite() {
    exr_context_initializer_t setup = EXR_DEFAULT_CONTEXT_INITIALIZER;
    setup.user_data = this;
    setup.error_handler_fn = &ignore;
    setup.write_fn = [](exr_const_context_t, void* self, const void* from, uint64_t count, uint64_t at,
                        exr_stream_error_func_ptr_t) {
      auto& out = static_cast<File*>(self)->output_;
      // Writes don't come strictly in order, as the table of chunks is filled in late. A write
      // inside the buffer replaces bytes and leaves its size alone.
      if (out.size() < at + count) out.resize(at + count);
      std::memcpy(out.data() + at, from, count);
      return static_cast<int64_t>(count);
    };
    return exr_start_write(&context_, "image", EXR_WRITE_FILE_DIRECTLY, &setup) == EXR_ERR_SUCCESS;
  }
  // The file is whole once it is closed.
  std::vector<uint8_t> close() {
    const bool good = exr_finish(&context_) == EXR_ERR_SUCCESS;
    // Leaves the destructor nothing to finish a second time.
    context_ = nullptr;
    return good ? std::move(output_) : std::vector<uint8_t>();
  }

 private:
  exr_context_t context_ = nullptr;
  std::span<const uint8_t> input_;
  std::vector<uint8_t> output_;
};

// Both pipelines describe their channels alike.
template <class Pipeline>
void placeChannels(Pipeline& p, const LXEXRPicture& picture, const LXPixelKind& kind, uint8_t* pixels,
                   size_t rowBytes) {
  for (int i = 0; i < p.channel_count; i++) {
    auto& c = p.channels[i];
    // The component decides the offset in the pixel: with half floats, blue is component 2 and
    // starts at byte 4. A channel that isn't used gets a null pointer, which makes the library
    // pass it over.
    const int place = picture.placeOf(c.channel_name);
    const bool taken =
        place >= 0 && place < static_cast<int>(kind.components()) && c.x_samples == 1 && c.y_samples == 1;
    uint8_t* at = taken ? pixels + place * kind.sampleBytes() : nullptr;
    // Picks the pointer by the member that this pipeline has, so one body serves decoding and
    // encoding.
    if constexpr (requires { c.decode_to_ptr; })
      c.decode_to_ptr = at;
    else
      c.encode_from_ptr = at;
    // The strides lead from a sample to the same component of the next pixel and the next row,
    // because components are interleaved here and separate in the file.
    c.user_pixel_stride = static_cast<int32_t>(kind.bytes());
    c.user_line_stride = static_cast<int32_t>(rowBytes);
    c.user_bytes_per_element = static_cast<int16_t>(kind.sampleBytes());
    // This is the type in memory; the library converts between it and the channel's type in the
    // file.
    c.user_data_type = kind.sample == LXSample::Float32 ? EXR_PIXEL_FLOAT : EXR_PIXEL_HALF;
  }
}

// Libraries take an empty chunk, and one that isn't compressed, at their word, and show what lies behind it in memory.
bool isWhole(const exr_chunk_info_t& c) {
  return c.compression == EXR_COMPRESSION_NONE ? c.packed_size == c.unpacked_size : c.packed_size > 0;
}

// Windows have their corners as pixels that belong to them.
struct Window {
  int64_t left = 0, top = 0;
  size_t width = 0, height = 0;

  Window() = default;
  // Corners at 0 and 1919 make a width of 1920. The difference is taken in 64 bits because corners
  // at the two ends of the 32-bit range are too far apart for 32.
  explicit Window(const exr_attr_box2i_t& b)
      : left(b.min.x),
        top(b.min.y),
        width(static_cast<size_t>(int64_t{b.max.x} - b.min.x + 1)),
        height(static_cast<size_t>(int64_t{b.max.y} - b.min.y + 1)) {}
  // The first column behind the window, not its last one; bottom() likewise.
  int64_t right() const { return left + static_cast<int64_t>(width); }
  int64_t bottom() const { return top + static_cast<int64_t>(height); }
  bool operator==(const Window&) const = default;
  bool covers(const Window& w) const {
    return left <= w.left && top <= w.top && right() >= w.right() && bottom() >= w.bottom();
  }
};

// What lies in the frame. The rest of it stays clear.
void copyInto(const LXDecodedPixels& frame, const Window& shown, const LXDecodedPixels& pixels, const Window& stored) {
  // Only the overlap is copied. If columns 0 to 99 are shown and 10 to 119 stored, left is 10 and
  // right 100, so 90 pixels go from stored column 0 to frame column 10. Windows that don't meet
  // have left >= right, and the loop doesn't start.
  const int64_t left = std::max(shown.left, stored.left), right = std::min(shown.right(), stored.right());
  const size_t bytes = frame.kind().bytes();
  for (int64_t y = std::max(shown.top, stored.top); left < right && y < std::min(shown.bottom(), stored.bottom()); y++)
    std::memcpy(frame.row(static_cast<size_t>(y - shown.top)) + static_cast<size_t>(left - shown.left) * bytes,
                pixels.row(static_cast<size_t>(y - stored.top)) + static_cast<size_t>(left - stored.left) * bytes,
                static_cast<size_t>(right - left) * bytes);
}

// A file is made of bands of rows or of tiles; of these only the largest level is read. Without a place for the pixels,
// this only tells whether the chunks hold what they should.
bool decode(const File& f, const Window& window, const LXPixelKind& kind, const LXEXRPicture& picture, bool tiled,
            const LXDecodedPixels* pixels) {
  // A band is as wide as the window, so only tiles replace this width. Steps below 1 are refused,
  // since the loops at the end would not advance.
  int32_t across = static_cast<int32_t>(window.width), down = 0;
  if ((tiled ? exr_get_tile_sizes(f, 0, 0, 0, &across, &down) : exr_get_scanlines_per_chunk(f, 0, &down)) !=
          EXR_ERR_SUCCESS ||
      across < 1 || down < 1)
    return false;
  exr_decode_pipeline_t p = EXR_DECODE_PIPELINE_INITIALIZER;
  const auto read = [&](size_t x, size_t y) {
    exr_chunk_info_t chunk;
    // x and y count from the window's corner. Tiles are asked for by index, so x = 128 with tiles
    // 64 wide is column 2, while bands are asked for by the row's number in the file, which
    // includes the window's top. A chunk that reaches beyond the window is refused, as it would be
    // written outside the pixels.
    if ((tiled ? exr_read_tile_chunk_info(f, 0, static_cast<int>(x / across), static_cast<int>(y / down), 0, 0, &chunk)
               : exr_read_scanline_chunk_info(f, 0, static_cast<int>(window.top) + static_cast<int>(y), &chunk)) !=
            EXR_ERR_SUCCESS ||
        !isWhole(chunk) || x + static_cast<uint32_t>(chunk.width) > window.width ||
        y + static_cast<uint32_t>(chunk.height) > window.height)
      return false;
    // The more complicated kinds of compression give all pixels or an error.
    if (!pixels && chunk.compression > EXR_COMPRESSION_ZIP) return true;
    // The first chunk sets the pipeline up and later ones reuse it.
    if ((x || y ? exr_decoding_update(f, 0, &chunk, &p) : exr_decoding_initialize(f, 0, &chunk, &p)) != EXR_ERR_SUCCESS)
      return false;
    // The pointers belong to this chunk and must be set before the routines are chosen, since the
    // choice depends on the layout in memory.
    if (pixels) placeChannels(p, picture, kind, pixels->row(y) + x * kind.bytes(), pixels->rowBytes());
    if (exr_decoding_choose_default_routines(f, 0, &p) != EXR_ERR_SUCCESS) return false;
    // Without pixels the chunk is still read and decompressed, which shows whether its data is
    // complete, but nothing is unpacked.
    if (!pixels) p.unpack_and_convert_fn = nullptr;
    return exr_decoding_run(f, 0, &p) == EXR_ERR_SUCCESS;
  };
  bool good = true;
  for (size_t y = 0; good && y < window.height; y += down)
    for (size_t x = 0; good && x < window.width; x += across) good = read(x, y);
  // Also runs after a failure, since the pipeline may have buffers by then.
  exr_decoding_destroy(f, &p);
  return good;
}

// open() must succeed before the other methods are used, since they rely on what it found. No
// context is kept between calls; properties() and image() open the bytes again.
class Reader : public LXFileReader {
 public:
  explicit Reader(const Ref<BWData>& file) : file_(file) {}

  bool open(Ref<BWError>* error) {
    File f;
    exr_attr_box2i_t stored, shown;
    const exr_attr_chlist_t* channels = nullptr;
    exr_storage_t storage;
    if (!f.openToRead(*file_) || exr_get_data_window(f, 0, &stored) != EXR_ERR_SUCCESS ||
        exr_get_display_window(f, 0, &shown) != EXR_ERR_SUCCESS ||
        exr_get_channels(f, 0, &channels) != EXR_ERR_SUCCESS || exr_get_storage(f, 0, &storage) != EXR_ERR_SUCCESS)
      return LXImageFail(error, kLXImageErrorDamaged, "The OpenEXR file is damaged."), false;
    // The picture has the size of the frame that is shown, which may be smaller or larger than
    // what is stored.
    stored_ = Window(stored), shown_ = Window(shown);
    info_.width = shown_.width;
    info_.height = shown_.height;
    std::vector<std::string_view> names;
    // The names keep the file's order, because names[i] is matched with entries[i] below;
    // LXChooseEXRChannels() sorts a copy. They point into the header of f and are valid only while
    // it is open.
    for (int i = 0; i < channels->num_channels; i++) names.push_back(channels->entries[i].name.str);
    tiled_ = storage == EXR_STORAGE_TILED;
    const auto chosen = LXChooseEXRChannels(names);
    if (storage == EXR_STORAGE_DEEP_TILED || !chosen)
      return LXImageFail(error, kLXImageErrorUnsupported, "Pictures like that of the OpenEXR file can't be read."),
             false;
    picture_ = *chosen;
    // Only channels of the picture can make it full, that is, 32 bits deep. The other three look
    // at all channels, because one beside the picture is enough to need another decoder.
    bool full = false, mixed = false, subsampled = false, chroma = false;
    for (int i = 0; i < channels->num_channels; i++) {
      const auto& channel = channels->entries[i];
      chroma |= names[i] == "RY" || names[i] == "BY";
      subsampled |= channel.x_sampling != 1 || channel.y_sampling != 1;
      // A half picture may have depths beside it.
      full |= channel.pixel_type != EXR_PIXEL_HALF && picture_.placeOf(names[i]) >= 0;
      mixed |= channel.pixel_type != channels->entries[0].pixel_type;
    }
    exr_compression_t compression;
    if (exr_get_compression(f, 0, &compression) != EXR_ERR_SUCCESS)
      return LXImageFail(error, kLXImageErrorUnsupported, "This compression of OpenEXR files can't be read."), false;
    // The order matters: deep files go to their own decoder whatever their channels are. Luma with
    // chroma becomes RGB in half floats, so gray and full are reset here, before the pixel kind is
    // made from them. If no case applies, ofModule_ stays null and decode() fills the pixels
    // itself.
    if (storage == EXR_STORAGE_DEEP_SCANLINE)
      ofModule_ = &codexa::EXRModule::decodeDeep;
    else if (chroma && picture_.channels[0] == "Y")
      ofModule_ = &codexa::EXRModule::decodeLumaAndChroma, picture_.gray = full = false;
    else if (subsampled || mixed || compression >= EXR_COMPRESSION_B44)  // B44A and DWA too
      // The plain library mixes such channels up, and unpacks blocks that were stored as they are.
      ofModule_ = &codexa::EXRModule::decodeChannels;
    shrinksBlanks_ = compression == EXR_COMPRESSION_DWAA || compression == EXR_COMPRESSION_DWAB;
    if (ofModule_ && tiled_ && hasHugeTiles(f))
      return LXImageFail(error, kLXImageErrorDamaged, "The OpenEXR file is too short for its size."), false;
    info_.depth = full ? 32 : 16;
    // Alpha is also needed when the stored window leaves part of the frame empty, even if the file
    // has no alpha channel, because that part is transparent.
    info_.kind = {full ? LXSample::Float32 : LXSample::Float16, picture_.gray,
                  picture_.alpha || !stored_.covers(shown_) ? LXAlpha::Premultiplied : LXAlpha::None};
    info_.colorSpace = spaceOf(f);
    info_.scene = LXEXRHeaderToKeep(*file_);
    const auto [across, down] = LXResolutionOfEXR(f);
    info_.dotsPerInchX = across, info_.dotsPerInchY = down;
    return true;
  }

  Ref<BWDictionary> properties(size_t) const override {
    const auto properties = LXPropertiesOf(info_);
    // If the file can't be opened again, the properties known from open() are still returned.
    if (File f; f.openToRead(*file_)) LXAddEXRProperties(f, *properties);
    return properties;
  }

  std::optional<LXPictureForm> form(size_t) const override { return LXFormOf(info_); }

  Ref<LXImage> image(size_t, size_t, Ref<BWError>* error) const override {
    File f;
    // A short file can claim an enormous size, so both windows are weighed against its length
    // before memory is reserved. The frame is weighed as one that may be blank, because what lies
    // outside the stored window takes no bytes in the file.
    if (!mayBe(stored_, shrinksBlanks_) || !mayBe(shown_, true))
      return LXImageFail(error, kLXImageErrorDamaged, "The OpenEXR file is too short for its size.");
    const LXDecodedPixels pixels(stored_.width, stored_.height, info_.kind);
    const codexa::EXRModule* module = ofModule_ ? LXGetEXRModule(error) : nullptr;
    if (!pixels) return LXImageFail(error, kLXImageErrorNoMemory, "There is no memory for the picture.");
    if (ofModule_ && !module) return nullptr;
    // With null this only checks the chunks, which is done ahead of the module; with pixels it
    // fills them as well.
    const auto read = [&](const LXDecodedPixels* to) {
      return f.openToRead(*file_) && decode(f, stored_, info_.kind, picture_, tiled_, to);
    };
    // The module's library would fill short chunks up with what its memory held before.
    if (module ? !read(nullptr) || !(module->*ofModule_)(*file_, {stored_.width, stored_.height, 16, info_.kind},
                                                         picture_.channels, pixels.row(0), pixels.rowBytes())
               : !read(&pixels))
      return LXImageFail(error, kLXImageErrorDamaged, "The OpenEXR file is damaged.");
    // Asks the picture and not the pixel kind: a file without alpha may have got a kind with alpha
    // for the sake of its frame, and its stored pixels must then be opaque.
    if (!picture_.alpha) pixels.makeOpaque();
    // Depths and other data keep their infinities and NaNs.
    if (picture_.light) pixels.makeFinite();
    // Without a difference between the windows the pixels serve as they are, with no second
    // buffer.
    if (stored_ == shown_) return pixels.image(info_.colorSpace);
    const LXDecodedPixels frame(shown_.width, shown_.height, info_.kind);
    if (!frame) return LXImageFail(error, kLXImageErrorNoMemory, "There is no memory for the picture.");
    copyInto(frame, shown_, pixels, stored_);
    return frame.image(info_.colorSpace);
  }

 private:
  bool mayBe(const Window& w, bool shrinksBlanks) const {
    // Computed as doubles, since two sides of up to 2^32 would overflow 64 bits. The two amounts
    // are those for one component and for whole pixels: 2 and 8 bytes a pixel for RGBA in half
    // floats.
    const double count = static_cast<double>(w.width) * static_cast<double>(w.height);
    return codexa::mayHold(*file_, count * static_cast<double>(info_.kind.sampleBytes()),
                           count * static_cast<double>(info_.kind.bytes()), shrinksBlanks);
  }

  // The module takes the memory for whole tiles, however small the picture is.
  bool hasHugeTiles(const File& f) const {
    constexpr size_t kMostPixelsPerByte = 4096;
    uint32_t across = 0, down = 0;
    exr_get_tile_descriptor(f, 0, &across, &down, nullptr, nullptr);
    // A tile of 65536 × 65536 pixels needs a file of at least 2^32 / 4096 = 1048576 bytes. The
    // product is taken as size_t because it may not fit 32 bits.
    return size_t{across} * down / kMostPixelsPerByte > file_->length();
  }

  Ref<LXColorSpace> spaceOf(const File& f) const {
    if (info_.kind.gray) return LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearGray);
    exr_attr_chromaticities_t told;
    // The first entry must stay sRGB: it stands for files that tell no primaries and is the space
    // that linear() converts to.
    if (exr_attr_get_chromaticities(f, 0, "chromaticities", &told) != EXR_ERR_SUCCESS) told = kSpaces[0].primaries;
    const auto primaries = [](const exr_attr_chromaticities_t& c) {
      return LXPrimaries{{c.red_x, c.red_y}, {c.green_x, c.green_y}, {c.blue_x, c.blue_y}, {c.white_x, c.white_y}};
    };
    // A named space is preferred to one made from the numbers, since primariesOf() recognises
    // spaces by name when the picture is written again.
    for (auto& space : kSpaces)
      if (LXPrimariesAreAlike(primaries(told), primaries(space.primaries)))
        return LXColorSpaceCreateWithName(space.name);
    // These numbers say that the channels are X, Y and Z as a display is to show them, not that its white is theirs.
    constexpr LXPrimaries kXYZ{{1, 0}, {0, 1}, {0, 0}, {1.0 / 3, 1.0 / 3}};
    const auto own = LXColorSpaceCreateExtendedLinearized(
        LXPrimariesAreAlike(primaries(told), kXYZ)
            ? LXColorSpaceCreateCalibratedRGB(
                  {LXChromaticityToXYZ(kLXPrimariesOfSRGB.white), {}, {1, 1, 1}, LXMatrix3Identity})
            : LXColorSpaceWithPrimaries(primaries(told), 1));
    // Primaries that don't make a usable space fall back to linear sRGB.
    return own ? own : LXColorSpaceCreateWithName(kSpaces[0].name);
  }

  Ref<BWData> file_;
  LXFileInfo info_;
  LXEXRPicture picture_;
  Window stored_, shown_;  // programs store less than the frame, or some pixels around it
  bool tiled_ = false, shrinksBlanks_ = false;
  decltype(&codexa::EXRModule::decodeChannels) ofModule_ = nullptr;  // none for the files that are read here
};

const exr_attr_chromaticities_t* primariesOf(const Ref<LXImage>& image) {
  const auto name = LXColorSpaceGetName(image->colorSpace());
  // Compares names only, so a space with the same primaries but no such name gives null and is
  // converted by linear().
  const auto* found = std::find_if(std::begin(kSpaces), std::end(kSpaces), [&](auto& s) { return s.name == name; });
  return found == std::end(kSpaces) ? nullptr : &found->primaries;
}

// Pictures in other spaces are converted.
Ref<LXImage> linear(const Ref<LXImage>& image) {
  if (primariesOf(image) || LXColorSpaceGetName(image->colorSpace()) == kLXColorSpaceExtendedLinearGray) return image;
  // Extended linear sRGB in half floats keeps colours outside sRGB as components below 0 or above
  // 1. Gray pictures in other spaces come out as RGB too.
  const LXPixelKind half{LXSample::Float16, false, LXAlpha::Premultiplied};
  const auto context = LXBitmapContextCreate(
      nullptr,
      LXImageDescriptionOf(half, image->width(), image->height(), LXColorSpaceCreateWithName(kSpaces[0].name)));
  const LXRect all{0, 0, static_cast<double>(image->width()), static_cast<double>(image->height())};
  return context && LXContextDrawImage(context, all, image) ? LXBitmapContextCreateImage(context) : nullptr;
}

// The frame that the picture fills, and how that is seen.
struct Frame {
  exr_attr_box2i_t window{};
  exr_attr_v2f_t center{};
  float width = 1, pixelAspect = 1;

  Frame(const LXImage& image, const File& before) {
    // The corners are inclusive, so a width of 100 ends at 99.
    window.max.x = static_cast<int32_t>(image.width()) - 1;
    window.max.y = static_cast<int32_t>(image.height()) - 1;
    exr_attr_box2i_t old;
    if (!before) return;
    // The pixels' shape is kept even if the size has changed. The old window and the view of the
    // camera are taken over only for the same size, as they would not fit a cropped or scaled
    // picture.
    exr_get_pixel_aspect_ratio(before, 0, &pixelAspect);
    if (exr_get_display_window(before, 0, &old) != EXR_ERR_SUCCESS || Window(old).width != image.width() ||
        Window(old).height != image.height())
      return;
    window = old;
    exr_get_screen_window_center(before, 0, &center);
    exr_get_screen_window_width(before, 0, &width);
  }
};

// Readers take a chunk of as many bytes as its pixels have for the pixels themselves. The library stores those for
// chunks that compression makes larger, but not for those that keep their size.
exr_result_t compress(exr_encode_pipeline_t* p) {
  // The user data points to the library's own function, which encode() put aside; it does the
  // actual compression.
  const auto result = (*static_cast<decltype(p->compress_fn)*>(p->encoding_user_data))(p);
  if (result == EXR_ERR_SUCCESS && p->compressed_bytes == p->packed_bytes)
    std::memcpy(p->compressed_buffer, p->packed_buffer, p->packed_bytes);
  return result;
}

// Returns false for any failure and clears havePixels only if the image gave no row, so that the
// caller can tell the two apart.
bool encode(const File& f, const Ref<LXImage>& image, const LXPixelKind& kind, const BWDictionary& properties,
            bool& havePixels) {
  const auto height = static_cast<int32_t>(image->height());
  const auto record = as<LXFileRecord>(properties[kLXImagePropertyFileRecord]);
  File before;
  if (record && !record->scene.empty()) before.openToRead(record->scene);
  const Frame frame(*image, before);
  const exr_pixel_type_t type = kind.sample == LXSample::Float32 ? EXR_PIXEL_FLOAT : EXR_PIXEL_HALF;
  int part;
  // The frame is given as both data and display window, because all pixels of the image are
  // stored.
  bool good =
      exr_add_part(f, "", EXR_STORAGE_SCANLINE, &part) == EXR_ERR_SUCCESS &&
      exr_initialize_required_attr(f, part, &frame.window, &frame.window, frame.pixelAspect, &frame.center, frame.width,
                                   EXR_LINEORDER_INCREASING_Y, EXR_COMPRESSION_ZIP) == EXR_ERR_SUCCESS;
  // More effort saves little of a photograph's file and takes several times as long.
  good = good && exr_set_zip_compression_level(f, part, 1) == EXR_ERR_SUCCESS;
  const bool alpha = kind.alpha != LXAlpha::None;
  // Lists the channels in the order of a pixel's components, while the loop below adds them by
  // alphabet, which is their order in OpenEXR files.
  const LXEXRPicture picture = kind.gray ? LXEXRPicture{{"Y", "A"}, true} : LXEXRPicture{{"R", "G", "B", "A"}};
  for (const char* channel : kind.gray ? std::initializer_list<const char*>{"A", "Y"}
                                       : std::initializer_list<const char*>{"A", "B", "G", "R"})
    if (*channel != 'A' || alpha)
      good = good && exr_add_channel(f, part, channel, type, EXR_PERCEPTUALLY_LOGARITHMIC, 1, 1) == EXR_ERR_SUCCESS;
  // The image must have passed through linear(), or primariesOf() could be null for colours. The
  // attributes come after the required ones, whose aspect ratio they read, and before the header
  // is written, which ends the time for changes.
  good = good &&
         (kind.gray || exr_attr_set_chromaticities(f, part, "chromaticities", primariesOf(image)) == EXR_ERR_SUCCESS) &&
         LXWriteEXRAttributes(f, properties);
  int32_t lines = 0;
  good =
      good && exr_write_header(f) == EXR_ERR_SUCCESS && exr_get_scanlines_per_chunk(f, part, &lines) == EXR_ERR_SUCCESS;

  LXImageRows rows(image, kind);
  const size_t rowBytes = image->width() * kind.bytes();
  // Holds the rows of one chunk and is reused. With 16 lines to a chunk, 100 rows make seven
  // chunks, the last with 4 rows.
  std::vector<uint8_t> chunkRows(rowBytes * lines);
  exr_encode_pipeline_t p = EXR_ENCODE_PIPELINE_INITIALIZER;
  decltype(p.compress_fn) ofLibrary = nullptr;
  for (int32_t y = 0; good && y < height; y += lines) {
    for (int32_t i = 0; i < std::min(lines, height - y); i++) {
      const uint8_t* row = rows.next();
      if (!row) {
        // This return skips the common end, so the pipeline is released here.
        exr_encoding_destroy(f, &p);
        return havePixels = false;
      }
      std::memcpy(&chunkRows[i * rowBytes], row, rowBytes);
    }
    exr_chunk_info_t chunk;
    // Rows are numbered from the top of the window, which need not be 0 if the frame came from an
    // earlier file.
    good = exr_write_scanline_chunk_info(f, part, frame.window.min.y + y, &chunk) == EXR_ERR_SUCCESS &&
           (y ? exr_encoding_update(f, part, &chunk, &p) : exr_encoding_initialize(f, part, &chunk, &p)) ==
               EXR_ERR_SUCCESS;
    if (!good) break;
    placeChannels(p, picture, kind, chunkRows.data(), rowBytes);
    // The routines are chosen once. compress() is put in afterwards, since the choice sets
    // compress_fn, and ofLibrary must live as long as the pipeline that points to it.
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

// Eight bytes are the least for the mark and the version field behind it.
bool LXIsEXR(std::span<const uint8_t> f) { return f.size() >= 8 && !std::memcmp(f.data(), "\x76\x2f\x31\x01", 4); }

std::unique_ptr<LXFileReader> LXOpenEXR(const Ref<BWData>& file, Ref<BWError>* error) {
  auto reader = std::make_unique<Reader>(file);
  return reader->open(error) ? std::move(reader) : nullptr;
}

Ref<BWData> LXWriteEXR(const LXImageDestination& d, Ref<BWError>* error) {
  const auto image = linear(d.image);
  if (!image) return LXImageFail(error, kLXImageErrorNoPixels, "The picture's pixels can't be had.");
  LXPixelKind kind = LXPixelKindOf(image);
  // Half floats have 11 significant bits, enough for 8-bit components but not for 16-bit ones,
  // which become 32-bit floats.
  if (!kind.isFloat()) kind.sample = kind.sample == LXSample::Integer8 ? LXSample::Float16 : LXSample::Float32;
  // Colours in OpenEXR files are premultiplied by convention.
  if (kind.alpha != LXAlpha::None) kind.alpha = LXAlpha::Premultiplied;
  File f;
  bool havePixels = true;
  std::vector<uint8_t> bytes;
  int32_t chunks = 0;
  // The chunks are counted before close(), which ends the context; the count is needed to replace
  // the header later.
  if (f.openToWrite() && encode(f, image, kind, *d.properties, havePixels) &&
      exr_get_chunk_count(f, 0, &chunks) == EXR_ERR_SUCCESS)
    bytes = f.close();
  // Tested first, because lost pixels leave the bytes empty as well.
  if (!havePixels) return LXImageFail(error, kLXImageErrorNoPixels, "The picture's pixels can't be had.");
  if (bytes.empty()) return LXImageFail(error, kLXImageErrorUnsupported, "The OpenEXR file could not be made.");
  if (const auto record = as<LXFileRecord>((*d.properties)[kLXImagePropertyFileRecord])) {
    const auto header = LXEXRHeaderWithKept(bytes, record->scene);
    // The library ends a header at a damaged value without a word, and would look for the pixels there.
    int32_t count = 0;
    // The merged header is used only if the library can open it and finds as many attributes as
    // LXCountEXRAttributes() does. Otherwise the file stays as it was first written, without the
    // kept attributes.
    if (File f; f.openToRead(header) && exr_get_attribute_count(f, 0, &count) == EXR_ERR_SUCCESS &&
                static_cast<size_t>(count) == LXCountEXRAttributes(header))
      LXReplaceEXRHeader(bytes, header, static_cast<size_t>(chunks));
  }
  return LXDataWithVector(std::move(bytes));
}
