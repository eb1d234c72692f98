// The median filter, compared with the middle one of sorted neighbours.
#include <algorithm>

#include "Velorin/VLFilter.h"
#include "support/pictures.h"

namespace VL {
namespace {

constexpr int kWidth = 40, kHeight = 30;
// The values are multiples of 1/64 from 0 to 60/64, which a float holds exactly. A seed for each
// channel gives each its own order of neighbours: at x = 1, y = 0 they are 21, 35, 16 and 58
// sixty-fourths.
vec4 speckled(int x, int y) {
  x = std::clamp(x, 0, kWidth - 1), y = std::clamp(y, 0, kHeight - 1);  // the edge pixels repeat
  const auto scattered = [=](int seed) { return float((x * x * 7 + y * 13 + x * y) * seed % 61) / 64; };
  return {scattered(3), scattered(5), scattered(11), scattered(17)};
}

// Index i walks the 3 × 3 square row by row, and the fifth of the nine sorted values is the
// median. The channels are sorted separately, so one result can mix the channels of several
// pixels.
vec4 medianAt(int x, int y) {
  const auto of = [&](float vec4::* channel) {
    std::array<float, 9> values;
    for (int i = 0; i < 9; i++) values[size_t(i)] = speckled(x + i % 3 - 1, y + i / 3 - 1).*channel;
    std::ranges::sort(values);
    return values[4];
  };
  return {of(&vec4::x), of(&vec4::y), of(&vec4::z), of(&vec4::w)};
}

TEST(Median, IsTakenOfEachChannel) {
  const auto image = picture(kWidth, kHeight, speckled)->imageByApplyingFilter("VLMedianFilter");
  EXPECT_EQ(image->extent(), LXRectMake(0, 0, kWidth, kHeight));
  expectPicture(image, image->extent(), medianAt);
  // Without an input image the output is the empty image, not null.
  EXPECT_EQ(VLFilter::filterWithName("VLMedianFilter")->outputImage(), VLImage::emptyImage());
}

}  // namespace
}  // namespace VL
