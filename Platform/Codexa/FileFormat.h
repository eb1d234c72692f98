// What each image file format provides: detection, a reader and a writer. Internal to Codexa.
#pragma once
#include <memory>
#include <optional>
#include <span>

#include "Codexa/FileError.h"
#include "Codexa/ImageDestination.h"
#include "Codexa/LightLevel.h"
#include "Codexa/PicturesOnDemand.h"

// One file, opened. Its functions may be called on several threads at once.
class LXFileReader {
 public:
  virtual ~LXFileReader() = default;
  virtual size_t count() const { return 1; }
  virtual Ref<BWDictionary> properties(size_t index) const = 0;
  // Size, pixel kind and colour space of the decoded image, if they are known before decoding.
  virtual std::optional<LXPictureForm> form(size_t) const { return {}; }
  virtual LXLightLevel lightLevel(size_t) const { return {}; }
  // Decodes an image. It may be smaller by up to about `factor` if that is faster to decode;
  // the caller reduces it further.
  virtual Ref<LXImage> image(size_t index, size_t factor, Ref<BWError>* error) const = 0;
  virtual Ref<LXImage> thumbnail(size_t) const { return nullptr; }  // the thumbnail stored in the file
  virtual Ref<BWDictionary> auxiliary(size_t, std::string_view) const { return nullptr; }
  // Only for RAW files: the image as the sensor measured it, and properties that tell how to develop it.
  virtual Ref<BWDictionary> sensorProperties(const Ref<BWDictionary>&) const { return nullptr; }
  virtual Ref<LXImage> sensorImage(Ref<BWError>*) const { return nullptr; }
};

struct LXFileFormat {
  const char* type;
  bool (*matches)(std::span<const uint8_t>);
  std::unique_ptr<LXFileReader> (*open)(const Ref<BWData>&, Ref<BWError>*);
  Ref<BWData> (*write)(const LXImageDestination&, Ref<BWError>*);
};

std::span<const LXFileFormat> LXFileFormats();

Ref<BWData> LXDataWithVector(std::vector<uint8_t>);  // moves the vector into the data, without a copy

bool LXIsPNG(std::span<const uint8_t>);
std::unique_ptr<LXFileReader> LXOpenPNG(const Ref<BWData>&, Ref<BWError>*);
Ref<BWData> LXWritePNG(const LXImageDestination&, Ref<BWError>*);
bool LXIsJPEG(std::span<const uint8_t>);
std::unique_ptr<LXFileReader> LXOpenJPEG(const Ref<BWData>&, Ref<BWError>*);
Ref<BWData> LXWriteJPEG(const LXImageDestination&, Ref<BWError>*);
bool LXIsTIFF(std::span<const uint8_t>);
std::unique_ptr<LXFileReader> LXOpenTIFF(const Ref<BWData>&, Ref<BWError>*);
Ref<BWData> LXWriteTIFF(const LXImageDestination&, Ref<BWError>*);
bool LXIsHEIF(std::span<const uint8_t>);
std::unique_ptr<LXFileReader> LXOpenHEIF(const Ref<BWData>&, Ref<BWError>*);
Ref<BWData> LXWriteHEIF(const LXImageDestination&, Ref<BWError>*);
bool LXIsEXR(std::span<const uint8_t>);
std::unique_ptr<LXFileReader> LXOpenEXR(const Ref<BWData>&, Ref<BWError>*);
Ref<BWData> LXWriteEXR(const LXImageDestination&, Ref<BWError>*);
