/*
 * Runs a red-eye repair in two calls that share one capture. The first, setPrimary, stores the
 * primary with its observations and metadata, picks the tuning, validates the input and collects
 * the faces worth repairing. The second adds the secondary and the output, validates again and
 * repairs the faces one after another. The capture is emptied when setPrimary fails and at the end
 * of a repair, so each repair needs its own successful setPrimary. Context, tuning, textures and
 * queue belong to the session and outlast the capture.
 */
#include <algorithm>

#include "Codexa/ImageProperties.h"
#include "core/clock.h"
#include "core/signpost.h"
#include "redeye/masks/repair-log.h"
#include "redeye/session/capture.h"
#include "redeye/session/dumps.h"
#include "redeye/session/face-rendering.h"

BW_CLASS_IMPLEMENT(VLDualRedEyeRepairSession, BWObject)

using namespace VL::RedEye;

namespace {

constexpr const char* kSetPrimary = "-[VLDualRedEyeRepairSession setPrimary:observations:metadata:]";
constexpr const char* kRepair = "-[VLDualRedEyeRepairSession _repairPrimaryWithSecondary:to:]";

// The session's address serves as the identifier, so intervals of sessions that are alive at the
// same time can be told apart.
VL::Signpost interval(const void* session, const char* name, const char* format, size_t number) {
  return {vl_signpost_log_dualredeye(), reinterpret_cast<uintptr_t>(session), name, format, number};
}

// Logs one size for the face, that of the left eye's rectangle, but origin and axes of both eyes.
void logFace(const RedEyeFace& face) {
  const auto origin = [](const EyeGeometry& eye) { return bwBox(LXPoint{eye.rect.x, eye.rect.y}); };
  const auto axes = [](const EyeGeometry& eye) { return BWArray::of(eye.axisLong, eye.axisShort); };
  const auto& [left, right] = face.eyes;
  logRepair(kSetPrimary, "Good face: size %@ | left %@ axes %@ | right %@ axes %@ ",
            bwBox(LXPoint{left.rect.width, left.rect.height}), origin(left), axes(left), origin(right), axes(right));
}

}  // namespace

VLDualRedEyeRepairSession::VLDualRedEyeRepairSession()
    : tuning(make<VLDualRedEyeRepairTuning>()), capture_(std::make_unique<Capture>()) {}
VLDualRedEyeRepairSession::~VLDualRedEyeRepairSession() = default;

Ref<VLContext> VLDualRedEyeRepairSession::_contextRGBAh() {
  return VLContext::_cachedContext("VLDualRedEyeRepairRGBAh", {{kVLContextWorkingFormat, kVLFormatRGBAh}});
}

// This and the next method look at what is set at the moment of the call. The answer can change as
// soon as a buffer is stored in the capture, so store first and validate afterwards.
bool VLDualRedEyeRepairSession::renderUsingPixelBuffers() const {
  return capture_->primary || capture_->secondary || capture_->output;
}
bool VLDualRedEyeRepairSession::renderUsingProvidedCommandQueue() const {
  return commandQueue || primaryTexture || secondaryTexture || outputTexture;
}

// Leaves the textures, the queue, the context and the tuning as they are.
void VLDualRedEyeRepairSession::cleanupState() { *capture_ = {}; }

// Keeps a context that is already set, whatever its working format; the repair itself checks the
// format later.
bool VLDualRedEyeRepairSession::prepareRepair() {
  if (isNil()) return false;
  if (!context) context = _contextRGBAh();
  return true;
}

// The setup is just stored here. It takes effect in the next setPrimary, which hands it to the
// tuning.
bool VLDualRedEyeRepairSession::prepareRepairWithTuningParametersByPortType(const Ref<BWDictionary>& setup) {
  if (!isNil()) tuningParametersByPortType = setup;
  return prepareRepair();
}

