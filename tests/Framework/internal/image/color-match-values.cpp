// The nodes of colour conversions, run on single pixels and compared with the conversion of single colours.
#include <gtest/gtest.h>

#include <cmath>
#include <deque>

#include "Lattix/Color.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/sources/surface-node.h"
#include "image/color-match-image.h"
#include "support/graphs.h"
#include "support/software-program.h"

namespace VL {
namespace {

constexpr LXRect kPixel{0, 0, 1, 1};

Ref<LXColorSpace> named(const char* name) { return LXColorSpaceCreateWithName(name); }

// Turns a chain of nodes into one software program: a pixel is read at the bottom, and the kernel
// of each node above it takes the result of the one below.
class PixelProgram : Program {
 public:
  PixelProgram(Context& context, Node* top, const Pixels& source) : context_(context) {
    finish(add_node(top, add(builtin::read_pixel(), {texture(source), transform(kSame), kPlace})));
  }
  std::array<float, 4> run() const {
    Pixels result(kVLFormatRGBAf, 1, 1);
    Program::run({0, 0, 1, 1}, result, false);
    std::array<float, 4> color;
    std::memcpy(color.data(), result.bytes.data(), sizeof color);
    return color;
  }

 private:
  Input add_node(Node* node, Input source) {
    // A node without children is the source, and the pixel that was read stands in for it.
    if (!node->child_count()) return source;
    // The result is empty if the node is used as it is. The Ref has to last for the whole call,
    // because "kernel" refers into it.
    const Ref<Node> converted = node->convert_to_kernel_node(context_);
    const auto& kernel = static_cast<const KernelNode&>(converted ? *converted : *node);
    SoftwareDAGDescriptor::Inputs inputs;
    for (const Ref<Object>& argument : kernel.arguments()) {
      if (const auto* vector = object_cast<Vector>(argument.get())) {
        const float* v = vector->values;
        inputs.push_back(slot(vec4{v[0], v[1], v[2], v[3]}));
      } else if (inputs.empty()) {
        // The first argument must be the image, because only an empty list of inputs leads here.
        // An object after that is taken as a lookup table.
        inputs.push_back(add_node(static_cast<Node*>(argument.get()), source));
      } else {
        const auto* table = object_cast<SurfaceNode>(argument.get());
        tables_.emplace_back(table->surface(), 0);
        inputs.push_back(slot(static_cast<const PixelSampler*>(&tables_.back()), Input::kTexture));
      }
    }
    // The place comes after the kernel's own arguments.
    inputs.push_back(kPlace);
    return add(kernel.kernel().software(), std::move(inputs));
  }

