// An image that a compiled program reads with different sampling at the same time.
#include "client.h"

TEST(SharedInput, IsSampledAsEachReaderRequests) {
  // Four RGBA pixels: black, white, black, white. Neighbours differ as much as possible, so
  // interpolation is easy to tell from an exact read.
  const float ramp[] = {0, 0, 0, 1, 1, 1, 1, 1, 0, 0, 0, 1, 1, 1, 1, 1};
  const auto source = VLImage::imageWithBitmapData(BWData::withBytes(ramp, sizeof ramp), sizeof ramp, {4, 1},
                                                   kVLFormatRGBAf, Ref<LXColorSpace>());
  // The centre of the second pixel is at 1.5, so it's read at 1.75. Linear sampling gives 0.75 × 1
  // + 0.25 × 0 = 0.75, and nearest sampling gives 1.
  const auto shift = VLWarpKernel::kernelWithString("kernel vec2 shift() { return destCoord() + vec2(0.25, 0.0); }");
  const auto both =
      VLColorKernel::kernelWithString("kernel vec4 both(__sample a, __sample b) { return vec4(a.r, b.r, 0.0, 1.0); }");
  const auto shifted = [&](const Ref<VLImage>& image) {
    // Interpolation also reads a neighbour, so the region needed from the input is one pixel wider
    // on either side.
    return shift->applyWithExtent({-1, 0, 6, 1}, [](int, LXRect r) { return LXRectInset(r, -1, 0); }, image, {});
  };
  const std::pair<const char*, Ref<BWDictionary>> backends[] = {{"device", nullptr},
                                                                {"software", {{kVLContextUseSoftwareRenderer, 2}}},
                                                                {"OpenCL", {{kVLContextUseSoftwareRenderer, true}}},
                                                                {"OpenGL", {{kVLContextUseQuarnRenderer, false}}}};
  for (const auto& [backend, options] : backends) {
    const auto context = VLContext::contextWithOptions(options);
    // The second variant puts an intermediate between the source and its readers.
    for (const auto& image : {source, source->imageByInsertingIntermediate()}) {
      const struct {
        const char* name;
        Ref<VLImage> image;
        float second;  // the value of the second pixel
      } readers[] = {{"plain", image, 1},
                     {"between", shifted(image), 0.75},
                     {"nearest", shifted(image->imageBySamplingNearest()), 1}};
      for (const auto& a : readers)
        for (const auto& b : readers) {
          // Leaves the six ordered pairs of different readers, so each is tested as the first and
          // as the second argument.
          if (&a == &b) continue;
          SCOPED_TRACE(bwFormat("%s: %s and %s", backend, a.name, b.name));
          float pixels[4][4] = {};
          context->render(both->applyWithExtent(LXRectInfinite, {a.image, b.image}), pixels, sizeof pixels,
                          {0, 0, 4, 1}, kVLFormatRGBAf, nullptr);
          // The kernel puts each reader's red into a channel of its own. If both shared one way of
          // sampling, one of these values would be off by 0.25.
          EXPECT_NEAR(pixels[1][0], a.second, 0.01);
          EXPECT_NEAR(pixels[1][1], b.second, 0.01);
        }
    }
  }
}
