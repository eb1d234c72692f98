/*
 * Converts between pixel buffers and the planes of floats that models work with. PictureCoding
 * learns the order of channels and the range of values from a model's metadata. planesOf and
 * writePlanes apply it in opposite directions, and both reach the pixels through Pixels, which
 * hides whether a buffer is gray or in colour. In between, a Color has red, green, blue and alpha
 * from 0 to 255.
 */
#include "Neuralis/Pictures.h"

#include <stdexcept>

#include "Basework/Formats/IgnoringCase.h"
#include "Plexa/SurfaceLock.h"

namespace neuralis {
namespace {

struct Color {
  float red, green, blue, alpha;  // from 0 to 255
  // The weights add up to 1, so a colour with three equal channels keeps its value.
  float gray() const { return 0.299f * red + 0.587f * green + 0.114f * blue; }
};

// Rounds and clamps: 12.6 gives 13, and 300 gives 255. NaN fails the comparison and gives 0, so it
// never reaches the cast.
uint8_t byteOf(float value) { return value > 0 ? static_cast<uint8_t>(std::min(value, 255.f) + 0.5f) : 0; }

// Access to the pixels of a buffer. The constructor throws if the buffer doesn't suit the feature.
class Pixels {
 public:
  Pixels(const Ref<Plexa>& surface, const vision::ModelFeature& feature, uint32_t lockOptions)
      : width(feature.shape.back()),
        height(feature.shape.end()[-2]),
        lock_(surface, lockOptions),
        bytes_(static_cast<uint8_t*>(PlexaGetBaseAddress(surface))),
        rowBytes_(PlexaGetBytesPerRow(surface)),
        isGray_(PlexaGetPixelFormat(surface) == 'L008') {
    // The lock is already held here. When this throws, lock_ is destroyed like any finished
    // member.
    if (PlexaGetWidth(surface) != width || PlexaGetHeight(surface) != height ||
        (!isGray_ && PlexaGetPixelFormat(surface) != 'BGRA'))
      throw std::runtime_error(bwFormat("'%s' needs a picture of %d by %d pixels.", feature.name, width, height));
  }

  Color at(size_t x, size_t y) const {
    const uint8_t* p = place(x, y);
    // Memory has the order blue, green, red, alpha. A gray pixel is one byte, which stands for all
    // three colours and is opaque.
    const auto value = [&](int i) -> float { return p[isGray_ ? 0 : i]; };
    return {value(2), value(1), value(0), isGray_ ? 255 : value(3)};
  }
  void set(size_t x, size_t y, const Color& c) const {
    uint8_t* p = place(x, y);
    if (isGray_)
      *p = byteOf(c.gray());
    else
      for (const float value : {c.blue, c.green, c.red, c.alpha}) *p++ = byteOf(value);
  }

  const size_t width, height;

 private:
  uint8_t* place(size_t x, size_t y) const { return bytes_ + y * rowBytes_ + (isGray_ ? x : 4 * x); }
  // Must stay declared before bytes_: members are initialized in this order, and the address is to
  // be asked for under the lock.
  const SurfaceLock lock_;
  uint8_t* const bytes_;
  const size_t rowBytes_;
  const bool isGray_;
};

size_t channelsOf(const std::vector<int>& shape) { return shape.size() > 2 ? shape.end()[-3] : 1; }

}  // namespace

PictureCoding::PictureCoding(const vision::Model& model) {
  constexpr struct {
    const char* name;
    float black, white;
  } kRanges[] = {{"Normalized_0_1", 0, 1}, {"Normalized_1_1", -1, 1}, {"NominalRange_16_235", 16, 235}};
  constexpr auto is = bwEqualIgnoringCase;
  for (const auto& [key, value] : model.metadata) {
    // Values other than these two mean that red comes first. For the range below, an unknown name
    // changes nothing.
    if (is(key, "Image.BitmapPixelFormat")) blueFirst = is(value, "Bgr8") || is(value, "Bgra8");
    for (const auto& range : kRanges)
      if (is(key, "Image.NominalPixelRange") && is(value, range.name)) black = range.black, white = range.white;
  }
}

// A picture may have a leading axis, but only of size 1. Two axes count as one channel.
bool isPictureShape(const std::vector<int>& shape) {
  const size_t rank = shape.size(), channels = channelsOf(shape);
  return (rank == 2 || rank == 3 || (rank == 4 && shape[0] == 1)) && (channels == 1 || channels == 3 || channels == 4);
}

std::vector<float> planesOf(const Ref<DQPixelBuffer>& buffer, const vision::ModelFeature& feature,
                            const PictureCoding& coding) {
  const Pixels pixels(buffer->plexa(), feature, kPlexaLockReadOnly);
  const size_t channels = channelsOf(feature.shape), area = pixels.width * pixels.height;
  // With a range from -1 to 1, the step is 2 / 255, so byte 0 becomes -1 and byte 255 becomes 1.
  const float step = (coding.white - coding.black) / 255;
  std::vector<float> planes(channels * area);
  for (size_t y = 0, i = 0; y < pixels.height; y++)
    for (size_t x = 0; x < pixels.width; x++, i++) {
      Color c = pixels.at(x, y);
      // Computed before the swap, because the weights belong to the true red and blue.
      const float gray = c.gray();
      if (coding.blueFirst) std::swap(c.red, c.blue);
      const float values[] = {channels == 1 ? gray : c.red, c.green, c.blue, c.alpha};
      // The planes follow one another, each with area values: pixel i of channel k is at k * area
      // + i.
      for (size_t k = 0; k < channels; k++) planes[k * area + i] = coding.black + step * values[k];
    }
  return planes;
}

void writePlanes(const std::vector<float>& planes, const vision::ModelFeature& feature, const PictureCoding& coding,
                 const Ref<DQPixelBuffer>& buffer) {
  const Pixels pixels(buffer->plexa(), feature, 0);
  const size_t channels = channelsOf(feature.shape), area = pixels.width * pixels.height;
  const float steps = 255 / (coding.white - coding.black);
  for (size_t y = 0, i = 0; y < pixels.height; y++)
    for (size_t x = 0; x < pixels.width; x++, i++) {
      // The inverse of planesOf: with a range from -1 to 1, 0 becomes 127.5, which is stored as
      // 128. If there is one channel, all colours read the same plane, as there are no values
      // after it.
      const auto value = [&](size_t k) { return (planes[(channels == 1 ? 0 : k * area) + i] - coding.black) * steps; };
      Color c{value(0), value(1), value(2), channels == 4 ? value(3) : 255};
      if (coding.blueFirst) std::swap(c.red, c.blue);
      pixels.set(x, y, c);
    }
}

}  // namespace neuralis
