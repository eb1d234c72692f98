// C++ code as a step of a recipe. It sorts the pixels of each row by brightness, which a kernel can't do:
//
//   own-processor photo.jpg out.png
#include <Velorin/Velorin.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <vector>

class RowSorter final : public VLImageProcessorKernel {
  VL_PROCESSOR(RowSorter)
  struct Pixel {
    float r, g, b, a;
  };
  VLFormat formatForInputAtIndex(int, const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }

  // To compute any part of a row, the whole row is needed.
  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect& rect) const override {
    const LXRect whole = as<VLVector>((*arguments)["extent"])->LXRectValue();
    return {whole.x, rect.y, whole.width, rect.height};
  }

  bool processWithInputs(const Inputs& inputs, const Ref<BWDictionary>&, const Ref<VLImageProcessorOutput>& output,
                         Ref<BWError>*) const override {
    const LXRect from = inputs[0]->region(), to = output->region();
    const auto* in = static_cast<const char*>(inputs[0]->baseAddress());
    auto* out = static_cast<char*>(output->baseAddress());
    const size_t above = LXRectGetMaxY(from) - LXRectGetMaxY(to);  // the top row comes first
    std::vector<Pixel> row(from.width);
    for (size_t y = 0; y < to.height; ++y) {
      std::copy_n(reinterpret_cast<const Pixel*>(in + (above + y) * inputs[0]->bytesPerRow()), row.size(), row.begin());
      std::ranges::sort(row, {}, [](const Pixel& p) { return p.r + p.g + p.b; });
      std::copy_n(&row[to.x - from.x], size_t(to.width), reinterpret_cast<Pixel*>(out + y * output->bytesPerRow()));
    }
    return true;
  }
};

int main(int count, char** words) {
  if (count != 3) return std::fprintf(stderr, "own-processor <photo> <out.png>\n"), 2;
  const auto photo = VLImage::imageWithContentsOfFile(words[1]);
  if (!photo) return std::fprintf(stderr, "%s is no image file that can be read.\n", words[1]), 1;

  const auto sorted = RowSorter::shared().applyWithExtent(photo->extent(), {photo}, {{"extent", photo->extent()}});

  // Only the lower half is visible, so only this half is sorted.
  const LXRect half{0, 0, photo->extent().width, std::floor(photo->extent().height / 2)};
  Ref<BWError> error;
  if (!VLContext::context()->writePNGRepresentationOfImage(
          sorted->imageByCroppingToRect(half)->imageByCompositingOverImage(photo), BWURL::fileURLWithPath(words[2]),
          kVLFormatRGBA8, LXColorSpaceCreateWithName(kLXColorSpaceSRGB), nullptr, &error))
    return std::fprintf(stderr, "%s\n", error->localizedDescription().c_str()), 1;
}
