// Images and destinations in every pixel format, and a comparison of what two renderers write to them.
#pragma once
#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "Dequel/PixelBuffer.h"
#include "Lattix/Image.h"
#include "Pixway/Half.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "format/pixel-format-type.h"
#include "support/log-capture.h"
#include "support/pixels.h"
#include "values/bitmap.h"

namespace formats {

// Checks two renderers against each other by letting both write the same image into equally
// prepared memory and comparing the bytes. Memory allocates a bitmap or surface in a format, fills
// it with repeatable noise, and offers it as an image or a destination. expectSameWritten does
// this for one Way of setting up the destination, and Samples measures how far the results are
// apart, in steps that suit the format. forEachFormat runs a check over kinds and formats and adds
// up the results. The list of formats expands from VL_PIXEL_FORMATS, so a format added there joins
// it.
inline constexpr VL::PixelFormat kFormats[] = {
#define VL_FORMAT(code, identifier, ...) VL::kVLFormat##identifier,
    VL_PIXEL_FORMATS(VL_FORMAT)
#undef VL_FORMAT
};

// Rows of a bitmap, or of one plane of a surface.
struct Plane {
  uint8_t* base;
  // expectSame compares `length` bytes of a row, while fill covers all of rowBytes. Memory sets
  // both to the same value, so a write into the padding shows up too.
  size_t length, height, rowBytes;
};

// Compares the samples of a format, whatever their meaning. Differences are in steps of the format.
struct Samples {
  VL::PixelFormat format;