// On success the capture stays filled for the repair that follows. On failure it is empty again,
// and the caller learns the reason from the log alone.
bool VLDualRedEyeRepairSession::setPrimary(const Ref<DQPixelBuffer>& primary, const Ref<BWArray>& observations,
                                           const Ref<BWDictionary>& metadata) {
  if (isNil()) return false;
  const double start = VL::now();
  VL::Signpost signpost = interval(this, "setPrimary", "eyeCount:%d", 2 * observations->count());
  logRepair(kSetPrimary, "setPrimary %d observations", observations->count());
  logRepair(kSetPrimary, "setPrimary metadata:\n%@", metadata);

  Capture& capture = *capture_;
  // Assigning a whole new capture also drops the faces, images and buffers of an earlier call that
  // no repair has used up.
  capture = {
      .timestamp = VLDumpDate::clock::now(), .metadata = metadata, .observations = observations, .primary = primary};
  // Must come before validation and the search for faces, since both read their thresholds from
  // the session tuning.
  tuning->setTuningParametersByPortType(tuningParametersByPortType, metadata);
  logRepair(kSetPrimary, "setPrimary session tuning:\n%@", tuning->sessionTuning);
  logRepair(kSetPrimary, "setPrimary repair tuning:\n%@", tuning->repairTuning);

  if (const auto orientation = as<BWNumber>((*metadata)[VLDualRedEyeRepairMetadataKey_ExifOrientation]))
    capture.imageProperties = BWDictionary::of({{kLXImagePropertyOrientation, orientation}});
  capture.primaryImage = capture.imageOf(primary, primaryTexture);
  dumpInputs(capture.primaryImage, primary, capture.timestamp);
  const LXRect extent = capture.primaryImage->extent();
  logRepair(kSetPrimary, "Landmarks computed from orientation %d and size %f, %f",
            VLOQgetOrientation(capture.primaryImage), extent.width, extent.height);

  // The kinds of refusal are not told apart here: a forced flash ends the call just as invalid
  // input does.
  const bool valid = validateSetPrimary() == Validity::Valid;
  if (!valid) logRepair(kSetPrimary, "Failed to validate inputs during set primary");
  const bool found = valid && findFaces();
  // Counts the eyes of the faces that were kept, or of all observations on failure: of 3
  // observations with 2 good faces it reports 4, and with none 6.
  signpost.end("eyeCount:%d", 2 * (found ? capture.faces.size() : observations->count()));
  if (!found) {
    cleanupState();
    return false;
  }
  logRepair(kSetPrimary, "Total time spent during setPrimary: %.3fms", 1000 * (VL::now() - start));
  logRepair(kSetPrimary, "setPrimary returning successfully");
  return true;
}

// Turns observations into faces and appends them to the capture. A bad observation is skipped
// without failing the others; the result is false only if no face remains.
bool VLDualRedEyeRepairSession::findFaces() {
  Capture& capture = *capture_;
  // A texture may not have its pixels yet, so its focus can't be measured.
  const Ref<VLContext> focusContext = !capture.primary ? nullptr : context ? context : _contextRGBAh();
  const int orientation = VLOQgetOrientation(capture.primaryImage);
  const size_t count = capture.observations->count();
  for (size_t i = 0; i < count; i++) {
    logRepair(kSetPrimary, "Processing face observation %d / %d", i + 1, count);
    const auto observation = as<OQFaceObservation>((*capture.observations)[i]);
    dumpObservation(observation, i, capture.timestamp);
    if (const auto face = redEyeFaceFromObservation(observation, orientation, capture.primaryImage,
                                                    *tuning->sessionTuning, focusContext)) {
      logFace(*face);
      capture.faces.push_back(*face);
    } else {
      logRepair(kSetPrimary, "Bad face, skipping");
    }
  }

  // A negative number becomes 0, because as an unsigned size it would turn into a huge limit. With
  // 0 every face is dropped and the search fails.
  const auto most = size_t(std::max<int64_t>((*tuning->sessionTuning)["kMaxFaceCount"]->integerValue(), 0));
  if (capture.faces.size() > most) {
    // Sorts only when there are too many, so that the largest survive: of 12 faces with a limit of
    // 10, the two smallest go. Otherwise the faces keep the order of the observations.
    std::ranges::sort(capture.faces, std::greater(), &RedEyeFace::areaMax);
    capture.faces.resize(most);
  }
  if (capture.faces.empty()) logRepair(kSetPrimary, "fail: no good landmarks found");
  return !capture.faces.empty();
}

