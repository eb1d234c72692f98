/*
 * Offers the TIFF functions to the host through one exported table, and writes TIFF files.
 * `encode` pulls rows one at a time from the caller, packs them, and lets libtiff append them to a
 * vector as a single strip.
 */
#include <cstring>

#include "Decoder.h"
#include "Stream.h"

namespace {

constexpr size_t kTagBytes = 512;

bool canUnpack(int compression) { return TIFFIsCODECConfigured(static_cast<uint16_t>(compression)) != 0; }

bool encode(const codexa::Picture& p, bool compressed, const codexa::NextRow& next, std::vector<uint8_t>& file) {
  const bool alpha = p.kind.alpha != LXAlpha::None;
  const size_t samples = (p.kind.gray ? 1 : 3) + alpha, sample = p.kind.sampleBytes();
  const size_t rowBytes = p.width * samples * sample;
  // Without compression the size is known beforehand, so the vector needn't be moved as it grows;
  // the extra bytes leave room for the tags.
  if (!compressed) file.reserve(rowBytes * p.height + kTagBytes);
  Stream stream{.output = &file};
  TIFFFile t = openStream(stream);
  if (!t) return false;
  const auto set = [&](uint32_t tag, auto value) { TIFFSetField(t.get(), tag, value); };
  set(TIFFTAG_IMAGEWIDTH, static_cast<uint32_t>(p.width));
  set(TIFFTAG_IMAGELENGTH, static_cast<uint32_t>(p.height));
  set(TIFFTAG_BITSPERSAMPLE, 8 * static_cast<int>(sample));
  set(TIFFTAG_SAMPLESPERPIXEL, static_cast<int>(samples));
  set(TIFFTAG_SAMPLEFORMAT, p.kind.isFloat() ? SAMPLEFORMAT_IEEEFP : SAMPLEFORMAT_UINT);
  set(TIFFTAG_PHOTOMETRIC, p.kind.gray ? PHOTOMETRIC_MINISBLACK : PHOTOMETRIC_RGB);
  set(TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
  set(TIFFTAG_ROWSPERSTRIP, static_cast<uint32_t>(p.height));
  set(TIFFTAG_COMPRESSION, compressed ? COMPRESSION_LZW : COMPRESSION_NONE);
  // This predictor stores differences between neighbouring integers, so floats go without it.
  if (compressed && !p.kind.isFloat()) set(TIFFTAG_PREDICTOR, PREDICTOR_HORIZONTAL);
  if (alpha) {
    const uint16_t kind = p.kind.alpha == LXAlpha::Straight ? EXTRASAMPLE_UNASSALPHA : EXTRASAMPLE_ASSOCALPHA;
    TIFFSetField(t.get(), TIFFTAG_EXTRASAMPLES, 1, &kind);
  }
  std::vector<uint8_t> row(rowBytes);
  for (size_t y = 0; y < p.height; y++) {
    const uint8_t* from = next();
    if (!from) return false;
    // The source advances by its own pixel size, but only the samples declared above are copied.
    for (size_t x = 0; x < p.width; x++)
      std::memcpy(&row[x * samples * sample], from + x * p.kind.bytes(), samples * sample);
    if (TIFFWriteScanline(t.get(), row.data(), static_cast<uint32_t>(y), 0) < 0) return false;
  }
  // Flushing here, before the handle goes, lets a failed write reach the caller.
  return TIFFFlush(t.get());
}

}  // namespace

// C linkage keeps the name unmangled, so that it can be looked up at run time. The initializers
// are positional and must follow the order of the struct's members.
extern "C" __attribute__((visibility("default")))
const codexa::TIFFModule codexa_module{&canUnpack, &countPages, &describe, &decode, &encode};
