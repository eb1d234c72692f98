// A TIFF file in memory, opened by libtiff without a word to the host's standard error.
#pragma once
#include <tiffio.h>

#include <memory>

#include "Codexa/Modules.h"

struct Stream {
  codexa::File input;
  size_t page = 0;                         // the offset of the IFD to read as the first one; 0 for the file's own first
  std::vector<uint8_t>* output = nullptr;  // if set, a file is written here, and `input` isn't used
  size_t at = 0;
  size_t layers = 0;  // the offset of the IFD entry with an image editor's layers; 0 for none
};
struct CloseTIFF {
  void operator()(TIFF* t) const { TIFFClose(t); }
};
using TIFFFile = std::unique_ptr<TIFF, CloseTIFF>;

// The stream must outlive the file. If `inPlace`, libtiff uses uncompressed data where they are; otherwise it copies
// them, and needs no byte counts for that.
TIFFFile openStream(Stream&, bool inPlace = true);
