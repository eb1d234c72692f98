#include "Decoder.h"

#include <algorithm>
#include <cstring>

#include "Stream.h"

namespace {

struct Layout {
  uint32_t width = 0, height = 0;
  uint16_t bits = 1, samples = 1, format = SAMPLEFORMAT_UINT, photometric = 0, planar = PLANARCONFIG_CONTIG;
  uint16_t extras = 0;
  uint16_t* extraKinds = nullptr;

  explicit Layout(TIFF* t) {
    TIFFGetField(t, TIFFTAG_IMAGEWIDTH, &width);
    TIFFGetField(t, TIFFTAG_IMAGELENGTH, &height);
    TIFFGetFieldDefaulted(t, TIFFTAG_BITSPERSAMPLE, &bits);
    TIFFGetFieldDefaulted(t, TIFFTAG_SAMPLESPERPIXEL, &samples);
    TIFFGetFieldDefaulted(t, TIFFTAG_SAMPLEFORMAT, &format);
    TIFFGetFieldDefaulted(t, TIFFTAG_PLANARCONFIG, &planar);
    TIFFGetField(t, TIFFTAG_PHOTOMETRIC, &photometric);
    TIFFGetFieldDefaulted(t, TIFFTAG_EXTRASAMPLES, &extras, &extraKinds);
  }
  bool isGray() const { return photometric == PHOTOMETRIC_MINISBLACK || photometric == PHOTOMETRIC_MINISWHITE; }
  // Whether the samples can be taken as they are; libtiff itself turns the others into 8-bit RGBA.
  bool isDirect() const {
    const bool integers = format == SAMPLEFORMAT_UINT && (bits == 8 || bits == 16);
    const bool floats = format == SAMPLEFORMAT_IEEEFP && (bits == 16 || bits == 32);
    return (integers || floats) && (isGray() || (photometric == PHOTOMETRIC_RGB && samples >= 3));
  }
  LXPixelKind kind() const {
    if (!isDirect()) return {LXSample::Integer8, false, extras > 0 ? LXAlpha::Premultiplied : LXAlpha::None};
    LXPixelKind kind{bits == 8 ? LXSample::Integer8 : bits == 32 ? LXSample::Float32 : LXSample::Integer16, isGray()};
    if (bits == 16 && format == SAMPLEFORMAT_IEEEFP) kind.sample = LXSample::Float16;
    if (extras > 0 && extraKinds && samples > (isGray() ? 1 : 3)) {
      if (extraKinds[0] == EXTRASAMPLE_ASSOCALPHA) kind.alpha = LXAlpha::Premultiplied;
      if (extraKinds[0] == EXTRASAMPLE_UNASSALPHA) kind.alpha = LXAlpha::Straight;
    }
    return kind;
  }
};

// A file is divided into strips or tiles, each with all samples or, in separate planes, with one.
struct Division {
  bool tiled;
  uint32_t width, height;
  size_t bytes;

