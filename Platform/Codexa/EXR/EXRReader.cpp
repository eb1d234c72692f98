#include <OpenEXR/openexr.h>

#include <algorithm>
#include <cstring>
#include <string_view>

#include "Basework/Process/ExitGuard.h"
#include "Codexa/Budget.h"
#include "Codexa/DecodedPixels.h"
#include "Codexa/EXR/EXRAttributes.h"
#include "Codexa/EXR/EXRChannels.h"
#include "Codexa/EXR/EXRColors.h"
#include "Codexa/EXR/EXRContext.h"
#include "Codexa/EXR/EXRHeader.h"
#include "Codexa/EXR/EXRPipeline.h"
#include "Codexa/EXR/EXRWindow.h"
#include "Codexa/FileFormat.h"
#include "Codexa/FileInfo.h"
#include "Codexa/Metadata/ExifProperties.h"
#include "Codexa/ModuleAccess.h"
#include "Codexa/RowRanges.h"

namespace {

// Programs store views, layers and frames as parts of one file; each is a picture.
class Part {
 public:
  // Reads the header of a part. Returns false, with an error, if it can't be read.
  bool describe(const Ref<BWData>& file, size_t number, Ref<BWError>* error);
  const LXEXRContext& context() const { return context_; }
  const LXFileInfo& info() const { return info_; }
  Ref<LXImage> image(Ref<BWError>*);

 private:
  struct Chunk {
    size_t x, y;  // of its first pixel in the data window
    exr_chunk_info_t info;
  };
  bool describeChunks();
  bool decode(codexa::Rows, const LXDecodedPixels*) const;
  bool mayBe(const LXEXRWindow&, bool shrinksBlanks) const;
  bool hasHugeTiles() const;

  Ref<BWData> file_;
  LXEXRContext context_;
  int number_ = 0;
  LXFileInfo info_;
  LXEXRPicture picture_;
  // The data window and the display window. Programs store less than the frame, or some pixels around it.
  LXEXRWindow stored_, shown_;
  bool tiled_ = false, shrinksBlanks_ = false;
  std::vector<Chunk> chunks_;
  LXRowRanges ranges_;
  decltype(&codexa::EXRModule::decodeChannels) ofModule_ = nullptr;  // null if the part is decoded without the module
};

bool Part::describe(const Ref<BWData>& file, size_t number, Ref<BWError>* error) {
  file_ = file;
  number_ = static_cast<int>(number);
  const auto& f = context_;
  exr_attr_box2i_t stored, shown;
  const exr_attr_chlist_t* channels = nullptr;
  exr_storage_t storage;
  if (!context_.openToRead(*file) || exr_get_data_window(f, number_, &stored) != EXR_ERR_SUCCESS ||
      exr_get_display_window(f, number_, &shown) != EXR_ERR_SUCCESS ||
      exr_get_channels(f, number_, &channels) != EXR_ERR_SUCCESS ||
      exr_get_storage(f, number_, &storage) != EXR_ERR_SUCCESS)
    return LXImageFail(error, kLXImageErrorDamaged, "The OpenEXR file is damaged."), false;
  stored_ = LXEXRWindow(stored), shown_ = LXEXRWindow(shown);
  std::vector<std::string_view> names;
  for (int i = 0; i < channels->num_channels; i++) names.push_back(channels->entries[i].name.str);
  const auto chosen = LXChooseEXRChannels(names);
  const bool chroma = std::ranges::count(names, "RY") || std::ranges::count(names, "BY");
  if (chosen) picture_ = *chosen;
  const bool ofLuma = chroma && picture_.channels[0] == "Y";
  if (storage == EXR_STORAGE_DEEP_TILED || !chosen || (ofLuma && number))
    return LXImageFail(error, kLXImageErrorUnsupported, "Pictures like that of the OpenEXR file can't be read."), false;
  tiled_ = storage == EXR_STORAGE_TILED;
  bool full = false, mixed = false, subsampled = false;
  for (int i = 0; i < channels->num_channels; i++) {
    const auto& channel = channels->entries[i];
    subsampled |= channel.x_sampling != 1 || channel.y_sampling != 1;
    // Images in half floats may have depths with 32 bits beside them.
    full |= channel.pixel_type != EXR_PIXEL_HALF && picture_.placeOf(names[i]) >= 0;
    mixed |= channel.pixel_type != channels->entries[0].pixel_type;
  }
  exr_compression_t compression;
  if (exr_get_compression(f, number_, &compression) != EXR_ERR_SUCCESS)
    return LXImageFail(error, kLXImageErrorUnsupported, "This compression of OpenEXR files can't be read."), false;
  if (storage == EXR_STORAGE_DEEP_SCANLINE)
    ofModule_ = &codexa::EXRModule::decodeDeep;
  else if (ofLuma)
    ofModule_ = &codexa::EXRModule::decodeLumaAndChroma, picture_.gray = full = false;
  else if (subsampled || mixed || compression >= EXR_COMPRESSION_B44)  // B44, B44A, DWAA or DWAB
    // OpenEXR's C library mixes up channels of different types or sizes. With these compressions, it also tries to
    // decompress blocks that were stored uncompressed.
    ofModule_ = &codexa::EXRModule::decodeChannels;
  shrinksBlanks_ = compression == EXR_COMPRESSION_DWAA || compression == EXR_COMPRESSION_DWAB;
  if (ofModule_ && tiled_ && hasHugeTiles())
    return LXImageFail(error, kLXImageErrorDamaged, "The OpenEXR file is too short for its size."), false;
  info_.width = shown_.width;
  info_.height = shown_.height;
  info_.depth = full ? 32 : 16;
  info_.kind = {full ? LXSample::Float32 : LXSample::Float16, picture_.gray,
                picture_.alpha || !stored_.covers(shown_) ? LXAlpha::Premultiplied : LXAlpha::None};
  info_.colorSpace =
      picture_.gray ? LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearGray) : LXColorSpaceOfEXR(f, number_);
  const auto [across, down] = LXResolutionOfEXR(f, number_);
  info_.dotsPerInchX = across, info_.dotsPerInchY = down;
  return true;
}

