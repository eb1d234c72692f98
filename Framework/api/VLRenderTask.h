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
  VLRenderTask();  // the stand-in for no task
  // Returns when every pixel is in its place; nil when the device has failed. May be called again.
  Ref<VLRenderInfo> waitUntilCompleted(Ref<BWError>* error = nullptr) const;
  // The render graph as boxes and arrows. Nil without the module that draws.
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
  double kernelCompileTime() const;
  // Of the processor, while the device worked; counted only with VL_ENABLE_QUARN_DEBUG=1. It is 0 too when a part of
  // the work can't be told, such as the reading of a file.
  int64_t kernelExecutionCycles() const;
  int64_t passCount() const;  // how often a program ran over a region
  int64_t pixelsProcessed() const;
  int64_t pixelsOverdrawn() const;  // computed more than once, at the borders of tiles
  std::string description() const override;
  // A page for each tile: its programs, and what each has cost. Nil without the module that draws.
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
