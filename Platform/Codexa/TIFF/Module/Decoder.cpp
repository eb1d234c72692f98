#include "Decoder.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "Codexa/Budget.h"
#include "Lengths.h"
#include "Measurements.h"
#include "Palette.h"
#include "Parts.h"
#include "Samples.h"
#include "SharedColors.h"
#include "Stream.h"

namespace {

// The strips or tiles of a file. Each contains all samples of its pixels, or only one if the planes are separate.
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
  uint32_t partAt(TIFF* t, uint32_t x, uint32_t y, uint16_t plane) const {
    return tiled ? TIFFComputeTile(t, x, y, 0, plane) : TIFFComputeStrip(t, y, plane);
  }
  bool read(TIFF* t, uint32_t index, size_t needed, std::vector<uint8_t>& to) const {
    const auto size = static_cast<tmsize_t>(to.size());
    const tmsize_t got =
        tiled ? TIFFReadEncodedTile(t, index, to.data(), size) : TIFFReadEncodedStrip(t, index, to.data(), size);
    return got >= 0 && static_cast<size_t>(got) >= needed;
  }
};

// Fills a strip or tile with one value. Returns false if the samples can't have that value.
bool fill(std::span<uint8_t> part, const Layout& l, double value) {
  constexpr double kMost = 1L << 62;
  const size_t bytes = l.bits / 8;
  uint64_t sample = 0;
  if (value != 0) {
    if (l.bits % 8 != 0 || (l.isFloat() ? l.bits < 32 : !(std::fabs(value) < kMost))) return false;
    sample = !l.isFloat()   ? static_cast<uint64_t>(static_cast<int64_t>(value))
             : l.bits == 32 ? std::bit_cast<uint32_t>(static_cast<float>(value))
                            : std::bit_cast<uint64_t>(value);
  }
  if (sample == 0) std::ranges::fill(part, uint8_t{0});
  for (size_t at = 0; sample && at + bytes <= part.size(); at += bytes) std::memcpy(&part[at], &sample, bytes);
  return true;
}

// Calls `take` for the rows of all strips or tiles that begin within `range`. In those that the file leaves out, all
// pixels are the same; without `repeatsBlanks`, only one of them is passed, which is enough for statistics.
template <class Take>
bool forEachRun(TIFF* t, const Layout& l, codexa::Rows range, Take take, bool repeatsBlanks = true) {
  const Division division(t, l);
  const bool separate = l.planar == PLANARCONFIG_SEPARATE;
  const size_t stride = separate ? 1 : l.samples, taken = l.colorSamples() + (l.kind().alpha != LXAlpha::None);
  const auto bytesOf = [&](size_t pixels) { return (pixels * stride * l.bits + 7) / 8; };
  const size_t partRow = bytesOf(division.width);
  if (division.width == 0 || division.height == 0 || division.bytes / division.height < partRow) return false;
  std::vector<uint8_t> part(division.bytes);
  for (uint16_t plane = 0; plane < (separate ? taken : 1); plane++)
    for (auto y = static_cast<uint32_t>(range.begin); y < range.end; y += division.height)
      for (uint32_t x = 0; x < l.width; x += division.width) {
        uint32_t rows = std::min(division.height, l.height - y), columns = std::min(division.width, l.width - x);
        const uint32_t index = division.partAt(t, x, y, plane);
        if (const auto blank = blankOfPartLeftOut(t, index)) {
          if (!repeatsBlanks) rows = columns = 1;
          if (!fill(std::span(part).first(rows * partRow), l, *blank)) return false;
        } else if (!division.read(t, index, (rows - 1) * partRow + bytesOf(columns), part)) {
          return false;
        }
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
      out[i * step] = l.isFloat()     ? labSample(std::bit_cast<float>(value), s > 0)  // only L*a*b* has floats here
                      : lab && !apart ? labSample(value, l.bits, s > 0, l.photometric == PHOTOMETRIC_CIELAB)
                                      : in16Bits(value, l.bits);
    }
  }
}

// CMYK is converted to RGB as if it was opaque, so it mustn't be premultiplied with alpha.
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

void makeRGB(const Layout& l, const Target& to) {
  constexpr float kFromXYZ[3][3] = {{3.2404542f, -1.5371385f, -0.4985314f},
                                    {-0.9692660f, 1.8760108f, 0.0415560f},
                                    {0.0556434f, -0.2040259f, 1.0572252f}};
  for (uint32_t y = 0; y < l.height; y++)
    for (uint32_t x = 0; x < l.width; x++) {
      auto* color = reinterpret_cast<float*>(to.at(x, y));
      const float xyz[] = {color[0], color[1], color[2]};
      for (int i = 0; i < 3; i++)
        color[i] = kFromXYZ[i][0] * xyz[0] + kFromXYZ[i][1] * xyz[1] + kFromXYZ[i][2] * xyz[2];
    }
}

// A small image in a hostile file can have huge tiles, or thousands of samples per pixel. Returns false if decoding
// takes far more memory or time than the file's length and `pixelBytes`, the size of the decoded image, suggest.
bool isWorthReading(TIFF* t, const Layout& l, const codexa::Picture& picture, codexa::File file, size_t pixelBytes) {
  const Division division(t, l);
  const uint32_t parts = division.tiled ? TIFFNumberOfTiles(t) : TIFFNumberOfStrips(t);
  uint16_t compression = COMPRESSION_NONE;
  TIFFGetFieldDefaulted(t, TIFFTAG_COMPRESSION, &compression);
  return codexa::mayHold(file, picture, compression) &&
         codexa::mayUnpack(file.size(), pixelBytes, division.bytes, static_cast<double>(division.bytes) * parts) &&
         arePartsSound(t, file, division.width, division.height);
}

