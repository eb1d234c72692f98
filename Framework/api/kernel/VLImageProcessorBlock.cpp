// Processors that are a block instead of a class. They have one input image.
#include "Velorin/kernel/processor-call.h"
#include "Work/OutsideQueues.h"
#include "core/log.h"
#include "image/processor-image.h"

// Wraps the block in a VL::Processor whose single input is this image. An empty extent is answered
// before the block and the formats are looked at, so it gives the empty image even without a
// processor. Refusals after that log an error and return nil.
Ref<VLImage> VLImage::imageWithExtent(const LXRect& extent, std::string_view description, uint64_t argumentDigest,
                                      VLFormat inputFormat, VLFormat outputFormat, const Ref<BWDictionary>& options,
                                      ProcessorRegionBlock roiCallback, ProcessorBlock processor) const {
  constexpr const char* kMethod = "imageWithExtent";
  if (isNil()) return nullptr;
  if (LXRectIsEmpty(extent)) return emptyImage();
  // Passes the method's name ahead of the other values, so each format string must begin with a
  // placeholder for it.
  const auto refuse = [&](const char* format, const auto&... a) {
    vl_logger_api().log(BWLog::Error, format, kMethod, a...);
    return nullptr;
  };
  if (!processor) return refuse("%{public}s processor block must be provided.");
  const auto accept = [&](VL::PixelFormat f, bool input) {
    return f == VL::kVLFormatAllowSRGB || VL::processorFormatIsSupported(f, input);
  };
  // Formats are modernized before they are checked, so the check and the processor see the same
  // value.
  const VL::PixelFormat reads = VL::format_modernize(inputFormat, kMethod);
  if (!accept(reads, true)) return refuse("%{public}s inputFormat must be 0, %{public}s.", VL::kProcessorFormats);
  const VL::PixelFormat writes = VL::format_modernize(outputFormat, kMethod);
  if (!accept(writes, false)) return refuse("%{public}s outputFormat must be 0, %{public}s.", VL::kProcessorFormats);

  // A key that is present counts even if its value is false. The default is for absent keys only.
  const auto option = [&](const char* key, bool standard) {
    const auto value = (*options)[key];
    return value ? value->boolValue() : standard;
  };
  VL::Processor p;
  p.name = description.empty() ? "Image Processor" : description;
  p.argumentsDigest = argumentDigest;
  // A digest of 0 is no error. The image is still made and only caching suffers.
  if (!argumentDigest)
    vl_logger_performance().log(
        BWLog::Default, "%{public}s argumentDigest is 0 which will prevent Velorin from caching %{public}@ optimally.",
        kMethod, p.name);
  p.inputFormats = {reads};
  p.outputFormat = writes;
  p.alphaOne = option(kVLImageAlphaOne, false);
  p.synchronizeInputs = option(kVLImageProcessorSynchronizeInputs, true);
  p.allowsPartialOutputRegion = option(kVLImageProcessorAllowPartialOutputRegion, true);
  p.allowsCompressed = option(kVLImageProcessorAllowCompressedInputsAndOutputs, false);
  p.canOutputLossyCompressed = option(kVLImageProcessorCanOutputLossyCompressed, false);
  // Without a callback, an output region needs the same region of the input: pixels 0 to 64 are
  // made from pixels 0 to 64.
  p.regions = VL::processorRegions({image_}, [roi = std::move(roiCallback)](int32_t input, const LXRect& r) {
    return std::vector{roi ? roi(input, r) : r};
  });
  // Takes p, so the fields above are filled in first. The block gets inputs[0] alone, as there is
  // one image and one input format.
  p.callback = VL::processorCallback(
      p, false, [block = work::destroyedOutsideQueues(std::move(processor))](const auto& inputs, const auto& output) {
        (*block)(inputs[0], output);
      });
  return imageWithInternalRepresentation(make<VL::ProcessorImage>(std::vector{image_}, extent, std::move(p)));
}
