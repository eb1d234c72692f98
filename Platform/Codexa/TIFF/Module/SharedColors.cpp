/*
 * Decodes strips in which the pixels of a block share one pair of colour samples. hasSharedColors
 * must have returned true before decodeSharedColors runs, because it rules out blocks of zero
 * width or height, by which the decoder divides. Each strip is decompressed whole, then each
 * pixel's luma is joined with its block's colours and converted to RGB.
 */
#include "SharedColors.h"

#include <algorithm>
#include <vector>

namespace {

// Allocates libtiff's tables for Y'CbCr, which have to follow its structure in memory.
class ToRGB {
 public:
  explicit ToRGB(TIFF* t)
      : memory_(sizeof(TIFFYCbCrToRGB) / sizeof(long) + 1 +
                256 * (4 * sizeof(TIFFRGBValue) + 2 * sizeof(int) + 3 * sizeof(int32_t)) / sizeof(long)) {
    float *weights = nullptr, *range = nullptr;
    // libtiff divides by the green weight when it fills the tables.
    good_ = TIFFGetFieldDefaulted(t, TIFFTAG_YCBCRCOEFFICIENTS, &weights) && weights[1] != 0 &&
            TIFFGetFieldDefaulted(t, TIFFTAG_REFERENCEBLACKWHITE, &range) &&
            TIFFYCbCrToRGBInit(tables(), weights, range) >= 0;
  }
  explicit operator bool() const { return good_; }
  void convert(uint8_t luma, const uint8_t* colors, uint8_t* pixel) {
    uint32_t rgb[3];
    TIFFYCbCrtoRGB(tables(), luma, colors[0], colors[1], &rgb[0], &rgb[1], &rgb[2]);
    std::copy_n(rgb, 3, pixel);
  }

 private:
  TIFFYCbCrToRGB* tables() { return reinterpret_cast<TIFFYCbCrToRGB*>(memory_.data()); }
  // The structure at the start points into the rest of this memory, so a copied object would still
  // use the original's tables.
  std::vector<long> memory_;
  bool good_ = false;
};

struct Block {
  uint16_t width = 0, height = 0;
  explicit Block(TIFF* t) { TIFFGetFieldDefaulted(t, TIFFTAG_YCBCRSUBSAMPLING, &width, &height); }
  size_t pixels() const { return size_t{width} * height; }
  // A block has all its luma samples first, then Cb and Cr: 2 by 2 pixels take 6 bytes.
  size_t bytes() const { return pixels() + 2; }
};

}  // namespace

bool hasSharedColors(TIFF* t, const Layout& l) {
  uint16_t compression = COMPRESSION_NONE;
  TIFFGetFieldDefaulted(t, TIFFTAG_COMPRESSION, &compression);
  return l.photometric == PHOTOMETRIC_YCBCR && l.samples == 3 && l.bits == 8 && l.planar == PLANARCONFIG_CONTIG &&
         !TIFFIsTiled(t) && compression != COMPRESSION_JPEG && compression != COMPRESSION_OJPEG &&
         Block(t).pixels() > 1;
}

bool decodeSharedColors(TIFF* t, const Layout& l, const Target& to) {
  const Block block(t);
  ToRGB rgb(t);
  uint32_t stripRows = 0;
  TIFFGetFieldDefaulted(t, TIFFTAG_ROWSPERSTRIP, &stripRows);
  stripRows = std::min(stripRows, l.height);
  // With zero rows per strip, the loop below would never advance.
  if (!rgb || !stripRows) return false;
  const size_t blockRow = (size_t{l.width} + block.width - 1) / block.width * block.bytes();
  std::vector<uint8_t> strip(TIFFStripSize(t));
  for (uint32_t top = 0; top < l.height; top += stripRows) {
    const uint32_t rows = std::min(stripRows, l.height - top);
    const tmsize_t got =
        TIFFReadEncodedStrip(t, TIFFComputeStrip(t, top, 0), strip.data(), static_cast<tmsize_t>(strip.size()));
    // Blocks at the lower edge are stored whole: 3 rows in blocks of height 2 need two rows of
    // blocks.
    if (got < 0 || static_cast<size_t>(got) < (rows + block.height - 1) / block.height * blockRow) return false;
    for (uint32_t y = 0; y < rows; y++)
      for (uint32_t x = 0; x < l.width; x++) {
        // With 2 by 2 blocks, the pixel at x = 3, y = 1 is in the block at byte 6: its luma is
        // byte 9, its colours bytes 10 and 11.
        const uint8_t* from = &strip[y / block.height * blockRow + x / block.width * block.bytes()];
        rgb.convert(from[y % block.height * block.width + x % block.width], from + block.pixels(), to.at(x, top + y));
      }
  }
  return true;
}