// Whether a chunk has all its data. OpenEXR doesn't check that for empty and for uncompressed chunks, and would show
// the memory behind them.
bool isWhole(const exr_chunk_info_t& c) {
  return c.compression == EXR_COMPRESSION_NONE ? c.packed_size == c.unpacked_size : c.packed_size > 0;
}

// Copies the pixels that lie in the frame. The rest of the frame stays transparent.
void copyInto(const LXDecodedPixels& frame, const LXEXRWindow& shown, const LXDecodedPixels& pixels,
              const LXEXRWindow& stored) {
  const int64_t left = std::max(shown.left, stored.left), right = std::min(shown.right(), stored.right());
  const size_t bytes = frame.kind().bytes();
  for (int64_t y = std::max(shown.top, stored.top); left < right && y < std::min(shown.bottom(), stored.bottom()); y++)
    std::memcpy(frame.row(static_cast<size_t>(y - shown.top)) + static_cast<size_t>(left - shown.left) * bytes,
                pixels.row(static_cast<size_t>(y - stored.top)) + static_cast<size_t>(left - stored.left) * bytes,
                static_cast<size_t>(right - left) * bytes);
}

// For a frame of gigabytes with a small image in it: provides any part of the frame only when it is asked for.
Ref<LXImage> imageInLargeFrame(const LXEXRWindow& shown, const LXDecodedPixels& pixels, const LXEXRWindow& stored,
                               const Ref<LXColorSpace>& space) {
  LXImageProviderCallbacks callbacks;
  callbacks.copyImageBlockSet = [=](LXImageProvider&, const LXRect& rect,
                                    const Ref<BWDictionary>& options) -> Ref<LXImageBlockSet> {
    if ((*options)[kLXImageBlockFormatRequest] || (*options)[kLXImageBlockColorSpaceRequest]) return nullptr;
    LXEXRWindow part;
    part.left = shown.left + static_cast<int64_t>(rect.x), part.top = shown.top + static_cast<int64_t>(rect.y);
    part.width = static_cast<size_t>(rect.width), part.height = static_cast<size_t>(rect.height);
    const LXDecodedPixels piece(part.width, part.height, pixels.kind());
    if (!piece) return nullptr;
    copyInto(piece, part, pixels, stored);
    const auto block = make<LXImageBlock>(rect, piece.row(0), piece.rowBytes(), [piece] {});
    return make<LXImageBlockSet>(rect, std::vector{block});
  };
  return LXImageWithPixels(shown.width, shown.height, pixels.kind(), space, std::move(callbacks));
}