// Repairs in place. The explicit copy of the reference keeps the output valid during the call,
// which clears the capture's own reference before it returns.
bool VLDualRedEyeRepairSession::repairPrimaryWithSecondary(const Ref<DQPixelBuffer>& secondary) {
  return _repairPrimaryWithSecondary(secondary, Ref<DQPixelBuffer>(capture_->primary));
}

// Uses up the capture whether the repair succeeds or not.
bool VLDualRedEyeRepairSession::_repairPrimaryWithSecondary(const Ref<DQPixelBuffer>& secondary,
                                                            const Ref<DQPixelBuffer>& output) {
  if (isNil()) return false;
  Capture& capture = *capture_;
  VL::Signpost signpost = interval(this, "repairPrimaryWithSecondary", "eyeCount:%d", capture.faces.size());
  logRepair(kRepair, "repairPrimaryWithSecondary called");
  logRepair(kRepair, "repairPrimary session tuning:\n%@", tuning->sessionTuning);
  logRepair(kRepair, "repairPrimary repair tuning:\n%@", tuning->repairTuning);
  // Replaces even a context that the caller chose if its format differs, and the replacement stays
  // with the session.
  if (!context || context->workingFormat() != kVLFormatRGBAh) {
    logRepair(kRepair, "Forcing working format to RGBAh");
    context = _contextRGBAh();
  }

  // Stored before validateRepair, which finds the buffers and images through the capture.
  capture.secondary = secondary;
  capture.output = output;
  capture.secondaryImage = capture.imageOf(secondary, secondaryTexture);
  for (const auto& [which, image] :
       {std::pair{"primary", capture.primaryImage}, {"secondary", capture.secondaryImage}}) {
    const LXRect extent = image ? image->extent() : LXRectZero;
    logRepair(kRepair, "DQPixelBuffer size (%s) = %d, %d", which, int(extent.width), int(extent.height));
  }
  dumpSecondary(capture.secondaryImage, secondary, capture.timestamp);

  const bool repaired = validateRepair() == Validity::Valid && repairFaces();
  // The faces have to be counted before the cleanup, which empties them.
  signpost.end("eyeCount:%d", capture.faces.size());
  cleanupState();
  return repaired;
}

bool VLDualRedEyeRepairSession::repairFaces() {
  const Capture& capture = *capture_;
  const double start = VL::now();
  const Ref<VLFilter> filter = repairFilter(*tuning);
  // Both pairs are compared because the pair of the unused way of rendering is null on both sides
  // and so counts as equal. With another output, its image is passed along as a third source.
  const bool isInPlace = capture.output == capture.primary && outputTexture == primaryTexture;
  RepairSources sources{capture.primaryImage, capture.secondaryImage,
                        isInPlace ? nullptr : capture.imageOf(capture.output, outputTexture)};
  const RepairTarget target{.context = context,
                            .buffer = capture.output,
                            .texture = outputTexture,
                            .queue = commandQueue,
                            .fullRect = (*tuning->sessionTuning)["kRenderFullRect"]->boolValue()};

  const size_t count = capture.faces.size();
  for (size_t i = 0; i < count; i++) {
    const VL::Signpost signpost = interval(this, "repairFace", "face:%d", i);
    logRepair(kRepair, "Repair %d/%d", i + 1, count);
    // Stops at the first failure. Faces before it have been through repairFace by then, so false
    // doesn't mean that the output is untouched.
    if (!repairFace(capture.faces[i], sources, filter, target)) {
      logRepair(kRepair, "Error while repairing face");
      return false;
    }
  }

  const double milliseconds = 1000 * (VL::now() - start);
  // Two eyes a face: 30 ms for 2 faces are 7.5 ms an eye. The count can't be zero, since
  // validateRepair refuses a capture without faces.
  logRepair(kRepair, "Total time spent during repair: %.3fms = %.3fms/eye", milliseconds,
            milliseconds / double(2 * count));
  if (VL_LOG_DUALRED() >= 2)
    dump(capture.imageOf(capture.primary, nullptr), "-repair", _contextRGBAh(), capture.timestamp);
  return true;
}
