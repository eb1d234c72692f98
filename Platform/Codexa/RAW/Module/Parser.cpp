#include "Parser.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <string_view>
#include <utility>
#include <vector>

#include "PhaseOne.h"

namespace {

constexpr unsigned kMostSamples = 4;

template <class T>
class Replaced {
 public:
  Replaced(T& place, T value) : place_(place), before_(std::exchange(place, value)) {}
  ~Replaced() { place_ = before_; }

 private:
  T& place_;
  const T before_;
};

void setArea(libraw_image_sizes_t& sizes, ushort left, ushort top, ushort width, ushort height) {
  sizes.left_margin = left;
  sizes.top_margin = top;
  sizes.width = width;
  sizes.height = height;
}

// If an OpenMP loop can't allocate its memory, the process ends, even on a single thread. So the memory is
// allocated here first, where that can fail. glibc returns the first large block to the system, but keeps later
// ones of its size for this thread.
void keepRoomForLoop() {
  constexpr size_t kMostForLoop = 26 << 20;
  for (int i = 0; i < 2; i++) {
    void* volatile room = std::malloc(kMostForLoop);
    if (!room) throw std::bad_alloc();
    std::free(room);
  }
}

}  // namespace

// LibRaw's own error handlers would print, so there are none.
Parser::Parser() : LibRaw(LIBRAW_OPIONS_NO_MEMERR_CALLBACK | LIBRAW_OPIONS_NO_DATAERR_CALLBACK) {}

bool Parser::open(codexa::File file) {
  whole_ = file;
  clearStack();
  file_.emplace(file).readHeader(true);
  const bool good = isGood(open_datastream(&*file_));
  file_->readHeader(false);
  return good;
}

bool Parser::isGood(int result) {
  if (result == LIBRAW_UNSUFFICIENT_MEMORY || result == ENOMEM) throw std::bad_alloc();
  return result == LIBRAW_SUCCESS;
}

int Parser::withinTime(auto&& work, size_t pixels) {
  int result;
  {
    const TimeLimit::Scope limited(timeLimit_, whole_.size(), pixels);
    result = work();
  }
  clearCancelFlag();
  return result;
}

void Parser::endIfEndless() {
  timeLimit_.whenOver([&] {
    file_->refuse();
    setCancelFlag();
  });
}

// If a tile is wider than the image, which happens because tile sizes are rounded up, LibRaw would continue in the next
// row of the image. So the image gets as wide as the tile.
bool Parser::makeRoomForTile(size_t tile) {
  constexpr size_t kWidest = 4096;
  auto& width = imgdata.sizes.raw_width;
  if (tile > std::clamp<size_t>(2 * size_t{width}, kWidest, USHRT_MAX)) return false;
  width = std::max(width, static_cast<ushort>(tile));
  return true;
}

bool Parser::readPixels(size_t tileWidth) {
  // Limits the memory for damaged files, which may claim any number of covered pixels.
  constexpr size_t kMostPixelsInAByte = 1024;
  if (pixelCount() / kMostPixelsInAByte > whole_.size() || !makeRoomForTile(tileWidth)) return false;
  file_->clear(&imgdata.rawdata.raw_alloc);
  keepRoomForLoop();
  clearStack();
  const auto told = imgdata.sizes;
  libraw_decoder_info_t decoder{};
  get_decoder_info(&decoder);
  const auto isDecoder = [&](std::string_view name) { return decoder.decoder_name == name; };
  // For lossy files, LibRaw would decode only as many pixels as are visible, beginning with the first one, which may be
  // covered. So all pixels are marked as visible meanwhile.
  const bool isLossy = isDecoder("lossy_dng_load_raw()"), isLossless = isDecoder("lossless_dng_load_raw()");
  if (isLossy) setArea(imgdata.sizes, 0, 0, told.raw_width, told.raw_height);
  const auto& tiles = libraw_internal_data.unpacker_data;
  file_->refuseLossyTiles(isLossless && tiles.tiff_samples != 1);
  file_->clearBehind(isDecoder("sony_arw2_load_raw()"));
  if (isLossless && tiles.tiff_samples <= kMostSamples && tiles.tile_width < told.raw_width)
    readTiles_ = std::exchange(load_raw, static_cast<void (LibRaw::*)()>(&Parser::readTileByTile));
  const int result = withinTime([&] { return unpack(); }, pixelCount() / 5);  // a fifth of the time for developing
  file_->clear(nullptr);
  file_->refuseLossyTiles(false);
  file_->clearBehind(false);
  for (auto* sizes : {&imgdata.sizes, &imgdata.rawdata.sizes})
    if (isLossy) setArea(*sizes, told.left_margin, told.top_margin, told.width, told.height);
  return isGood(result);
}

bool Parser::readPixelsFrom(codexa::File rows) {
  if (rows.empty()) return false;
  auto& place = libraw_internal_data.unpacker_data;
  place.data_offset = 0;
  place.tile_width = place.tile_length = INT_MAX;
  file_.emplace(rows);
  const bool good = readPixels();
  file_.emplace(whole_);
  return good;
}

