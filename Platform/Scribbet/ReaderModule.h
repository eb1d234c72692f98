// What this layer and the module that reads lines of text say to each other: plain data and a function, so that the
// module links with nothing of the library.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

namespace reader {

// One straight line, black on white, in rows without gaps.
struct Strip {
  const uint8_t* gray;
  int width, height;
};

struct Language {
  std::string data;      // Tesseract's name for it; English serves where that is not installed
  std::string alphabet;  // the characters that may be read; empty for all
};

struct Word {
  std::string text;
  int left, top, right, bottom;
  float confidence;  // from 0 to 1
};

// Any thread may call this. It throws a std::exception when there are no data for English either.
struct Module {
  std::vector<Word> (*read)(const Strip&, const Language&);
};

inline constexpr const char* kModuleSymbol = "scribbet_module";

}  // namespace reader
