/*
 * Averages array textures with a box kernel on each slice, a pass that corrects the edges, and an
 * optional pass across slices. allocateResources has to succeed first, since it makes the kernel
 * and keeps the radii. The passes go into the caller's command buffer in that order, as each reads
 * what the one before it wrote.
 */
#include "depth/matting/box-means.h"

#include <algorithm>

#include "depth/device-work.h"

namespace {

constexpr const char *kAcrossSlices = "depthFilterSeparableSlidingStacks_array",
                     *kRenormalize = "renormalizeFromQKBImageEdgeModeZero_RWS";

bool isSupportedStack(const Ref<QRNTexture>& texture) {
  constexpr uint32_t kFormats[] = {QRNPixelFormatRGBA32Float, QRNPixelFormatRGBA16Float, QRNPixelFormatR32Float,
                                   QRNPixelFormatR16Float};
  return texture->textureType() == QRNTextureType2DArray && std::ranges::count(kFormats, texture->pixelFormat());
}

}  // namespace

DeviceStatus XMattingBoxTensorFilter::allocateResources(Radii radii) {
  radii_ = radii;
  // A radius of 2 gives a side of 5, so that the window has a centre pixel.
  const uint64_t side = 2 * uint64_t{radii.inSlice} + 1;
  box_ = hasFunctions({kAcrossSlices, kRenormalize})
             ? QKBImageBox::withDevice(QRNCreateSystemDefaultDevice(), side, side)
             : nullptr;
  if (!box_) return DeviceStatus::NoResource;
  box_->setEdgeMode(QKBImageEdgeModeZero);
  return DeviceStatus::Success;
}

DeviceStatus XMattingBoxTensorFilter::encodeOnCommandBuffer(const Ref<QRNCommandBuffer>& commands,
                                                            const Ref<QRNTexture>& source,
                                                            const Ref<QRNTexture>& destination) const {
  const uint64_t slices = source->arrayLength();
  if (!isSupportedStack(source) || !isSupportedStack(destination) || !sameSize(source, destination) ||
      destination->arrayLength() != slices)
    return DeviceStatus::WrongTexture;
  // Averaging across slices reads the neighbours of the slice that it writes, so its input is kept
  // in a separate texture. With a radius of 0 that pass is skipped, and the box writes to the
  // destination directly.
  const auto target = radii_.acrossSlices
                          ? scratchTexture(QRNPixelFormatRGBA32Float, source->width(), source->height(), slices)
                          : destination;
  if (!box_ || !target) return DeviceStatus::NoResource;

  for (uint64_t i = 0; i < slices; ++i) box_->encodeToCommandBuffer(commands, sliceOf(source, i), sliceOf(target, i));
  ComputePass pass(commands);
  pass.function(kRenormalize).bytes(radii_.inSlice, 0);
  // The box takes pixels outside the image as zeros but still divides by the whole window. With a
  // radius of 1, a corner has 4 of its 9 pixels, so its mean has to be scaled by 9 / 4.
  for (uint64_t i = 0; i < slices; ++i) pass.textures({sliceOf(target, i)}).cover(source);
  if (radii_.acrossSlices)
    pass.function(kAcrossSlices).textures({target, destination}).bytes(radii_.acrossSlices, 0).cover(source);
  return statusOf(pass);
}