libraw_processed_image_t* Parser::develop() {
  const auto& place = libraw_internal_data.unpacker_data;
  if (is_phaseone_compressed() && place.meta_length &&
      !areCorrectionsSound(whole_, static_cast<size_t>(place.meta_offset)))
    return nullptr;
  callbacks.pre_subtractblack_cb = [](void* raw) { static_cast<Parser*>(static_cast<LibRaw*>(raw))->checkPixels(); };
  callbacks.pre_interpolate_cb = [](void*) { keepRoomForLoop(); };
  file_->readLists(true);
  int result = withinTime([&] { return dcraw_process(); }, pixelCount());
  file_->readLists(false);
  if (!isGood(result)) return nullptr;
  auto* const picture = dcraw_make_mem_image(&result);
  return isGood(result) ? picture : nullptr;
}

// Throws if LibRaw goes on without any pixels, because it couldn't correct them or has no memory for them. In the
// latter case it has closed the file.
void Parser::checkPixels() {
  if (!imgdata.image) throw imgdata.rawdata.raw_alloc ? LIBRAW_EXCEPTION_IO_CORRUPT : LIBRAW_EXCEPTION_ALLOC;
}

void Parser::measureBlackAgain() {
  if (imgdata.sizes.mask[0][3] <= 0 || !imgdata.rawdata.raw_image) return;
  auto &measured = imgdata.color, &levels = imgdata.rawdata.color;
  measured.black = 0;
  std::fill_n(measured.cblack, 4, 0);
  crop_masked_pixels();
  levels.black = measured.black;
  std::copy_n(measured.cblack, 6, levels.cblack);
}

// Compressed pixels of Fuji and Canon are read on several threads, where the end of the file would end the process. So
// reading goes on there, and the error is reported afterwards.
void Parser::readOn(auto&& loop) {
  file_->readOn(true);
  loop();
  file_->readOn(false);
  if (file_->lacksData()) throw LIBRAW_EXCEPTION_IO_EOF;
}

void Parser::fuji_decode_loop(const fuji_compressed_params* all, int count, INT64* places, unsigned*) {
  const auto size = static_cast<INT64>(whole_.size());
  if (std::any_of(places, places + count, [&](INT64 place) { return place < 0 || place >= size; }))
    throw LIBRAW_EXCEPTION_IO_EOF;
  // No limit for the blocks' sizes, because files may state too small ones.
  std::vector<unsigned> untold(static_cast<size_t>(count), INT_MAX);
  readOn([&] { LibRaw::fuji_decode_loop(all, count, places, untold.data()); });
}

void Parser::crxLoadDecodeLoop(void* picture, int count) {
  readOn([&] { LibRaw::crxLoadDecodeLoop(picture, count); });
}

// LibRaw allocates the pixels by what this tells of the function that reads them, so it must be the original one.
int Parser::get_decoder_info(libraw_decoder_info_t* info) {
  const Replaced known(load_raw, readTiles_ ? readTiles_ : load_raw);
  return LibRaw::get_decoder_info(info);
}

// Reads each tile as an image of its own. A tile's row may be stored as half as many pairs of values, which LibRaw only
// reads correctly if the image is as wide as its tiles. Otherwise it reads twice as much, or half.
void Parser::readTileByTile() {
  load_raw = readTiles_;
  auto& sizes = imgdata.sizes;
  // Pixels with all colours have four values each.
  auto* const mosaic = imgdata.rawdata.raw_image;
  auto* const colors = imgdata.image;
  const size_t samples = mosaic ? 1 : kMostSamples;
  auto* const values = mosaic ? mosaic : colors[0];
  auto& tiles = libraw_internal_data.unpacker_data;
  const size_t width = sizes.raw_width, height = sizes.raw_height;
  const size_t tileWidth = tiles.tile_width, tileHeight = std::min<size_t>(tiles.tile_length, height);
  const std::unique_ptr<ushort, decltype(&std::free)> tile(
      static_cast<ushort*>(std::malloc(tileWidth * tileHeight * samples * sizeof(ushort))), &std::free);
  if (!tile) throw LIBRAW_EXCEPTION_ALLOC;
  constexpr INT64 kPlaceBytes = 4;
  INT64 place = tiles.data_offset;
  for (size_t top = 0; top < height; top += tileHeight)
    for (size_t left = 0; left < width; left += tileWidth, place += kPlaceBytes) {
      if (place + kPlaceBytes > static_cast<INT64>(whole_.size())) throw LIBRAW_EXCEPTION_IO_EOF;
      std::fill_n(tile.get(), tileWidth * tileHeight * samples, ushort{0});  // damaged tiles leave gaps
      file_->seek(place, SEEK_SET);
      {
        const Replaced pictureOfMosaic(imgdata.rawdata.raw_image, mosaic ? tile.get() : nullptr);
        const Replaced pictureOfColors(imgdata.image, mosaic ? colors : reinterpret_cast<ushort(*)[4]>(tile.get()));
        const Replaced pictureWidth(sizes.raw_width, static_cast<ushort>(tileWidth));
        const Replaced pictureHeight(sizes.raw_height, static_cast<ushort>(tileHeight));
        (this->*readTiles_)();
      }
      // A decoder that succeeds goes on to the next tile's offset.
      if (file_->tell() != place + kPlaceBytes) tiles.data_error++;
      for (size_t y = 0; y < std::min(tileHeight, height - top); y++)
        std::copy_n(tile.get() + samples * y * tileWidth, samples * std::min(tileWidth, width - left),
                    values + samples * ((top + y) * width + left));
    }
}
