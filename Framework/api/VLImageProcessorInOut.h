#pragma once
#include "Basework/Error.h"
#include "Lattix/ColorSpace.h"
#include "Lattix/Geometry.h"
#include "Velorin/VLFormat.h"

class DQPixelBuffer;
class Plexa;
class QKBUnaryImageKernel;
class QRNCommandBuffer;
class QRNDevice;
class QRNTexture;
class VLContext;
namespace VL {
class Context;
class TileTask;
struct ProcessorPixels;
}  // namespace VL

// The pixels that a processor reads or writes: a rectangle of an image, in memory that the device can reach too, with
// its top row first. Valid while the processor runs.
class VLImageProcessorInOut : public BWObject {
 public:
  static BWClass class_;
  const BWClass& isa() const override { return class_; }

  const LXRect& region() const { return region_; }  // in whole pixels
  Ref<Plexa> surface() const;
  // All of these are nil or 0 for an empty region.
  size_t bytesPerRow() const;
  VLFormat format() const;
  Ref<DQPixelBuffer> pixelBuffer() const;
  uint64_t digest() const;         // tells this content from any other
  Ref<QRNTexture> quarnTexture();  // nil for surfaces in planes, which have none

  Ref<QRNDevice> device() const;  // of the textures and the command buffer; nil on a machine without one
  bool usesSRGBTransferFunction() const { return false; }
  // Only for the library's own, of a source or the render's destination: the colours, divided by alpha, have that
  // curve.
  bool _hasCurveUnderAlpha() const { return hasCurve_; }
  std::string description() const override;
  std::string debugDescription() const;

 protected:
  VLImageProcessorInOut(const VL::ProcessorPixels&, VL::Context&, bool writes);
  ~VLImageProcessorInOut() override;
  void* pixels();  // locks the surface until the object is gone
  VL::Context& context_;

 private:
  bool isEmpty() const;
  const char* side() const { return writes_ ? "Output" : "Input"; }

  const LXRect region_;
  const Ref<Plexa> surface_;
  const uint64_t digest_;
  const bool writes_, hasCurve_;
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
  const LXRect& _part() const { return part_; }  // what this call is for, where the processor joins parts

  // Beyond the window the picture is clear, or repeats its edge. An opaque one has alpha 1 in it, whatever is stored;
  // so has a gray one, whose only channel is all of its colours.
  struct Surroundings {
    LXRect window;
    bool clamped, opaque, gray;
  };
  const Surroundings& _surroundings() const { return surroundings_; }
  // What is to be done to it first, in the same pass, and what surrounds each result.
  struct Step {
    Ref<QKBUnaryImageKernel> kernel;
    Surroundings result;
  };
  const std::vector<Step>& _firstSteps() const { return firstSteps_; }

 private:
  VLImageProcessorInput(const VL::ProcessorPixels&, VL::Context&, size_t tile, size_t tileCount);
  ~VLImageProcessorInput() override;
  template <class T, class... A>
  friend Ref<T> make(A&&...);
  const size_t tile_, tileCount_;
  const LXRect part_;
  const Surroundings surroundings_;
  const std::vector<Step> firstSteps_;
};

class VLImageProcessorOutput final : public VLImageProcessorInOut {
 public:
  static BWClass class_;
  const BWClass& isa() const override { return class_; }
  void* baseAddress() { return pixels(); }
  // For work on the device, which runs after the inputs' and before that of whatever reads the output. The render
  // commits it, never the processor.
  Ref<QRNCommandBuffer> quarnCommandBuffer();
  bool quarnCommandBufferRequested() const { return static_cast<bool>(commands_); }
  // For renders of the processor's own on the device: on the queue of the render that runs it, or on one of its own
  // when that render is OpenGL's. Nil under the other backends.
  Ref<VLContext> quarnContext();
  Ref<LXColorSpace> workingColorSpace() const;
  uint32_t contextID() const;
  void setError(const Ref<BWError>&);  // the render fails with it
  // The library's own may write the render's destination, in which no colour is to exceed alpha.
  bool _clampsToAlpha() const { return clampsToAlpha_; }
  bool _isGray() const { return isGray_; }  // and of one channel

 private:
  VLImageProcessorOutput(const VL::ProcessorPixels&, VL::Context&, VL::TileTask*);
  ~VLImageProcessorOutput() override;
  template <class T, class... A>
  friend Ref<T> make(A&&...);
  VL::TileTask* const task_;
  const bool clampsToAlpha_, isGray_;
  Ref<QRNCommandBuffer> commands_;
  Ref<VLContext> quarnContext_;
};
