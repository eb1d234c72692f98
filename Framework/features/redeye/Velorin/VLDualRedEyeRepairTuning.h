#pragma once
#include "Basework/Dictionary.h"
#include "Basework/Export.h"

// Metadata of a capture for VLDualRedEyeRepairSession. The application provides them; no camera writes them.
inline constexpr const char* VLDualRedEyeRepairMetadataKey_ExifOrientation = "ExifOrientation";  // 1 to 8
// Unless this is true, a capture is refused if its "NormalizedSNR" is above "kAutoFlashOverrideSNRThreshold" or
// missing.
inline constexpr const char* VLDualRedEyeRepairMetadataKey_WouldAutoFlashTurnOn = "WouldAutoFlashTurnOn";
inline constexpr const char* VLDualRedEyeRepairMetadataKey_NormalizedSNR = "NormalizedSNR";
inline constexpr const char* VLDualRedEyeRepairMetadataKey_PortType = "PortType";  // the client's name for its camera
inline constexpr const char* VLDualRedEyeRepairMetadataKey_DeviceModelName = "DeviceModelName";
// The capture setup that is described below. It may also stand under "RedEye".
inline constexpr const char* VLDualRedEyeRepairMetadataKey_TuningParametersByPortType = "TuningParametersByPortType";

// The numbers that steer a VLDualRedEyeRepairSession, in two dictionaries. The number "Tuning" in a capture's metadata
// chooses them: 2 accepts softer faces, 3 also looks further around the eyes, 4 tests the colour of medium ones, and 5
// trusts the faces' segments in place of most tests. 999 keeps the dictionaries as they are; all else is the default.
//
// A capture setup changes single values for a port type. Keys may stand without their "k" or "input":
//   {"front": {"Session": {"minLandmarkArea": 300}, "Repair": {"inputFeathering": 0.5}}}
// Unknown keys, and values that are no numbers, are ignored.
class BW_EXPORT VLDualRedEyeRepairTuning : public BWObject {
  BW_CLASS(VLDualRedEyeRepairTuning)
  explicit VLDualRedEyeRepairTuning(uint64_t tuning = 0);

  Ref<BWDictionary> sessionTuning;  // which faces are repaired; the keys begin with "k"
  Ref<BWDictionary> repairTuning;   // how they are repaired: inputs of the filter "VLRedEyeRaw"

  // Callers may change the dictionaries that these functions return.
  static Ref<BWDictionary> defaultSessionParameters();
  static Ref<BWDictionary> defaultRepairParameters();
  static Ref<BWDictionary> sessionParametersForTuning(uint64_t);
  static Ref<BWDictionary> repairParametersForTuning(uint64_t);

  // No camera has a tuning of its own.
  uint64_t tuningFromCameraModel(std::string_view /*model*/, std::string_view /*portType*/) const { return 0; }
  // Chooses both dictionaries for a capture, and applies the setup; without one, that of the metadata.
  void setTuningParametersByPortType(const Ref<BWDictionary>& setup, const Ref<BWDictionary>& cameraMetadata);
  void updateWithCaptureSetup(const Ref<BWDictionary>& setup, std::string_view portType);
};