  bool inWords() const {
    return VL::format_is_packed(format) || (!VL::format_is_ycc(format) && VL::format_bits_per_component(format) == 10 &&
                                            VL::format_bits_per_pixel(format) == 32);
  }
  // The bytes that are compared as one unit: a packed word, a float, a 16-bit sample or a single
  // byte.
  size_t size() const { return inWords() || VL::format_is_full_float(format) ? 4 : VL::format_is_deep(format) ? 2 : 1; }
  // The sample sits in the high bits: a name with 10 in it leaves 16 - 10 = 6 low bits over.
  int unusedBits() const {  // of 16
    const std::string name = VL::name_for_format(format);
    return size() != 2 ? 0 : name.find("10") != name.npos ? 6 : name.find("12") != name.npos ? 4 : 0;
  }
  double stepsApart(const uint8_t* a, const uint8_t* b) const {
    uint32_t u = 0, v = 0;
    std::memcpy(&u, a, size());
    std::memcpy(&v, b, size());
    // This also makes identical NaNs count as the same.
    if (u == v) return 0;
    const auto apart = [](double x, double y) { return std::fabs(x - y); };
    // One step is 1/16384, relative to x once that exceeds 1: 4 and 4.001 are about 4.1 steps
    // apart.
    if (const float x = std::bit_cast<float>(u); VL::format_is_full_float(format))
      return apart(x, std::bit_cast<float>(v)) / std::max(1.f, std::fabs(x)) * 0x1p14;
    // 1/1024 is the spacing of half floats from 1 to 2.
    if (VL::format_is_half_float(format))
      return apart(PixwayFloatFromHalf(uint16_t(u)), PixwayFloatFromHalf(uint16_t(v))) * 0x1p10;
    if (!inWords()) return apart(u >> unusedBits(), v >> unusedBits());
    double most = 0;
    // Each field is compared alone. As whole words 1023 and 1024 differ by 1, but their lowest
    // fields are 1023 and 0. Shift 30 leaves only the top two bits.
    for (const int shift : {0, 10, 20, 30}) most = std::max(most, apart(u >> shift & 1023, v >> shift & 1023));
    return most;
  }
  // Fills the planes with noise, which is the same each time.
  void fill(const std::vector<Plane>& planes) const {
    // The fixed seed gives two Memory objects of the same layout equal bytes, so what neither
    // renderer touches compares as equal.
    std::mt19937 random(1);
    for (const Plane& p : planes)
      for (size_t y = 0; y < p.height; ++y)
        for (size_t i = 0; i + size() <= p.rowBytes; i += size()) {
          auto bits = static_cast<uint32_t>(random());
          // 24 bits fit a float exactly, so this stays below 1. Random bits taken directly as a
          // float could be NaN or infinite.
          const float number = float(bits >> 8) * 0x1p-24f;
          if (VL::format_is_full_float(format)) bits = std::bit_cast<uint32_t>(number);
          if (VL::format_is_half_float(format)) bits = PixwayHalfFromFloat(number);
          // A number of 0.5 becomes 384 + 255 = 639, moved above six low bits.
          if (format == VL::kVLFormatARGB10WideGamut) bits = uint32_t(384 + 510 * number) << 6;  // values from 0 to 1
          bits &= ~0u << unusedBits();
          std::memcpy(p.base + y * p.rowBytes + i, &bits, size());
        }
  }
  // Both lists need the same layout, since the offsets come from `got` alone.
  void expectSame(const std::vector<Plane>& got, const std::vector<Plane>& want, double steps = 1) const {
    int wrong = 0;
    std::string first;
    for (size_t n = 0; n < got.size(); ++n)
      for (size_t y = 0; y < got[n].height; ++y)
        for (size_t i = 0; i < got[n].length; i += size()) {
          const size_t at = y * got[n].rowBytes + i;
          const double apart = stepsApart(got[n].base + at, want[n].base + at);
          // NaN fails this test too. wrong++ runs only for a failing sample, and its old value of
          // 0 picks the first one for the message.
          if (!(apart <= steps) && !wrong++)
            first = bwFormat("%g steps apart: plane %d, row %d, byte %d", apart, n, y, i);
        }
    EXPECT_EQ(wrong, 0) << first;
  }
};

enum class Kind { Bitmap, Surface, PixelBuffer, Picture };  // the last one is only read
// Indexed by Kind, so the order must match.
inline constexpr const char* kKindNames[] = {"bitmap", "surface", "pixel buffer", "picture"};

// Noise in a pixel format, as an image and as a destination. These are nil if the library doesn't support the format
// there.
class Memory {
 public:
  // Leaves `planes` empty if the format has no code or no buffer could be made; image and
  // destination then return null.
  Memory(Kind kind, VL::PixelFormat format, size_t width, size_t height)
      : kind_(kind), pixels_(width, height, format, 16) {
    if (kind == Kind::Bitmap || kind == Kind::Picture) {
      planes = {{pixels_.bytes.data(), pixels_.rowBytes, height, pixels_.rowBytes}};
    } else if (const uint32_t code = VL::PixelFormatType_from_format(format);
               code && (buffer_ = DQPixelBufferCreate(width, height, code))) {
      // A surface that reports no planes is still read as one.
      for (size_t i = 0; i < std::max<size_t>(PlexaGetPlaneCount(buffer_->plexa()), 1); ++i) {
        const PlexaPlane& p = PlexaGetPlane(buffer_->plexa(), i);
        planes.push_back({static_cast<uint8_t*>(PlexaGetBaseAddress(buffer_->plexa())) + p.offset, p.bytesPerRow,
                          p.height, p.bytesPerRow});
      }
    }
    Samples{format}.fill(planes);
  }
  Ref<VLImage> image() const {
    if (planes.empty()) return nullptr;
    if (kind_ == Kind::Picture)
      return VLImage::imageWithLXImage(make<VL::Bitmap>(planes[0].base, pixels_.width, pixels_.height, pixels_.rowBytes,
                                                        static_cast<VL::PixelFormat>(pixels_.format), nullptr)
                                           ->create_LXImage());
    return kind_ == Kind::Bitmap    ? pixels_.image()
           : kind_ == Kind::Surface ? VLImage::imageWithPlexa(buffer_->plexa())
                                    : VLImage::imageWithDQPixelBuffer(buffer_);
  }
  // A bitmap destination writes straight into pixels_, so this object must outlive the rendering.
  Ref<VLRenderDestination> destination() {
    if (planes.empty() || kind_ == Kind::Picture) return nullptr;
    if (kind_ == Kind::Surface) return VLRenderDestination::withPlexa(buffer_->plexa());
    if (kind_ == Kind::PixelBuffer) return VLRenderDestination::withPixelBuffer(buffer_);
    return VLRenderDestination::withBitmapData(pixels_.bytes.data(), pixels_.width, pixels_.height, pixels_.rowBytes,
                                               pixels_.format);
  }

  Ref<Plexa> surface() const { return buffer_->plexa(); }

