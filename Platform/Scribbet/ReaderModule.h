// The interface between this layer and the module that recognises text. It has plain data and a function only, so that
// the module needn't link with the library.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

namespace reader {

// One straight line of text, black on white. There is no padding between the rows.
struct Strip {
  const uint8_t* gray;
  int width, height;
};

struct Language {
  std::string data;      // Tesseract's name for the language; English is used if this one isn't installed
  std::string alphabet;  // the only characters to recognise; empty for all
};

struct Word {
  std::string text;
  int left, top, right, bottom;
  float confidence;  // from 0 to 1
};

// Thread-safe. Throws a std::exception if not even the data for English is installed.
struct Module {
  std::vector<Word> (*read)(const Strip&, const Language&);
};

inline constexpr const char* kModuleSymbol = "scribbet_module";

}  // namespace reader
