/*
 * Gives clients a handle on a running render and a report on it once it is finished. Waiting on
 * the task yields the info object, which holds the same underlying render task and reads its
 * totals on demand; if the render fails, the wait gives nil and fills in an error. Both objects
 * can also draw the render graph as data. Either may hold no task, and then gives nil, zeros or
 * the plain description.
 */
#include "Velorin/VLRenderTask.h"

#include "Quarn/Errors.h"
#include "Velorin/context/turn.h"
#include "Work/OutOfMemory.h"
#include "core/log.h"
#include "render/printing/graph-pictures.h"
#include "render/render-task.h"

BW_CLASS_IMPLEMENT(VLRenderTask, BWObject)
BW_CLASS_IMPLEMENT(VLRenderInfo, BWObject)

// Draws the render graph of a task. Waits for the context's turn, since its next render may reuse the nodes.
static Ref<BWData> glimpse(const Ref<VL::RenderTask>& task, Ref<BWData> (*draw)(const VL::RenderTask&)) {
  // Stays nil if there is no task, or if the task has no context to take a turn in.
  Ref<BWData> data;
  if (task && task->context) inTurn(*task->context, "_pdfDataRepresentation", [&] { data = draw(*task); });
  return data;
}

VLRenderTask::VLRenderTask() = default;
VLRenderTask::VLRenderTask(Ref<VL::RenderTask> task) : task_(std::move(task)) {}
VLRenderTask::~VLRenderTask() = default;

Ref<VLRenderInfo> VLRenderTask::waitUntilCompleted(Ref<BWError>* error) const {
  if (!task_) return nullptr;
  Ref<BWError> failure;
  Ref<VLRenderInfo> info;
  work::retryAllocating([&] {  // the render is done, and only its report needs memory
    failure = task_->waitUntilCompleted();
    if (!failure) info = make<VLRenderInfo>(task_);
  });
  // Info is made only when the wait reports no error, so from here on failure holds one.
  if (info) return info;
  const bool isAborted = failure->code() == kQRNErrorCancelled;  // an aborted render is no fault
  const char* text = isAborted ? VL::kRenderAborted : "Unexpected error in the backing renderer.";
  // The code is 1 for an aborted render and for a fault alike; a caller can tell them apart by the
  // text or by the underlying error.
  BWError::fill(error, "VLRenderTaskWaitUntilCompleted", 1,
                {{"VLNonLocalizedDescriptionKey", text},
                 {kBWLocalizedDescriptionKey, text},
                 {kBWUnderlyingErrorKey, Ref<BWObject>(failure)}});
  vl_logger_api().log(isAborted ? BWLog::Info : BWLog::Error,
                      "%{public}s Unexpected error in the backing renderer: %{public}@.", "waitUntilCompleted",
                      failure);
  return nullptr;
}

Ref<BWData> VLRenderTask::_pdfDataRepresentation() const { return glimpse(task_, VL::glimpseDataForRenderTask); }

VLRenderInfo::VLRenderInfo() = default;
VLRenderInfo::VLRenderInfo(Ref<VL::RenderTask> task) : task_(std::move(task)) {}
VLRenderInfo::~VLRenderInfo() = default;

// Defines a getter for one total. The second argument names the getter and the third the field, so
// kernelCompileTime() reads totals().compile.
#define VL_TOTAL(type, name, total) \
  type VLRenderInfo::name() const { return task_ ? static_cast<type>(task_->totals().total) : 0; }
VL_TOTAL(double, kernelExecutionTime, execution)
VL_TOTAL(double, kernelCompileTime, compile)
VL_TOTAL(int64_t, kernelExecutionCycles, cycles)
VL_TOTAL(int64_t, passCount, passes)
VL_TOTAL(int64_t, pixelsProcessed, pixelsProcessed)
VL_TOTAL(int64_t, pixelsOverdrawn, pixelsOverdrawn)
#undef VL_TOTAL

std::string VLRenderInfo::description() const {
  if (!task_) return BWObject::description();
  const auto& t = task_->totals();
  std::string text =
      bwFormat("<VLRenderInfo: %p> {\n  passCount: %ld \n  pixelsProcessed: %ld \n", this, t.passes, t.pixelsProcessed);
  // Turns seconds into milliseconds, so 0.0125 is shown as 12.500ms. Times of zero are left out.
  const auto time = [&](const char* name, double seconds) {
    if (seconds > 0) text += bwFormat("  %s: %.3fms \n", name, 1000 * seconds);
  };
  time("kernelExecutionTime", t.execution);
  time("compileWaitTime", t.compileWait);
  time("compileTime", t.compile);
  return text + "}\n";
}

Ref<BWData> VLRenderInfo::_pdfDataRepresentation() const { return glimpse(task_, VL::glimpseDataForRenderInfo); }
