/*
 * Makes an image of a surface, by sharing its memory if the image library takes the format, else
 * through a provider that converts pixels on request. For the latter, the format selects a `View`,
 * which joins a reader with an output type, and a `Picture` gathers the addresses, plane layouts
 * and colour matrix that readers need. On each request the surface is locked, each pixel is read
 * as four floats and then encoded. The provider shares the picture, so it must be complete before
 * the image is created.
 */
#include "surface/surface-image.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <optional>

#include "Pixway/Half.h"
#include "Plexa/Layout.h"
#include "color/color-tags.h"
#include "color/ycc-matrix.h"
#include "core/vec.h"

namespace {

// A surface, with all that is needed to convert its pixels to RGBA.
struct Picture {
  Ref<Plexa> surface;
  const uint8_t* base[3];
  PlexaPlane planes[3];
  uint64_t width;
  VL::YCCMatrix matrix;
  std::optional<PlexaBiplanarFormat> biplanar;
  // The range for false colours. It stays at 0 to 1 unless `findRange` finds a better one, so the
  // division by its width never meets zero.
  float smallest = 0, largest = 1;

  // `i` counts values of type T from the start of the row, not pixels or bytes. Copying the bytes
  // lets the address have any alignment.
  template <class T>
  T at(int plane, uint64_t row, uint64_t i) const {
    T value;
    std::memcpy(&value, base[plane] + row * planes[plane].bytesPerRow + i * sizeof(T), sizeof(T));
    return value;
  }
  float half(int plane, uint64_t row, uint64_t i) const { return PixwayFloatFromHalf(at<uint16_t>(plane, row, i)); }
  // The offsets are added before the matrix is applied, so they centre chroma and remove the foot
  // of the range. The result isn't clamped here; `integer` does that for outputs that need it.
  vec4 fromYCC(double y, double cb, double cr, float alpha = 1) const {
    float rgb[3];
    for (int i = 0; i < 3; i++) {
      const LXTriple& row = matrix.rows[i];
      rgb[i] = static_cast<float>(row[0] * (y + matrix.offset[0]) + row[1] * (cb + matrix.offset[1]) +
                                  row[2] * (cr + matrix.offset[2]));
    }
    return {rgb[0], rgb[1], rgb[2], alpha};
  }
};

// Channels beyond `Count` are 0 and alpha is 1. With two byte channels, 255 and 51 become (1, 0.2,
// 0, 1). A `Largest` of 1 leaves floats unscaled.
template <class T, int Count, int Largest>
vec4 readChannels(const Picture& p, uint64_t x, uint64_t y) {
  const auto channel = [&](int i) {
    return i < Count ? static_cast<float>(p.at<T>(0, y, x * Count + i)) / Largest : 0;
  };
  return {channel(0), channel(1), 0, 1};
}
vec4 readHalfPair(const Picture& p, uint64_t x, uint64_t y) {
  return {p.half(0, y, x * 2), p.half(0, y, x * 2 + 1), 0, 1};
}
// Black with the stored value as alpha, which is valid as a premultiplied colour.
vec4 readAlpha(const Picture& p, uint64_t x, uint64_t y) { return {0, 0, 0, readChannels<uint8_t, 1, 255>(p, x, y).x}; }

// 4:2:2 in bytes: two pixels in four bytes. `Luma` is the offset of the first Y', the next one is two bytes on. If the
// width is odd, the row may end before the last Cr; then that of the previous pair is used.
template <int Luma>
vec4 readPairs(const Picture& p, uint64_t x, uint64_t y) {
  const auto byte = [&](uint64_t i) { return p.at<uint8_t>(0, y, i) / 255.0; };
  // Both pixels of a pair get the same chroma. For x = 3 and `Luma` 0, Y' is byte 6, Cb byte 5 and
  // Cr byte 7. In the first pair there is no earlier Cr to fall back on, so it gets the neutral
  // 128.
  const uint64_t cb = x / 2 * 4 + 1 - Luma, cr = cb + 2;
  return p.fromYCC(byte(2 * x + Luma), byte(cb),
                   cr < p.planes[0].bytesPerRow ? byte(cr)
                   : cr > 4                     ? byte(cr - 4)
                                                : 128 / 255.0);
}
// Alpha is the first byte, before Y', Cb and Cr, and is not multiplied into the colour.
vec4 readAYCC(const Picture& p, uint64_t x, uint64_t y) {
  const auto byte = [&](int i) { return p.at<uint8_t>(0, y, x * 4 + i) / 255.0; };
  return p.fromYCC(byte(1), byte(2), byte(3), static_cast<float>(byte(0)));
}

// Extended range in ten bits: 384 is 0 and 894 is 1, so 1023 gives about 1.25 and 0 about -0.75.
// The views that use this have half floats as output, which keep such values.
float wide(uint64_t value) { return (static_cast<float>(value) - 384) / 510; }
vec4 readWide30(const Picture& p, uint64_t x, uint64_t y) {
  const auto word = p.at<uint32_t>(0, y, x);
  return {wide(word >> 20 & 1023), wide(word >> 10 & 1023), wide(word & 1023), 1};
}
vec4 readWide40(const Picture& p, uint64_t x, uint64_t y) {
  const auto word = p.at<uint64_t>(0, y, x);
  // Each 16-bit lane has its ten bits at the top. Blue is in the lowest lane and alpha in the
  // highest; alpha is clamped, as it has the same extended range.
  const auto lane = [&](int i) { return wide(word >> (16 * i + 6) & 1023); };
  return {lane(2), lane(1), lane(0), std::clamp(lane(3), 0.f, 1.f)};
}
vec4 readRGB10(const Picture& p, uint64_t x, uint64_t y) {
  const auto word = p.at<uint32_t>(0, y, x);
  const auto field = [&](int shift) { return static_cast<float>(word >> shift & 1023) / 1023; };
  // Alpha has only two bits, so it can be 0, 1/3, 2/3 or 1.
  return {field(20), field(10), field(0), static_cast<float>(word >> 30) / 3};
}

// Shows a single channel in false colours, from blue through green to yellow.
vec4 readFalseColor(const Picture& p, uint64_t x, uint64_t y) {
  static constexpr vec4 map[] = {{0.0478f, 0.0197f, 0.3936f, 1},
                                 {0.0333f, 0.1963f, 0.9785f, 1},
                                 {0.0068f, 0.5176f, 0.4807f, 1},
                                 {0.5947f, 0.5308f, 0.0213f, 1},
                                 {0.9482f, 0.9639f, 0.0073f, 1}};
  const float place = (p.half(0, y, x) - p.smallest) / (p.largest - p.smallest);
  const float share = place > 0 ? std::min(place, 1.f) : 0;  // NaN is shown as the smallest value
  // Limited to 3 so that `map[i + 1]` exists when the share is 1; then the part is 1 and the last
  // colour results. A share of 0.6 gives i = 2 and a part of 0.4.
  const int i = std::min(static_cast<int>(share * 4), 3);
  const float part = share * 4 - static_cast<float>(i);
  return map[i] * (1 - part) + map[i + 1] * part;
}

// A sample of a luma or chroma plane, from 0 to 1 for integer formats.
double planeSample(const Picture& p, int plane, uint64_t row, uint64_t i) {
  switch (p.biplanar->luma) {
    case '1C08': return p.at<uint8_t>(plane, row, i) / 255.0;
    case '1C0h': return p.half(plane, row, i);
    case '1c10': return (p.at<uint32_t>(plane, row, i / 3) >> 10 * (i % 3) & 1023) / 1023.0;
    case '1C10': return (p.at<uint16_t>(plane, row, i) >> 6) / 1023.0;
    case '1C12': return (p.at<uint16_t>(plane, row, i) >> 4) / 4095.0;
    default: return p.at<uint16_t>(plane, row, i) / 65535.0;
  }
}

// Interpolates chroma: in each subsampled direction, the nearer sample has the weight 3/4 and the other 1/4.
vec4 readBiplanar(const Picture& p, uint64_t x, uint64_t y) {
  const auto pair = [](uint64_t at, uint32_t div, uint64_t size) {
    // For a divisor of 2, pixel 5 lies nearest to sample 2 and then 3, pixel 4 to 2 and then 1.
    // Pixel 0 has no sample before it and uses 0 twice. Without subsampling both are the same, so
    // the weights add up to that one sample.
    const uint64_t near = at / div, far = div == 1 ? near : at % 2 ? near + 1 : near - (near > 0);
    return std::pair(std::min(near, size - 1), std::min(far, size - 1));
  };
  const auto [x0, x1] = pair(x, p.biplanar->chromaDivX, p.planes[1].width);
  const auto [y0, y1] = pair(y, p.biplanar->chromaDivY, p.planes[1].height);
  double chroma[2];
  // The weights are products of 3/4 and 1/4 in both directions: 9, 3, 3 and 1 sixteenths.
  for (int i = 0; i < 2; i++)
    chroma[i] = (9 * planeSample(p, 1, y0, x0 * 2 + i) + 3 * planeSample(p, 1, y0, x1 * 2 + i) +
                 3 * planeSample(p, 1, y1, x0 * 2 + i) + planeSample(p, 1, y1, x1 * 2 + i)) /
                16;
  return p.fromYCC(planeSample(p, 0, y, x), chroma[0], chroma[1]);
}

vec4 readFloatPlanes(const Picture& p, uint64_t x, uint64_t y) {
  return {p.at<float>(0, y, x), p.at<float>(1, y, x), p.at<float>(2, y, x), 1};
}
vec4 readHalfPlanes(const Picture& p, uint64_t x, uint64_t y) {
  return {p.half(0, y, x), p.half(1, y, x), p.half(2, y, x), 1};
}

// The low three bits are the bytes per component and 0x80 marks floating point.
// `SurfaceCreateLXImage` takes these apart, so a new value must keep to this.
enum Output : uint8_t { Bytes = 1, Shorts = 2, Halves = 2 | 0x80, Floats = 4 | 0x80 };
struct View {
  uint32_t code;
  Output output;
  LXImageAlphaInfo alpha;
  vec4 (*read)(const Picture&, uint64_t x, uint64_t y);
};
constexpr auto kOpaque = kLXImageAlphaNoneSkipLast;
constexpr View views[] = {
    {'yuvs', Bytes, kOpaque, readPairs<0>},
    {'yuvf', Bytes, kOpaque, readPairs<0>},
    {'2vuy', Bytes, kOpaque, readPairs<1>},
    {'2vuf', Bytes, kOpaque, readPairs<1>},
    {'y408', Bytes, kLXImageAlphaLast, readAYCC},
    {'A008', Bytes, kLXImageAlphaPremultipliedLast, readAlpha},
    {'1C08', Bytes, kOpaque, readChannels<uint8_t, 1, 255>},
    {'2C08', Bytes, kOpaque, readChannels<uint8_t, 2, 255>},
    {'1C10', Shorts, kOpaque, readChannels<uint16_t, 1, 65535>},
    {'1C12', Shorts, kOpaque, readChannels<uint16_t, 1, 65535>},
    {'1C16', Shorts, kOpaque, readChannels<uint16_t, 1, 65535>},
    {'2C10', Shorts, kOpaque, readChannels<uint16_t, 2, 65535>},
    {'2C12', Shorts, kOpaque, readChannels<uint16_t, 2, 65535>},
    {'2C16', Shorts, kOpaque, readChannels<uint16_t, 2, 65535>},
    {'1C0h', Halves, kOpaque, readFalseColor},
    {'2C0h', Halves, kOpaque, readHalfPair},
    {'1C0f', Floats, kOpaque, readChannels<float, 1, 1>},
    {'2C0f', Floats, kOpaque, readChannels<float, 2, 1>},
    {'w30r', Halves, kOpaque, readWide30},
    {'w40a', Halves, kLXImageAlphaPremultipliedLast, readWide40},
    {'l10r', Halves, kLXImageAlphaLast, readRGB10},
    {'rg3f', Floats, kOpaque, readFloatPlanes},
    {'rg3h', Halves, kOpaque, readHalfPlanes},
};
constexpr View biplanarView{0, Bytes, kOpaque, readBiplanar};

// Two-plane formats share one view, whose code of 0 is not used for the search. The result points
// into constant tables, so the provider can keep it.
const View* viewOf(uint32_t code) {
  if (is_biplanar(code)) return &biplanarView;
  const auto* found = std::find_if(std::begin(views), std::end(views), [&](auto& v) { return v.code == code; });
  return found == std::end(views) ? nullptr : found;
}

template <class T>
T integer(float v) {
  // Values outside 0 to 1 are cut off, the rest rounded: 0.5 becomes 128 in a byte.
  return static_cast<T>(std::lround(std::clamp(v, 0.f, 1.f) * std::numeric_limits<T>::max()));
}
// The type that `encode` returns sets the size of a component. Returns the place for the next
// pixel.
template <class Encode>
uint8_t* write(uint8_t* to, const vec4& pixel, Encode encode) {
  const decltype(encode(0)) values[] = {encode(pixel.x), encode(pixel.y), encode(pixel.z), encode(pixel.w)};
  std::memcpy(to, values, sizeof values);
  return to + sizeof values;
}
uint8_t* write(uint8_t* to, const vec4& pixel, Output output) {
  switch (output) {
    case Bytes: return write(to, pixel, integer<uint8_t>);
    case Shorts: return write(to, pixel, integer<uint16_t>);
    case Halves: return write(to, pixel, PixwayHalfFromFloat);
    case Floats: return write(to, pixel, [](float v) { return v; });
  }
  return to;
}

std::shared_ptr<Picture> pictureOf(const Ref<Plexa>& surface) {
  const uint32_t code = PlexaGetPixelFormat(surface);
  auto p = std::make_shared<Picture>();
  p->surface = surface;
  p->width = PlexaGetWidth(surface);
  for (int i = 0; i < 3; i++) {
    p->base[i] = static_cast<const uint8_t*>(PlexaGetBaseAddressOfPlane(surface, i));
    p->planes[i] = PlexaGetPlane(surface, i);
  }
  p->biplanar = biplanar_format(code);
  // For formats with one plane, the last letter of the code tells the range: 'yuvf' and '2vuf' are
  // full, 'yuvs' and '2vuy' are not.
  const bool fullRange = p->biplanar ? !p->biplanar->videoRange : (code & 0xFF) == 'f';
  const uint32_t luma = p->biplanar ? p->biplanar->luma : '1C08';
  const unsigned depth = luma == '1C08'                     ? 8
                         : luma == '1C0h'                   ? 0
                         : luma == '1c10' || luma == '1C10' ? 10
                         : luma == '1C12'                   ? 12
                                                            : 16;
  const int32_t standard = SurfaceGetYCCMatrix(surface);
  // Without a matrix on the surface, video-range two-plane formats are taken as 709 and everything
  // else as 601.
  VL::get_ycc_to_rgb_matrix(standard ? standard : p->biplanar && !fullRange ? 709 : 601, fullRange, depth, p->matrix);
  return p;
}

void findRange(Picture& p) {
  float smallest = INFINITY, largest = -INFINITY;
  for (uint64_t y = 0; y < p.planes[0].height; y++)
    for (uint64_t x = 0; x < p.width; x++) {
      const float value = p.half(0, y, x);
      // Comparisons with NaN are false, so NaN never becomes a limit.
      if (value < smallest) smallest = value;
      if (value > largest) largest = value;
    }
  // A constant image, or one with infinite values, keeps the range of 0 to 1.
  if (smallest < largest && std::isfinite(largest - smallest)) p.smallest = smallest, p.largest = largest;
}

}  // namespace

