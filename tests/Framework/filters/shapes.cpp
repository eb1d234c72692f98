// Discs, rectangles, lines and text.
#include "Glyphon/Text.h"
#include "Velorin/VLContext.h"
#include "core/settings.h"
#include "generated.h"
#include "support/log-capture.h"

namespace VL::generated {
namespace {

// Checks shape, line and text generators against coverage worked out by plain formulas in doubles.
// Each shape case runs a generator through outputOf, compares the extent, then compares pixels in
// kAround, which is larger than the shapes so that stray ink outside them shows up too. kBox spans
// x 4 to 54 and y 6 to 36, and the distance helpers have its centre and half sizes built in, so
// they must change together. The mesh tests predict how lines are grouped into batches, and the
// text tests check sizes, average ink colour and the log.
constexpr LXRect kBox{4, 6, 50, 30}, kAround{-10, -10, 80, 60};

// The distance from the outline of the box, whose corners are rounded by `radius`. Negative inside.
double distanceFromBox(double x, double y, double radius, double inset = 0) {
  // The box has its centre at (29, 21) and half sizes 25 and 15. Taking off the radius leaves the
  // inner rectangle on whose corners the rounding circles are centred. `inset` moves the outline
  // inwards on all sides, for the inner edge of a stroke.
  const double dx = std::fabs(x - 29) - (25 - inset - radius), dy = std::fabs(y - 21) - (15 - inset - radius);
  // Outside the inner rectangle the hypot counts, inside it the larger negative value. With radius
  // 0, the point (3.5, 21) gives dx 0.5 and the distance 0.5, while (4.5, 21) gives -0.5.
  return std::hypot(std::max(dx, 0.0), std::max(dy, 0.0)) + std::min(std::max(dx, dy), 0.0) - radius;
}
// Coverage is one half on the outline and changes over one pixel. Pixel centres lie half a pixel
// from the straight sides of kBox, so these are sharp, and only rounded corners get partial
// pixels.
double box(double x, double y, double radius, double inset = 0) {
  return unit(0.5 - distanceFromBox(x, y, radius, inset));
}
// The box with soft edges. `edge` returns the coverage for a distance inside an edge.
double softBox(double x, double y, double (*edge)(double inside)) {
  // Multiplying the four edges is right for a Gaussian blur only while opposite edges are far
  // apart compared with sigma. ThinBarsAreBlurredLikeAnyImage covers the other case.
  return edge(x - 4) * edge(54 - x) * edge(y - 6) * edge(36 - y);
}

TEST(Shapes, CoverWhatLiesInsideTheirOutlines) {
  // Extents grow with the blur: a circle of radius 10 with edge blur 4 fades from distance 8 to 12
  // and so begins at x = 20 - 12 = 8. An edge blur of 6 adds 3 on each side of the rectangle, and
  // sigma 3 adds 9. The rounded rectangle with a negative width and height must equal kBox, and
  // its radius of 80 is cut to 15, half the shorter side. Without inputRadius the radius is 10. A
  // stroke's inner corners have the outer radius less the width, 10 - 3.25 = 6.75.
  const struct {
    const char* name;
    Ref<BWDictionary> inputs;
    double (*cover)(double x, double y);
    LXRect extent = kBox;
    float tolerance = 1e-3f;
  } cases[] = {
      {"VLCircleGenerator",
       {{"inputCenter", vec(20, 15)}, {"inputRadius", 10}, {"inputEdgeBlur", 4}},
       [](double x, double y) { return unit((12 - std::hypot(x - 20, y - 15)) / 4); },
       {8, 3, 24, 24}},
      {"VLCircleGenerator",
       {{"inputCenter", vec(20, 15)}, {"inputRadius", 5}, {"inputEdgeBlur", 0}},
       [](double x, double y) { return double(std::hypot(x - 20, y - 15) < 5); },
       {15, 10, 10, 10}},
      // A negative edge blur counts as 0.
      {"VLCircleGenerator",
       {{"inputCenter", vec(20, 15)}, {"inputRadius", 5}, {"inputEdgeBlur", -1}},
       [](double x, double y) { return double(std::hypot(x - 20, y - 15) < 5); },
       {15, 10, 10, 10}},
      {"VLRectangleGenerator",
       {{"inputRectangle", VLVector::box(kBox)}, {"inputEdgeBlur", 6}},
       [](double x, double y) { return softBox(x, y, [](double d) { return eased(d / 6 + 0.5); }); },
       {1, 3, 56, 36}},
      {"VLRectangleGenerator",
       {{"inputRectangle", VLVector::box(kBox)}, {"inputEdgeBlur", 0}},
       [](double x, double y) { return box(x, y, 0); }},
      {"VLRectangleGenerator",
       {{"inputRectangle", VLVector::box(kBox)}, {"inputEdgeBlur", -1}},
       [](double x, double y) { return box(x, y, 0); }},
      {"VLRoundedRectangleGenerator",
       {{"inputExtent", VLVector::box(kBox)}},
       [](double x, double y) { return box(x, y, 10); }},
      {"VLRoundedRectangleGenerator",
       {{"inputExtent", vec(54, 36, -50, -30)}, {"inputRadius", 80}},
       [](double x, double y) { return box(x, y, 15); }},
      {"VLRoundedRectangleGenerator",
       {{"inputExtent", VLVector::box(kBox)}, {"inputRadius", 0}},
       [](double x, double y) { return box(x, y, 0); }},
      {"VLBlurredRectangleGenerator",
       {{"inputExtent", VLVector::box(kBox)}, {"inputSigma", 3}},
       [](double x, double y) { return softBox(x, y, [](double d) { return std::erfc(-d / 3 / std::sqrt(2)) / 2; }); },
       {-5, -3, 68, 48},
       0.02f},
      {"VLRoundedRectangleStrokeGenerator",
       {{"inputExtent", VLVector::box(kBox)}, {"inputWidth", 3.25}},
       [](double x, double y) { return box(x, y, 10) * (1 - box(x, y, 6.75, 3.25)); }},
      {"VLRoundedRectangleStrokeGenerator",
       {{"inputExtent", VLVector::box(kBox)}, {"inputWidth", 4}, {"inputRadius", 0}},
       [](double x, double y) { return box(x, y, 0) - box(x, y, 0, 4); }},
      // If the stroke is so wide that its inner sides meet, they leave no gap.
      {"VLRoundedRectangleStrokeGenerator",
       {{"inputExtent", VLVector::box(kBox)}, {"inputWidth", 17}},
       [](double x, double y) { return box(x, y, 10); }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name + c.inputs->description());
    // The case is const, but the dictionary behind its Ref is not, so the colour can be added
    // here. This happens after the trace text was made, which therefore shows only what differs
    // between cases.
    c.inputs->set("inputColor", vec(1, 0.5, 0, 0.5));
    const auto image = outputOf(c.name, c.inputs);
    EXPECT_EQ(image->extent(), c.extent);
    expectPicture(image, kAround, inCenters([&](double x, double y) { return kOrange * float(c.cover(x, y)); }),
                  c.tolerance);
  }
}

// The bar is so thin that the blurs of both edges overlap.
TEST(Shapes, ThinBarsAreBlurredLikeAnyImage) {
  // The ends of the bar are at least 55 pixels, or nine sigmas, from the pixels compared, so only
  // the top and bottom edges matter.
  const auto bar = outputOf(
      "VLBlurredRectangleGenerator",
      {{"inputExtent", VLVector::box({-60, 0, 120, 4})}, {"inputSigma", 6}, {"inputColor", VLColor::whiteColor()}});
  // This is the share of a Gaussian within 2 pixels of the middle, about 0.26. Multiplying the two
  // edges, as softBox does, would give about 0.40 and fail the tolerance.
  const float cover = std::erf(2 / 6.0 / std::sqrt(2));
  expectPicture(bar, {-5, 1, 10, 2}, [=](int, int) { return vec4{cover, cover, cover, cover}; }, 0.02f);
}

TEST(Shapes, MayBeEmptyOrInfinite) {
  // The tests compare pointers, so a generator has to return the shared empty image itself and not
  // merely some image without pixels.
  const VLImage* empty = VLImage::emptyImage().get();
  for (const char* name :
       {"VLRoundedRectangleGenerator", "VLBlurredRectangleGenerator", "VLRoundedRectangleStrokeGenerator"}) {
    SCOPED_TRACE(name);
    EXPECT_EQ(outputOf(name, {{"inputExtent", vec(3, 3, 0, 10)}}).get(), empty);
    EXPECT_EQ(outputOf(name, {{"inputColor", VLColor::clearColor()}}).get(), empty);
    // An infinite stroke is expected to fill the plane just as the two filled shapes do.
    expectPicture(outputOf(name, {{"inputExtent", VLVector::box(LXRectInfinite)}, {"inputColor", orange()}}),
                  {-900, 0, 4, 4}, [](int, int) { return kOrange; });
  }
  EXPECT_EQ(outputOf("VLRoundedRectangleStrokeGenerator", {{"inputWidth", 0}}).get(), empty);
}

// X and Y of the vector are the start of the segment, Z and W its end.
double distanceFromSegment(double x, double y, const VLVector& s) {
  const double dx = s.Z() - s.X(), dy = s.W() - s.Y();
  // The nearest point is kept between the two ends. For a segment from (0, 0) to (4, 0) and the
  // point (7, 4), the fraction 28 / 16 is cut to 1 and the distance is 5. A segment without length
  // would divide 0 by 0, so it counts as its start point.
  const double along = dx || dy ? unit(((x - s.X()) * dx + (y - s.Y()) * dy) / (dx * dx + dy * dy)) : 0;
  return std::hypot(x - s.X() - along * dx, y - s.Y() - along * dy);
}

// Opaque lines merge where they meet, and so do half-transparent lines of one batch. Several half-transparent batches
// are composited over each other.
TEST(Mesh, DrawsAnyNumberOfLinesInBatches) {
  // The batches follow from the number of lines: as many groups of 32 as fit, then falling powers
  // of two. Thus 31 lines become 16, 8, 4, 2 and 1, and 289 lines become nine times 32 and 1.
  const struct {
    std::vector<int> batches;
    double width, alpha;
  } cases[] = {{{1}, 1, 0.5},
               {{16, 8, 4, 2, 1}, 3, 1},
               {{32, 1}, 1.5, 0.5},
               {{16, 4}, 5, 0.5},
               {{32, 32, 32, 32, 32, 32, 32, 32, 32, 1}, 1.5, 1}};
  for (const auto& [batches, width, alpha] : cases) {
    SCOPED_TRACE(batches.size());
    std::vector<std::vector<Ref<VLVector>>> segments;
    auto mesh = make<BWArray>();
    // n runs on across the batches, so that each line gets its own place in the pattern.
    for (int n = 1; const int count : batches) {
      segments.emplace_back();
      for (int i = 0; i < count; i++, n++) {
        const double x = n * 37 % 61, y = n * 23 % 41;
        // Each ninth line starts and ends at the same point and must appear as a dot. The first
        // line runs from (37, 23) to (34.5, 20).
        segments.back().push_back(n % 9 ? vec(x, y, x + n * 7 % 19 - 9.5, y + n * 5 % 17 - 8) : vec(x, y, x, y));
        mesh->push_back(segments.back().back());
      }
    }
    const auto image =
        outputOf("VLMeshGenerator",
                 {{"inputMesh", mesh}, {"inputWidth", width}, {"inputColor", VLColor::colorWithRed(1, 0.5, 0, alpha)}});
    expectPicture(image, kAround, inCenters([&](double x, double y) {
                    std::vector<double> covers;
                    for (const auto& batch : segments) {
                      double nearest = INFINITY;
                      for (const auto& s : batch) nearest = std::min(nearest, distanceFromSegment(x, y, *s));
                      // Lines thinner than 2 are drawn as if 2 wide but fainter: width 1 reaches 1
                      // pixel from the middle at half strength.
                      covers.push_back(eased(std::max(width / 2, 1.0) - nearest) * unit(width / 2));
                    }
                    // The strongest cover takes the largest share, whichever batch it comes from.
                    std::ranges::sort(covers, std::greater());
                    double sum = 0, left = alpha;
                    // For alpha 0.5, covers of 1 and 0.4 give 0.5 + 0.1 = 0.6. For alpha 1 nothing
                    // is left after the first, so that the largest cover alone counts and opaque
                    // batches merge.
                    for (const double cover : covers) sum += cover * left, left *= 1 - alpha;
                    return vec4{1, 0.5f, 0, 1} * float(sum);
                  }));
  }
}

// The order doesn't matter where lines cross, or where long lines lie among short ones.
TEST(Mesh, OpaqueLinesLookTheSameInAnyOrder) {
  std::vector<Ref<VLVector>> segments;
  for (int n = 0; n < 300; n++) {
    const double x = n * 37 % 61, y = n * 23 % 41, length = n % 20 ? 1 : 4;
    segments.push_back(vec(x, y, x + (n * 7 % 19 - 9.5) * length, y + (n * 5 % 17 - 8) * length));
  }
  // The lambda reads `segments` by reference, so calls after the reordering below draw the new
  // order.
  const auto drawn = [&](double width) {
    auto mesh = make<BWArray>();
    for (const auto& s : segments) mesh->push_back(s);
    return rendered(outputOf("VLMeshGenerator", {{"inputMesh", mesh}, {"inputWidth", width}}), kAround);
  };
  const Picture thin = drawn(0.7), wide = drawn(3);
  std::ranges::reverse(segments);
  // 77 is no multiple of 32, so the lines also end up in other groups and not just in another
  // order within them.
  std::ranges::rotate(segments, segments.begin() + 77);
  EXPECT_EQ(differences(drawn(0.7), thin, 0).first, "");
  EXPECT_EQ(differences(drawn(3), wide, 0).first, "");
}

// A live chart gets a further line with each frame.
TEST(Mesh, SeldomCompilesAProgramAsItGrows) {
  const auto context = VLContext::contextWithOptions({{kVLContextUseSoftwareRenderer, 2}});
  // The log has to go to stderr, because that is what the capture below collects.
  const SettingOverride programs("VL_PRINT_PROGRAM", "1"), file("VL_LOG_FILE", "stderr");
  auto mesh = make<BWArray>();
  testing::internal::CaptureStderr();
  for (int n = 0; n < 64; n++) {
    mesh->push_back(vec(n, n % 7, n + 1, (n + 1) % 7));
    uint8_t pixels[64 * 8 * 4];
    context->render(outputOf("VLMeshGenerator", {{"inputMesh", mesh}}), pixels, 256, {0, 0, 64, 8}, ::kVLFormatRGBA8,
                    nullptr);
  }
  const std::string log = testing::internal::GetCapturedStderr();
  int made = 0;
  // Moving on by one character keeps find from returning the same match forever.
  for (size_t at = 0; (at = log.find("VL_PRINT_PROGRAM ", at)) != std::string::npos; ++at) made++;
  // Without this lower bound, a log that stayed empty would pass the test.
  EXPECT_GT(made, 1);
  EXPECT_LE(made, 12);
}

TEST(Mesh, TakesShortAndLongVectorsAndSkipsTheRest) {
  const auto lines = [](std::initializer_list<Any> elements, double width = 2) {
    auto mesh = make<BWArray>();
    for (const Any& element : elements) mesh->push_back(element);
    return outputOf("VLMeshGenerator", {{"inputMesh", mesh}, {"inputWidth", width}, {"inputColor", vec(1, 0, 0)}});
  };
  // Missing numbers count as 0 and a fifth is ignored, so the first vector is a line from (10, 20)
  // to the origin. The string and the vector with NAN leave no trace, not even in the extent,
  // which is 0 to 30 by 0 to 20 plus half the width of 2 on each side.
  const auto odd = lines({vec(10, 20), "a line", vec(10, 20, 30, 5, 99), vec(NAN, 0, NAN, 0)});
  EXPECT_EQ(odd->extent(), (LXRect{-1, -1, 32, 22}));
  const Picture plain = rendered(lines({vec(10, 20, 0, 0), vec(10, 20, 30, 5)}), kAround);
  EXPECT_EQ(differences(rendered(odd, kAround), plain).first, "");
  for (const auto& nothing : {lines({}), lines({7}), lines({vec(1, 2, 3, 4)}, 0.0019)})
    EXPECT_EQ(nothing.get(), VLImage::emptyImage().get());
}

TEST(TextGenerators, DrawTheirTextScaledAndPadded) {
  const auto text = [](double size, double scale, double padding) {
    return outputOf(
        "VLTextImageGenerator",
        {{"inputText", "Hello"}, {"inputFontSize", size}, {"inputScaleFactor", scale}, {"inputPadding", padding}});
  };
  const LXRect plain = text(20, 1, 0)->extent();
  EXPECT_GT(plain.width, 1.5 * plain.height);
  // Padding is added on both sides, hence 20 for 10, and the origin stays at 0.
  EXPECT_EQ(text(20, 1, 10)->extent(), (LXRect{0, 0, plain.width + 20, plain.height + 20}));
  EXPECT_NEAR(text(20, 2, 0)->extent().width, 2 * plain.width, 2);
  EXPECT_NEAR(text(40, 1, 0)->extent().width, 2 * plain.width, 5);

  // The average colour of the ink.
  const auto inkOf = [](const Ref<VLImage>& image) {
    vec4 mean;
    VLContext::context()->render(meanOver(image, image->extent()), &mean, sizeof mean, {0, 0, 1, 1}, ::kVLFormatRGBAf,
                                 nullptr);
    EXPECT_GT(mean.w, 0.05);
    // Dividing by the mean alpha removes the empty space around the letters and leaves the colour
    // of the ink alone. The check above makes sure that there is ink to divide by.
    return mean / mean.w;
  };
  EXPECT_NEAR(inkOf(text(20, 1, 0)).x, 0, 0.01);
  const auto p3 = LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3);
  // The second red lies outside sRGB, so its expected values exceed 1 and fall below 0. They would
  // be lost if the text were drawn into a clamped sRGB bitmap.
  const std::pair<Ref<VLColor>, vec3> reds[] = {{VLColor::redColor(), {1, 0, 0}},
                                                {VLColor::colorWithRed(1, 0, 0, p3), {1.225f, -0.042f, -0.02f}}};
  for (const auto& [red, ink] : reds) {
    const auto hello =
        make<BWAttributedString>("Hello", BWDictionary::of({{kGYForegroundColorAttributeName, red->lxColor()}}));
    const auto styled = outputOf("VLAttributedTextImageGenerator", {{"inputText", hello}, {"inputScaleFactor", 4}});
    EXPECT_TRUE(bwEqual(styled->colorSpace().get(), p3.get()));
    EXPECT_NEAR(inkOf(styled).x, ink.x, 0.03);
    EXPECT_NEAR(inkOf(styled).y, ink.y, 0.03);
  }
}

TEST(TextGenerators, ReturnNilWithoutATextOfTheRightType) {
  LogCapture log;
  EXPECT_FALSE(outputOf("VLTextImageGenerator", {{"inputText", ""}}));
  EXPECT_FALSE(outputOf("VLTextImageGenerator", {{"inputText", "a"}, {"inputScaleFactor", 0}}));
  EXPECT_FALSE(outputOf("VLAttributedTextImageGenerator"));
  // An empty or missing text and a scale of 0 give nil silently. This check must stay before the
  // inputs of a wrong type, which do write to the log.
  EXPECT_EQ(log.text(), "");
  EXPECT_FALSE(outputOf("VLTextImageGenerator", {{"inputText", 7}}));
  EXPECT_FALSE(outputOf("VLAttributedTextImageGenerator", {{"inputText", "plain"}}));
  EXPECT_TRUE(log.has("-[VLTextImageGenerator outputImage] inputText must be a BWString."));
  EXPECT_TRUE(log.has("-[VLAttributedTextImageGenerator outputImage] inputText must be a BWAttributedString."));
}

}  // namespace
}  // namespace VL::generated
