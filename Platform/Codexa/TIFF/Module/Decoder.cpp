#include "Decoder.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "Samples.h"
#include "Stream.h"

namespace {

struct Layout {
  uint32_t width = 0, height = 0;
  uint16_t bits = 1, samples = 1, format = SAMPLEFORMAT_UINT, photometric = 0, planar = PLANARCONFIG_CONTIG;
  uint16_t extras = 0, inks = INKSET_CMYK;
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
    TIFFGetField(t, TIFFTAG_INKSET, &inks);
    if (format == SAMPLEFORMAT_VOID) format = SAMPLEFORMAT_UINT;
  }
  bool isGray() const { return photometric == PHOTOMETRIC_MINISBLACK || photometric == PHOTOMETRIC_MINISWHITE; }
  bool isRGB() const { return photometric == PHOTOMETRIC_RGB && samples >= 3; }
  LXStoredColors colors() const {
    if (photometric == PHOTOMETRIC_SEPARATED && inks == INKSET_CMYK && samples - extras == 4)
      return LXStoredColors::Inks;
    const bool lab = photometric == PHOTOMETRIC_CIELAB || photometric == PHOTOMETRIC_ICCLAB;
    return lab && samples >= 3 && (bits == 8 || bits == 16) ? LXStoredColors::Lab : LXStoredColors::GrayOrRGB;
  }
  bool isForeign() const { return colors() != LXStoredColors::GrayOrRGB; }
  uint16_t colorSamples() const { return isGray() ? 1 : colors() == LXStoredColors::Inks ? 4 : 3; }

