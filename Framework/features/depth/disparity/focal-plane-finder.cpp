/*
 * Encodes a chain of compute functions, in which each step reads from a device buffer what the one
 * before it left there. The range of the shifts goes through minMaxResult_ to fpr_slm_calc, whose
 * result goes through zeroShiftResult_ to the step that writes the new map. allocateResources()
 * has to succeed first. Nothing is read back here, so the results exist only once the command
 * buffer has run.
 */
#include "depth/disparity/focal-plane-finder.h"

#include "depth/device-work.h"

// Both structs go to the device as raw bytes: 5 floats make 20, and 7 with 4 reserved ones make
// 44.
static_assert(sizeof(XFocalPlane::Configuration) == 20 && sizeof(XFocalPlane::Preprocessing) == 44);

DeviceStatus XFocalPlane::allocateResources() {
  const auto& device = QRNCreateSystemDefaultDevice();
  minMaxAtomic_ = device->newBufferWithLength(8);
  minMaxResult_ = device->newBufferWithLength(16);
  zeroShiftResult_ = device->newBufferWithLength(4);
  if (minMaxAtomic_ && minMaxResult_ && zeroShiftResult_ &&
      hasFunctions({"disparityRefinementPreprocessing", "fpr_slm_shiftmap_calcminmax0", "fpr_slm_shiftmap_calcminmax1",
                    "fpr_slm_shiftmap_calcminmax2", "fpr_slm_calc"}))
    return DeviceStatus::Success;
  releaseResources();
  return DeviceStatus::NoResource;
}

void XFocalPlane::releaseResources() { minMaxAtomic_ = minMaxResult_ = zeroShiftResult_ = nullptr; }

DeviceStatus XFocalPlane::encodeMinMaxOn(const Ref<QRNCommandBuffer>& commands, const Ref<QRNTexture>& shifts) {
  // allocateResources() keeps all three buffers or none, so one of them tells for all.
  if (!minMaxAtomic_) return DeviceStatus::NoResource;
  ComputePass pass(commands);
  pass.textures({shifts}).buffer(minMaxAtomic_, 0).buffer(minMaxResult_, 1);
  // The order matters, since the three functions share the buffers bound above: one run over a
  // single cell, one over the whole map, and again one over a single cell.
  pass.function("fpr_slm_shiftmap_calcminmax0").cover({1, 1});
  pass.function("fpr_slm_shiftmap_calcminmax1").cover(shifts);
  pass.function("fpr_slm_shiftmap_calcminmax2").cover({1, 1});
  return statusOf(pass);
}

DeviceStatus XFocalPlane::encodeFocalPlaneCalcOn(const Ref<QRNCommandBuffer>& commands, const Ref<QRNTexture>& shifts) {
  if (const auto status = encodeMinMaxOn(commands, shifts); failed(status)) return status;
  ComputePass pass(commands);
  pass.function("fpr_slm_calc").textures({shifts});
  pass.bytes(config, 0).buffer(minMaxResult_, 1).buffer(zeroShiftResult_, 2);
  pass.encoder().setThreadgroupMemoryLength(1024, 0);
  return statusOf(pass.groups({1, 1}, {64, 1}));
}

DeviceStatus XFocalPlane::encodeDisparityRefinementPreprocessingOn(const Ref<QRNCommandBuffer>& commands,
                                                                   const Ref<QRNTexture>& matte,
                                                                   const Ref<QRNTexture>& input,
                                                                   const Ref<QRNTexture>& output,
                                                                   const Preprocessing& preprocessing) {
  // Replaces the percentile in `config`, which is the one that fpr_slm_calc reads.
  config.zeroShiftPercentile = preprocessing.zeroShiftPercentile;
  if (const auto status = encodeFocalPlaneCalcOn(commands, input); failed(status)) return status;
  ComputePass pass(commands);
  pass.function("disparityRefinementPreprocessing").textures({matte, input, output});
  return statusOf(pass.bytes(preprocessing, 0).buffer(zeroShiftResult_, 2).cover(output));
}
