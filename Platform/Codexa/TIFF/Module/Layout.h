// What the samples of a TIFF file are, and how they become pixels.
#pragma once
#include <tiffio.h>

#include <cmath>

#include "Codexa/Modules.h"

enum class Way : uint8_t {
  Copied,
  Widened,  // converted to 16-bit integers
  // For measurements, such as heights below sea level, and for label numbers, which would become 0 in 16 bits.
  MadeFloat,
  LookedUp,   // in a table, for palettes and for grays with few bits
  ByLibrary,  // all other samples; libtiff itself converts most of them to 8-bit RGBA
};

struct Layout {
  uint32_t width = 0, height = 0;
  uint16_t bits = 1, samples = 1, format = SAMPLEFORMAT_UINT, photometric = 0, planar = PLANARCONFIG_CONTIG;
  uint16_t extras = 0, inks = INKSET_CMYK;
  uint16_t* extraKinds = nullptr;
  bool isLog = false;  // LogL or LogLuv: unlimited linear values, which libtiff returns as Y or as X, Y and Z

  explicit Layout(TIFF* t) {
    TIFFGetField(t, TIFFTAG_PHOTOMETRIC, &photometric);
    uint16_t compression = 0;
    TIFFGetField(t, TIFFTAG_COMPRESSION, &compression);
    isLog = (photometric == PHOTOMETRIC_LOGL || photometric == PHOTOMETRIC_LOGLUV) &&
            (compression == COMPRESSION_SGILOG || compression == COMPRESSION_SGILOG24) &&
            TIFFSetField(t, TIFFTAG_SGILOGDATAFMT, SGILOGDATAFMT_FLOAT);  // also changes the fields read below
    TIFFGetField(t, TIFFTAG_IMAGEWIDTH, &width);
    TIFFGetField(t, TIFFTAG_IMAGELENGTH, &height);
    TIFFGetFieldDefaulted(t, TIFFTAG_BITSPERSAMPLE, &bits);
    TIFFGetFieldDefaulted(t, TIFFTAG_SAMPLESPERPIXEL, &samples);
    TIFFGetFieldDefaulted(t, TIFFTAG_SAMPLEFORMAT, &format);
    TIFFGetFieldDefaulted(t, TIFFTAG_PLANARCONFIG, &planar);
    TIFFGetFieldDefaulted(t, TIFFTAG_EXTRASAMPLES, &extras, &extraKinds);
    TIFFGetField(t, TIFFTAG_INKSET, &inks);
    // Some L*a*b* files declare signed samples. That says nothing: a* and b* are always signed, and L* never is.
    if (format == SAMPLEFORMAT_VOID || (format == SAMPLEFORMAT_INT && photometric == PHOTOMETRIC_CIELAB))
      format = SAMPLEFORMAT_UINT;
  }
  bool isGray() const {
    return photometric == PHOTOMETRIC_MINISBLACK || photometric == PHOTOMETRIC_MINISWHITE || (isLog && samples == 1);
  }
  bool isPalette() const { return photometric == PHOTOMETRIC_PALETTE; }
  bool isRGB() const { return (photometric == PHOTOMETRIC_RGB || isLog) && samples >= 3; }
  LXStoredColors colors() const {
    if (photometric == PHOTOMETRIC_SEPARATED && inks == INKSET_CMYK && samples - extras == 4)
      return LXStoredColors::Inks;
    const bool lab = photometric == PHOTOMETRIC_CIELAB || photometric == PHOTOMETRIC_ICCLAB;
    const bool whole = !isFloat() && samples >= 3 && (bits == 8 || bits == 16),
               floats = isFloat() && samples == 3 && bits == 32;
    return lab && (whole || floats) ? LXStoredColors::Lab : LXStoredColors::GrayOrRGB;
  }
  bool isFloat() const { return format == SAMPLEFORMAT_IEEEFP; }
  bool isForeign() const { return colors() != LXStoredColors::GrayOrRGB; }
  uint16_t colorSamples() const { return isGray() || isPalette() ? 1 : colors() == LXStoredColors::Inks ? 4 : 3; }

  // The largest value of a sample, which is white in most files.
  float largestNumber() const {
    if (format == SAMPLEFORMAT_IEEEFP) return 1;
    return static_cast<float>(std::exp2(format == SAMPLEFORMAT_INT ? bits - 1 : bits) - 1);
  }
  Way way() const {
    const bool isPlain = isGray() || isRGB(), fewBits = bits == 1 || bits == 2 || bits == 4;
    switch (format) {
      case SAMPLEFORMAT_UINT:
        if (isPalette() ? fewBits || bits == 8 || bits == 16 : isGray() && fewBits) return Way::LookedUp;
        if (isPlain && (bits == 8 || bits == 16)) return Way::Copied;
        if (isPlain && ((bits > 16 && bits <= 32) || bits == 64)) return Way::MadeFloat;
        return bits >= 1 && bits <= 32 && (isPlain || isForeign()) ? Way::Widened : Way::ByLibrary;
      case SAMPLEFORMAT_INT:
        return isPlain && (bits == 8 || bits == 16 || bits == 32 || bits == 64) ? Way::MadeFloat : Way::ByLibrary;
      case SAMPLEFORMAT_IEEEFP:
        if (isPlain && (bits == 16 || bits == 32)) return Way::Copied;
        if (isPlain && (bits == 24 || bits == 64)) return Way::MadeFloat;
        return colors() == LXStoredColors::Lab ? Way::Widened : Way::ByLibrary;
      default: return Way::ByLibrary;
    }
  }
  LXPixelKind kind() const {
    const Way w = way();
    if (w == Way::ByLibrary) return {LXSample::Integer8, false, extras > 0 ? LXAlpha::Premultiplied : LXAlpha::None};
    LXPixelKind kind{LXSample::Integer16, isGray()};
    if (w == Way::LookedUp || (w == Way::Copied && bits == 8)) kind.sample = LXSample::Integer8;
    if (w == Way::MadeFloat || (w == Way::Copied && isFloat()))
      kind.sample = w == Way::Copied && bits == 16 ? LXSample::Float16 : LXSample::Float32;
    if (isRGB() && samples == 4 && (extras == 0 || extraKinds[0] == EXTRASAMPLE_UNSPECIFIED))
      kind.alpha = LXAlpha::Straight;  // other programs also take an undeclared fourth sample for alpha
    if (extras > 0 && extraKinds && samples > colorSamples()) {
      if (extraKinds[0] == EXTRASAMPLE_ASSOCALPHA) kind.alpha = LXAlpha::Premultiplied;
      if (extraKinds[0] == EXTRASAMPLE_UNASSALPHA) kind.alpha = LXAlpha::Straight;
    }
    return kind;
  }
};
