#pragma once
#include "Quarn/KernelBank.h"
#include "depth/device-status.h"

// Averages over a stack of images in an array texture: first over a square within each slice, then over neighbouring
// slices. At the edges, only pixels and slices that exist count.
class XMattingBoxTensorFilter {
 public:
  struct Radii {
    uint32_t inSlice, acrossSlices;
  };
  DeviceStatus allocateResources(Radii);
  void releaseResources() { box_ = nullptr; }

  // Source and destination must have the same size, and one or four channels of floats or half floats. They may be the
  // same texture.
  DeviceStatus encodeOnCommandBuffer(const Ref<QRNCommandBuffer>&, const Ref<QRNTexture>& source,
                                     const Ref<QRNTexture>& destination) const;

 private:
  Radii radii_{};
  Ref<QKBImageBox> box_;
};

inline Ref<QRNTexture> sliceOf(const Ref<QRNTexture>& stack, uint64_t slice) {
  return stack->newTextureViewWithPixelFormat(stack->pixelFormat(), QRNTextureType2D, slice, 1);
}
