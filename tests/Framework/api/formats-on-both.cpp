// Every pixel format, read and written, gives the same on the GPU as in software.
#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "Dequel/PixelBuffer.h"
#include "Pixway/Half.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "format/pixel-format-type.h"
#include "support/log-capture.h"
#include "support/pixels.h"
#include "support/program-forms.h"

namespace {

constexpr VLFormat kFormats[] = {
#define VL_FORMAT(code, ...) code,
    VL_PIXEL_FORMATS(VL_FORMAT)
#undef VL_FORMAT
};

// One that leaves nothing to the GPU, not even large pictures.
Ref<VLContext> software(const Ref<BWDictionary>& options = {{kVLContextName, "test"}}) {
  options->set(kVLContextUseSoftwareRenderer, true);
  return VLContext::contextWithOptions(options);
}

// Rows of a bitmap, or of one plane of a surface.
struct Plane {
  uint8_t* base;
  size_t length, height, rowBytes;
};

// The samples of a format, whatever they stand for, counted in its steps.
struct Samples {
  VLFormat format;

  bool inWords() const {
    return VL::format_is_packed(format) || (!VL::format_is_ycc(format) && VL::format_bits_per_component(format) == 10 &&
                                            VL::format_bits_per_pixel(format) == 32);
  }
  size_t size() const { return inWords() || VL::format_is_full_float(format) ? 4 : VL::format_is_deep(format) ? 2 : 1; }
  int unusedBits() const {  // of 16
    const std::string name = VL::name_for_format(format);
    return size() != 2 ? 0 : name.find("10") != name.npos ? 6 : name.find("12") != name.npos ? 4 : 0;
  }
  double stepsApart(const uint8_t* a, const uint8_t* b) const {
    uint32_t u = 0, v = 0;
    std::memcpy(&u, a, size());
    std::memcpy(&v, b, size());
    if (u == v) return 0;
    const auto apart = [](double x, double y) { return std::fabs(x - y); };
    if (const float x = std::bit_cast<float>(u); VL::format_is_full_float(format))
      return apart(x, std::bit_cast<float>(v)) / std::max(1.f, std::fabs(x)) * 0x1p14;
    if (VL::format_is_half_float(format))
      return apart(PixwayFloatFromHalf(uint16_t(u)), PixwayFloatFromHalf(uint16_t(v))) * 0x1p10;
    if (!inWords()) return apart(u >> unusedBits(), v >> unusedBits());
    double most = 0;
    for (const int shift : {0, 10, 20, 30}) most = std::max(most, apart(u >> shift & 1023, v >> shift & 1023));
    return most;
  }
  // Always the same noise.
  void fill(const std::vector<Plane>& planes) const {
    std::mt19937 random(1);
    for (const Plane& p : planes)
      for (size_t y = 0; y < p.height; ++y)
        for (size_t i = 0; i + size() <= p.rowBytes; i += size()) {
          auto bits = static_cast<uint32_t>(random());
          const float number = float(bits >> 8) * 0x1p-24f;
          if (VL::format_is_full_float(format)) bits = std::bit_cast<uint32_t>(number);
          if (VL::format_is_half_float(format)) bits = PixwayHalfFromFloat(number);
          if (format == VL::kVLFormatARGB10WideGamut) bits = uint32_t(384 + 510 * number) << 6;  // from 0 to 1
          bits &= ~0u << unusedBits();
          std::memcpy(p.base + y * p.rowBytes + i, &bits, size());
        }
  }
  void expectSame(const std::vector<Plane>& got, const std::vector<Plane>& want, double steps = 1) const {
    int wrong = 0;
    std::string first;
    for (size_t n = 0; n < got.size(); ++n)
      for (size_t y = 0; y < got[n].height; ++y)
        for (size_t i = 0; i < got[n].length; i += size()) {
          const size_t at = y * got[n].rowBytes + i;
          const double apart = stepsApart(got[n].base + at, want[n].base + at);
          if (!(apart <= steps) && !wrong++)
            first = bwFormat("%g steps apart: plane %d, row %d, byte %d", apart, n, y, i);
        }
    EXPECT_EQ(wrong, 0) << first;
  }
};

enum class Kind { Bitmap, Surface, PixelBuffer };
constexpr const char* kKindNames[] = {"bitmap", "surface", "pixel buffer"};

// Pixels full of noise, as a source and as a destination; nil where the library takes no such thing.
class Memory {
 public:
  Memory(Kind kind, VLFormat format, size_t width, size_t height) : kind_(kind), pixels_(width, height, format, 16) {
    if (kind == Kind::Bitmap) {
      planes = {{pixels_.bytes.data(), pixels_.rowBytes, height, pixels_.rowBytes}};
    } else if (const uint32_t code = VL::PixelFormatType_from_format(format);
               code && (buffer_ = DQPixelBufferCreate(width, height, code))) {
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
    return kind_ == Kind::Bitmap    ? pixels_.image()
           : kind_ == Kind::Surface ? VLImage::imageWithPlexa(buffer_->plexa())
                                    : VLImage::imageWithDQPixelBuffer(buffer_);
  }
  Ref<VLRenderDestination> destination() {
    if (planes.empty()) return nullptr;
    if (kind_ == Kind::Surface) return VLRenderDestination::withPlexa(buffer_->plexa());
    if (kind_ == Kind::PixelBuffer) return VLRenderDestination::withPixelBuffer(buffer_);
    return VLRenderDestination::withBitmapData(pixels_.bytes.data(), pixels_.width, pixels_.height, pixels_.rowBytes,
                                               pixels_.format);
  }

  std::vector<Plane> planes;

 private:
  const Kind kind_;
  Pixels pixels_;
  Ref<DQPixelBuffer> buffer_;
};

// Empty when it is done.
std::string render(const Ref<VLContext>& context, const Ref<VLImage>& image, const Ref<VLRenderDestination>& to) {
  Ref<BWError> error;
  if (const auto task = context->startTaskToRender(image, to, &error)) task->waitUntilCompleted(&error);
  return error->localizedDescription();
}

// Neighbours differ much, and some colours are brighter than white or not opaque.
Ref<VLImage> colors(size_t width, size_t height) {
  return floatPixels(width, height,
                     [](size_t x, size_t y) {
                       const double a = (x / 3 + y) % 4 ? 1 : 0.6;
                       return RGBA{a * double(x * 5 % 23) / 20, a * double(y * 3 % 11) / 11,
                                   a * double((x + y) * 7 % 13) / 13, a};
                     })
      .image();
}

template <class Check>
int forEachFormat(Check check) {
  const LogCapture refusals;
  int count = 0;
  for (const Kind kind : {Kind::Bitmap, Kind::Surface, Kind::PixelBuffer})
    for (const VLFormat format : kFormats) {
      // The software renderer has no kernel for the one, and no surface may have the other.
      if (format == VL::kVLFormatARGB10WideLinear || (format == VL::kVLFormatRGB10WideLinear && kind != Kind::Bitmap))
        continue;
      SCOPED_TRACE(std::string(VL::name_for_format(format)) + " " + kKindNames[int(kind)]);
      count += check(kind, format);
    }
  return count;
}

TEST(BothRenderers, ReadEveryFormat) {
  for (const ProgramForm& form : kProgramForms) {
    SCOPED_TRACE(form.name);
    const auto inUse = form.use();
    const auto gpu = VLContext::context(), cpu = software();
    const int count = forEachFormat([&](Kind kind, VLFormat format) {
      const Memory source(kind, format, 37, 19);
      const auto image = source.image();
      if (!image) return false;
      // Also between its pixels, beyond its edges, and a part of it.
      for (const auto& shown : {image, image->imageByApplyingTransform({1.25, 0, 0, 1.5, 2.25, 1.5}),
                                image->imageByClampingToExtent()->imageByApplyingTransform({1, 0, 0, 1, -27, -13})}) {
        Memory got(Kind::Bitmap, kVLFormatRGBAf, 52, 32), want(Kind::Bitmap, kVLFormatRGBAf, 52, 32);
        for (auto [context, memory] : {std::pair{gpu, &got}, {cpu, &want}}) {
          const auto to = memory->destination();
          to->setColorSpace(nullptr);
          EXPECT_EQ(render(context, shown, to), "");
        }
        Samples{kVLFormatRGBAf}.expectSame(got.planes, want.planes, 0x1p14 / 255);
      }
      return true;
    });
    EXPECT_GT(count, 150);
  }
}

// Some formats keep several pixels in a word, or give them one chroma.
TEST(BothRenderers, ReadPartsOfEveryFormatAsTheWhole) {
  for (const auto& context : {VLContext::context(), software()})
    forEachFormat([&](Kind kind, VLFormat format) {
      if (kind == Kind::PixelBuffer || !(VL::format_is_packed(format) || VL::format_is_ycc(format))) return false;
      const Memory source(kind, format, 67, 41);
      const auto image = source.image();
      if (!image) return false;
      // Moved by half a pixel, the rectangles that are read begin anywhere.
      for (const auto& shown : {image, image->imageByApplyingTransform({1, 0, 0, 1, 0.5, 0.5})}) {
        Pixels whole(67, 41, kVLFormatRGBAf), part(9, 7, kVLFormatRGBAf);
        whole.render(context, shown);
        for (const size_t from : {5, 8, 13, 17}) {
          part.render(context, shown, {double(from), double(from)});
          const auto* same = reinterpret_cast<const uint8_t*>(whole.at<float>(from, 41 - 7 - from));
          std::vector<uint8_t> want(part.bytes.size());
          for (size_t y = 0; y < 7; ++y) std::memcpy(&want[y * part.rowBytes], same + y * whole.rowBytes, 9 * 16);
          Samples{kVLFormatRGBAf}.expectSame({{part.bytes.data(), 9 * 16, 7, part.rowBytes}},
                                             {{want.data(), 9 * 16, 7, part.rowBytes}}, 0x1p14 / 255);
        }
      }
      return true;
    });
}

// Whatever can be written as a bitmap can be read as one, in place or through a provider, and so be blended onto.
TEST(BothRenderers, ReadTheColorsThatTheyWrote) {
  const auto color = VLImage::withColorR(0.9, 0.5, 0.25, 2.0 / 3)->imageByCroppingToRect({0, 0, 8, 8});
  for (const auto& context : {VLContext::context(), software()})
    forEachFormat([&](Kind kind, VLFormat format) {
      if (kind == Kind::PixelBuffer || !(VL::format_is_rgb(format) || VL::format_is_ycc_or_ycca(format))) return false;
      Memory memory(kind, format, 8, 8);
      const auto to = memory.destination();
      if (!to) return false;
      EXPECT_EQ(render(context, color, to), "");
      Pixels want(1, 1, kVLFormatRGBAf), got = want;
      want.render(context,
                  VL::format_has_alpha(format) ? color : color->imageBySettingAlphaOneInExtent(color->extent()));
      for (const char* wraps : {"1", "0"}) {
        const VL::SettingOverride setting("VL_PLEXA_WRAPPING", wraps);
        EXPECT_TRUE(to->imageRepresentation());
        got.render(context, to->imageRepresentation(), {4, 4});
        if (!VL::format_has_alpha(format)) continue;  // the colour lies over black, in one space or another
        for (size_t i = 0; i < 4; ++i) EXPECT_NEAR(got.at<float>(0, 0)[i], want.at<float>(0, 0)[i], 0.02) << wraps;
      }
      return true;
    });
}

TEST(BothRenderers, ReadDeepVideoWithItsOwnMatrix) {
  for (const auto& context : {VLContext::context(), software()})
    for (const VLFormat format : {VL::kVLFormatYCC444v16, VL::kVLFormatYCC444v12}) {
      const Memory white(Kind::Surface, format, 2, 2);
      for (size_t plane = 0; plane < 2; ++plane)
        std::fill_n(reinterpret_cast<uint16_t*>(white.planes[plane].base), white.planes[plane].rowBytes,
                    (plane ? 128 : 235) << 8);
      Pixels got(1, 1, kVLFormatRGBAf);
      got.render(context, white.image(), {}, LXColorSpaceCreateWithName(kLXColorSpaceExtendedSRGB));
      for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(got.at<float>(0, 0)[i], 1, 6e-4) << VL::name_for_format(format);
    }
}

struct Way {
  const char* name;
  void (*set)(VLRenderDestination&);
  LXRect shown = LXRectInfinite;
};
const Way kWays[] = {
    {"as it is", [](VLRenderDestination&) {}},
    {"bottom up", [](VLRenderDestination& d) { d.setFlipped(false); }},
    {"clamped or not", [](VLRenderDestination& d) { d.setClamped(!d.isClamped()); }},
    {"unpremultiplied", [](VLRenderDestination& d) { d.setAlphaMode(VLRenderDestination::Unpremultiplied); }},
    {"dithered", [](VLRenderDestination& d) { d.setDithered(true); }},
    {"blended", [](VLRenderDestination& d) { d.setBlendKernel(VLBlendKernel::sourceOver()); }},
    {"a part at even places", [](VLRenderDestination& d) { d.setFlipped(false); }, {4, 2, 11, 7}},
    {"a part at odd places", [](VLRenderDestination& d) { d.setFlipped(false); }, {3, 1, 11, 7}},
};

bool expectSameWritten(const Ref<VLContext>& gpu, const Ref<VLContext>& cpu, Kind kind, VLFormat format, size_t width,
                       size_t height, const Way& way) {
  SCOPED_TRACE(bwFormat("%d x %d, %s", width, height, way.name));
  Memory got(kind, format, width, height), want(kind, format, width, height);
  const auto image = colors(width, height)->imageByCroppingToRect(way.shown);
  for (auto [context, memory] : {std::pair{gpu, &got}, {cpu, &want}}) {
    const auto to = memory->destination();
    if (!to) return false;
    way.set(*to);
    EXPECT_EQ(render(context, image, to), "");
  }
  Samples{format}.expectSame(got.planes, want.planes);
  return true;
}

TEST(BothRenderers, WriteEveryFormatInEveryWay) {
  const auto gpu = VLContext::context(), cpu = software();
  const int count = forEachFormat([&](Kind kind, VLFormat format) {
    for (const Way& way : kWays)
      if (!expectSameWritten(gpu, cpu, kind, format, 37, 19, way)) return false;
    return expectSameWritten(gpu, cpu, kind, format, 36, 18, kWays[0]);
  });
  EXPECT_GT(count, 150);
}

TEST(BothRenderers, WriteEveryFormatFromEveryFormOfProgram) {
  for (const ProgramForm& form : std::span(kProgramForms).subspan(1)) {
    SCOPED_TRACE(form.name);
    const auto inUse = form.use();
    const auto gpu = VLContext::context(), cpu = software();
    forEachFormat([&](Kind kind, VLFormat format) {
      return kind != Kind::PixelBuffer && expectSameWritten(gpu, cpu, kind, format, 37, 19, kWays[0]) &&
             expectSameWritten(gpu, cpu, kind, format, 36, 18, kWays[0]);
    });
  }
}

// Pixels that share their chroma may lie in two runs of a row, two bands of rows, or two tiles.
TEST(BothRenderers, ShareChromaInLargePictures) {
  const auto cpu = software();
  for (const VLFormat format : {VL::kVLFormatYCC420v, VL::kVLFormatYCC422f, VL::kVLFormatYCC420f10})
    for (const auto& [width, height] : {std::pair<size_t, size_t>{702, 500}, {1153, 651}, {1, 1}, {1, 300}})
      for (const auto& [name, text] :
           {std::pair{"VL_RENDER_MB_LIMIT", "1"}, {"VL_ENABLE_WRITE_420", "0"}, {"VL_ENABLE_WRITE_420", "1"}}) {
        SCOPED_TRACE(bwFormat("%s, %s = %s", VL::name_for_format(format), name, text));
        const VL::SettingOverride setting(name, text);
        const LogCapture log;
        Memory alone(Kind::Surface, format, width, height);
        render(VLContext::context(), colors(width, height), alone.destination());
        EXPECT_FALSE(log.has("intermediate YCC444")) << "the GPU writes the planes itself";
        expectSameWritten(VLContext::context(), cpu, Kind::Surface, format, width, height, kWays[0]);
        EXPECT_TRUE(log.has("intermediate YCC444")) << "the software renderer doesn't";
      }
}

// What both are compared by is right: chroma is the mean of the pixels that are there, and others keep their luma.
TEST(BothRenderers, KeepColorsToTheEdgeOfOddRectangles) {
  for (const auto& context : {VLContext::context(), software()}) {
    Memory memory(Kind::Surface, VL::kVLFormatYCC420f, 8, 8), before(Kind::Surface, VL::kVLFormatYCC420f, 8, 8);
    const auto to = memory.destination();
    to->setFlipped(false);
    ASSERT_EQ(render(context, VLImage::redImage()->imageByCroppingToRect({2, 2, 3, 3}), to), "");
    const auto at = [](const Memory& m, size_t plane, size_t x, size_t y) {
      return int(m.planes[plane].base[y * m.planes[plane].rowBytes + x]);
    };
    EXPECT_EQ(at(memory, 1, 5, 2), 255) << "Cr of the corner, which has one pixel";
    EXPECT_EQ(at(memory, 0, 4, 4), at(memory, 0, 2, 2));
    EXPECT_EQ(at(memory, 0, 5, 4), at(before, 0, 5, 4));
    EXPECT_EQ(at(memory, 0, 4, 5), at(before, 0, 4, 5));
  }
}

// Results between programs are kept in 8 bits, with the sRGB curve, which textures undo as they are sampled.
TEST(BothRenderers, AgreeOnIntermediatesOfEveryWorkingFormat) {
  const auto image = colors(64, 40)
                         ->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -0.5}})
                         ->imageByInsertingIntermediate()
                         ->imageByApplyingTransform({1, 0, 0, 1, 0.5, 0.25})
                         ->imageByApplyingFilter("VLConvolution3X3", nullptr);
  for (const VLFormat working : {kVLFormatRGBA8, kVLFormatBGRA8, kVLFormatRGBAh, kVLFormatRGBAf})
    for (const ProgramForm& form : kProgramForms) {
      SCOPED_TRACE(bwFormat("%s, %s", VL::name_for_format(working), form.name));
      const auto inUse = form.use();
      Memory got(Kind::Bitmap, kVLFormatRGBA8, 64, 40), want(Kind::Bitmap, kVLFormatRGBA8, 64, 40);
      EXPECT_EQ(render(VLContext::contextWithOptions({{kVLContextWorkingFormat, working}}), image, got.destination()),
                "");
      EXPECT_EQ(render(software({{kVLContextWorkingFormat, working}}), image, want.destination()), "");
      Samples{kVLFormatRGBA8}.expectSame(got.planes, want.planes);
    }
}

}  // namespace
