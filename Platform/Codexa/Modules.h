// What this layer and its modules say to each other: plain data and functions, so that a module links with nothing of
// the library.
#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "Codexa/PixelKind.h"
#include "Codexa/StoredColors.h"

namespace codexa {

using File = std::span<const uint8_t>;

struct Picture {
  size_t width = 0, height = 0;
  int bits = 8;  // of a component as the file has them
  LXPixelKind kind;
  LXStoredColors colors = LXStoredColors::GrayOrRGB;
  bool isLinear = false;  // when no profile says otherwise
  size_t partBytes = 0;   // of the largest part that is unpacked at once, beside the pixels

  // Whether the pixels of one fit into the memory of the other.
  bool hasFormOf(const Picture& p) const {
    return width == p.width && height == p.height && kind == p.kind && colors == p.colors;
  }
};

// Gives the next row from the top; null when it can't be had.
using NextRow = std::function<const uint8_t*()>;

// Whether a file can be long enough for so many stored bytes, which take so many in memory. Most compressions make them
// at best 4096 times fewer. Others need next to nothing for a blank picture, which is believed up to A0 with 600 dots
// per inch.
inline bool mayHold(File file, double stored, double inMemory, bool shrinksBlanks, double largestRatio = 4096) {
  constexpr double kLargestBlank = 600 << 20;
  return stored <= largestRatio * static_cast<double>(file.size()) || (shrinksBlanks && inMemory <= kLargestBlank);
}
// Whether a TIFF file's compression is of that kind: fax, JBIG, LERC, LZMA, ZSTD, WebP.
inline bool shrinksBlanks(int compression) {
  constexpr int kKinds[] = {2, 3, 4, 32771, 34661, 34887, 34925, 50000, 50001};
  return std::ranges::count(kKinds, compression) > 0;
}
// The same for a TIFF file's picture. Without compression, only sparse files are shorter than their pixels: they leave
// out blank strips or tiles, of large pictures up to 15 of 16.
inline bool mayHold(File file, const Picture& p, int compression) {
  constexpr int kNone = 1;
  const double count = static_cast<double>(p.width) * static_cast<double>(p.height), stored = count * p.bits / 8,
               inMemory = count * static_cast<double>(p.kind.bytes());
  return compression == kNone ? mayHold(file, stored, inMemory, true, 16)
                              : mayHold(file, stored, inMemory, shrinksBlanks(compression));
}

struct TIFFModule {
  bool (*canUnpack)(int compression);
  size_t (*countPages)(File);
  // Pages are told by the places of their tags. False for those that are damaged or of no known kind.
  bool (*describe)(File, size_t page, Picture&);
  // Inks and L*a*b* have their alpha apart, a value for each pixel.
  bool (*decode)(File, size_t page, const Picture&, uint8_t* pixels, size_t rowBytes, uint16_t* alpha);
  // A file with nothing but the pixels, as one strip, in components of 8 or 16 bits or floats of 32.
  bool (*encode)(const Picture&, bool compressed, const NextRow&, std::vector<uint8_t>& file);
};

// The names of the channels by their place in a pixel, which is red, green, blue and alpha, or gray and alpha. Empty
// for those that the file lacks.
using EXRChannels = std::array<std::string, 4>;

// For the parts of OpenEXR files that the C part of that library can't read.
struct EXRModule {
  bool (*decodeChannels)(File, int part, const Picture&, const EXRChannels&, uint8_t* pixels, size_t rowBytes);
  // Into RGBA of half floats. Only the first part.
  bool (*decodeLumaAndChroma)(File, int part, const Picture&, const EXRChannels&, uint8_t* pixels, size_t rowBytes);
  bool (*decodeDeep)(File, int part, const Picture&, const EXRChannels&, uint8_t* pixels, size_t rowBytes);
};

// Colours by the numbers of ISO 23091-2; 2 is "not told".
struct ColorCode {
  uint16_t primaries = 2, transfer = 2, matrix = 2;
  bool operator==(const ColorCode&) const = default;
};

// What the darkest and the brightest pixels of a depth map stand for, in metres or in their inverse.
struct DepthRange {
  double darkest = 0, brightest = 1;
  bool inMetres = false;
};

// What several pictures may have in common.
using SharedBytes = std::shared_ptr<const std::vector<uint8_t>>;

// The part of a stored picture that is shown. What belongs to it, such as its alpha, may show the whole.
struct HEIFCrop {
  double left = 0, top = 0, width = 0, height = 0;  // in pixels of the stored picture
  double wholeWidth = 0, wholeHeight = 0;           // 0 without a crop

