// What a DNG file tells beyond its pixels: colours, the crop, and the corrections that it asks for. Internal to Codexa.
#pragma once
#include "Codexa/Metadata/ExifBlock.h"
#include "Codexa/RAW/Development.h"

class LXDNGTags {
 public:
  // For files other than DNG, the object has no tags, and changes nothing.
  LXDNGTags(std::span<const uint8_t> file, const LXTagDirectory& main);
  void describe(LXDevelopment&) const;
  // Whether the file has AsShotWhiteXY, but not AsShotNeutral.
  bool tellsLight() const;
  // The results of these two functions refer to the memory of this object.
  codexa::RAWDecoder::Correct correction(const codexa::RAWShot&) const;
  codexa::RAWDecoder::StoredCorrections storedCorrections() const;
  codexa::UnevenBlack unevenBlack(const codexa::RAWShot&) const;
  std::optional<std::vector<uint8_t>> rowsOfTiles(std::span<const uint8_t> file) const;
  size_t widthOfCompressedTiles() const;  // 0 if there are none
  const char* whyUnsupported() const;     // null for a file that can be read

 private:
  bool isLossy() const;
  bool hasUnusualMosaic() const;
  bool hasUnusualOrder() const;
  std::vector<double> numbers(uint16_t tag, size_t most = 16) const;
  std::span<const uint8_t> bytes(uint16_t tag) const;
  void cropAsChosen(codexa::Area&) const;
  void tellOfSkippedOpcodes() const;
  codexa::BlackPattern blackPattern() const;
  codexa::Site moved(const codexa::RAWShot&) const;
  LXTagDirectory sensor_;  // the IFD of the sensor image
  LXTagDirectory tags_;    // the tags of the sensor image's IFD and of the main one
};

// Whether a TIFF file declares a sensor image.
bool LXTIFFIsRAW(std::span<const uint8_t> file);
// Whether a TIFF file has a sensor image, and all its other images are previews.
bool LXTIFFHasOnlySensorsPicture(std::span<const uint8_t> file);
// Whether a file may have a sensor image. Most RAW files begin with a preview that looks like any TIFF image.
bool LXTIFFMayBeRAW(std::span<const uint8_t> file);
