// The interface between Codexa and its modules: plain data and functions, so that a module
// needn't link with the library.
#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "Codexa/Budget.h"
#include "Codexa/PixelKind.h"
#include "Codexa/StoredColors.h"

namespace codexa {

using File = std::span<const uint8_t>;

struct Rows {
  size_t begin, end;
};
using DecodeRows = std::function<bool(Rows)>;
// Calls the function on several threads, for ranges of rows that begin at multiples of `step`. Returns false if one of
// the calls does.
using ForEachRange = std::function<bool(size_t step, const DecodeRows&)>;

struct Picture {
  size_t width = 0, height = 0;
  int bits = 8;  // per component in the file
  LXPixelKind kind;
  LXStoredColors colors = LXStoredColors::GrayOrRGB;
  bool isLinear = false;  // whether colours are linear if the file has no profile
  size_t partBytes = 0;   // size of the largest strip or tile, which is decompressed beside the pixels

  // Whether `p` decodes to the same size and kind of pixels, so that memory for this image also suits `p`.
  bool hasFormOf(const Picture& p) const {
    return width == p.width && height == p.height && kind == p.kind && colors == p.colors;
  }
};

// Gives the next row from the top; null when it can't be had.
using NextRow = std::function<const uint8_t*()>;

// Whether a TIFF compression shrinks blank images to almost nothing: fax, JBIG, LERC, LZMA, ZSTD, WebP.
inline bool shrinksBlanks(int compression) {
  constexpr int kKinds[] = {2, 3, 4, 32771, 34661, 34887, 34925, 50000, 50001};
  return std::ranges::count(kKinds, compression) > 0;
}
// Whether a TIFF file of this length can contain the image of a page. Without compression, only sparse files are
// shorter than their pixels: they leave out blank strips or tiles, of large images up to 15 of 16.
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
  // Describes the image of a page. `page` is the offset of its IFD. Returns false if that is damaged or unsupported.
  bool (*describe)(File, size_t page, Picture&);
  // CMYK and L*a*b* fill all four components, so their alpha goes into `alpha`, one value for each pixel.
  bool (*decode)(File, size_t page, const Picture&, uint8_t* pixels, size_t rowBytes, uint16_t* alpha,
                 const ForEachRange&);
  // Writes a file with nothing but the pixels, as one strip, in components of 8 or 16 bits or floats of 32.
  bool (*encode)(const Picture&, bool compressed, const NextRow&, std::vector<uint8_t>& file);
};

// Channel names in the order of a pixel's components: red, green, blue and alpha, or gray and alpha. A name is empty
// if the file lacks that channel.
using EXRChannels = std::array<std::string, 4>;

// For OpenEXR files that the library's C interface can't decode. These functions decode some rows of the image that
// begins at `pixels`.
struct EXRModule {
  bool (*decodeChannels)(File, int part, const Picture&, const EXRChannels&, Rows, uint8_t* pixels, size_t rowBytes);
  // Writes RGBA in half floats. Only for the first part.
  bool (*decodeLumaAndChroma)(File, int part, const Picture&, const EXRChannels&, Rows, uint8_t* pixels,
                              size_t rowBytes);
  bool (*decodeDeep)(File, int part, const Picture&, const EXRChannels&, Rows, uint8_t* pixels, size_t rowBytes);
};

// Code points for colours by ISO 23091-2; 2 means unspecified.
struct ColorCode {
  uint16_t primaries = 2, transfer = 2, matrix = 2;
  bool operator==(const ColorCode&) const = default;
};

// What the darkest and the brightest pixels of a depth map stand for, in metres or in their inverse.
struct DepthRange {
  double darkest = 0, brightest = 1;
  bool inMetres = false;
};

// Shared, because several images of a file may have the same Exif or XMP block.
using SharedBytes = std::shared_ptr<const std::vector<uint8_t>>;

// The clean aperture: the part of the coded image that is shown. The alpha channel and auxiliary images
// may cover the whole coded image.
struct HEIFCrop {
  double left = 0, top = 0, width = 0, height = 0;  // in pixels of the stored picture
  double wholeWidth = 0, wholeHeight = 0;           // 0 without a crop

  struct Area {
    size_t left = 0, top = 0, width, height;
  };
  // Returns the area of an alpha or auxiliary image of size `w` × `h` that belongs to the crop. `isCropped` tells that
  // this image has a clean aperture of its own. The result is the whole image if its proportions differ, if it already
  // has the cropped size, or if both crops only remove the padding of the last coding blocks.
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
  uint32_t item = 0, master = 0;         // item IDs; a thumbnail or auxiliary image has a master
  uint32_t thumbnail = 0;                // the item of its thumbnail
  bool oneByOne = false;                 // its tiles are decoded in their order, on the caller's thread
  double black = 0, white = 255;         // the values that libheif decodes black and white to, scaled to 8 bits
  SharedBytes exif, xmp;                 // never null
  std::vector<HEIFPicture> auxiliaries;  // other than alpha
  HEIFCrop crop;                         // the image's, or its master's
  std::string role;                      // the type of an auxiliary image, such as "urn:…"
  DepthRange depth;
};

struct HEIFInput : Picture {
  NextRow row;
  // Instead of `row`, planes of Y'CbCr 4:2:0 with 10 bits, in the upper bits of 16. `chroma` has Cb and Cr in turn.
  const uint16_t* luma = nullptr;
  const uint16_t* chroma = nullptr;
  size_t lumaRow = 0, chromaRow = 0;  // in samples
  int quality = 0;
  int thumbnailSide = 0;  // 0 for no thumbnail
  uint16_t lightLevel = 0;
  ColorCode color;
  File profile, exif, xmp;
};

// How many pixels a HEIF file of that length may allocate. Only a huge image of a single colour needs more.
inline size_t mostHEIFPixels(size_t length) { return (32 << 20) + length * 16384; }

inline constexpr size_t kLongestHEIFSide = 32768;  // libheif refuses files with longer images

// Allocates the pixels and sets the distance between rows in bytes. Returns null if there is no memory.
using MakePixels = std::function<uint8_t*(size_t width, size_t height, size_t& rowBytes)>;

// libheif's context of an opened file, reused by later calls. Only one call at a time may use it. The first call
// gets an empty pointer and sets it.
using OpenHEIF = std::shared_ptr<void>;

struct HEIFModule {
  // Lists the images of a file, the primary item first, without thumbnails and auxiliary images. `besideMain`, unless
  // 0, is an item to list among the primary item's auxiliaries although the file doesn't reference it as one.
  bool (*describe)(File, uint32_t besideMain, std::vector<HEIFPicture>&);
  // The pixels are of the picture's `kind`, but their number may differ if the file describes itself wrongly.
  bool (*decode)(File, const HEIFPicture&, const MakePixels&, OpenHEIF&);
  // The first input becomes the primary item. `items` receives the item IDs.
  bool (*encode)(std::span<const HEIFInput>, std::vector<uint8_t>& file, std::vector<uint32_t>& items);
};

inline constexpr const char* kModuleSymbol = "codexa_module";

}  // namespace codexa
