// Cuts a sequential JPEG file into files of some rows each, which can be decoded on all cores. For this layer.
//
// Where a row's data begin is known only after reading all codes before it, but that takes a small part of the time of
// decoding them. Rows are those of units: the blocks of all components that cover the same pixels.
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
    size_t top;                 // the row that is the file's first
    size_t first, end;          // the rows that it gives as the whole file would: colours blend with the rows beside
  };

  // Whether the file is of that kind, and large enough to gain by it. The decoder has been started on it.
  static bool suit(std::span<const uint8_t> file, const jpeg_decompress_struct&);
  LXJPEGBands(std::span<const uint8_t> file, const jpeg_decompress_struct&);

  // For any thread. Nothing after the last, and from damage on.
  std::optional<Band> next();
  bool isComplete() const { return first_ == rows_; }

 private:
  struct Block {
    int component;
    const LXJPEGCodes *first, *others;  // of its coefficients
  };
  // A block's first coefficient is stored as the difference from that of the component's block before.
  struct Place {
    LXJPEGBitReader reader;
    std::array<int64_t, 4> last{};
  };
  // How a band's data begin, and where they go on as the file's do.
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

  std::mutex lock_;                 // guards what follows
  std::vector<Place> places_;       // where each row begins, as far as it is known
  std::optional<Opening> opening_;  // of the next band
  size_t first_ = 0;
};
