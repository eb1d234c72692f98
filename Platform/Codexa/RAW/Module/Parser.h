// LibRaw at work on one file, which may be damaged or made to do harm. The faults that this folder works around are
// those of LibRaw 0.20. Builds with a newer version work around them as well, because nobody has tested yet which of
// them it still has.
#pragma once
#include <memory>
#include <new>
#include <optional>

#include "CleanStream.h"
#include "Codexa/RAW/RAWModule.h"
#include "TimeLimit.h"

class Parser : public LibRaw {
 public:
  Parser();
  bool open(codexa::File);
  bool hasFile() const { return libraw_internal_data.internal_data.input; }
  bool readPixels(size_t tileWidth = 0);
  // Reads the pixels from uncompressed rows, which take the file's place during the call.
  bool readPixelsFrom(codexa::File rows);
  bool readPreview();  // afterwards, this parser can't read the image any more
  libraw_processed_image_t* develop();
  // Ends work on pixels that takes too long. Call this on another thread.
  void endIfEndless();
  // Measures black again in the covered pixels, if the file names them. Call this after their values were changed.
  void measureBlackAgain();

  // Whether the sensor's pixels aren't square or are rotated by 45°. Then only LibRaw's own
  // processing makes an image of them.
  bool isResampled() { return is_fuji_rotated() || imgdata.sizes.pixel_aspect != 1; }
  bool hasPlainLevels() { return !is_phaseone_compressed(); }
  bool hasGuessed() const { return libraw_internal_data.unpacker_data.data_error > 0 || file_->lacksData(); }

 private:
  bool hasStrips(INT64 place, size_t bytes) const;
  size_t pixelCount() const { return size_t{imgdata.sizes.raw_width} * imgdata.sizes.raw_height; }
  bool makeRoomForTile(size_t width);
  int withinTime(auto&& work, size_t pixels);
  void checkPixels();
  static bool isGood(int result);  // throws std::bad_alloc if memory ran out; LibRaw has closed the file then

  void fuji_decode_loop(const fuji_compressed_params*, int count, INT64* places, unsigned*) override;
  void crxLoadDecodeLoop(void* picture, int count) override;
  void readOn(auto&& loop);
  int get_decoder_info(libraw_decoder_info_t*) override;
  void readTileByTile();

  void (LibRaw::*readTiles_)() = nullptr;
  codexa::File whole_;
  std::optional<CleanStream> file_;
  TimeLimit timeLimit_;
};