  struct Area {
    size_t left = 0, top = 0, width, height;
  };
  // The same part of an alpha channel or a map of that size, which may have a crop of its own. All of it if it has
  // other proportions or the part's size, or if both crops only cut off the padding of the last blocks.
  Area of(size_t w, size_t h, bool isCropped) const {
    constexpr double kLargestBlock = 64;
    const auto unlike = [&](double a, double b) {
      return std::fabs(static_cast<double>(w) * b - static_cast<double>(h) * a);
    };
    const bool endsBlocks = left == 0 && top == 0 && std::max(wholeWidth - width, wholeHeight - height) < kLargestBlock;
    if (!w || !h || !wholeWidth || unlike(wholeWidth, wholeHeight) > wholeWidth + wholeHeight ||
        (isCropped && endsBlocks) || (width == static_cast<double>(w) && height == static_cast<double>(h)))
      return {0, 0, w, h};
    const auto part = [](double from, double count, double whole, size_t side, size_t& first, size_t& length) {
      const double scale = static_cast<double>(side) / whole;
      first = std::min(static_cast<size_t>(std::lround(from * scale)), side - 1);
      length = std::clamp<size_t>(static_cast<size_t>(std::lround(count * scale)), 1, side - first);
    };
    Area area{0, 0, w, h};
    part(left, width, wholeWidth, w, area.left, area.width);
    part(top, height, wholeHeight, h, area.top, area.height);
    return area;
  }
};

struct HEIFPicture : Picture {
  uint32_t item = 0, master = 0;         // a picture beside another has a master
  uint32_t thumbnail = 0;                // the item that is a small form of this one
  bool oneByOne = false;                 // its tiles are decoded in their order, on the caller's thread
  double black = 0, white = 255;         // as libheif gives them, in steps of 8 bits
  SharedBytes exif, xmp;                 // never null
  std::vector<HEIFPicture> auxiliaries;  // other than alpha
  HEIFCrop crop;                         // the picture's, or its master's
  std::string role;                      // of an auxiliary, by its scheme, such as "urn:…"
  DepthRange depth;
};

struct HEIFInput : Picture {
  NextRow row;
  // In place of rows: 10 bits of luma, then of the two colour differences of every four pixels in turn, in the upper
  // bits of 16.
  const uint16_t* luma = nullptr;
  const uint16_t* chroma = nullptr;
  size_t lumaRow = 0, chromaRow = 0;  // in samples
  int quality = 0;
  int thumbnailSide = 0;  // none for 0
  uint16_t lightLevel = 0;
  ColorCode color;
  File profile, exif, xmp;
};

// What a HEIF file of that length may ask memory for. Only a huge picture of one colour has more in so few bytes.
inline size_t mostHEIFPixels(size_t length) { return (32 << 20) + length * 16384; }

inline constexpr size_t kLongestHEIFSide = 32768;  // libheif opens no file of longer pictures

// Memory for the pixels, and the distance of its rows; null when there is none.
using MakePixels = std::function<uint8_t*(size_t width, size_t height, size_t& rowBytes)>;

// What libheif has read of a file besides its pixels, for one call at a time. The first gets none and leaves it.
using OpenHEIF = std::shared_ptr<void>;

struct HEIFModule {
  // The pictures that stand for themselves, the main one first. `besideMain`, unless 0, is an item that goes to the
  // main one's auxiliaries although the file doesn't call it so.
  bool (*describe)(File, uint32_t besideMain, std::vector<HEIFPicture>&);
  // The kind of the pixels is the picture's; their number can be another, where a file describes itself wrongly.
  bool (*decode)(File, const HEIFPicture&, const MakePixels&, OpenHEIF&);
  // The first is the main picture. `items` are their numbers in the file.
  bool (*encode)(std::span<const HEIFInput>, std::vector<uint8_t>& file, std::vector<uint32_t>& items);
};

inline constexpr const char* kModuleSymbol = "codexa_module";

}  // namespace codexa
