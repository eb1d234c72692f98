// XMP that was read can be written, and read again.
#include <cstdlib>

#include "Codexa/Metadata.h"
#include "Mediary/CameraCalibration.h"

// Parses the bytes as XMP and checks two round trips: the camera calibration through new metadata,
// and the tags through written XMP.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const auto metadata = LXImageMetadataCreateFromXMPData({data, size});
  metadata->description();
  LXImageMetadataCopyTagWithPath(metadata, "HDRToneMap:ChannelMetadata[1].Gamma");
  const auto calibration = RQCalibrationOfMetadata(metadata);
  if (!bwEqual(RQCalibrationOfMetadata(RQMetadataWithCalibration(nullptr, calibration)).get(), calibration.get()))
    std::abort();
  const auto written = LXImageMetadataCreateXMPData(metadata);
  // The check compares the number of tags, not their values, and skips metadata that gave no XMP.
  if (written && LXImageMetadataCreateFromXMPData(*written)->tags().size() != metadata->tags().size()) std::abort();
  return 0;
}
