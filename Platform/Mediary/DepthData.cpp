/*
 * Turns depth maps into and out of dictionaries for auxiliary pictures, and converts them between
 * four pixel types. The type isn't stored apart: it is the pixel format of the map's surface, and
 * the small predicates derive from it how wide a value is and whether it is a depth or a
 * disparity. A conversion leaves its source as it is, fills a new buffer and joins it with the
 * same metadata and calibration.
 */
#include "Mediary/DepthData.h"

#include <cstring>
#include <vector>

#include "Codexa/AuxiliaryData.h"
#include "Codexa/Metadata.h"
#include "Mediary/PicturePixels.h"
#include "Pixway/Half.h"

BW_CLASS_IMPLEMENT(RQDepthData, BWObject)

static bool isHalf(uint32_t type) {
  return type == kRQDepthDataTypeDepthFloat16 || type == kRQDepthDataTypeDisparityFloat16;
}
static bool isDepth(uint32_t type) {
  return type == kRQDepthDataTypeDepthFloat16 || type == kRQDepthDataTypeDepthFloat32;
}
static bool isKnown(uint32_t type) {
  return isDepth(type) || type == kRQDepthDataTypeDisparityFloat16 || type == kRQDepthDataTypeDisparityFloat32;
}

Ref<RQDepthData> RQFDepthDataFromDictionary(const Ref<BWDictionary>& info) {
  const auto map = RQPixelBufferWithInfo(info, {kRQDepthDataTypeDepthFloat16, kRQDepthDataTypeDepthFloat32,
                                                kRQDepthDataTypeDisparityFloat16, kRQDepthDataTypeDisparityFloat32});
  const auto metadata = as<LXImageMetadata>((*info)[kLXImageAuxiliaryDataInfoMetadata]);
  // The calibration is read out of the metadata here, and the metadata is kept whole. Its
  // calibration tags are replaced when a dictionary is made again.
  return map ? make<RQDepthData>(map, metadata, RQCalibrationOfMetadata(metadata)) : nullptr;
}

Ref<BWDictionary> RQFDepthDataDictionaryRepresentation(const Ref<RQDepthData>& depth, std::string* auxiliaryType) {
  if (!depth) return nullptr;
  // Callers that don't need the type may pass null.
  if (auxiliaryType)
    *auxiliaryType =
        isDepth(RQFDepthDataType(depth)) ? kLXImageAuxiliaryDataTypeDepth : kLXImageAuxiliaryDataTypeDisparity;
  return RQInfoWithPixelBuffer(
      depth->map(), RQMetadataWithCalibration(as<LXImageMetadata>(depth->metadata()), depth->cameraCalibrationData()));
}

uint32_t RQFDepthDataType(const Ref<RQDepthData>& depth) { return PlexaGetPixelFormat(depth->map()->plexa()); }
Ref<DQPixelBuffer> RQFDepthDataMap(const Ref<RQDepthData>& depth) { return depth->map(); }
Ref<RQCameraCalibrationData> RQFDepthCameraCalibrationData(const Ref<RQDepthData>& depth) {
  return depth->cameraCalibrationData();
}

Ref<RQDepthData> RQFDepthDataByConvertingToDepthDataType(const Ref<RQDepthData>& depth, uint32_t type) {
  const uint32_t own = RQFDepthDataType(depth);
  // Nil has type 0 and comes back as nil. Data that already has the type is returned itself, not
  // as a copy.
  if (!own || own == type) return depth;
  const auto& from = depth->map()->plexa();
  const uint64_t width = PlexaGetWidth(from), height = PlexaGetHeight(from);
  // An unknown type gives no buffer, so it leaves by the same return as a buffer that couldn't be
  // created.
  const auto buffer = isKnown(type) ? DQPixelBufferCreate(width, height, type) : nullptr;
  if (!buffer) return nullptr;
  const auto& to = buffer->plexa();
  // Each row passes through floats, so reading, inverting and writing are independent steps that
  // cover every pair of types.
  std::vector<float> row(width);
  PlexaLock(from, kPlexaLockReadOnly);
  PlexaLock(to, 0);
  for (uint64_t y = 0; y < height; ++y) {
    // Rows are found by each surface's own row length, since the two may be padded differently.
    const auto* in = static_cast<const uint8_t*>(PlexaGetBaseAddress(from)) + y * PlexaGetBytesPerRow(from);
    auto* out = static_cast<uint8_t*>(PlexaGetBaseAddress(to)) + y * PlexaGetBytesPerRow(to);
    if (isHalf(own))
      PixwayFloatsFromHalves(reinterpret_cast<const uint16_t*>(in), row.data(), width);
    else
      std::memcpy(row.data(), in, width * sizeof(float));
    // Depth and disparity are reciprocals, so one formula serves both ways: 2 metres becomes 0.5,
    // and 0.5 becomes 2. A value of 0 becomes infinity.
    if (isDepth(own) != isDepth(type))
      for (float& v : row) v = 1 / v;
    if (isHalf(type))
      PixwayHalvesFromFloats(row.data(), reinterpret_cast<uint16_t*>(out), width);
    else
      std::memcpy(out, row.data(), width * sizeof(float));
  }
  PlexaUnlock(to, 0);
  PlexaUnlock(from, kPlexaLockReadOnly);
  return RQFDepthDataByReplacingDepthDataMapWithPixelBuffer(depth, buffer);
}

Ref<RQDepthData> RQFDepthDataByReplacingDepthDataMapWithPixelBuffer(const Ref<RQDepthData>& depth,
                                                                    const Ref<DQPixelBuffer>& map) {
  // The format is checked because it alone tells the type later; any other would be taken for a
  // disparity of 32-bit floats.
  if (!depth || !isKnown(PlexaGetPixelFormat(map->plexa()))) return nullptr;
  return make<RQDepthData>(map, depth->metadata(), depth->cameraCalibrationData());
}
