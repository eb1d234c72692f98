// A TIFF file in memory, opened by libtiff without a word to the host's standard error.
#pragma once
#include <tiffio.h>

#include <memory>

#include "Codexa/Modules.h"

struct Stream {
  codexa::File input;
  size_t page = 0;  // the place of the directory that the file is to begin with, if not with its own first one
  std::vector<uint8_t>* output = nullptr;  // in place of the input
  size_t at = 0;
  size_t layers = 0;  // the place of the directory's entry for those of an editor's document; 0 for none
};
struct CloseTIFF {
  void operator()(TIFF* t) const { TIFFClose(t); }
};
using TIFFFile = std::unique_ptr<TIFF, CloseTIFF>;

// The stream outlives the file. What isn't compressed is used in place, or copied, for which libtiff needs no lengths.
TIFFFile openStream(Stream&, bool inPlace = true);
