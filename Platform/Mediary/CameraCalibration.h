// The calibration of a camera: how it maps points of the scene to pixels.
#pragma once
#include <array>
#include <vector>

#include "Basework/Data.h"
#include "Basework/Dictionary.h"
#include "Lattix/Geometry.h"

class LXImageMetadata;

// Arrays of columns, which have three rows each. The fourth float of a column is padding, and always 0.
using RQMatrix3x3 = std::array<std::array<float, 4>, 3>;
using RQMatrix4x3 = std::array<std::array<float, 4>, 4>;

// Keys of the dictionary for a calibration. Only the first one is required. Matrices are arrays of numbers, column by
// column; sizes and points are arrays of two numbers; tables are data objects with floats.
inline constexpr const char* kRQCameraCalibrationIntrinsicMatrix =
    "IntrinsicMatrix";  // focal lengths and principal point, in pixels
inline constexpr const char* kRQCameraCalibrationIntrinsicMatrixReferenceDimensions =
    "IntrinsicMatrixReferenceDimensions";  // size in pixels of the image for which the matrix was measured
inline constexpr const char* kRQCameraCalibrationExtrinsicMatrix =
    "ExtrinsicMatrix";                                                     // rotation, then position in millimetres
inline constexpr const char* kRQCameraCalibrationPixelSize = "PixelSize";  // in millimetres
inline constexpr const char* kRQCameraCalibrationLensDistortionCenter = "LensDistortionCenter";
inline constexpr const char* kRQCameraCalibrationLensDistortionLookupTable =
    "LensDistortionLookupTable";  // relative magnifications, from the centre to the farthest corner
inline constexpr const char* kRQCameraCalibrationInverseLensDistortionLookupTable = "InverseLensDistortionLookupTable";

// Immutable.
class RQCameraCalibrationData : public BWObject {
  BW_CLASS(RQCameraCalibrationData)
  // One vector for each key above, in that order; empty for unknown values.
  using Values = std::array<std::vector<float>, 7>;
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

// Returns nil if the first value is missing, or if any value has the wrong type or length, or isn't finite.
Ref<RQCameraCalibrationData> RQFDepthCameraCalibrationDataInitWithDictionary(const Ref<BWDictionary>&);
Ref<BWDictionary> RQCameraCalibrationDataDictionary(const Ref<RQCameraCalibrationData>&);  // empty for nil

// Unknown values are 0 or nil.
RQMatrix3x3 RQCameraCalibrationDataIntrinsicMatrix(const Ref<RQCameraCalibrationData>&);
LXSize RQCameraCalibrationDataIntrinsicMatrixReferenceDimensions(const Ref<RQCameraCalibrationData>&);
RQMatrix4x3 RQCameraCalibrationDataExtrinsicMatrix(const Ref<RQCameraCalibrationData>&);
float RQCameraCalibrationDataPixelSize(const Ref<RQCameraCalibrationData>&);
LXPoint RQCameraCalibrationDataIntrinsicLensDistortionCenter(const Ref<RQCameraCalibrationData>&);
Ref<BWData> RQCameraCalibrationDataLensDistortionLookupTable(const Ref<RQCameraCalibrationData>&);
Ref<BWData> RQCameraCalibrationDataInverseLensDistortionLookupTable(const Ref<RQCameraCalibrationData>&);

// In files, a calibration is part of the depth map's metadata. The result has this calibration, or none if it is nil,
// in place of any that the metadata had.
Ref<LXImageMetadata> RQMetadataWithCalibration(const Ref<LXImageMetadata>&, const Ref<RQCameraCalibrationData>&);
Ref<RQCameraCalibrationData> RQCalibrationOfMetadata(const Ref<LXImageMetadata>&);

inline const BWClass& RQCameraCalibrationDataClass() { return RQCameraCalibrationData::class_; }
