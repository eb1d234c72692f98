// Checks the results of reductions.
#pragma once
#include <vector>

#include "support/pictures.h"

namespace VL {

// Expects the image to be this row of pixels at the origin, and transparent around it.
inline void expectRow(const Ref<VLImage>& image, const std::vector<vec4>& row, float tolerance = 2e-3f) {
  const int count = int(row.size());
  EXPECT_EQ(image->extent(), LXRectMake(0, 0, count, 1));
  const auto clear = picture(count + 6, 7, [](int, int) { return vec4{}; });
  expectPicture(
      image->imageByCompositingOverImage(clear->imageByApplyingTransform({1, 0, 0, 1, -3, -3})),
      LXRectMake(-3, -3, count + 6, 7), [&](int x, int y) { return y || x < 0 || x >= count ? vec4{} : row[x]; },
      tolerance);
}

}  // namespace VL
