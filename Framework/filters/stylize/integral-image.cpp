// Integral images (summed-area tables): each pixel is the sum of all pixels to its left and below, itself included.
#include "core/log.h"
#include "filters/bank-processor.h"
#include "filters/processor-pixels.h"
#include "filters/processor-rows.h"

namespace {

// Sums in doubles and rounds to float only when a row is written, so rounding errors don't pile up
// from pixel to pixel. Every row is read twice, once for each pass over the bands.
class VLIntegralImageProcessorCPU final : public VLImageProcessorKernel {
  VL_PROCESSOR(VLIntegralImageProcessorCPU)
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }
  bool allowPartialOutputRegion() const override { return false; }  // each part would start its own sum

  // Bands of rows first compute what they add to the columns above them. With the sums from all lower bands, each then
  // computes its rows.
  bool processWithInputs(const Inputs& inputs, const Ref<BWDictionary>&, const Ref<VLImageProcessorOutput>& output,
                         Ref<BWError>*) const override {
    const PixelsInMemory from(*inputs[0], output->region()), to(*output);
    if (!from || !to) return false;
    // Checked before the first pass, because addUp() reads each pixel as four floats.
    if (!from.holdsColors()) {
      vl_logger_filter().log(BWLog::Error, "%{public}s Input format not supported: %d", "integral_image_manual",
                             from.format());
      return false;
    }
    // First pass: every band starts from zero and writes no pixels. What remains in its sums is
    // the last row of its own table, four doubles per column.
    auto bands = resultsOfBands(to.height(), [&](size_t first, size_t end) {
      Band band{first, end, std::vector<double>(4 * to.width())};
      addUp(band, from, nullptr);
      return band;
    });
    // Replaces each band's sums by the total of the bands below it, and adds the old sums to that
    // total. If a column has 5, 7 and 2 in three bands, they become 0, 5 and 12. The bands must be
    // in order from the bottom up.
    std::vector<double> below(4 * to.width());
    for (Band& band : bands)
      for (size_t i = 0; i < below.size(); ++i) below[i] += std::exchange(band.sums[i], below[i]);
    // Second pass: each band now starts with the table row just below it, so the bands no longer
    // depend on each other and can run side by side.
    onAllCores(bands.size(), [&](size_t i) { addUp(bands[i], from, &to); });
    return true;
  }

 private:
  // Holds the rows from first up to, but not including, end.
  struct Band {
    size_t first = 0, end = 0;
    std::vector<double> sums;  // the latest row of the table
  };
  // Continues the table from the row in band.sums, and leaves the band's last row there. Without a
  // destination it only adds up.
  static void addUp(Band& band, const PixelsInMemory& from, const PixelsInMemory* to) {
    std::vector<vec4> row(from.width());
    for (size_t y = band.first; y < band.end; ++y) {
      from.read(0, y, row.size(), row.data());
      double along[4] = {}, *sums = band.sums.data();
      for (vec4& p : row) {
        // An entry is the one below it plus the sum of its own row so far. With 1 2 in the lower
        // row and 3 4 in the upper one, the lower becomes 1 3 and the upper 4 10.
        const auto next = [&](size_t k, float value) { return static_cast<float>(sums[k] += along[k] += value); };
        p = {next(0, p.x), next(1, p.y), next(2, p.z), next(3, p.w)};
        sums += 4;
      }
      if (to) to->write(0, y, row.size(), row.data());
    }
  }
};

// The kernel bank starts summing at the texture's first row.
class VLIntegralImageProcessorGPU final : public RegionProcessor {
  VL_PROCESSOR(VLIntegralImageProcessorGPU)
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }
  bool canReduceOutputChannels() const override { return true; }

 private:
  // Fails if the device offers no such kernel. The offset tells the kernel where the output region
  // lies within the input.
  bool process(const Call& call) const override {
    const auto integral = QKBImageIntegral::withDevice(call.device);
    if (!integral) return false;
    call.readOnly(*integral, regionOf(call.arguments));
    integral->setOffset(call.placeInInput(call.output.region()));
    return call.encode(integral);
  }
};

class VLIntegralImage final : public VLFilter {
  VL_FILTER(
      VLIntegralImage, VLFilter, "10", "10.12", {Stylize, Video, StillImage, BuiltIn, TavrinPrivate},
      "Gives each pixel the sum of all pixels from the lower left corner up to it, in a picture of up to 32,768 pixels "
      "on a side.")
  VL_INPUT(VLImage, inputImage);

  Ref<VLImage> output() override {
    const LXRect all = inputImage->extent();
    // An endless image has no corner at which the sums could start.
    if (LXRectIsEmpty(all) || isEndless(*this, inputImage)) return nullptr;
    // Offers the same table in two forms. The one for the GPU turns the rows over before summing,
    // so that the sum starts at the bottom, and turns the result back afterwards.
    return withBankForm(VLIntegralImageProcessorCPU::shared().applyWithExtent(all, {inputImage}), [&] {
      return withBottomRowFirst(
          VLIntegralImageProcessorGPU::shared().applyWithExtent(all, {withBottomRowFirst(inputImage, all)},
                                                                {{"region", VLVector::vectorWithLXRect(all)}}),
          all);
    });
  }
};

}  // namespace