// Describes the chunks: scan line blocks, or the tiles of the largest level. Returns false if one is incomplete, or if
// they are far larger than the file and the image suggest.
bool Part::describeChunks() {
  constexpr size_t kLayers = 8;  // allows 2 GB, as renderers write up to a hundred channels
  const auto& f = context_;
  int32_t across = static_cast<int32_t>(stored_.width), down = 0;
  if ((tiled_ ? exr_get_tile_sizes(f, number_, 0, 0, &across, &down)
              : exr_get_scanlines_per_chunk(f, number_, &down)) != EXR_ERR_SUCCESS ||
      across < 1 || down < 1)
    return false;
  const size_t pixelBytes = stored_.width * stored_.height * info_.kind.bytes();
  size_t all = 0, largest = 0;  // bytes of all channels: hostile files have thousands, or chunks that share their data
  for (size_t y = 0; y < stored_.height; y += down)
    for (size_t x = 0; x < stored_.width; x += across) {
      exr_chunk_info_t chunk;
      if ((tiled_ ? exr_read_tile_chunk_info(f, number_, static_cast<int>(x / across), static_cast<int>(y / down), 0, 0,
                                             &chunk)
                  : exr_read_scanline_chunk_info(f, number_, static_cast<int>(stored_.top) + static_cast<int>(y),
                                                 &chunk)) != EXR_ERR_SUCCESS ||
          !isWhole(chunk) || x + static_cast<uint32_t>(chunk.width) > stored_.width ||
          y + static_cast<uint32_t>(chunk.height) > stored_.height)
        return false;
      all += chunk.unpacked_size;
      largest = std::max<size_t>(largest, chunk.unpacked_size);
      if (!codexa::mayUnpack(file_->length(), pixelBytes, largest, static_cast<double>(all), kLayers)) return false;
      chunks_.push_back({x, y, chunk});
    }
  constexpr size_t kBuffers = 6;  // OpenEXR allocates up to six times the size of a chunk to decompress it
  ranges_ = {stored_.height, static_cast<size_t>(down), all, kBuffers * largest};
  return true;
}

// Decodes the chunks that begin in these rows. Without `pixels`, only checks that they are complete.
bool Part::decode(codexa::Rows rows, const LXDecodedPixels* pixels) const {
  const auto& f = context_;
  exr_decode_pipeline_t p = EXR_DECODE_PIPELINE_INITIALIZER;
  const auto read = [&](const Chunk& c) {
    // The more complicated kinds of compression give all pixels or an error.
    if (!pixels && c.info.compression > EXR_COMPRESSION_ZIP) return true;
    if ((p.context ? exr_decoding_update(f, number_, &c.info, &p) : exr_decoding_initialize(f, number_, &c.info, &p)) !=
        EXR_ERR_SUCCESS)
      return false;
    if (pixels)
      LXPlaceEXRChannels(p, picture_, info_.kind, pixels->row(c.y) + c.x * info_.kind.bytes(), pixels->rowBytes());
    if (exr_decoding_choose_default_routines(f, number_, &p) != EXR_ERR_SUCCESS) return false;
    if (!pixels) p.unpack_and_convert_fn = nullptr;
    return exr_decoding_run(f, number_, &p) == EXR_ERR_SUCCESS;
  };
  const bool good =
      std::ranges::all_of(chunks_, [&](const Chunk& c) { return c.y < rows.begin || c.y >= rows.end || read(c); });
  exr_decoding_destroy(f, &p);
  return good;
}

