/*
 * Smooths a disparity map by running a small filter over it several times. There are two ways to
 * the same result: output() chains kernels, and outputImageQuarn chains runs of a processor that
 * dispatches a compute function. Both take the number of passes from passes(), and start from the
 * clamped input, so that pixels at the border have neighbours to read.
 */
#include <array>

#include "depth/device-work.h"
#include "depth/disparity/smoothing.vlkl.h"
#include "depth/stage-dumps.h"
#include "depth/stage-image.h"
#include "depth/tuning/tuning.h"
#include "filters/filter-kit.h"
#include "filters/processor-pixels.h"

namespace {

// How far one pass reads on each side. Both ways rely on it for their margins.
constexpr int kReach = 2;

class VLDisparitySmoothingProcessor final : public VLImageProcessorKernel {
  VL_PROCESSOR(VLDisparitySmoothingProcessor)
  LXRect roiForInput(int, const Ref<BWDictionary>&, const LXRect& r) const override { return LXRectInset(r, -5, -5); }
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRh; }
  bool outputIsOpaque() const override { return true; }
  bool synchronizeInputs() const override { return false; }

  bool processWithInputs(const Inputs& inputs, const Ref<BWDictionary>&, const Ref<VLImageProcessorOutput>& output,
                         Ref<BWError>* error) const override {
    if (!inputs[0]) return false;
    const LXRect& region = output->region();
    const LXPoint offset = placeInMemory(*inputs[0], region);
    ComputePass pass(output->quarnCommandBuffer(), error);
    pass.textures({inputs[0]->quarnTexture(), output->quarnTexture()});
    pass.bytes(std::array{float(offset.x), float(offset.y)}, 0);
    // Dispatches half as many cells as pixels in each direction, rounded up so that an odd last
    // column or row is covered: 101 pixels take 51 cells.
    dispatchInWholeGroups(pass, "VLDisparitySmoothing", (static_cast<uint32_t>(region.width) + 1) / 2,
                          (static_cast<uint32_t>(region.height) + 1) / 2);
    return pass.end();
  }
};

class VLDisparitySmoothing final : public VLFilter {
  VL_FILTER(VLDisparitySmoothing, VLFilter, "11", "10.13", {Blur, Video, StillImage, BuiltIn, TavrinPrivate},
            "Smooths a disparity map without bringing anything nearer.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputNumIterations, .type = Integer, .def = 5, .min = 0, .max = kMostSmoothingPasses,
           .sliderMin = 0, .sliderMax = 10);

  int passes() const { return countOf(inputNumIterations->doubleValue(), kMostSmoothingPasses); }

  Ref<VLImage> output() override {
    // Comes before the check for a missing input, so zero passes return the input as it is, even
    // null.
    if (!passes()) return inputImage;
    if (!inputImage) return VLImage::emptyImage();
    saveMap(inputImage, "/tmp/inputToBoxBlur.tiff");
    auto map = inputImage->imageByClampingToExtent();
    for (int left = passes(); left--;)
      map = kernelImage(VL::_VLBoxBlur5Min, LXRectInfinite, grownBy(kReach), {map}, storedAsMap());
    // Cropped only after the last pass, so that the passes before it can read beyond the border.
    map = map->imageByCroppingToRect(inputImage->extent());
    saveMap(map, "/tmp/outputFromBoxBlur.tiff");
    return map;
  }

  // The same result as outputImage, but from a compute function. Each pass also renders the margin that the later
  // passes read.
  VL_OUTPUT(VLImage, outputImageQuarn) {
    if (!passes() || !inputImage) return inputImage;
    auto map = inputImage->imageByClampingToExtent();
    // `left` is already lowered inside the loop, and so counts the passes still to come. With 5
    // passes, the margins are 8, 6, 4, 2 and 0 pixels, and the last pass has exactly the input's
    // extent. A pass that gives null ends the loop, and null is returned.
    for (int left = passes(); map && left--;)
      map = VLDisparitySmoothingProcessor::shared().applyWithExtent(
          LXRectInset(inputImage->extent(), -kReach * left, -kReach * left), {map});
    return map;
  }
};

}  // namespace
