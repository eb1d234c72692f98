// Cuts a sequential JPEG file into files of some rows each, which can be decoded on all cores. Internal to Codexa.
//
// The start of a row is only known after reading all Huffman codes before it, but that takes a small part of the
// decoding time. A row here is a row of MCUs: the blocks of all components that cover the same pixels.
#pragma once
#include <map>
#include <mutex>
#include <optional>

#include "Codexa/JPEG/JPEGBits.h"
#include "Codexa/JPEG/JPEGScan.h"

struct jpeg_decompress_struct;

class LXJPEGBands {
 public:
  struct Band {
    std::vector<uint8_t> file;  // its restart markers may begin with any number
    size_t top;                 // the row of the whole image at which this file begins
    // Rows that are the same as in the whole file; at others, chroma upsampling lacks a neighbour.
    size_t first, end;
  };

  // Whether the file can be cut, and is large enough to gain by it. The decoder must have been started on it.
  static bool suit(std::span<const uint8_t> file, const jpeg_decompress_struct&);
  LXJPEGBands(std::span<const uint8_t> file, const jpeg_decompress_struct&);

  // Returns the next band; nullopt after the last one, or once the data are damaged. Any thread may call this.
  std::optional<Band> next();
  bool isComplete() const { return first_ == rows_; }

 private:
  struct Block {
    int component;
    const LXJPEGCodes *first, *others;  // Huffman codes for the DC and for the AC coefficients
  };
  // Where a row begins. Each component's last DC coefficient is needed, because only the differences are stored.
  struct Place {
    LXJPEGBitReader reader;
    std::array<int64_t, 4> last{};
  };
  // How a band's data begin: its first MCU, which is written anew, and the position where the file's own data go on.
  struct Opening {
    size_t row;
    LXJPEGBitWriter bits;
    LXJPEGBitReader rest;
  };

  bool findRow(size_t row);
  bool skipRow(Place&, size_t row) const;
  std::optional<Opening> openingAt(size_t row) const;
  std::vector<uint8_t> fileFrom(Opening, const uint8_t* end) const;

  const std::span<const uint8_t> file_;
  const LXJPEGScan scan_;
  const size_t height_, rowHeight_, rows_, unitsInRow_, unitsToRestart_, bandRows_;
  std::map<const void*, LXJPEGCodes> codes_;
  std::vector<Block> unit_;

  std::mutex lock_;                 // guards the members below
  std::vector<Place> places_;       // where each row begins, as far as that is known
  std::optional<Opening> opening_;  // how the next band begins
  size_t first_ = 0;
};
