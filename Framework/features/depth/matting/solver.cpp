/*
 * Runs the guided filter repeatedly on a small copy of a segmentation, then applies the last
 * coefficients at the size of the output. After allocateResources, enqueueSolveOn encodes and
 * commits the whole solve by itself, while the two methods for constraints encode into the
 * caller's command buffer. thresholded_ serves as scratch space, as the sign that allocation
 * succeeded, and as the reference for sizes.
 */
#include "depth/matting/solver.h"

#include <algorithm>

#include "depth/device-work.h"

DeviceStatus XMattingSolver::allocateResources(const Configuration& config) {
  config_ = config;
  thresholded_ = scratchTexture(QRNPixelFormatR32Float, config.width, config.height);
  erodedForeground_ = scratchTexture(QRNPixelFormatR16Float, config.width, config.height);
  erodedBackground_ = scratchTexture(QRNPixelFormatR16Float, config.width, config.height);
  // Has to come before the filter's own allocation, because the kind decides how many textures
  // that makes.
  if (config.useDepth)
    mattingFilter_ = XMattingRGBDFilter();
  else
    mattingFilter_ = XMattingRGBFilter();

  // With a subsampling of 20, a map 768 wide is worked on at 38, and one 10 wide at 1 instead of
  // 0. A subsampling of 0 counts as 1.
  const auto reduced = [&](uint32_t size) { return std::max(size / std::max(config.subsampling, 1u), 1u); };
  if (thresholded_ && erodedForeground_ && erodedBackground_ &&
      !failed(mattingFilter_.allocateResources(
          {reduced(config.width), reduced(config.height), config.radius, 0, 1, config.epsilon})))
    return DeviceStatus::Success;
  releaseResources();
  return DeviceStatus::NoResource;
}

void XMattingSolver::releaseResources() {
  thresholded_ = erodedForeground_ = erodedBackground_ = nullptr;
  mattingFilter_.releaseResources();
}

DeviceStatus XMattingSolver::enqueueSolveOn(const Ref<QRNCommandQueue>& queue, Texture constraints, Texture colorGuide,
                                            Texture extraGuide, Texture segmentation, Texture output) {
  if (!thresholded_) return DeviceStatus::NoResource;
  if (!sameSize(segmentation, thresholded_)) return DeviceStatus::WrongTexture;

  // Each part has a command buffer of its own, so that the device starts while the next is encoded.
  DeviceStatus status = DeviceStatus::Success;
  // After a failure the remaining parts are skipped, but those already committed still run.
  const auto commit = [&](const std::string& label, const auto& encode) {
    if (failed(status)) return;
    const auto commands = queue->commandBuffer();
    status = commands ? encode(commands) : DeviceStatus::NoEncoder;
    if (failed(status)) return;
    commands->setLabel(bwFormat("%s-solver:%s", config_.useDepth ? "RGBD" : "RGB", label));
    commands->commit();
  };
  commit("encodeStateOn", [&](Commands commands) {
    return mattingFilter_.encodeStateOn(commands, colorGuide, extraGuide, segmentation, constraints);
  });
  // The label has the index of the last step, 19 for 20 iterations. The cast comes before the
  // subtraction, so that 0 gives -1 instead of wrapping around.
  commit(bwFormat("encodeStepOn %i", static_cast<int>(config_.iterations) - 1), [&](Commands commands) {
    for (uint32_t i = 0; i < config_.iterations; ++i)
      if (const auto step = mattingFilter_.encodeStepOn(commands); failed(step)) return step;
    return DeviceStatus::Success;
  });
  commit("encodeApplyCoefficientsOn", [&](Commands commands) {
    return mattingFilter_.encodeApplyCoefficientsOn(commands, colorGuide, extraGuide, constraints, output);
  });
  return status;
}

DeviceStatus XMattingSolver::encodeConstraintsOn(Commands commands, Texture segmentation, Texture constraints) const {
  const auto& device = QRNCreateSystemDefaultDevice();
  // Makes the side odd, so that the window has a centre: 4 becomes 5, and 0 becomes 1, which
  // erodes nothing.
  const uint64_t side = config_.erosionSize | 1;
  const auto erosion = QKBImageAreaMin::withDevice(device, side, side);
  if (!thresholded_ || !erosion) return DeviceStatus::NoResource;
  if (!sameSize(segmentation, constraints) || !sameSize(segmentation, thresholded_)) return DeviceStatus::WrongTexture;

  erosion->setEdgeMode(QKBImageEdgeModeZero);
  const auto erode = [&](const Ref<QKBImageThresholdBinary>& threshold, Texture mask) {
    // Both masks go through thresholded_, so the first erosion has to be encoded before the second
    // threshold overwrites it.
    threshold->encodeToCommandBuffer(commands, segmentation, thresholded_);
    erosion->encodeToCommandBuffer(commands, thresholded_, mask);
  };
  erode(QKBImageThresholdBinary::withDevice(device, config_.foregroundThreshold, 1), erodedForeground_);
  // With thresholds of 0.9 and 0.1, a pixel of 0.95 can only be in the foreground mask, one of
  // 0.05 only in the background mask, and one of 0.5 in neither.
  erode(QKBImageThresholdBinaryInverse::withDevice(device, config_.backgroundThreshold, 1), erodedBackground_);
  ComputePass pass(commands);
  pass.function("solverConstraints").textures({erodedForeground_, erodedBackground_, constraints});
  return statusOf(pass.cover(constraints));
}

DeviceStatus XMattingSolver::encodeApplySolverConstraintsOn(Commands commands, Texture constraints, Texture filtered,
                                                            Texture segmentation) {
  // Comparing both with the segmentation makes sure that all three have one size.
  if (!sameSize(constraints, segmentation) || !sameSize(filtered, segmentation)) return DeviceStatus::WrongTexture;
  ComputePass pass(commands);
  return statusOf(
      pass.function("applySolverConstraints").textures({constraints, filtered, segmentation}).cover(segmentation));
}
