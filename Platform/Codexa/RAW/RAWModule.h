// What this layer and its module for RAW files say to each other.
#pragma once
#include <array>
#include <memory>
#include <optional>
#include <variant>

#include "Codexa/Modules.h"

namespace codexa {

// Whatever the camera, sensor values are handed on between these two. Noise reaches far below black, most of all in the
// channel that a warm or cold light is weak in: cut off there, it would no longer average out.
inline constexpr int kSensorBlack = 4096, kSensorWhite = 65535;

struct Area {
  size_t left = 0, top = 0, width = 0, height = 0;
};
struct Site {
  int column = 0, row = 0;
};

struct RAWShot {
  size_t width = 0, height = 0;  // of the sensor's picture
  Site corner;                   // where that begins in what the file holds
  Area crop;                     // what is to be seen of it
  double wider = 1, higher = 1;  // than the sensor's pixels, which may not be square; 0 where they stand on corners
  std::optional<Site> red;       // in each 2 × 2 of a Bayer mosaic; other sensors come with all colours in each pixel
  int orientation = 1;
  std::array<double, 9> xyzToCamera{};
  std::array<double, 3> neutral{};  // the camera's colour of white as shot; zeroes when it isn't known
  bool hasOwnColors = true;         // otherwise they have been made those of linear sRGB
  std::string make, model;
  double sensitivity = 0, seconds = 0, aperture = 0, focalLength = 0;  // 0 when not told
};

// From a centre outwards in equal steps: where red, green and blue are found, as a factor of the distance, and the gain
// that makes up for the light lost there.
using RadialTable = std::vector<std::array<float, 4>>;
inline constexpr size_t kRadialSteps = 128;

// Rows of red, green and blue bytes, valid during the call.
using TakePicture = std::function<void(const uint8_t* pixels, size_t width, size_t height)>;

// Repeats over the picture, row by row, with a level for each colour that a pixel has.
struct BlackPattern {
  size_t rowLength = 1;
  std::vector<float> levels{0};
};

// By how much black differs in the sensor's picture from what the levels say.
struct UnevenBlack {
  std::vector<float> columns, rows;  // in each of them; empty for none
  Site moved;                        // how far the picture begins behind the place from which its levels count
  BlackPattern pattern;              // of pixels with all colours
};

// Pixels that don't work, in all that the file holds: these, and those with this value in each colour.
struct BadPixels {
  std::vector<Area> areas;
  std::optional<uint32_t> value;
};

// The sensor's picture: one value for each pixel of a mosaic, otherwise several. Black and white are as above. Or all
// that the file holds, as it holds it, from 0 to the same white.
struct SensorValues {
  uint16_t* values = nullptr;
  size_t width = 0, height = 0, samples = 1, pitch = 0;  // from row to row
  int black = kSensorBlack;
  static constexpr size_t kPeriod = 6;              // of every mosaic
  std::array<uint8_t, kPeriod * kPeriod> colors{};  // of its first sites, row by row; zeroes where there is none

  uint16_t* row(size_t y) const { return values + y * pitch; }
};

// One file, parsed once and unpacked once. For one thread at a time. Whatever reads pixels throws std::bad_alloc for
// want of memory, and may then be tried again.
class RAWDecoder {
 public:
  virtual ~RAWDecoder() = default;
  virtual const RAWShot& shot() const = 0;
  // This and the next five come before any of the following.
  virtual void setNeutral(std::array<double, 3>) = 0;  // as in the shot, where the file tells it by other means
  virtual void setBlack(UnevenBlack) = 0;
  using Correct = std::function<void(const SensorValues&)>;
  using StoredCorrections = std::vector<std::variant<BadPixels, Correct>>;
  virtual void setStoredCorrections(StoredCorrections) = 0;  // of what the file holds, one after another
  virtual void setCorrection(Correct) = 0;                   // of the light that was measured; null for none
  // What stands in for the file where the values are read; none for most, no bytes for a damaged file.
  using Rows = std::function<std::optional<std::vector<uint8_t>>()>;
  virtual void setRows(Rows) = 0;
  virtual void setTileWidth(size_t) = 0;  // of compressed tiles; 0 for others
  virtual void setAlone(bool) = 0;        // whether what follows starts no threads
  // On any thread, from time to time while another reads pixels: that ends soon, as for damaged files, when it takes
  // far longer than the file's length explains.
  virtual void endIfEndless() = 0;
  // One value for each pixel of a mosaic, else four. False for damaged files.
  virtual bool readSensor(uint8_t* pixels, size_t rowBytes) = 0;
  virtual bool finish(bool halfSize, const TakePicture&) = 0;  // in sRGB, uncropped and unturned
  virtual bool hasGuessed() const = 0;                         // some of the pixels that it gave
  virtual std::vector<uint8_t> previewJPEG() = 0;              // empty when there is none
  virtual bool previewPicture(const TakePicture&) = 0;         // one that isn't compressed
  virtual RadialTable lens() const = 0;  // up to the corner of the crop; empty for lenses that aren't known
};

struct RAWModule {
  // Null for other files; throws as above. The bytes must outlive the decoder.
  std::unique_ptr<RAWDecoder> (*open)(File);
  std::vector<std::string> (*cameras)();
};

}  // namespace codexa
