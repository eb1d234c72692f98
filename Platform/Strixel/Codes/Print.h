#pragma once
#include "Strixel/Codes/Picture.h"

namespace codes {

// A picture in black and white, as bits.
class Print {
 public:
  Print(int width, int height)
      : width(width), height(height), rowWords_((width + 63) / 64), words_(rowWords_ * height) {}
  bool isBlack(int x, int y) const { return row(y)[x / 64] >> x % 64 & 1; }
  uint64_t* row(int y) { return &words_[y * rowWords_]; }
  const uint64_t* row(int y) const { return &words_[y * rowWords_]; }
  // Finds the pixels of a row whose colour differs from that of the pixel before. The first one
  // counts as changed if it is black.
  void findChanges(int y, std::vector<int>& places) const;

  int width, height;

 private:
  size_t rowWords_;
  std::vector<uint64_t> words_;
};

enum Ink { kDark, kLight };
using Prints = std::array<Print, 2>;  // by Ink: pixels darker than their surroundings are black, or lighter ones
Prints printsIn(const Pixels&);

}  // namespace codes