  Division(TIFF* t, const Layout& l) : tiled(TIFFIsTiled(t)), width(l.width), height(l.height) {
    if (tiled) {
      TIFFGetField(t, TIFFTAG_TILEWIDTH, &width);
      TIFFGetField(t, TIFFTAG_TILELENGTH, &height);
    } else {
      TIFFGetFieldDefaulted(t, TIFFTAG_ROWSPERSTRIP, &height);
      height = std::min(height, l.height);
    }
    bytes = tiled ? TIFFTileSize(t) : TIFFStripSize(t);
  }
  bool read(TIFF* t, uint32_t x, uint32_t y, uint16_t plane, size_t needed, std::vector<uint8_t>& to) const {
    const auto size = static_cast<tmsize_t>(to.size());
    const tmsize_t got = tiled ? TIFFReadEncodedTile(t, TIFFComputeTile(t, x, y, 0, plane), to.data(), size)
                               : TIFFReadEncodedStrip(t, TIFFComputeStrip(t, y, plane), to.data(), size);
    return got >= 0 && static_cast<size_t>(got) >= needed;
  }
};

struct Target {
  uint8_t* pixels;
  size_t rowBytes;
  LXPixelKind kind;
};

bool decodeDirect(TIFF* t, const Layout& l, const Target& to) {
  const Division division(t, l);
  const size_t sample = to.kind.sampleBytes(), pixel = to.kind.bytes();
  const bool separate = l.planar == PLANARCONFIG_SEPARATE;
  const size_t fileSamples = separate ? 1 : l.samples, filePixel = fileSamples * sample;
  const size_t taken = (to.kind.gray ? 1 : 3) + (to.kind.alpha != LXAlpha::None);
  if (division.width == 0 || division.height == 0 ||
      division.bytes < size_t{division.width} * division.height * filePixel)
    return false;
  std::vector<uint8_t> part(division.bytes);
  for (uint16_t plane = 0; plane < (separate ? taken : 1); plane++)
    for (uint32_t y = 0; y < l.height; y += division.height)
      for (uint32_t x = 0; x < l.width; x += division.width) {
        const uint32_t rows = std::min(division.height, l.height - y), columns = std::min(division.width, l.width - x);
        const size_t partRow = division.width * filePixel;
        if (!division.read(t, x, y, plane, (rows - 1) * partRow + columns * filePixel, part)) return false;
        for (uint32_t row = 0; row < rows; row++) {
          const uint8_t* from = part.data() + row * partRow;
          uint8_t* out = to.pixels + (y + row) * to.rowBytes + x * pixel + plane * sample;
          const size_t bytes = separate ? sample : taken * sample;
          for (uint32_t i = 0; i < columns; i++, from += filePixel, out += pixel) std::memcpy(out, from, bytes);
        }
      }
  return true;
}

void invert(const Layout& l, const Target& to) {
  for (uint32_t y = 0; y < l.height; y++)
    for (uint32_t x = 0; x < l.width; x++) {
      uint8_t* value = to.pixels + y * to.rowBytes + x * to.kind.bytes();
      for (size_t i = 0; i < to.kind.sampleBytes(); i++) value[i] = static_cast<uint8_t>(~value[i]);
    }
}

bool decodeByLibrary(TIFF* t, const Layout& l, const Target& to) {
  // In the order in which the rows are stored.
  uint16_t orientation = ORIENTATION_TOPLEFT;
  TIFFGetFieldDefaulted(t, TIFFTAG_ORIENTATION, &orientation);
  if (!TIFFReadRGBAImageOriented(t, l.width, l.height, reinterpret_cast<uint32_t*>(to.pixels), orientation, 1))
    return false;
  // They came without gaps.
  const size_t row = size_t{l.width} * 4;
  for (size_t y = l.height; y-- > 1 && row != to.rowBytes;)
    std::memmove(to.pixels + y * to.rowBytes, to.pixels + y * row, row);
  return true;
}

}  // namespace

size_t countPages(codexa::File file) {
  Stream stream{file};
  const TIFFFile t = openStream(stream);
  return t ? TIFFNumberOfDirectories(t.get()) : 0;
}

bool describe(codexa::File file, size_t page, codexa::Picture& picture) {
  Stream stream{file};
  const TIFFFile t = openStream(stream);
  if (!t || !TIFFSetDirectory(t.get(), static_cast<tdir_t>(page))) return false;
  const Layout l(t.get());
  picture = {l.width, l.height, l.bits, l.kind()};
  char why[1024];
  // libtiff would make colours of inks without regard to their profile.
  return l.width && l.height && l.photometric != PHOTOMETRIC_SEPARATED &&
         (l.isDirect() || TIFFRGBAImageOK(t.get(), why));
}

bool decode(codexa::File file, size_t page, const codexa::Picture& picture, uint8_t* pixels, size_t rowBytes) {
  Stream stream{file};
  const TIFFFile t = openStream(stream);
  if (!t || !TIFFSetDirectory(t.get(), static_cast<tdir_t>(page))) return false;
  const Layout l(t.get());
  // A small picture can claim huge tiles, or thousands of samples for each pixel.
  if (Division(t.get(), l).bytes / codexa::kLargestTIFFRatio > file.size()) return false;
  const Target target{pixels, rowBytes, picture.kind};
  if (!l.isDirect()) return decodeByLibrary(t.get(), l, target);
  if (!decodeDirect(t.get(), l, target)) return false;
  if (l.photometric == PHOTOMETRIC_MINISWHITE && !picture.kind.isFloat()) invert(l, target);
  return true;
}
