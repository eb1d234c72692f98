// A box blur whose radius changes from pixel to pixel, at the same cost for all radii.
#include <cmath>

#include "Velorin/VLImageProcessorKernel.h"
#include "Velorin/image/fading-edge.h"
#include "filters/blur/own-edge.h"
#include "filters/stylize/summed-areas.h"
#include "filters/stylize/variable-box-blur.vlkl.h"

namespace {

// The inputs are the image, and the radii of its pixels.
class VLVariableBoxBlurProcessor final : public VLImageProcessorKernel {
  VL_PROCESSOR(VLVariableBoxBlurProcessor)
  VLFormat formatForInputAtIndex(int input, const Ref<BWDictionary>&) const override { return input ? kVLFormatRf : 0; }
  LXRect roiForInput(int input, const Ref<BWDictionary>& arguments, const LXRect& r) const override {
    const double reach = reachOf(as<BWNumber>((*arguments)["most"])->floatValue());
    return input ? r : neededFor(r, reach, extentOf(arguments));
  }

  bool processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& arguments,
                         const Ref<VLImageProcessorOutput>& output, Ref<BWError>*) const override {
    const LXRect all = extentOf(arguments), asked = output->region();
    const PixelsInMemory radii(*inputs[1], asked), result(*output);
    if (!radii || !result.holdsColors()) return false;
    const double reach = reachOf(largestOf(radii));

    // Works in strips that share one table, because allocating memory takes longer than the sums.
    const double strip = std::max(512.0, 8 * reach);
    const LXRect needed = neededFor(asked, reach, all);
    SummedAreas table(static_cast<size_t>(needed.width),
                      static_cast<size_t>(std::min(needed.height, strip + 2 * reach)));
    for (double y = 0; y < asked.height; y += strip) {
      const double rows = std::min(strip, asked.height - y);
      const LXRect read = neededFor({asked.x, asked.y + y, asked.width, rows}, reach, all);
      const PixelsInMemory picture(*inputs[0], read);
      if (!table || !picture || !picture.holdsColors()) return false;
      table.fill(picture);
      blurRows(table, LXRectOffset(read, -asked.x, -asked.y), radii, static_cast<size_t>(y),
               static_cast<size_t>(y + rows), result);
    }
    return true;
  }

 private:
  static LXRect extentOf(const Ref<BWDictionary>& arguments) {
    return as<VLVector>((*arguments)["extent"])->LXRectValue();
  }
  static double reachOf(float radius) { return std::ceil(radius) + 2; }
  static LXRect neededFor(const LXRect& r, double reach, const LXRect& all) {
    return LXRectIntersection(LXRectInset(r, -reach, -reach), all);
  }

  static float largestOf(const PixelsInMemory& radii) {
    return std::ranges::max(resultsOfBands(radii.height(), [&](size_t first, size_t end) {
      // The bits of positive floats have the same order as the floats, and integers are compared faster.
      int32_t most = 0;
      for (size_t y = first; y < end; ++y)
        for (const float r : std::span(radii.row<const float>(y), radii.width()))
          most = std::max(most, std::bit_cast<int32_t>(r));
      return std::bit_cast<float>(most);
    }));
  }

  // Blurs some rows. `read` is the rectangle of the table, relative to the corner of the result.
  static void blurRows(const SummedAreas& table, const LXRect& read, const PixelsInMemory& radii, size_t first,
                       size_t end, const PixelsInMemory& result) {
    constexpr size_t kRows = 16, kRun = 128;
    onAllCores((end - first + kRows - 1) / kRows, [&](size_t band) {
      const size_t bottom = first + band * kRows, top = std::min(end, bottom + kRows);
      vec4 run[kRun];
      for (size_t x = 0; x < result.width(); x += kRun)
        for (size_t y = bottom; y < top; ++y) {
          const size_t count = std::min(kRun, result.width() - x);
          blurRun(table, {read.width, read.height}, {static_cast<double>(x) - read.x, static_cast<double>(y) - read.y},
                  {radii.row<const float>(y) + x, count}, run);
          result.write(x, y, count, run);
        }
    });
  }

  // Blurs pixels side by side. Around the image everything is transparent.
  static void blurRun(const SummedAreas& table, LXSize size, LXPoint pixel, std::span<const float> radii, vec4* to) {
    for (const double radius : radii) {
      if (pixel.x < 0 || pixel.y < 0 || pixel.x >= size.width || pixel.y >= size.height) {
        *to = {};
      } else {
        const double left = std::max(0.0, pixel.x - radius), right = std::min(size.width, pixel.x + 1 + radius);
        const double bottom = std::max(0.0, pixel.y - radius), top = std::min(size.height, pixel.y + 1 + radius);
        *to = table.sum(table.column(left), table.row(bottom), table.column(right), table.row(top)) /
              static_cast<float>((2 * radius + 1) * (2 * radius + 1));
      }
      ++to, ++pixel.x;
    }
  }
};

class VLVariableBoxBlur final : public VLFilter {
  VL_FILTER(VLVariableBoxBlur, VLFilter, "10", "10.12", {Stylize, Video, StillImage, BuiltIn, TavrinPrivate},
            "Gives each pixel the mean of a square around it, whose size a second picture tells.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputRadiusImage,
           .about = "The brighter it is, the larger the square, which has 2 pixels at least.");
  VL_INPUT(BWNumber, inputScale, .def = 1, .min = 1, .identity = 1, .about = "The radius where that picture is white.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputRadiusImage) return nullptr;
    const LXRect all = inputImage->extent();
    constexpr float kWidest = 1e9f;  // an infinite radius times black would be NaN
    const float scale = std::min(inputScale->floatValue(), kWidest);
    if (!(scale >= 0.5f) || LXRectIsEmpty(all) || isEndless(*this, inputImage)) return inputImage;
    // If the peak brightness of the second image is known, it limits the radius before anything is rendered.
    const float brightest = inputRadiusImage->contentHeadroom(), most = brightest >= 1 ? scale * brightest : kWidest;
    const auto radii =
        kernelImage(VL::_variableBoxRadius, LXRectInfinite, {inputRadiusImage->imageByClampingToExtent(), scale, most});
    // Partly covered edge pixels count as whole ones.
    const auto whole = fadesAtEdge(inputImage) ? inputImage->imageByClampingToExtent()->imageByCroppingToRect(all)
                                               : Ref<VLImage>(inputImage);
    return endingLike(inputImage,
                      VLVariableBoxBlurProcessor::shared().applyWithExtent(
                          all, {whole, radii}, {{"extent", VLVector::vectorWithLXRect(all)}, {"most", most}}));
  }
};

}  // namespace
