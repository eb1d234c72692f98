// Depth maps, which tell how far away each pixel of a picture is.
#pragma once
#include "Basework/Dictionary.h"
#include "Dequel/PixelBuffer.h"
#include "Mediary/CameraCalibration.h"

// The map has depths in metres, or disparities, which are 1 / depth. Its pixels are half floats or floats. Immutable.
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

// Takes a dictionary as Codexa uses it for auxiliary pictures. Returns nil if it has no depth map.
Ref<RQDepthData> RQFDepthDataFromDictionary(const Ref<BWDictionary>&);
// Converts depth data to a dictionary as Codexa uses it. `auxiliaryType` receives Codexa's name for the type of
// picture.
Ref<BWDictionary> RQFDepthDataDictionaryRepresentation(const Ref<RQDepthData>&, std::string* auxiliaryType);
uint32_t RQFDepthDataType(const Ref<RQDepthData>&);  // 0 for nil
Ref<DQPixelBuffer> RQFDepthDataMap(const Ref<RQDepthData>&);
Ref<RQCameraCalibrationData> RQFDepthCameraCalibrationData(const Ref<RQDepthData>&);  // nil if unknown
// Converts the map to another of the four types. Returns nil for any other type.
Ref<RQDepthData> RQFDepthDataByConvertingToDepthDataType(const Ref<RQDepthData>&, uint32_t type);
// Returns the same data with another map, or nil if the buffer isn't a depth map.
Ref<RQDepthData> RQFDepthDataByReplacingDepthDataMapWithPixelBuffer(const Ref<RQDepthData>&, const Ref<DQPixelBuffer>&);

inline const BWClass& RQDepthDataClass() { return RQDepthData::class_; }
