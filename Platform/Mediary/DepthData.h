// How far away each pixel of a picture is.
#pragma once
#include "Basework/Dictionary.h"
#include "Dequel/PixelBuffer.h"
#include "Mediary/CameraCalibration.h"

// In metres, or as disparity, which is one over that; in half floats or floats. Never changes.
class RQDepthData : public BWObject {
  BW_CLASS(RQDepthData)
  RQDepthData() = default;
  RQDepthData(Ref<DQPixelBuffer> map, Ref<BWObject> metadata, Ref<RQCameraCalibrationData> calibration = nullptr)
      : map_(std::move(map)), metadata_(std::move(metadata)), calibration_(std::move(calibration)) {}
  const Ref<DQPixelBuffer>& map() const { return map_; }
  const Ref<BWObject>& metadata() const { return metadata_; }  // an LXImageMetadata
  const Ref<RQCameraCalibrationData>& cameraCalibrationData() const { return calibration_; }

 private:
  Ref<DQPixelBuffer> map_;
  Ref<BWObject> metadata_;
  Ref<RQCameraCalibrationData> calibration_;
};

inline constexpr uint32_t kRQDepthDataTypeDepthFloat16 = 0x68646570;      // 'hdep'
inline constexpr uint32_t kRQDepthDataTypeDepthFloat32 = 0x66646570;      // 'fdep'
inline constexpr uint32_t kRQDepthDataTypeDisparityFloat16 = 0x68646973;  // 'hdis'
inline constexpr uint32_t kRQDepthDataTypeDisparityFloat32 = 0x66646973;  // 'fdis'

// From a dictionary as Codexa describes auxiliary pictures; nil when it holds no depth.
Ref<RQDepthData> RQFDepthDataFromDictionary(const Ref<BWDictionary>&);
// Back into such a dictionary, with Codexa's name for the type of picture.
Ref<BWDictionary> RQFDepthDataDictionaryRepresentation(const Ref<RQDepthData>&, std::string* auxiliaryType);
uint32_t RQFDepthDataType(const Ref<RQDepthData>&);  // 0 for none
Ref<DQPixelBuffer> RQFDepthDataMap(const Ref<RQDepthData>&);
Ref<RQCameraCalibrationData> RQFDepthCameraCalibrationData(const Ref<RQDepthData>&);  // nil when it isn't known
// The same distances as another of the four types; nil for any other.
Ref<RQDepthData> RQFDepthDataByConvertingToDepthDataType(const Ref<RQDepthData>&, uint32_t type);
// Another map for the same scene; nil when it is none.
Ref<RQDepthData> RQFDepthDataByReplacingDepthDataMapWithPixelBuffer(const Ref<RQDepthData>&, const Ref<DQPixelBuffer>&);

inline const BWClass& RQDepthDataClass() { return RQDepthData::class_; }
