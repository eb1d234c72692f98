/*
 * Describes pixel formats with small tables and computes from them how a surface lies in memory.
 * PlexaLayout() picks the planes of a format, planeOf() sizes each one, and the plane's own code
 * leads through packingOf() to its bytes per pixel. Codes without an entry end up with a size of
 * 0, by which PlexaLayout() rejects them.
 */
#include "Plexa/Layout.h"

#include <string_view>

#include "Basework/Log.h"

namespace {

// The first character goes into the highest byte, as in literals such as 'BGRA', so both can be
// compared as numbers.
uint32_t codeAt(std::string_view codes, size_t at, size_t length) {
  uint32_t code = 0;
  for (const char c : codes.substr(at, length)) code = code << 8 | static_cast<uint8_t>(c);
  return code;
}

// Index of a code in a list of codes separated by single spaces, or -1.
int placeOf(uint32_t code, std::string_view codes) {
  // An entry takes five places, four characters and a space: in "420v 422v 444v", 422v starts at 5
  // and has index 1.
  for (size_t i = 0; i < codes.size(); i += 5)
    if (codeAt(codes, i, 4) == code) return static_cast<int>(i / 5);
  return -1;
}

struct Packing {
  uint8_t bytesPerElement, pixelsPerElement;
  uint8_t bytesPerPixel;    // 0 for formats with packed samples
  uint8_t samplesPerPixel;  // only for packed samples, of which a 32-bit word has three
  std::string_view codes;
};
constexpr Packing packings[] = {
    {1, 1, 1, 0, "L008 A008 1C08 vlI8"},
    {2, 1, 2, 0, "L00h A00h A016 1C0h 1C10 1C12 1C16 L010 L012 L016 vlIh vlI6 hdep hdis LA08 2C08 rgg4 grb4 gbr4 bgg4"},
    {2, 1, 0, 0, "LA88"},  // surfaces without bytesPerPixel can be read, but not allocated
    {4, 1, 4, 0, "L00f A00f 1C0f BGRA RGBA ABGR 2C0h 2C10 2C12 2C16 LA0h LA16 l10r w30r y408 vl10 vl30 vlIf fdep fdis"},
    {4, 2, 2, 0, "2vuy 2vuf yuvs yuvf"},
    {4, 3, 0, 1, "1c10"},
    {8, 3, 0, 2, "2c10"},
    {6, 1, 6, 0, "l48r vl3h"},
    {8, 1, 8, 0, "RGhA 2C0f LA0f c64r l64r w40a vl40"},
    {12, 1, 12, 0, "vl3f"},
    {16, 1, 16, 0, "RGfA"},
};
constexpr Packing rgbBytes{3, 1, 3, 0, {}}, argbBytes{4, 1, 4, 0, {}}, unknown{0, 1, 0, 0, {}};

const Packing& packingOf(uint32_t code) {
  if (code == 24) return rgbBytes;
  if (code == 32) return argbBytes;
  for (auto& p : packings)
    if (placeOf(code, p.codes) >= 0) return p;
  return unknown;
}

// Each list has the codes for 4:2:0, 4:2:2 and 4:4:4, in this order.
constexpr struct {
  std::string_view fullRange, videoRange;
  uint32_t luma, chroma;
} biplanar[] = {
    {"420f 422f 444f", "420v 422v 444v", '1C08', '2C08'}, {"hf20 hf22 hf44", "", '1C0h', '2C0h'},
    {"pf20 pf22 pf44", "p420 p422 p444", '1c10', '2c10'}, {"sf20 sf22 sf44", "sv20 sv22 sv44", '1C16', '2C16'},
    {"tf20 tf22 tf44", "tv20 tv22 tv44", '1C12', '2C12'}, {"xf20 xf22 xf44", "x420 x422 x444", '1C10', '2C10'},
};

// The last three characters of each compressed code, and the format that it has when uncompressed.
constexpr std::string_view compressed =
    "BGA=BGRA RhA=RGhA b38=b3a8 f4p=xf4p 44p=x44p w3r=w30r w4a=w40a l1r=l10r hf0=hf20 yuf=yuvf "
    "yus=yuvs 208=2C08 20h=2C0h 8f0=420f 8f2=422f 8f4=444f 8v0=420v 8v2=422v 8v4=444v xf0=pf20 "
    "xf2=pf22 xf4=pf44 xv0=p420 xv2=p422 xv4=p444 L08=L008 L0h=L00h L10=L010 L12=L012 L16=L016 ";

PlexaPlane planeOf(uint32_t code, uint64_t width, uint64_t height, uint64_t alignment, uint64_t offset) {
  PlexaPlane p{.width = width, .height = height, .offset = offset};
  // Rounds the row up to a multiple of `alignment`: 10 BGRA pixels need 40 bytes, which become 64
  // with an alignment of 32.
  p.bytesPerRow = (min_bytes_per_row(code, width) + alignment - 1) / alignment * alignment;
  p.size = p.bytesPerRow * height;
  p.bytesPerElement = bytes_per_element(code);
  p.elementWidth = pixels_per_element(code);
  return p;
}

}  // namespace

