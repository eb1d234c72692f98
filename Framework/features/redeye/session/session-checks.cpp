// What a session refuses before it looks at any face, and before it writes anything.
#include "redeye/masks/repair-log.h"
#include "redeye/session/capture.h"

using VL::RedEye::logRepair;

// Exactly one way of rendering must be in use. If both answers are true or both are false they are
// equal, and the message tells which case it was. A queue or texture left on the session therefore
// makes a call with pixel buffers fail.
bool VLDualRedEyeRepairSession::validateRenderState() const {
  if (renderUsingPixelBuffers() != renderUsingProvidedCommandQueue()) return true;
  logRepair("-[VLDualRedEyeRepairSession validateRenderState]",
            renderUsingPixelBuffers()
                ? "fail: should not provide both a command queue and Quarn texture, and pixel buffers"
                : "fail: should provide either a command queue and Quarn texture, or a primary pixel buffer");
  return false;
}

// Reads the capture and the session tuning, so setPrimary must have filled both before the call.
// The first check that fails decides the result.
VLDualRedEyeRepairSession::Validity VLDualRedEyeRepairSession::validateSetPrimary() const {
  const auto refuse = [](Validity why, const auto&... message) {
    logRepair("-[VLDualRedEyeRepairSession validateSetPrimary]", message...);
    return why;
  };
  using enum Validity;
  const Capture& capture = *capture_;
  const BWDictionary &numbers = *tuning->sessionTuning, &metadata = *capture.metadata;
  if (!validateRenderState()) return Invalid;
  // The render state also passes when only a command queue or another texture is set, so the
  // primary needs a check of its own.
  if (!capture.primary && !primaryTexture) return refuse(Invalid, "fail: no primary Quarn texture was provided");
  if (!capture.primaryImage) return refuse(Invalid, "fail: the primary can't be read");
  const LXRect extent = capture.primaryImage->extent();
  // The longer side counts: with a minimum of 16, an image of 15 x 12 is refused and one of 16 x 4
  // passes.
  if (const double side = std::max(extent.width, extent.height); side < numbers["kMinPrimaryDimension"]->doubleValue())
    return refuse(Invalid, "fail: image too small (%lu)", uint64_t(side));
  if (!capture.observations->count()) return refuse(Invalid, "fail: no landmarks found");
  if (!capture.metadata) return refuse(Invalid, "fail: missing capture metadata");

  // Pupils are wide, and turn red, only in the dark.
  const auto snr = as<BWNumber>(metadata[VLDualRedEyeRepairMetadataKey_NormalizedSNR]);
  // A low signal-to-noise ratio can stand in for the automatic flash: with a threshold of 5, a
  // ratio of 4.2 counts as dark and 5.1 doesn't. Without a ratio the flag alone decides.
  const bool wasDark = metadata[VLDualRedEyeRepairMetadataKey_WouldAutoFlashTurnOn]->boolValue() ||
                       (snr && snr->floatValue() <= numbers["kAutoFlashOverrideSNRThreshold"]->floatValue());
  return wasDark ? Valid
                 : refuse(FlashWasForced, "fail: flash was forced and the flash would not have normally fired.");
}

// Expects the secondary and the output to be stored in the capture already, because the render
// state is judged from them too.
VLDualRedEyeRepairSession::Validity VLDualRedEyeRepairSession::validateRepair() const {
  const auto refuse = [](Validity why, const auto&... message) {
    logRepair("-[VLDualRedEyeRepairSession validateRepair]", message...);
    return why;
  };
  using enum Validity;
  const Capture& capture = *capture_;
  if (!validateRenderState()) return Invalid;
  // A finished repair and a failed setPrimary both empty the capture, so a repair without a new
  // setPrimary ends here.
  if (capture.faces.empty()) return refuse(NothingToRepair, "fail: no faces to repair");
  if (renderUsingProvidedCommandQueue()) {
    if (!primaryTexture || !secondaryTexture || !outputTexture)
      return refuse(Invalid, "fail: need to provide all required Quarn textures (primary, secondary, output)");
    if (!commandQueue) return refuse(Invalid, "fail: no command queue");
  } else if (!capture.primary || !capture.secondary) {
    const auto told = [](const Ref<DQPixelBuffer>& buffer) { return buffer ? "not nil" : "nil"; };
    // Called for its log line alone. If the secondary is there, it is the primary that is missing,
    // and the second message says how to supply it.
    refuse(Invalid, "fail: primary %s | secondary %s", told(capture.primary), told(capture.secondary));
    return capture.secondary ? refuse(Invalid, "setPrimary:landmarks:metadata must be called first.") : Invalid;
  } else if (!capture.output) {
    return refuse(Invalid, "fail: no output");
  }
  if (!context) return refuse(Invalid, "fail: no VLContext available");

  const Ref<Plexa>& surface = capture.output->plexa();
  const LXRect output = capture.output ? LXRect{0, 0, double(PlexaGetWidth(surface)), double(PlexaGetHeight(surface))}
                                       : LXRect{0, 0, double(outputTexture->width()), double(outputTexture->height())};
  // Compares whole rectangles and not just sizes. The output's begins at 0, 0, so the images have
  // to begin there as well.
  if (capture.secondaryImage->extent() != capture.primaryImage->extent() || output != capture.primaryImage->extent())
    return refuse(Invalid, "fail: primary, secondary and output must have one size");
  return Valid;
}
