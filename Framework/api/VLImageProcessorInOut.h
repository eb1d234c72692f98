#pragma once
#include "Basework/Error.h"
#include "Lattix/ColorSpace.h"
#include "Lattix/Geometry.h"
#include "Velorin/VLFormat.h"

class DQPixelBuffer;
class Plexa;
class QRNCommandBuffer;
class QRNTexture;
namespace VL {
class Context;
class TileTask;
}  // namespace VL

// The pixels that a processor reads or writes: a rectangle of an image, in memory that the device can reach too. Valid
// while the processor runs.
class VLImageProcessorInOut : public BWObject {
 public:
  static BWClass class_;
  const BWClass& isa() const override { return class_; }

  const LXRect& region() const { return region_; }  // in whole pixels
  // All of these are nil or 0 for an empty region.
  size_t bytesPerRow() const;
  VLFormat format() const;
  Ref<Plexa> surface() const;
  Ref<DQPixelBuffer> pixelBuffer() const;
  uint64_t digest() const;         // tells this content from any other
  Ref<QRNTexture> quarnTexture();  // nil for surfaces in planes, which have none
  std::string description() const override;

 protected:
  VLImageProcessorInOut(Ref<Plexa>, uint64_t digest, const LXRect& region, VL::Context&, bool writes);
  ~VLImageProcessorInOut() override;
  void* pixels();  // the top row; locks the surface until the object is gone
  VL::Context& context_;

 private:
  bool isEmpty() const;

  const LXRect region_;
  const Ref<Plexa> surface_;
  const uint64_t digest_;
  const bool writes_;
  bool locked_ = false;
  Ref<QRNTexture> texture_;
};

class VLImageProcessorInput final : public VLImageProcessorInOut {
 public:
  static BWClass class_;
  const BWClass& isa() const override { return class_; }
  const void* baseAddress() { return pixels(); }
  // Which of the rectangles that the processor asked for this is.
  size_t roiTileIndex() const { return tile_; }
  size_t roiTileCount() const { return tileCount_; }

 private:
  VLImageProcessorInput(Ref<Plexa>, uint64_t digest, const LXRect& region, VL::Context&, size_t tile, size_t tileCount);
  ~VLImageProcessorInput() override;
  template <class T, class... A>
  friend Ref<T> make(A&&...);
  const size_t tile_, tileCount_;
};

class VLImageProcessorOutput final : public VLImageProcessorInOut {
 public:
  static BWClass class_;
  const BWClass& isa() const override { return class_; }
  void* baseAddress() { return pixels(); }
  // For work on the device. It is committed when the processor returns, and awaited.
  Ref<QRNCommandBuffer> quarnCommandBuffer();
  bool quarnCommandBufferRequested() const { return static_cast<bool>(commands_); }
  Ref<LXColorSpace> workingColorSpace() const;
  uint32_t contextID() const;
  void setError(const Ref<BWError>&);  // the render fails with it

 private:
  VLImageProcessorOutput(Ref<Plexa>, uint64_t digest, const LXRect& region, VL::Context&, VL::TileTask*);
  ~VLImageProcessorOutput() override;
  template <class T, class... A>
  friend Ref<T> make(A&&...);
  VL::TileTask* const task_;
  Ref<QRNCommandBuffer> commands_;
};