Ref<LXImage> SurfaceCreateLXImage(const Ref<Plexa>& surface, const Ref<LXColorSpace>& given) {
  auto space = given ? given : CopySurfaceColorSpace(surface);
  // If the colour space can't be attached, the image is still returned, with the one it came with.
  if (const auto direct = LXImageCreateFromPlexa(surface)) {
    const auto tagged = LXImageCreateCopyWithColorSpace(direct, space);
    return tagged ? tagged : direct;
  }
  const View* view = viewOf(PlexaGetPixelFormat(surface));
  if (!view) return nullptr;
  const auto picture = pictureOf(surface);
  // The range is found once, when the image is made. If the surface changes later, new pixels are
  // read but are coloured by the old range.
  if (view->read == readFalseColor) findRange(*picture);

  LXImageDescription d;
  const size_t componentBytes = view->output & 7, pixelBytes = 4 * componentBytes;
  d.width = picture->width;
  d.height = PlexaGetHeight(surface);
  d.bitsPerComponent = 8 * componentBytes;
  d.bitsPerPixel = 8 * pixelBytes;
  // Rows have no padding; `convert` relies on this to get x and y from a position.
  d.bytesPerRow = d.width * pixelBytes;
  // The converted pixels are RGB, so a space of another model, such as grey, can't describe them.
  d.colorSpace = LXColorSpaceGetModel(space) == kLXColorSpaceModelRGB ? space : LXColorSpaceCreateDeviceRGB();
  const bool opaque = PlexaCopyValue(surface, kPlexaAlphaIsOpaque)->boolValue();
  d.bitmapInfo = (opaque ? kOpaque : view->alpha) | (view->output & 0x80 ? kLXBitmapFloatComponents : 0) |
                 (componentBytes == 2   ? kLXBitmapByteOrder16Little
                  : componentBytes == 4 ? kLXBitmapByteOrder32Little
                                        : kLXBitmapByteOrderDefault);
  const auto convert = [=, width = d.width](void* buffer, size_t position, size_t count) -> size_t {
    // The position must be the start of a pixel. This is tested first, so that no lock is left
    // behind.
    if (position % pixelBytes || PlexaLock(surface, kPlexaLockReadOnly)) return 0;
    auto* to = static_cast<uint8_t*>(buffer);
    // With four bytes per pixel and a width of 10, position 48 is pixel 12, at x = 2 and y = 1. A
    // rest of `count` smaller than a pixel is not written, and the returned size leaves it out.
    for (size_t i = position / pixelBytes, end = i + count / pixelBytes; i < end; i++)
      to = write(to, view->read(*picture, i % width, i / width), view->output);
    PlexaUnlock(surface, kPlexaLockReadOnly);
    return count / pixelBytes * pixelBytes;
  };
  return LXImageCreate(d, LXDataProviderCreateDirect(d.height * d.bytesPerRow, {.getBytesAtPosition = convert}));
}
