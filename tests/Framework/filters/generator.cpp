// Generators against what they should draw.
#include "Velorin/VLFilter.h"
#include "Velorin/VLVector.h"
#include "support/pictures.h"

namespace VL {
namespace {

Ref<VLImage> generated(const char* name, const Ref<BWDictionary>& inputs) {
  return VLFilter::filterWithName(name, inputs)->outputImage();
}

TEST(Generators, DrawPatterns) {
  constexpr vec4 kWhite{1, 1, 1, 1}, kBlack{0, 0, 0, 1};
  // Counts cells from the pixel's centre. Rounding down matters left of the start: x = 149 gives
  // -0.025 and so cell -1, where a plain cast would give 0 and merge two cells. An odd negative
  // cell has the remainder -1, which still counts as true.
  const auto cell = [](double c, double from, double width) {
    return static_cast<int>(std::floor((c + 0.5 - from) / width));
  };
  const LXRect r{100, 130, 150, 90};
  expectPicture(generated("VLCheckerboardGenerator", {{"inputWidth", 20}}), r,
                [&](int x, int y) { return (cell(x, 150, 20) + cell(y, 150, 20)) % 2 ? kBlack : kWhite; });
  expectPicture(generated("VLStripesGenerator", {{"inputWidth", 20}}), r,
                [&](int x, int) { return cell(x, 150, 20) % 2 ? kWhite : kBlack; });
  // Cells without width can't alternate, so one colour fills the plane.
  for (const char* name : {"VLCheckerboardGenerator", "VLStripesGenerator"})
    expectPicture(generated(name, {{"inputWidth", 0}}), r, [&](int, int) { return kWhite; });
}

}  // namespace
}  // namespace VL
