#pragma once
#include "Basework/Data.h"
#include "Basework/Error.h"

class VLRenderInfo;
namespace VL {
class RenderTask;
}

// A render that VLContext::startTaskToRender has started.
class VLRenderTask : public BWObject {
  BW_CLASS(VLRenderTask)
  VLRenderTask();  // internal, for calls through an empty Ref
  // Waits until all pixels are written. Nil, with an error, if the device has failed. Can be called more than once.
  Ref<VLRenderInfo> waitUntilCompleted(Ref<BWError>* error = nullptr) const;
  // Draws the render graph. Nil if the module that draws isn't installed.
  Ref<BWData> _pdfDataRepresentation() const;

 protected:
  ~VLRenderTask() override;

 private:
  friend class VLContext;
  explicit VLRenderTask(Ref<VL::RenderTask>);
  template <class T, class... A>
  friend Ref<T> make(A&&...);
  const Ref<VL::RenderTask> task_;
};

// What a render has cost. Times are in seconds.
class VLRenderInfo : public BWObject {
  BW_CLASS(VLRenderInfo)
  VLRenderInfo();
  double kernelExecutionTime() const;
  double kernelCompileTime() const;  // for programs that no earlier render ran
  // CPU cycles while the device worked. Counted only with VL_ENABLE_QUARN_DEBUG=1. 0 also if a part of the work can't
  // be counted, such as the reading of a file.
  int64_t kernelExecutionCycles() const;
  int64_t passCount() const;  // how often a program ran over a region
  int64_t pixelsProcessed() const;
  int64_t pixelsOverdrawn() const;  // pixels that were computed more than once, at the borders of tiles
  std::string description() const override;
  // Draws a page for each tile, with its programs and their costs. Nil if the module that draws isn't installed.
  Ref<BWData> _pdfDataRepresentation() const;

 protected:
  ~VLRenderInfo() override;

 private:
  friend class VLRenderTask;
  explicit VLRenderInfo(Ref<VL::RenderTask>);
  template <class T, class... A>
  friend Ref<T> make(A&&...);
  const Ref<VL::RenderTask> task_;
};
