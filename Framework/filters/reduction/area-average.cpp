// The average colour of a region, or of each of its columns or rows.
#include <cmath>

#include "filters/reduction/area-average.vlkl.h"
#include "filters/reduction/bank-statistics.h"
#include "filters/reduction/reduction-filter.h"

namespace {

// A pass averages blocks into one pixel each. It is repeated as long as both sides exceed its limits.
struct Pass {
  const VL::GeneralKernel& kernel;
  // Sides of a block in pixels. An image shrinks by these factors, and their product enters the
  // count that the final correction uses.
  int across, down;
  // A pass runs only while both sides are greater than these. A limit of 0 always holds, and 15
  // for a strip of 16 leaves shorter sides to the smaller strips.
  double limitX, limitY;
};
// The order matters: squares shrink both sides until one of them is 1, then the strips bring the
// other down to 1 as well.
const Pass kPasses[] = {
    {VL::_areaAvg8, 8, 8, 4, 4},    {VL::_areaAvg4, 4, 4, 2, 2},     {VL::_areaAvg2, 2, 2, 1, 1},
    {VL::_vertAvg16, 1, 16, 0, 15}, {VL::_vertAvg8, 1, 8, 0, 7},     {VL::_vertAvg4, 1, 4, 0, 3},
    {VL::_vertAvg2, 1, 2, 0, 1},    {VL::_horizAvg16, 16, 1, 15, 0}, {VL::_horizAvg8, 8, 1, 7, 0},
    {VL::_horizAvg4, 4, 1, 3, 0},   {VL::_horizAvg2, 2, 1, 1, 0},
};

enum class Of { All, Columns };

// Expects the image at the origin. A region of 100 by 60 becomes 13 by 8, then 2 by 1, then one
// pixel, with a count of 64 * 64 * 2 = 8192 for 6000 pixels, so the result is scaled by 8192 /
// 6000.
Ref<VLImage> averageByKernels(Ref<VLImage> image, Of what) {
  double w = image->extent().width, h = image->extent().height;
  const double pixels = what == Of::Columns ? h : w * h;
  double count = 1;
  for (const Pass& p : kPasses)
    while (w > p.limitX && h > p.limitY && (what == Of::All || p.across == 1)) {
      // Rounding up keeps a pixel for a block that is only partly filled.
      w = std::ceil(w / p.across), h = std::ceil(h / p.down);
      count *= p.across * p.down;
      image = kernelImage(p.kernel, {0, 0, w, h}, scaledBy(p.across, p.down), {image->imageBySamplingLinear()});
    }
  // Corrects blocks that extend beyond the edge: they were divided by their full size.
  return count == pixels ? image : kernelImage(VL::_areaAvgScale, image->extent(), {image, count / pixels});
}

class VLAreaAverage final : public VLReductionFilter {
  VL_FILTER(VLAreaAverage, VLReductionFilter, .about = "Answers one pixel with the mean colour of a rectangle.")

  Ref<VLImage> output() override {
    const Ref<VLImage> image = offsetAndCrop();
    if (!image) return VLImage::emptyImage();
    if (image->extent() == LXRect{0, 0, 1, 1}) return image;
    return withBankForm(averageByKernels(image, Of::All), [&] { return bankMean(image); });
  }
};

class VLColumnAverage : public VLReductionFilter {
  VL_FILTER(VLColumnAverage, VLReductionFilter,
            .about = "Answers a row of pixels with the mean of each column of a rectangle.")

  Ref<VLImage> output() override {
    const Ref<VLImage> image = offsetAndCrop();
    if (!image) return VLImage::emptyImage();
    if (image->extent().height == 1) return image;
    return withBankForm(averageByKernels(image, Of::Columns), [&] { return bankColumnMeans(image); });
  }
};

class VLRowAverage final : public VLColumnAverage {
  VL_FILTER(VLRowAverage, VLColumnAverage,
            .about = "Answers a row of pixels with the mean of each row of a rectangle, the lowest first.")

  Ref<VLImage> output() override {
    const Ref<VLImage> image = offsetAndCrop();
    // Without an input the answer is null, but an input without pixels in the rectangle gives an
    // empty image.
    if (!image) return inputImage ? VLImage::emptyImage() : nullptr;
    // Moves (x, y) to (y, width - x), so that row y becomes column y and the lowest row comes
    // first. The bank form below takes the image unturned.
    const auto turned = image->imageByApplyingTransform({0, -1, 1, 0, 0, image->extent().width});
    return withBankForm(averageByKernels(turned, Of::Columns), [&] { return bankRowMeans(image); });
  }
};

}  // namespace
