// What LibRaw has found in a file's header.
#pragma once
#include <libraw/libraw.h>

#include "Codexa/RAW/RAWModule.h"

class Parser : public LibRaw {
 public:
  // Without its handlers, which would print.
  Parser() : LibRaw(LIBRAW_OPIONS_NO_MEMERR_CALLBACK | LIBRAW_OPIONS_NO_DATAERR_CALLBACK) {}
  bool open(codexa::File file) { return open_buffer(const_cast<uint8_t*>(file.data()), file.size()) == LIBRAW_SUCCESS; }
  // Pixels that aren't square or stand on their corners: only LibRaw's own processing makes a picture of them.
  bool isResampled() { return is_fuji_rotated() || imgdata.sizes.pixel_aspect != 1; }
  bool hasPlainLevels() { return !is_phaseone_compressed(); }
};

codexa::RAWShot shotOf(Parser&, codexa::File);
