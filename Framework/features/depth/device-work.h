// Shared by the objects and processors that refine maps on the device.
#pragma once
#include "Velorin/VLImageProcessorKernel.h"
#include "depth/compute-pass.h"
#include "depth/device-status.h"

inline DeviceStatus statusOf(ComputePass& pass) { return pass.end() ? DeviceStatus::Success : DeviceStatus::NoEncoder; }

// Whether the pipelines of all these functions can be made.
bool hasFunctions(std::initializer_list<std::string_view> names);

inline bool sameSize(const Ref<QRNTexture>& a, const Ref<QRNTexture>& b) {
  return a->width() == b->width() && a->height() == b->height();
}

// Finds the largest threadgroup within a pipeline's limits whose sides divide those of the grid.
void qrnutl_ComputeThreadGroupParameters(uint32_t mostThreads, uint32_t executionWidth, uint32_t* groupWidth,
                                         uint32_t* groupHeight, uint32_t gridWidth, uint32_t gridHeight);
// Runs the function over the grid in the threadgroups that qrnutl_ComputeThreadGroupParameters() finds, with the
// resources that the pass has bound.
void dispatchInWholeGroups(ComputePass&, std::string_view function, uint32_t gridWidth, uint32_t gridHeight);

// Returns a texture with exactly this rectangle of the input. If it has to be copied, the copy becomes the next command
// of `commands`. Nil if the input doesn't have the whole rectangle.
Ref<QRNTexture> textureOfRect(VLImageProcessorInput&, const LXRect&, const Ref<QRNCommandBuffer>& commands);

// Base class of processors that make their whole result at once, from the whole of each input.
class WholeMapProcessor : public VLImageProcessorKernel {
 public:
  // Nil if the extent or an input is empty or infinite. Errors are logged.
  Ref<VLImage> applyToWholeMaps(const LXRect& extent, std::vector<Ref<VLImage>> inputs,
                                const Ref<BWDictionary>& arguments) const;

  bool processWithInputs(const Inputs&, const Ref<BWDictionary>& arguments, const Ref<VLImageProcessorOutput>&,
                         Ref<BWError>*) const final;
  LXRect roiForInput(int input, const Ref<BWDictionary>& arguments, const LXRect&) const final;
  VLFormat outputFormat(const Ref<BWDictionary>&) const final { return kVLFormatRh; }
  bool allowPartialOutputRegion() const final { return false; }

 protected:
  virtual bool process(const std::vector<Ref<QRNTexture>>& inputs, const BWDictionary& arguments,
                       VLImageProcessorOutput&) const = 0;
};