  std::vector<Plane> planes;

 private:
  const Kind kind_;
  Pixels pixels_;
  Ref<DQPixelBuffer> buffer_;
};

// Returns the error's text, or an empty one.
inline std::string render(const Ref<VLContext>& context, const Ref<VLImage>& image,
                          const Ref<VLRenderDestination>& to) {
  Ref<BWError> error;
  // Starting and completing can each fail, and both report through the same error.
  if (const auto task = context->startTaskToRender(image, to, &error)) task->waitUntilCompleted(&error);
  return error->localizedDescription();
}

// Neighbouring pixels differ a lot. Some are brighter than white, and some are translucent.
inline Ref<VLImage> colors(size_t width, size_t height) {
  return floatPixels(width, height,
                     [](size_t x, size_t y) {
                       // Runs of three pixels share an alpha, and the colours are multiplied by
                       // it. At (9, 0) alpha is 1 and red is 22 / 20 = 1.1; at (9, 1) alpha is 0.6
                       // and red is 0.66.
                       const double a = (x / 3 + y) % 4 ? 1 : 0.6;
                       return RGBA{a * double(x * 5 % 23) / 20, a * double(y * 3 % 11) / 11,
                                   a * double((x + y) * 7 % 13) / 13, a};
                     })
      .image();
}

// The sum of what the check returns lets a caller tell whether formats were really tested or all
// were refused.
template <class Check>
int forEachFormat(Check check) {
  const LogCapture refusals;
  int count = 0;
  for (const Kind kind : {Kind::Bitmap, Kind::Surface, Kind::PixelBuffer, Kind::Picture})
    for (const VL::PixelFormat format : kFormats) {
      // The software renderer has no kernel for ARGB10WideLinear. Surfaces can't have the format RGB10WideLinear.
      if (format == VL::kVLFormatARGB10WideLinear || (format == VL::kVLFormatRGB10WideLinear && kind != Kind::Bitmap))
        continue;
      SCOPED_TRACE(std::string(VL::name_for_format(format)) + " " + kKindNames[int(kind)]);
      count += check(kind, format);
    }
  return count;
}

struct Way {
  const char* name;
  void (*set)(VLRenderDestination&);
  // The image is cropped to this; the infinite default leaves it whole.
  LXRect shown = LXRectInfinite;
};
// Clamping is toggled, so that way differs from the first whatever the default is. Where chroma
// samples cover two pixels, a part at x = 4 starts on such a pair and one at x = 3 splits it.
inline const Way kWays[] = {
    {"as it is", [](VLRenderDestination&) {}},
    {"bottom up", [](VLRenderDestination& d) { d.setFlipped(false); }},
    {"clamped or not", [](VLRenderDestination& d) { d.setClamped(!d.isClamped()); }},
    {"unpremultiplied", [](VLRenderDestination& d) { d.setAlphaMode(VLRenderDestination::Unpremultiplied); }},
    {"dithered", [](VLRenderDestination& d) { d.setDithered(true); }},
    {"blended", [](VLRenderDestination& d) { d.setBlendKernel(VLBlendKernel::sourceOver()); }},
    {"a part at even positions", [](VLRenderDestination& d) { d.setFlipped(false); }, {4, 2, 11, 7}},
    {"a part at odd positions", [](VLRenderDestination& d) { d.setFlipped(false); }, {3, 1, 11, 7}},
};

// Returns false if there is no destination for this kind and format, so that a count of the
// results leaves it out. A mismatch still returns true, as it is reported through the test's
// expectations.
inline bool expectSameWritten(const Ref<VLContext>& tested, const Ref<VLContext>& cpu, Kind kind,
                              VL::PixelFormat format, size_t width, size_t height, const Way& way) {
  SCOPED_TRACE(bwFormat("%d x %d, %s", width, height, way.name));
  Memory got(kind, format, width, height), want(kind, format, width, height);
  const auto image = colors(width, height)->imageByCroppingToRect(way.shown);
  for (auto [context, memory] : {std::pair{tested, &got}, {cpu, &want}}) {
    const auto to = memory->destination();
    if (!to) return false;
    way.set(*to);
    EXPECT_EQ(render(context, image, to), "");
  }
  Samples{format}.expectSame(got.planes, want.planes);
  return true;
}

}  // namespace formats