  Context& context_;
  // The program keeps pointers to these samplers. A deque doesn't move its elements when it grows
  // at the end, as a vector would.
  std::deque<BitmapSampler> tables_;
};

// Runs a conversion on one half-transparent pixel and returns straight colour. A red of 0.9 goes
// in as 0.45, and the result is divided by 0.5 again, so a curve that is applied to premultiplied
// values shows as a wrong colour. Alpha is returned as it came out.
std::array<float, 4> converted(const std::function<Ref<Image>(Ref<Image>)>& match, const std::array<double, 3>& color) {
  constexpr float alpha = 0.5f;
  Pixels source(kVLFormatRGBAf, 1, 1);
  const float pixel[4] = {float(color[0]) * alpha, float(color[1]) * alpha, float(color[2]) * alpha, alpha};
  std::memcpy(source.bytes.data(), pixel, sizeof pixel);
  ContextOptions options;
  options.workingColorSpace = named(kLXColorSpaceExtendedLinearSRGB);
  const auto context = make<GraphContext>(options);
  const Ref<Node> top = render_graph(match(make<TestSource>("source", kPixel)), kPixel, *context);
  auto result = PixelProgram(*context, top.get(), source).run();
  for (int i = 0; i < 3; i++) result[i] /= alpha;
  return result;
}

// Compares gamma-encoded values, because the eye is more sensitive to differences in dark colours.
void expectSame(const std::array<float, 4>& got, const double* expected, double tolerance) {
  // The sign is put back afterwards, because the power of a negative number would be NaN. A step
  // from 0.001 to 0.002 counts as about 0.016 here and fails, while one from 0.9 to 0.901 counts
  // as about 0.0005.
  const auto seen = [](double v) { return std::copysign(std::pow(std::fabs(v), 1 / 2.2), v); };
  for (int i = 0; i < 3; i++) EXPECT_NEAR(seen(got[i]), seen(expected[i]), tolerance) << i;
  // Exact, because 0.5 has an exact float and a conversion must not change alpha.
  EXPECT_EQ(got[3], 0.5f);
}

TEST(ColorMatchValues, AreThoseOfSingleColors) {
  // The exponents are 1.8, 1.8 and 2.2, so one curve can't serve all three channels.
  const auto uneven = LXColorSpaceCreateCalibratedRGB(
      {{0.9642, 1, 0.8249}, {}, {1.8, 1.8, 2.2}, {0.44, 0.22, 0.01, 0.38, 0.72, 0.1, 0.14, 0.06, 0.71}});
  const struct {
    const char* what;
    Ref<LXColorSpace> space;
    double tolerance = 2e-3;
  } cases[] = {
      {"sRGB", named(kLXColorSpaceSRGB)},
      {"P3", named(kLXColorSpaceDisplayP3)},
      {"power", named(kLXColorSpaceAdobeRGB1998)},
      {"video", named(kLXColorSpaceITUR_2020)},
      {"PQ", named(kLXColorSpaceITUR_2100_PQ)},
      {"HLG", named(kLXColorSpaceITUR_2100_HLG)},
      {"curves that differ", uneven},
  };
  const auto linear = named(kLXColorSpaceExtendedLinearSRGB);
  const auto toLinear = LXColorTransformCreate(linear);
  for (auto& c : cases)
    for (const std::array<double, 3>& color : {std::array{0.5, 0.3, 0.7}, std::array{0.9, 0.8, 0.75}}) {
      SCOPED_TRACE(c.what);
      double light[3];
      // The library's own conversion gives the expected light. The same pair then tests both
      // directions: the colour must become this light, and this light must become the colour.
      ASSERT_TRUE(LXColorTransformConvertColorComponents(toLinear, c.space, color.data(), light));
      expectSame(converted([&](auto i) { return ColorMatchImage::fromSpace(i, c.space); }, color), light, c.tolerance);
      expectSame(
          converted([&](auto i) { return ColorMatchImage::toSpace(i, c.space); }, {light[0], light[1], light[2]}),
          color.data(), c.tolerance);
    }
}

TEST(ColorMatchValues, BrightLightIsToneMapped) {
  const auto pq = named(kLXColorSpaceITUR_2100_PQ);
  const auto toSDR = LXColorTransformCreate(named(kLXColorSpaceLinearSRGB));
  // Each signal is brighter than the one before, and its result must be too, so the tone curve may
  // not flatten or turn back. Starting at 0 also makes the first result positive.
  double last = 0;
  for (double signal : {0.2, 0.44028, 0.58069, 0.7, 0.75183}) {
    const std::array<double, 3> gray{signal, signal, signal};
    double light[3];
    ASSERT_TRUE(LXColorTransformConvertColorComponents(toSDR, pq, gray.data(), light));
    expectSame(converted([&](auto i) { return ColorMatchImage::fromSpace(i, pq, true); }, gray), light, 2e-3);
    const float upTo2 = converted([&](auto i) { return ColorMatchImage::fromSpaceToHeadroom(i, pq, 2); }, gray)[1];
    EXPECT_GT(upTo2, last);
    // A display with headroom 2 must not show less light than the standard one, with one percent
    // left for rounding.
    EXPECT_GE(upTo2, light[1] * 0.99);
    last = upTo2;
  }
  // The brightest signal has to use the whole headroom that was asked for.
  EXPECT_NEAR(last, 2, 0.02);
}

// Video pixels share their chroma with neighbours, so black can have values outside the gamut.
TEST(ColorMatchValues, BlackBesideABrightColorStaysBlack) {
  for (const char* name : {kLXColorSpaceITUR_2100_HLG, kLXColorSpaceITUR_2100_PQ}) {
    const auto space = named(name);
    for (const bool compressed : {false, true}) {
      const auto match = [&](auto i) {
        return compressed ? ColorMatchImage::fromSpaceToHeadroom(i, space, 2)
                          : ColorMatchImage::fromSpace(i, space, true);
      };
      // Nearly black in red and green, with a blue far below zero. Tone mapping must not turn that
      // into visible light in another channel.
      const auto shown = converted(match, {0.03, 0.03, -0.47});
      for (size_t c = 0; c < 3; c++) EXPECT_NEAR(shown[c], 0, 0.002) << name;
    }
  }
}

}  // namespace
}  // namespace VL
