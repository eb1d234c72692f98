// What LibRaw has found in a file's header.
#pragma once
#include <climits>
#include <optional>

#include "CleanStream.h"
#include "Codexa/RAW/RAWModule.h"

class Parser : public LibRaw {
 public:
  // Without its handlers, which would print.
  Parser() : LibRaw(LIBRAW_OPIONS_NO_MEMERR_CALLBACK | LIBRAW_OPIONS_NO_DATAERR_CALLBACK) {}
  bool open(codexa::File file) {
    whole_ = file;
    return open_datastream(&file_.emplace(file)) == LIBRAW_SUCCESS;
  }
  bool readPixels() {
    file_->clear(&imgdata.rawdata.raw_alloc);
    const bool good = unpack() == LIBRAW_SUCCESS;
    file_->clear(nullptr);
    return good;
  }
  // The same from uncompressed rows, which for that time take the file's place.
  bool readPixelsFrom(codexa::File rows) {
    if (rows.empty()) return false;
    auto& place = libraw_internal_data.unpacker_data;
    place.data_offset = 0;
    place.tile_width = place.tile_length = INT_MAX;
    file_.emplace(rows);
    const bool good = readPixels();
    file_.emplace(whole_);
    return good;
  }
  // Pixels that aren't square or stand on their corners: only LibRaw's own processing makes a picture of them.
  bool isResampled() { return is_fuji_rotated() || imgdata.sizes.pixel_aspect != 1; }
  bool hasPlainLevels() { return !is_phaseone_compressed(); }
  bool hasGuessed() const { return libraw_internal_data.unpacker_data.data_error > 0 || file_->lacksData(); }

 private:
  codexa::File whole_;
  std::optional<CleanStream> file_;
};

codexa::RAWShot shotOf(Parser&, codexa::File);