Ref<LXImage> Part::image(Ref<BWError>* error) {
  if (!codexa::mayHoldBeside(file_->length(), shown_.width * shown_.height, stored_.width * stored_.height))
    return LXImageFail(error, kLXImageErrorDamaged, "The OpenEXR file holds a larger picture than it says.");
  if (!mayBe(stored_, shrinksBlanks_) || !mayBe(shown_, true))
    return LXImageFail(error, kLXImageErrorDamaged, "The OpenEXR file is too short for its size.");
  const LXDecodedPixels pixels(stored_.width, stored_.height, info_.kind);
  if (!pixels) return LXImageFail(error, kLXImageErrorNoMemory, "There is no memory for the picture.");
  const codexa::EXRModule* module = ofModule_ ? LXGetEXRModule(error) : nullptr;
  if (ofModule_ && !module) return nullptr;
  const auto decodeRows = [&](codexa::Rows rows) {
    if (!module) return decode(rows, &pixels);
    const BWExitGuard<codexa::EXRModule> guard;
    // The module's library would fill short chunks up with what its memory held before.
    return guard && decode(rows, nullptr) &&
           (module->*ofModule_)(*file_, number_, {stored_.width, stored_.height, 16, info_.kind}, picture_.channels,
                                rows, pixels.row(0), pixels.rowBytes());
  };
  if (!describeChunks() || !ranges_.forEach(decodeRows))
    return LXImageFail(error, kLXImageErrorDamaged, "The OpenEXR file is damaged.");
  if (!picture_.alpha) pixels.makeOpaque();
  if (picture_.light) pixels.makeFinite();
  if (stored_ == shown_) return pixels.image(info_.colorSpace);
  constexpr size_t kLargeFrame = 256 << 20, kLarger = 4;
  const size_t framePixels = shown_.width * shown_.height;
  if (framePixels * info_.kind.bytes() > kLargeFrame && framePixels / kLarger > stored_.width * stored_.height)
    return imageInLargeFrame(shown_, pixels, stored_, info_.colorSpace);
  const LXDecodedPixels frame(shown_.width, shown_.height, info_.kind);
  if (!frame) return LXImageFail(error, kLXImageErrorNoMemory, "There is no memory for the picture.");
  copyInto(frame, shown_, pixels, stored_);
  return frame.image(info_.colorSpace);
}

bool Part::mayBe(const LXEXRWindow& w, bool shrinksBlanks) const {
  const double count = static_cast<double>(w.width) * static_cast<double>(w.height);
  return codexa::mayHold(*file_, count * static_cast<double>(info_.kind.sampleBytes()),
                         count * static_cast<double>(info_.kind.bytes()), shrinksBlanks);
}

// Whether the tiles are too large for a file of this length. The module allocates whole tiles, however small the image
// is.
bool Part::hasHugeTiles() const {
  constexpr size_t kMostPixelsPerByte = 4096;
  uint32_t across = 0, down = 0;
  exr_get_tile_descriptor(context_, number_, &across, &down, nullptr, nullptr);
  return size_t{across} * down / kMostPixelsPerByte > file_->length();
}

class Reader : public LXFileReader {
 public:
  Reader(const Ref<BWData>& file, size_t count) : file_(file), count_(count) {}

  size_t count() const override { return count_; }

  Ref<BWDictionary> properties(size_t index) const override {
    Part part;
    if (!part.describe(file_, index, nullptr)) return nullptr;
    LXFileInfo info = part.info();
    info.scene = LXEXRHeaderToKeep(*file_);
    const auto told = make<BWDictionary>();
    const auto add = [&](BWDictionary& to) { LXAddEXRProperties(part.context(), static_cast<int>(index), to); };
    add(*told);
    info.tags = LXTagsWithProperties(told);
    const auto xmp = LXXMPOfEXR(part.context(), static_cast<int>(index));
    info.xmp = *xmp;
    const auto properties = LXPropertiesOf(info, file_->length());
    add(*properties);  // from the attributes: tags can't store every number, such as an infinite distance
    return properties;
  }

  std::optional<LXPictureForm> form(size_t index) const override {
    Part part;
    return part.describe(file_, index, nullptr) ? std::optional(LXFormOf(part.info())) : std::nullopt;
  }

  Ref<LXImage> image(size_t index, size_t, Ref<BWError>* error) const override {
    Part part;
    return part.describe(file_, index, error) ? part.image(error) : nullptr;
  }

 private:
  const Ref<BWData> file_;
  const size_t count_;
};

}  // namespace

bool LXIsEXR(std::span<const uint8_t> f) { return f.size() >= 8 && !std::memcmp(f.data(), "\x76\x2f\x31\x01", 4); }

std::unique_ptr<LXFileReader> LXOpenEXR(const Ref<BWData>& file, Ref<BWError>* error) {
  Part first;
  int count = 0;
  if (!first.describe(file, 0, error)) return nullptr;
  exr_get_count(first.context(), &count);
  return std::make_unique<Reader>(file, static_cast<size_t>(count));
}
