/*
 * Builds a PNG file in memory as a list of byte blocks and joins them at the end. LXWritePNG
 * settles which kind of pixel the file gets, then the helpers append finished chunks to one list
 * in the order of the file, and a helper that has nothing to tell appends nothing. The pixels are
 * encoded separately and come last, because their chunks end with "IEND".
 */
#include <algorithm>
#include <cmath>

#include "Basework/Formats/BigEndian.h"
#include "Codexa/FileFormat.h"
#include "Codexa/Metadata/FileMetadata.h"
#include "Codexa/Metadata/FileRecord.h"
#include "Codexa/PNG/Deflate.h"
#include "Codexa/PNG/PNGChunks.h"
#include "Codexa/PNG/PNGStrips.h"
#include "Codexa/Strips.h"
#include "Lattix/Color/CodedSpaces.h"

namespace {

using Bytes = std::vector<uint8_t>;

// The colour type is a sum of bits: 0 for gray, 4 for gray with alpha, 2 for RGB, 6 for RGB with
// alpha. The three zeros at the end mean deflate, the standard row filters and no interlacing.
Bytes header(const LXImage& image, const LXPixelKind& kind) {
  constexpr uint8_t kColor = 2, kAlpha = 4;
  Bytes content;
  BWAppendBig(content, static_cast<uint32_t>(image.width()));
  BWAppendBig(content, static_cast<uint32_t>(image.height()));
  const int color = (kind.gray ? 0 : kColor) | (kind.alpha != LXAlpha::None ? kAlpha : 0);
  content.insert(content.end(), {static_cast<uint8_t>(8 * kind.sampleBytes()), static_cast<uint8_t>(color), 0, 0, 0});
  return LXPNGChunk("IHDR", content);
}

void addColors(std::vector<Bytes>& chunks, const Ref<LXColorSpace>& space) {
  if (LXColorSpaceIsHDR(space)) {
    const LXColorCode code = LXColorSpaceGetCode(space);
    // The 0 says that the samples are RGB without a matrix, and the 1 that they use the full
    // range. An HDR space still goes on to the profile below, for readers that don't know this
    // chunk.
    const uint8_t content[] = {static_cast<uint8_t>(code.primaries), static_cast<uint8_t>(code.transfer), 0, 1};
    chunks.push_back(LXPNGChunk("cICP", content));
  }
  constexpr uint8_t kRelativeIntent = 1;
  if (LXColorSpaceGetName(space) == kLXColorSpaceSRGB) {
    chunks.push_back(LXPNGChunk("sRGB", {&kRelativeIntent, 1}));
  } else if (const auto profile = LXColorSpaceCopyEquivalentICCData(space)) {
    // The length is given because the constructor would otherwise stop at the first zero: 11
    // letters and 2 zeros.
    constexpr std::string_view kName("ICC profile\0\0", 13);  // a zero that ends it, and the compression method
    Bytes content(kName.begin(), kName.end());
    const Bytes packed = LXDeflate(*profile);
    content.insert(content.end(), packed.begin(), packed.end());
    chunks.push_back(LXPNGChunk("iCCP", content));
  }
}

void addLight(std::vector<Bytes>& chunks, const LXLightLevel& light) {
  if (light.brightest == 0) return;
  Bytes content;
  for (const double level : {light.brightest, light.mean})
    BWAppendBig(content, static_cast<uint32_t>(std::lround(level * kLXPNGLightSteps)));
  chunks.push_back(LXPNGChunk("cLLI", content));
}

void addResolution(std::vector<Bytes>& chunks, const BWDictionary& properties) {
  constexpr double kMetersPerInch = 0.0254, kMost = INT32_MAX;
  const auto [across, down] = LXResolutionOf(properties);
  if (across <= 0) return;
  Bytes content;
  // For example, 72 dots per inch are 2834.6 per metre, written as 2835. The lower limit keeps a
  // tiny resolution from becoming 0, the upper one is the largest integer that PNG allows.
  for (const double dots : {across, down})
    BWAppendBig(content, static_cast<uint32_t>(std::clamp(std::round(dots / kMetersPerInch), 1.0, kMost)));
  content.push_back(1);  // the unit: metre
  chunks.push_back(LXPNGChunk("pHYs", content));
}

void addXMP(std::vector<Bytes>& chunks, const BWData& xmp) {
  // The 17 letters are followed by five zeros: the end of the keyword, the compression flag and
  // method, and the ends of the empty language and translated keyword.
  constexpr std::string_view kKeyword("XML:com.adobe.xmp\0\0\0\0\0", 22);  // not packed, no language, no translation
  Bytes content(kKeyword.begin(), kKeyword.end());
  content.insert(content.end(), xmp.bytes(), xmp.bytes() + xmp.length());
  chunks.push_back(LXPNGChunk("iTXt", content));
}

Bytes text(const LXFileText& t) {
  const std::string inUTF8 = LXTextInUTF8(t.text);
  // "tEXt" holds Latin-1, which agrees with UTF-8 only in ASCII. The cast makes bytes from 0x80 up
  // negative even where char is unsigned.
  const bool isPlain = std::ranges::all_of(inUTF8, [](char c) { return static_cast<signed char>(c) >= 0; });
  std::string content = t.keyword + '\0';
  if (!isPlain) content += std::string(4, '\0');  // not packed, no language, no translation
  content += inUTF8;
  return LXPNGChunk(isPlain ? "tEXt" : "iTXt", {reinterpret_cast<const uint8_t*>(content.data()), content.size()});
}

}  // namespace

Ref<BWData> LXWritePNG(const LXImageDestination& d, Ref<BWError>* error) {
  LXPixelKind kind = LXPixelKindOf(d.image);
  // PNG has no floating-point samples and no premultiplied alpha, so both are replaced here,
  // before the header and the pixel encoder get the same kind.
  if (kind.sample != LXSample::Integer8) kind.sample = LXSample::Integer16;
  if (kind.alpha != LXAlpha::None) kind.alpha = LXAlpha::Straight;
  // The row is measured with four components for colour even without alpha, so at 8 bytes a pixel
  // the widest picture has 2^27 pixels.
  if (d.image->width() * kind.bytes() > kLXLongestPNGRow || d.image->height() > INT32_MAX)
    return LXImageFail(error, kLXImageErrorUnsupported, "The picture doesn't fit into a PNG file.");
  const LXFileMetadata metadata =
      LXMetadataForFile(LXPictureOf(d), {.resources = true, .comments = true, .otherTexts = true});
  std::vector<Bytes> before{{0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'}, header(*d.image, kind)};
  addColors(before, d.image->colorSpace());
  addLight(before, LXLightLevelForFile(d.image));
  addResolution(before, *d.properties);
  if (!metadata.tags.isEmpty()) before.push_back(LXPNGChunk("eXIf", LXWriteTags(metadata.tags)));
  if (const auto xmp = metadata.xmp()) addXMP(before, *xmp);
  for (const LXFileText& t : metadata.texts) before.push_back(text(t));
  if (!metadata.resources.empty())
    before.push_back(LXPNGProfileChunk("iptc", metadata.resources));  // the one name that all programs look under
  const auto pixels = LXEncodePNGPixels(d.image, kind);
  if (pixels.empty()) return LXImageFail(error, kLXImageErrorNoPixels, "The picture's pixels can't be had.");
  // The spans only point into `before` and `pixels`, so neither may change until the pieces are
  // joined.
  std::vector<std::span<const uint8_t>> pieces{before.begin(), before.end()};
  pieces.insert(pieces.end(), pixels.begin(), pixels.end());
  return LXDataByJoining(pieces, error);
}