bool holdsPhotograph(TIFF* t, const Layout& l) {
  ColorRange range(l);
  const auto add = [&](const Run& run) {
    for (size_t i = 0; i < run.length; i++)
      for (size_t s = 0; s < run.used && run.first + s < l.colorSamples(); s++)
        range.add(numberAt(run.bytes, i * run.stride + s, l));
  };
  forEachRun(t, l, {0, l.height}, add, false);
  return range.isOfPhotograph();
}

bool decodeByLibrary(TIFF* t, const Layout& l, const Target& to) {
  // Passing the file's own orientation keeps the rows in the order in which they are stored.
  uint16_t orientation = ORIENTATION_TOPLEFT;
  TIFFGetFieldDefaulted(t, TIFFTAG_ORIENTATION, &orientation);
  if (!TIFFReadRGBAImageOriented(t, l.width, l.height, reinterpret_cast<uint32_t*>(to.pixels), orientation, 1))
    return false;
  // libtiff writes rows without padding. Move them to where they belong, the last one first.
  const size_t row = size_t{l.width} * 4;
  for (size_t y = l.height; y-- > 1 && row != to.rowBytes;)
    std::memmove(to.pixels + y * to.rowBytes, to.pixels + y * row, row);
  return true;
}

codexa::Picture pictureOf(const Layout& l) {
  codexa::Picture picture{l.width, l.height, l.bits, l.kind(), l.colors(), l.kind().isFloat()};
  if (l.isForeign() && picture.kind.alpha != LXAlpha::None) picture.kind.alpha = LXAlpha::Straight;
  return picture;
}

}  // namespace

size_t countPages(codexa::File file) {
  Stream stream{file};
  const TIFFFile t = openStream(stream);
  return t ? TIFFNumberOfDirectories(t.get()) : 0;
}

bool describe(codexa::File file, size_t page, codexa::Picture& picture) {
  Stream stream{.input = file, .page = page};
  const TIFFFile t = openStream(stream);
  if (!t) return false;
  const Layout l(t.get());
  picture = pictureOf(l);
  picture.partBytes = Division(t.get(), l).bytes;
  // Photographs in 32-bit integers hardly shrink, so what is much larger than the file is taken for measurements.
  if (picture.isLinear && l.format == SAMPLEFORMAT_UINT)
    picture.isLinear = !isWorthReading(t.get(), l, picture, file, 0) || !holdsPhotograph(t.get(), l);
  char why[1024];
  // libtiff would convert any set of inks to RGB, whatever their colours are. So only CMYK is read, and not by libtiff.
  const bool isKnownThere = l.photometric != PHOTOMETRIC_SEPARATED && !l.isForeign();
  return l.width && l.height && (l.way() != Way::ByLibrary || (isKnownThere && TIFFRGBAImageOK(t.get(), why)));
}

bool decode(codexa::File file, size_t page, const codexa::Picture& picture, uint8_t* pixels, size_t rowBytes,
            uint16_t* alpha, const codexa::ForEachRange& forEachRange) {
  Stream stream{.input = file, .page = page};
  TIFFFile t = openStream(stream);
  const bool copies = t && areLengthsDispensable(t.get(), file);
  if (copies) t = openStream(stream, false);
  if (!t) return false;
  const Layout l(t.get());
  // The memory was allocated for the image that `describe` found. A hostile file can give another one now if its IFD
  // overlaps the header, where `beginWithPage` changes bytes.
  if (!pictureOf(l).hasFormOf(picture) || !isWorthReading(t.get(), l, picture, file, rowBytes * l.height)) return false;
  const Target target{pixels, rowBytes, picture.kind, alpha};
  const Way way = l.way();
  if (way == Way::ByLibrary)
    return hasSharedColors(t.get(), l) ? decodeSharedColors(t.get(), l, target) : decodeByLibrary(t.get(), l, target);
  const auto table = way == Way::LookedUp ? tableOf(t.get(), l) : std::vector<Entry>();
  if (way == Way::LookedUp && table.empty()) return false;
  const auto take = [&](const Run& run) {
    switch (way) {
      case Way::Copied: return copy(run, target);
      case Way::MadeFloat: return makeFloat(run, l, target);
      case Way::LookedUp: return lookUp(run, l, table, target);
      default: return widen(run, l, target);
    }
  };
  const auto decodeRows = [&](codexa::Rows rows) {
    if (rows.begin == 0) return forEachRun(t.get(), l, rows, take);
    Stream own{.input = file, .page = page};  // other threads need a file of their own, as libtiff isn't thread-safe
    const TIFFFile opened = openStream(own, !copies);
    // A new Layout, because its constructor makes libtiff decode LogLuv to floats.
    return opened && forEachRun(opened.get(), Layout(opened.get()), rows, take);
  };
  if (!forEachRange(Division(t.get(), l).height, decodeRows)) return false;
  if (l.isLog && !l.isGray()) makeRGB(l, target);
  if (way == Way::MadeFloat && l.format == SAMPLEFORMAT_UINT && !picture.isLinear) scalePhotograph(l, target);
  if (picture.kind.sample == LXSample::Float32 && picture.kind.alpha != LXAlpha::None) scaleAlpha(l, target);
  if (l.colors() == LXStoredColors::Inks && l.kind().alpha == LXAlpha::Premultiplied) unpremultiplyInks(l, target);
  if (l.photometric == PHOTOMETRIC_MINISWHITE && !picture.kind.isFloat()) invert(l, target);
  return true;
}
