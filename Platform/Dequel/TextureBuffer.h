#pragma once
#include "Lattix/Geometry.h"
#include "Quarn/Quarn.h"

// A video frame in a texture of the GPU device.
class DQQuarnTexture : public BWObject {
  BW_CLASS(DQQuarnTexture)
  DQQuarnTexture() = default;
  explicit DQQuarnTexture(const Ref<QRNTexture>& texture) : texture_(texture) {}
  const Ref<QRNTexture>& texture() const { return texture_; }

 private:
  const Ref<QRNTexture> texture_ = nullptr;
};

// A video frame in an OpenGL texture, which its creator still owns.
class DQOpenGLTexture : public BWObject {
  BW_CLASS(DQOpenGLTexture)
  DQOpenGLTexture() = default;
  DQOpenGLTexture(uint32_t itsName, uint32_t itsTarget, LXSize itsSize, bool isFlipped)
      : name(itsName), target(itsTarget), size(itsSize), flipped(isFlipped) {}

  const uint32_t name = 0, target = 0;
  const LXSize size = {};
  const bool flipped = false;  // whether the first row is the top one
};
