// How a camera maps the scene to its pixels.
#pragma once
#include <array>
#include <vector>

#include "Basework/Data.h"
#include "Basework/Dictionary.h"
#include "Lattix/Geometry.h"

class LXImageMetadata;

// Columns of three rows; the fourth float of each is 0.
using RQMatrix3x3 = std::array<std::array<float, 4>, 3>;
using RQMatrix4x3 = std::array<std::array<float, 4>, 4>;

// The keys of a calibration as a dictionary. Only the first must be there. Matrices are arrays of numbers, column after
// column; sizes and points are two numbers; tables are data of floats.
inline constexpr const char* kRQCameraCalibrationIntrinsicMatrix =
    "IntrinsicMatrix";  // focal lengths and principal point, in pixels of
inline constexpr const char* kRQCameraCalibrationIntrinsicMatrixReferenceDimensions =
    "IntrinsicMatrixReferenceDimensions";  // a picture of this size
inline constexpr const char* kRQCameraCalibrationExtrinsicMatrix =
    "ExtrinsicMatrix";                                                     // rotation, then position in millimetres
inline constexpr const char* kRQCameraCalibrationPixelSize = "PixelSize";  // in millimetres
inline constexpr const char* kRQCameraCalibrationLensDistortionCenter = "LensDistortionCenter";
inline constexpr const char* kRQCameraCalibrationLensDistortionLookupTable =
    "LensDistortionLookupTable";  // relative magnifications, from the centre to the farthest corner
inline constexpr const char* kRQCameraCalibrationInverseLensDistortionLookupTable = "InverseLensDistortionLookupTable";

// Never changes.
class RQCameraCalibrationData : public BWObject {
  BW_CLASS(RQCameraCalibrationData)
  using Values = std::array<std::vector<float>, 7>;  // in the order of the keys; empty for those that aren't known
  RQCameraCalibrationData() = default;
  explicit RQCameraCalibrationData(Values values) : values_(std::move(values)) {}
  const Values& values() const { return values_; }
  bool isEqual(const BWObject& other) const override;
  uint64_t hash() const override { return values_[0].empty() ? 0 : std::hash<float>{}(values_[0][0]); }
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

 private:
  Values values_;
};

// Nil when a value is of another kind or length than its key says, or isn't finite.
Ref<RQCameraCalibrationData> RQFDepthCameraCalibrationDataInitWithDictionary(const Ref<BWDictionary>&);
Ref<BWDictionary> RQCameraCalibrationDataDictionary(const Ref<RQCameraCalibrationData>&);  // empty for none

// What isn't known is 0, or nil.
RQMatrix3x3 RQCameraCalibrationDataIntrinsicMatrix(const Ref<RQCameraCalibrationData>&);
LXSize RQCameraCalibrationDataIntrinsicMatrixReferenceDimensions(const Ref<RQCameraCalibrationData>&);
RQMatrix4x3 RQCameraCalibrationDataExtrinsicMatrix(const Ref<RQCameraCalibrationData>&);
float RQCameraCalibrationDataPixelSize(const Ref<RQCameraCalibrationData>&);
LXPoint RQCameraCalibrationDataIntrinsicLensDistortionCenter(const Ref<RQCameraCalibrationData>&);
Ref<BWData> RQCameraCalibrationDataLensDistortionLookupTable(const Ref<RQCameraCalibrationData>&);
Ref<BWData> RQCameraCalibrationDataInverseLensDistortionLookupTable(const Ref<RQCameraCalibrationData>&);

// In files it is a part of the depth map's metadata. The result has this calibration, or none, in place of any other.
Ref<LXImageMetadata> RQMetadataWithCalibration(const Ref<LXImageMetadata>&, const Ref<RQCameraCalibrationData>&);
Ref<RQCameraCalibrationData> RQCalibrationOfMetadata(const Ref<LXImageMetadata>&);

inline const BWClass& RQCameraCalibrationDataClass() { return RQCameraCalibrationData::class_; }
