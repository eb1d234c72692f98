#pragma once
#include "Quarn/Quarn.h"

// A frame of video that is a texture of the device.
class DQQuarnTexture : public BWObject {
  BW_CLASS(DQQuarnTexture)
  DQQuarnTexture() = default;
  explicit DQQuarnTexture(const Ref<QRNTexture>& texture) : texture_(texture) {}
  const Ref<QRNTexture>& texture() const { return texture_; }

 private:
  const Ref<QRNTexture> texture_;
};