uint32_t equivalent_uncompressed_format(uint32_t code) {
  // One of these characters in front marks a compressed format, and the other three are looked up:
  // '&BGA' leads to 'BGRA'.
  if (std::string_view("&-/|").find(static_cast<char>(code >> 24)) == std::string_view::npos) return code;
  for (size_t i = 0; i < compressed.size(); i += 9)
    if (codeAt(compressed, i, 3) == (code & 0xFFFFFF)) return codeAt(compressed, i + 4, 4);
  return 0;
}

std::optional<PlexaBiplanarFormat> biplanar_format(uint32_t code) {
  code = equivalent_uncompressed_format(code);
  // The place in the list tells how chroma is shared: '422v' is at place 1, so two neighbours in a
  // row share a sample, but rows don't.
  for (auto& b : biplanar)
    for (const bool video : {false, true})
      if (const int place = placeOf(code, video ? b.videoRange : b.fullRange); place >= 0)
        return PlexaBiplanarFormat{b.luma, b.chroma, video, place < 2 ? 2u : 1u, place < 1 ? 2u : 1u};
  return {};
}

bool is_biplanar(uint32_t code) { return biplanar_format(code).has_value(); }

uint32_t format_for_plane(uint32_t code, size_t plane) {
  if (equivalent_uncompressed_format(code) != code) return 0;
  if (code == 'rg3f') return '1C0f';
  if (code == 'rg3h') return '1C0h';
  const auto b = biplanar_format(code);
  return !b ? code : plane ? b->chroma : b->luma;
}

uint32_t bytes_per_element(uint32_t code) { return packingOf(code).bytesPerElement; }

uint32_t pixels_per_element(uint32_t code) { return packingOf(code).pixelsPerElement; }

uint64_t min_bytes_per_row(uint32_t code, uint64_t width) {
  const Packing& p = packingOf(code);
  // At most one of the two terms isn't 0. Packed samples fill words of four bytes, three to a
  // word: 10 pixels of '2c10' have 20 samples and need 7 words, or 28 bytes.
  return p.bytesPerPixel * width + (p.samplesPerPixel * width + 2) / 3 * 4;
}

std::optional<PlexaProperties> PlexaLayout(uint64_t width, uint64_t height, uint64_t rowAlignment, uint32_t code) {
  if (!width || !height || width > kPlexaMaximumWidth || height > kPlexaMaximumHeight) return {};
  if (equivalent_uncompressed_format(code) != code) return {};
  const uint64_t alignment = rowAlignment ? rowAlignment : 32;
  PlexaProperties p{.width = width, .height = height, .pixelFormat = code};
  // Planes follow each other without gaps, so `allocSize` must grow only after planeOf() has used
  // it as the offset.
  const auto add = [&](uint32_t planeCode, uint64_t w, uint64_t h, uint64_t planeAlignment) {
    p.planes.push_back(planeOf(planeCode, w, h, planeAlignment, p.allocSize));
    p.allocSize += p.planes.back().size;
  };
  if (const auto b = biplanar_format(code)) {
    // Where two pixels share their chroma, the last pixel of an odd row has chroma of its own. The rows of the chroma
    // plane are longer then.
    const uint64_t shared = min_bytes_per_row(b->luma, b->chromaDivX);
    add(b->luma, width, height, alignment);
    // With a `rowAlignment` of 1, '420f' at a width of 5 gets luma rows of 5 bytes and chroma rows
    // of 6, for three pairs.
    add(b->chroma, b->chromaWidth(width), b->chromaHeight(height), (alignment + shared - 1) / shared * shared);
  } else if (code == 'rg3f' || code == 'rg3h') {
    for (int i = 0; i < 3; i++) add(format_for_plane(code, i), width, height, alignment);
  } else {
    const PlexaPlane whole = planeOf(code, width, height, alignment, 0);
    // The size is 0 for unknown codes, and also for 'LA88', whose bytesPerPixel is 0.
    if (!whole.size) {
      const char text[] = {char(code >> 24), char(code >> 16), char(code >> 8), char(code), 0};
      BWLog("plexa", "surface").log(BWLog::Default, "Surfaces can't have the format '%s'.", text);
      return {};
    }
    p.allocSize = whole.size;
    p.bytesPerElement = whole.bytesPerElement;
    p.elementWidth = whole.elementWidth;
  }
  // With several planes this is the total spread over the rows, not the row of one plane: '420f'
  // at 64 by 64 takes 4096 and 2048 bytes, so 96 per row.
  p.bytesPerRow = p.allocSize / height;
  return p;
}
