// A debugging filter that writes the image passing through it to a file.
#include <cstdio>
#include <cstring>

#include "Velorin/VLImageProcessorKernel.h"
#include "core/log.h"
#include "filters/filter-kit.h"
#include "filters/processor-pixels.h"
#include "surface/surface-dump.h"

namespace {

// A failed write ends in the log only; the caller goes on.
void logUnwritten(const std::string& path) {
  vl_logger_filter().log(BWLog::Error, "%{public}@: could not write %{public}@.", "VLImageWriter", path);
}

// Copies its input to its output unchanged, and then writes that output to a file. It refuses
// partial regions, so one call has the whole picture and the file isn't overwritten by pieces of
// it.
class VLFileSaverProcessor final : public VLImageProcessorKernel {
  VL_PROCESSOR(VLFileSaverProcessor)
  bool allowPartialOutputRegion() const override { return false; }
  bool canReduceOutputChannels() const override { return true; }
  // The file is a result beside the pixels.
  bool _hasEffects() const override { return true; }

  bool processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& arguments,
                         const Ref<VLImageProcessorOutput>& output, Ref<BWError>*) const override {
    const LXRect region = output->region();
    const PixelsInMemory from(*inputs[0], region), to(*output);
    // The rows are copied as bytes, without conversion, so both sides must have the same format.
    if (!from || !to || from.format() != to.format()) return false;
    for (size_t y = 0; y < to.height(); ++y)
      std::memcpy(to.row<void>(y), from.row<void>(y), to.width() * pixelBytes(*output));

    // Writes the output's surface, because that of the input may have more pixels than the image.
    const std::string path = (*arguments)["filename"]->description() + ".bqrn";
    std::printf("dumping surface for filename %s\n", path.c_str());
    // The surface is cropped to the region's size. If writing fails, the method still succeeds,
    // because the picture itself is complete.
    if (!SurfaceCroppedWriteBqrnToFile(output->surface(), path.c_str(), region.width, region.height))
      logUnwritten(path);
    return true;
  }
};

class VLImageWriter final : public VLFilter {
  VL_FILTER(VLImageWriter, VLFilter,
            .about = "Passes a picture on, and writes its pixels to a file when it is rendered.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWString, inputFilename, .def = "", .about = "The path of the files, without an ending.");
  VL_INPUT(BWNumber, inputShouldDumpInputValues, .type = Boolean, .def = 0, .identity = 0,
           .about = "Also writes the description of the original filter.");
  VL_INPUT(VLFilter, inputOriginalFilter, .about = "The filter that made the picture.");

  // Writes the description as soon as the output is asked for, whereas the pixels are written when
  // the processor runs. A filename of "a/b" gives "a/b.txt" and "a/b.bqrn".
  Ref<VLImage> output() override {
    const std::string path = inputFilename->str();
    // Without a path there is nothing to write to, so the image passes by the processor.
    if (!inputImage || path.empty()) return inputImage;
    if (inputOriginalFilter && inputShouldDumpInputValues->boolValue()) {
      const std::string text = inputOriginalFilter->description();
      BWData::withBytes(text.data(), text.size())->writeToFile(path + ".txt");
    }
    // Applied to the full extent, so the file shows the whole image.
    return VLFileSaverProcessor::shared().applyWithExtent(inputImage->extent(), {inputImage}, {{"filename", path}});
  }
};

}  // namespace