  // The samples are taken as they are, made 16 bits wide, or made floats; libtiff itself turns the others into 8-bit
  // RGBA.
  bool isDirect() const {
    const bool integers = format == SAMPLEFORMAT_UINT && (bits == 8 || bits == 16);
    const bool floats = format == SAMPLEFORMAT_IEEEFP && (bits == 16 || bits == 32);
    return (integers || floats) && (isGray() || isRGB());
  }
  bool isWidened() const {
    const bool fewGrays = isGray() && (bits == 1 || bits == 2 || bits == 4);
    return format == SAMPLEFORMAT_UINT && bits >= 1 && bits <= 32 && !isDirect() && !fewGrays && !isMadeFloat() &&
           (isGray() || isRGB() || isForeign());
  }
  // Measurements such as heights below the sea, and the numbers of labels, of which 16 bits may leave nothing.
  bool isMadeFloat() const {
    const bool isSigned = format == SAMPLEFORMAT_INT && (bits == 8 || bits == 16 || bits == 32);
    const bool isDouble = format == SAMPLEFORMAT_IEEEFP && bits == 64;
    return ((isSigned || isDouble) && (isGray() || isRGB())) ||
           (format == SAMPLEFORMAT_UINT && bits > 16 && bits <= 32 && isGray());
  }
  bool isForLibrary() const { return !isDirect() && !isWidened() && !isMadeFloat(); }
  LXPixelKind kind() const {
    if (isForLibrary()) return {LXSample::Integer8, false, extras > 0 ? LXAlpha::Premultiplied : LXAlpha::None};
    LXPixelKind kind{bits == 8 && isDirect() ? LXSample::Integer8 : LXSample::Integer16, isGray()};
    if (format == SAMPLEFORMAT_IEEEFP || isMadeFloat())
      kind.sample = bits == 16 && isDirect() ? LXSample::Float16 : LXSample::Float32;
    if (isRGB() && samples == 4 && (extras == 0 || extraKinds[0] == EXTRASAMPLE_UNSPECIFIED))
      kind.alpha = LXAlpha::Straight;  // as all programs take it
    if (extras > 0 && extraKinds && samples > colorSamples()) {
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
  uint16_t* alpha;  // where it is kept apart
  uint8_t* at(size_t x, size_t y) const { return pixels + y * rowBytes + x * kind.bytes(); }
};

// Pixels of one row, as a strip or tile has them.
struct Run {
  const uint8_t* bytes;
  uint32_t x, y, length;
  size_t stride;       // samples from pixel to pixel
  size_t first, used;  // of a pixel's samples
};

template <class Take>
bool forEachRun(TIFF* t, const Layout& l, Take take) {
  const Division division(t, l);
  const bool separate = l.planar == PLANARCONFIG_SEPARATE;
  const size_t stride = separate ? 1 : l.samples, taken = l.colorSamples() + (l.kind().alpha != LXAlpha::None);
  const auto bytesOf = [&](size_t pixels) { return (pixels * stride * l.bits + 7) / 8; };
  const size_t partRow = bytesOf(division.width);
  if (division.width == 0 || division.height == 0 || division.bytes / division.height < partRow) return false;
  std::vector<uint8_t> part(division.bytes);
  for (uint16_t plane = 0; plane < (separate ? taken : 1); plane++)
    for (uint32_t y = 0; y < l.height; y += division.height)
      for (uint32_t x = 0; x < l.width; x += division.width) {
        const uint32_t rows = std::min(division.height, l.height - y), columns = std::min(division.width, l.width - x);
        if (!division.read(t, x, y, plane, (rows - 1) * partRow + bytesOf(columns), part)) return false;
        for (uint32_t row = 0; row < rows; row++)
          take(Run{part.data() + row * partRow, x, y + row, columns, stride, plane, separate ? 1 : taken});
      }
  return true;
}

void copy(const Run& run, const Target& to) {
  const size_t sample = to.kind.sampleBytes(), pixel = to.kind.bytes();
  uint8_t* out = to.at(run.x, run.y) + run.first * sample;
  for (size_t i = 0; i < run.length; i++)
    std::memcpy(out + i * pixel, run.bytes + i * run.stride * sample, run.used * sample);
}

void widen(const Run& run, const Layout& l, const Target& to) {
  const bool lab = l.colors() == LXStoredColors::Lab;
  for (size_t s = run.first; s < run.first + run.used; s++) {
    const bool apart = to.alpha && s == l.colorSamples();
    uint16_t* out =
        apart ? to.alpha + size_t{run.y} * l.width + run.x : reinterpret_cast<uint16_t*>(to.at(run.x, run.y)) + s;
    const size_t step = apart ? 1 : to.kind.components();
    for (size_t i = 0; i < run.length; i++) {
      const uint32_t value = sampleAt(run.bytes, i * run.stride + s - run.first, l.bits);
      out[i * step] = lab && !apart ? labSample(value, l.bits, s > 0, l.photometric == PHOTOMETRIC_CIELAB)
                                    : in16Bits(value, l.bits);
    }
  }
}

// The numbers themselves.
void makeFloat(const Run& run, const Layout& l, const Target& to) {
  const auto valueAt = [&](size_t index) -> float {
    double value;
    if (l.format == SAMPLEFORMAT_IEEEFP) std::memcpy(&value, run.bytes + index * sizeof value, sizeof value);
    if (l.format == SAMPLEFORMAT_IEEEFP) return static_cast<float>(value);
    const uint32_t sample = sampleAt(run.bytes, index, l.bits);
    if (l.format == SAMPLEFORMAT_UINT) return static_cast<float>(sample);
    const unsigned unused = 32 - l.bits;
    return static_cast<float>(static_cast<int32_t>(sample << unused) >> unused);
  };
  for (size_t i = 0; i < run.length; i++)
    for (size_t s = 0; s < run.used; s++)
      reinterpret_cast<float*>(to.at(run.x + i, run.y))[run.first + s] = valueAt(i * run.stride + s);
}

// Labels stay as they are. What uses more than 16 bits is a photograph with white at its largest number.
void scalePhotograph(const Layout& l, const Target& to) {
  const auto forEachSample = [&](auto f) {
    for (size_t y = 0; y < l.height; y++)
      for (size_t i = 0; i < l.width; i++) f(*reinterpret_cast<float*>(to.at(i, y)));
  };
  const float white = static_cast<float>(std::exp2(l.bits) - 1);
  float largest = 0;
  forEachSample([&](float v) { largest = std::max(largest, v); });
  if (largest <= UINT16_MAX) return;
  const bool inverted = l.photometric == PHOTOMETRIC_MINISWHITE;
  forEachSample([&](float& v) { v = inverted ? 1 - v / white : v / white; });
}

// Inks are converted as they are where they cover all.
void unpremultiplyInks(const Layout& l, const Target& to) {
  for (size_t y = 0; y < l.height; y++) {
    auto* inks = reinterpret_cast<uint16_t*>(to.at(0, y));
    for (size_t i = 0; i < size_t{4} * l.width; i++)
      if (const uint32_t alpha = to.alpha[y * l.width + i / 4])
        inks[i] = static_cast<uint16_t>(std::min(inks[i] * 0xffffu / alpha, 0xffffu));
  }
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
  picture = {l.width, l.height, l.bits, l.kind(), l.colors(), l.kind().isFloat() && l.format != SAMPLEFORMAT_UINT};
  if (l.isForeign() && picture.kind.alpha != LXAlpha::None) picture.kind.alpha = LXAlpha::Straight;
  char why[1024];
  // libtiff would make colours of other inks without regard to what they are.
  const bool isKnownThere = l.photometric != PHOTOMETRIC_SEPARATED && !l.isForeign();
  return l.width && l.height && (!l.isForLibrary() || (isKnownThere && TIFFRGBAImageOK(t.get(), why)));
}

bool decode(codexa::File file, size_t page, const codexa::Picture& picture, uint8_t* pixels, size_t rowBytes,
            uint16_t* alpha) {
  Stream stream{file};
  const TIFFFile t = openStream(stream);
  if (!t || !TIFFSetDirectory(t.get(), static_cast<tdir_t>(page))) return false;
  const Layout l(t.get());
  // A small picture can have huge tiles, or thousands of samples for each pixel. As many as honest files may need are
  // taken for a part of it.
  constexpr size_t kUsualPart = 64 << 20;
  const size_t whole = picture.width * picture.height * picture.kind.bytes(), part = Division(t.get(), l).bytes;
  if (part / codexa::kLargestTIFFRatio > file.size() || part > std::max({kUsualPart, 4 * whole, 4 * file.size()}))
    return false;
  const Target target{pixels, rowBytes, picture.kind, alpha};
  if (l.isForLibrary()) return decodeByLibrary(t.get(), l, target);
  const auto take = [&](const Run& run) {
    l.isDirect() ? copy(run, target) : l.isMadeFloat() ? makeFloat(run, l, target) : widen(run, l, target);
  };
  if (!forEachRun(t.get(), l, take)) return false;
  if (l.isMadeFloat() && l.format == SAMPLEFORMAT_UINT) scalePhotograph(l, target);
  if (l.colors() == LXStoredColors::Inks && l.kind().alpha == LXAlpha::Premultiplied) unpremultiplyInks(l, target);
  if (l.photometric == PHOTOMETRIC_MINISWHITE && !picture.kind.isFloat()) invert(l, target);
  return true;
}
