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

// The pixels that a processor reads or writes: a rectangle of an image, top row first, in memory that the device can
// access too. Valid while the processor runs.
class VLImageProcessorInOut : public BWObject {
 public:
  static BWClass class_;
  const BWClass& isa() const override { return class_; }

  const LXRect& region() const { return region_; }  // in whole pixels
  Ref<Plexa> surface() const;
  // The following functions return nil or 0 for an empty region.
  size_t bytesPerRow() const;
  VLFormat format() const;
  Ref<DQPixelBuffer> pixelBuffer() const;
  uint64_t digest() const;         // identifies the pixels for caches
  Ref<QRNTexture> quarnTexture();  // nil for surfaces with several planes

  Ref<QRNDevice> device() const;  // the device of the textures and the command buffer; nil on a machine without one
  bool usesSRGBTransferFunction() const { return false; }
  // For the library's own processors, which may access a source or the render's destination directly: whether colours
  // there are stored with the sRGB curve, applied before alpha is multiplied in.
  bool _hasCurveUnderAlpha() const { return hasCurve_; }
  std::string description() const override;
  std::string debugDescription() const;

 protected:
  VLImageProcessorInOut(const VL::ProcessorPixels&, VL::Context&, bool writes);
  ~VLImageProcessorInOut() override;
  void* pixels();  // locks the surface until this object is destroyed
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
  // The index among the rectangles that the processor asked for, and their number.
  size_t roiTileIndex() const { return tile_; }
  size_t roiTileCount() const { return tileCount_; }
  const LXRect& _part() const { return part_; }  // with `_joinsParts()`, the part of the region that this call is for

  // Outside the window the image is transparent, or repeats its edge if `clamped`. Inside it alpha counts as 1 if the
  // image is `opaque` or `gray`, whatever is stored. The only channel of a `gray` image stands for all colours.
  struct Surroundings {
    LXRect window;
    bool clamped, opaque, gray;
  };
  const Surroundings& _surroundings() const { return surroundings_; }
  // A kernel to run on the input first, in the same pass, and the surroundings of its result.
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
  // For work on the device. It runs after the work of the inputs and before that of whatever reads the output. Don't
  // commit it: the render does.
  Ref<QRNCommandBuffer> quarnCommandBuffer();
  bool quarnCommandBufferRequested() const { return static_cast<bool>(commands_); }
  // For renders that the processor starts itself. It uses the command queue of the render that runs the processor, or
  // one of its own if that is an OpenGL render. Nil for the other backends.
  Ref<VLContext> quarnContext();
  Ref<LXColorSpace> workingColorSpace() const;
  uint32_t contextID() const;
  void setError(const Ref<BWError>&);  // makes the render fail with this error
  // For the library's own processors, which may write the render's destination directly: whether to clamp colours to
  // alpha.
  bool _clampsToAlpha() const { return clampsToAlpha_; }
  bool _isGray() const { return isGray_; }  // whether the output has a single, gray channel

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
