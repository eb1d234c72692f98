// Two images mixed by an amount or by a mask.
#include "Velorin/VLFilter.h"
#include "support/pictures.h"

namespace VL {
namespace {

// The foreground, the background and the mask each cover a different part of the area.
constexpr LXRect kSeen{-2, -2, 40, 30};
// Outside its own size a part is transparent black. The shift moves the test colours, so that the
// three parts differ where they overlap.
Colors part(int width, int height, int shift) {
  return [=](int x, int y) {
    return x >= 0 && y >= 0 && x < width && y < height ? testColor(x + shift, y + 2 * shift) : vec4{0, 0, 0, 0};
  };
}
// The sizes leave places for different combinations: (5, 5) lies in all three parts, (20, 5) in
// the front and the mask, (28, 5) only in the front and (5, 22) only in the back.
const Colors kFront = part(32, 12, 0), kBack = part(12, 24, 5), kMask = part(24, 20, 11);
Ref<VLImage> front() { return picture(32, 12, kFront); }
Ref<VLImage> back() { return picture(12, 24, kBack); }

// The last input is an Any, so that the same helper can pass an amount or a mask image. Null
// images are passed on as they are.
Ref<VLImage> outputOf(const char* name, const Ref<VLImage>& f, const Ref<VLImage>& b, const char* key, const Any& v) {
  const auto filter = VLFilter::filterWithName(name);
  filter->setValue(f, "inputImage");
  filter->setValue(b, "inputBackgroundImage");
  filter->setValue(v, key);
  return filter->outputImage();
}

TEST(Mix, WeightsBothImagesByTheAmount) {
  const auto f = front(), b = back();
  const auto mixed = [](const Ref<VLImage>& f, const Ref<VLImage>& b, double amount) {
    return outputOf("VLMix", f, b, "inputAmount", amount);
  };
  // The amount is the weight of the foreground, so 0.25 shows a quarter of it and three quarters
  // of the background.
  expectPicture(mixed(f, b, 0.25), kSeen, [](int x, int y) { return kFront(x, y) * 0.25f + kBack(x, y) * 0.75f; });
  // A missing background counts as transparent: the foreground is still weighted, and the extent
  // is the foreground's alone.
  expectPicture(mixed(f, nullptr, 0.25), kSeen, [](int x, int y) { return kFront(x, y) * 0.25f; });
  EXPECT_EQ(mixed(f, nullptr, 0.25)->extent(), f->extent());
  // Amounts outside 0 to 1 act like the nearer end, and NaN acts like 0.
  for (const double amount : {0.0, -1.0, double(NAN)}) EXPECT_EQ(mixed(f, b, amount), b);
  for (const double amount : {1.0, 7.0}) EXPECT_EQ(mixed(f, b, amount), f);
  // An empty foreground without a background gives the empty image, but two null images give null.
  EXPECT_EQ(mixed(VLImage::emptyImage(), nullptr, 0.5), VLImage::emptyImage());
  EXPECT_FALSE(mixed(nullptr, nullptr, 0.5));
}

TEST(Mix, MaskedBlendsReadTheirOwnChannel) {
  // The order must match the channels x, y, z and w, because the loop index picks both the filter
  // and the channel. The name without a colour is the one that reads green.
  const char* const names[] = {"VLBlendWithRedMask", "VLBlendWithMask", "VLBlendWithBlueMask", "VLBlendWithAlphaMask"};
  // Sharpened masks have values outside 0 to 1, so this one has as well.
  const auto f = front(), b = back(),
             mask = picture(24, 20, [](int x, int y) { return kMask(x, y) * 1.5f - vec4{0.25f, 0.25f, 0.25f, 0.25f}; });
  for (int channel = 0; channel < 4; ++channel) {
    SCOPED_TRACE(names[channel]);
    const auto blended = [&](const Ref<VLImage>& background, const Ref<VLImage>& m) {
      return outputOf(names[channel], f, background, "inputMaskImage", m);
    };
    // Repeats the sharpening of the mask picture and then limits it: a mask value of 0.1 becomes
    // -0.1 and counts as 0, while 0.9 becomes 1.1 and counts as 1. Outside the mask the weight is
    // 0, so the background shows there.
    const auto weight = [&](int x, int y) {
      const vec4 m = kMask(x, y);
      return std::clamp(std::array{m.x, m.y, m.z, m.w}[size_t(channel)] * 1.5f - 0.25f, 0.f, 1.f);
    };
    expectPicture(blended(b, mask), kSeen,
                  [&](int x, int y) { return kFront(x, y) * weight(x, y) + kBack(x, y) * (1 - weight(x, y)); });
    // The foreground shows only within the mask, which leaves 24 × 12. Together with the 12 × 24
    // background this makes 24 × 24.
    EXPECT_EQ(blended(b, mask)->extent(), (LXRect{0, 0, 24, 24}));
    expectPicture(blended(nullptr, mask), kSeen, [&](int x, int y) { return kFront(x, y) * weight(x, y); });

    EXPECT_EQ(blended(b, nullptr), b);
    EXPECT_EQ(blended(b, VLImage::clearImage()), b);
    // Only the filter's own channel is 1, apart from the opaque alpha, so a filter that read
    // another colour channel would not return the foreground.
    EXPECT_EQ(blended(b, VLImage::withColorR(channel == 0, channel == 1, channel == 2, 1)), f);
    // Colours are multiplied by their alpha, so white at half alpha is 0.5 in each channel and
    // gives the same half weight to the four filters.
    expectPicture(blended(b, VLImage::withColorR(1, 1, 1, 0.5)), kSeen,
                  [](int x, int y) { return (kFront(x, y) + kBack(x, y)) * 0.5f; });
  }
}

}  // namespace
}  // namespace VL
