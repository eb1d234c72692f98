// What a session holds from `setPrimary` until the end of the repair.
#pragma once
#include "Velorin/VLDualRedEyeFunctions.h"
#include "Velorin/VLDualRedEyeRepairSession.h"
#include "redeye/session/face-analysis.h"

struct VLDualRedEyeRepairSession::Capture {
  VLDumpDate timestamp;
  Ref<BWDictionary> metadata;
  Ref<BWArray> observations;
  Ref<DQPixelBuffer> primary, secondary, output;  // nil if the session repairs textures
  Ref<BWDictionary> imageProperties;
  Ref<VLImage> primaryImage, secondaryImage;
  std::vector<VL::RedEye::RedEyeFace> faces;

  Ref<VLImage> imageOf(const Ref<DQPixelBuffer>& buffer, const Ref<QRNTexture>& texture) const {
    // The chroma of 4:2:0 isn't interpolated, so that pixels that aren't repaired are written back unchanged.
    const Ref<BWDictionary> options{{kVLImageProperties, imageProperties}, {kVLImageNearestSampling, true}};
    return buffer ? VLImage::imageWithDQPixelBuffer(buffer, options) : VLImage::imageWithQRNTexture(texture, options);
  }
};
