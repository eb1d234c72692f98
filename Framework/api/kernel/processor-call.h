// How a render calls an application's processor, whether that is a class or a block.
#pragma once
#include "Velorin/VLImageProcessorKernel.h"
#include "graph/nodes/processors/processor-node.h"
#include "image/image.h"

namespace VL {

using ProcessorWork = std::function<void(const VLImageProcessorKernel::Inputs&, const Ref<VLImageProcessorOutput>&)>;
// Returns the regions of these images that `asked` requests. An infinite one stands for the whole image.
Processor::Regions processorRegions(const std::vector<Ref<Image>>& inputs, Processor::Regions asked);
// Returns the callback for a processor whose name and regions are set. It passes each input, cut to the tile that was
// requested, and keeps it until the device has finished what the work has encoded. The output is cleared before, but
// not for the library's own processors, which fill it.
Processor::Callback processorCallback(const Processor&, bool isOurs, ProcessorWork);

// Whether processors may ask for the format, for an input or for the output. They may for 0, the context's format.
bool processorFormatIsSupported(PixelFormat, bool input);
inline constexpr const char* kProcessorFormats = "R8, Rh, Rf, BGRA8, RGBAh, RGBAf";  // in words, for messages

}  // namespace VL
