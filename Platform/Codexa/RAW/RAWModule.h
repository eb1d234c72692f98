// The interface between Codexa and its module for RAW files.
#pragma once
#include <array>
#include <memory>
#include <optional>
#include <variant>

#include "Codexa/Modules.h"

namespace codexa {

// Sensor values are scaled to this range for all cameras. Black isn't 0, because noise reaches far below it, most of
// all in a channel that is weak under a warm or cold light. If that was cut off, noise would no longer average out.
inline constexpr int kSensorBlack = 4096, kSensorWhite = 65535;

struct Area {
  size_t left = 0, top = 0, width = 0, height = 0;
};
struct Site {
  int column = 0, row = 0;
};

struct RAWShot {
  size_t width = 0, height = 0;  // the sensor image without covered pixels
  Site corner;                   // the image's offset in the unpacked data, which include covered pixels
  size_t unpacked = 0;           // number of pixels in the unpacked data
  Area crop;                     // the part of the image to show
  double wider = 1, higher = 1;  // by how much it was stretched, if pixels aren't square; 0 if they are rotated by 45°
  std::optional<Site> red;       // in each 2 × 2 of a Bayer mosaic; other sensors come with all colours in each pixel
  int orientation = 1;
  std::array<double, 9> xyzToCamera{};
  std::array<double, 3> neutral{};  // the camera's values for white in this light; zeroes if unknown
  bool hasOwnColors = true;         // otherwise LibRaw has converted them to linear sRGB
  std::string make, model;
  double sensitivity = 0, seconds = 0, aperture = 0, focalLength = 0;  // 0 when not told
};

// Lens correction from a centre outwards, in equal steps: the factors by which the distance is multiplied to find red,
// green and blue, and the gain that corrects vignetting.
using RadialTable = std::vector<std::array<float, 4>>;
inline constexpr size_t kRadialSteps = 128;

// Rows of red, green and blue bytes, valid during the call.
using TakePicture = std::function<void(const uint8_t* pixels, size_t width, size_t height)>;

// Black levels that repeat over the image, row by row. Each pixel has one for each of its colours.
struct BlackPattern {
  size_t rowLength = 1;
  std::vector<float> levels{0};
};

// By how much the black level differs between parts of the sensor image.
struct UnevenBlack {
  std::vector<float> columns, rows;  // for each column and row; empty if they don't differ
  Site moved;                        // the image's offset from the corner at which the levels begin
  BlackPattern pattern;              // only for pixels that have all colours
};

// Bad pixels: all within the areas, which are in the coordinates of all unpacked data, and all samples with this value.
// If a pixel has several colours, only those with the value are bad.
struct BadPixels {
  std::vector<Area> areas;
  std::optional<uint32_t> value;
};

// The sensor image, from kSensorBlack to kSensorWhite: one value for each pixel of a mosaic, otherwise several. Or, for
// StoredCorrections, all unpacked data with the values that the file has, where black is 0.
struct SensorValues {
  uint16_t* values = nullptr;
  size_t width = 0, height = 0, samples = 1, pitch = 0;  // pitch: values from one row to the next
  int black = kSensorBlack;
  static constexpr size_t kPeriod = 6;              // all mosaics repeat after 6 pixels, across and down
  std::array<uint8_t, kPeriod * kPeriod> colors{};  // of the mosaic's first 6 × 6 pixels; zeroes if there is no mosaic

  uint16_t* row(size_t y) const { return values + y * pitch; }
};

// Decodes one file, which is parsed and unpacked only once. Only one thread at a time may use it. Functions that read
// pixels throw std::bad_alloc if memory runs out; you may then call them again.
class RAWDecoder {
 public:
  virtual ~RAWDecoder() = default;
  virtual const RAWShot& shot() const = 0;
  // Call the setters up to `setTileWidth` before any function that follows them. `setNeutral` gives the camera's colour
  // of white if LibRaw can't find it in the file.
  virtual void setNeutral(std::array<double, 3>) = 0;
  virtual void setBlack(UnevenBlack) = 0;
  using Correct = std::function<void(const SensorValues&)>;
  using StoredCorrections = std::vector<std::variant<BadPixels, Correct>>;
  virtual void setStoredCorrections(StoredCorrections) = 0;  // applied to the stored values, in this order
  virtual void setCorrection(Correct) = 0;                   // applied to the linear values; null for none
  // Returns uncompressed rows that are read in place of the file; nullopt for most files, and
  // no bytes for a damaged one.
  using Rows = std::function<std::optional<std::vector<uint8_t>>()>;
  virtual void setRows(Rows) = 0;
  virtual void setTileWidth(size_t) = 0;  // for compressed tiles; 0 if there are none
  virtual void setAlone(bool) = 0;        // if true, the functions below start no threads
  // Call this on another thread from time to time while pixels are read. If that takes far longer than the file's
  // length explains, it ends soon, and the file counts as damaged.
  virtual void endIfEndless() = 0;
  // Writes one value for each pixel of a mosaic, otherwise four. Returns false for damaged files.
  virtual bool readSensor(uint8_t* pixels, size_t rowBytes) = 0;
  // Develops the image in sRGB, without crop and orientation.
  virtual bool finish(bool halfSize, const TakePicture&) = 0;
  virtual bool hasGuessed() const = 0;                  // whether some pixels of the last image were guessed
  virtual std::vector<uint8_t> previewJPEG() = 0;       // empty when there is none
  virtual bool previewPicture(const TakePicture&) = 0;  // an uncompressed preview
  virtual RadialTable lens() const = 0;                 // up to the crop's corner; empty for unknown lenses
};

struct RAWModule {
  // Opens a RAW file. Null for other files; throws std::bad_alloc if memory runs out. The
  // bytes must outlive the decoder.
  std::unique_ptr<RAWDecoder> (*open)(File);
  std::vector<std::string> (*cameras)();
};

}  // namespace codexa
