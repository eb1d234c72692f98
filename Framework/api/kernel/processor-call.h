// How a render calls a client's processor, whether that is a class or a block.
#pragma once
#include "Velorin/VLImageProcessorKernel.h"
#include "graph/nodes/processors/processor-node.h"
#include "image/image.h"

namespace VL {

using ProcessorWork = std::function<void(const VLImageProcessorKernel::Inputs&, const Ref<VLImageProcessorOutput>&)>;
// The regions of these images that the code asks for. An infinite one stands for the whole image.
Processor::Regions processorRegions(const std::vector<Ref<Image>>& inputs, Processor::Regions asked);
// The callback for a processor whose name and regions are set. It hands the work its inputs, each cut to the tile that
// was asked for, and keeps them until the device is done with what the work has encoded. What a client's work leaves
// out is clear; the library's own fills its output.
Processor::Callback processorCallback(const Processor&, bool isOurs, ProcessorWork);

// The formats that processors may ask for; 0 is among them.
bool processorFormatIsSupported(PixelFormat, bool input);
inline constexpr const char* kProcessorFormats = "R8, Rh, Rf, BGRA8, RGBAh, RGBAf";  // as messages name them

}  // namespace VL
