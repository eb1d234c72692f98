// The callbacks by which a backend reports the progress of one pass. The driver waits for them, so the destructor calls
// those that haven't been called yet.
#pragma once
#include <string>
#include <utility>
#include <vector>

#include "core/queue.h"
#include "device/context.h"
#include "device/surface-cache.h"
#include "render/tiles/tile-task.h"

namespace VL {

class Completion {
 public:
  Completion(TileTask& task, Context::Closure completed, Context::Closure scheduled = nullptr)
      : task_(&task), scheduled_(std::move(scheduled)), completed_(std::move(completed)) {}
  Completion(Completion&& o) noexcept
      : sources(std::move(o.sources)),
        task_(std::move(o.task_)),
        scheduled_(std::exchange(o.scheduled_, nullptr)),
        completed_(std::exchange(o.completed_, nullptr)) {}
  ~Completion() { complete(); }

  TileTask& task() const { return *task_; }
  // Lets the render fail with "Render failed because <reason>." Does nothing for an empty reason.
  void fail(const std::string& reason) const;

  void schedule();  // the work was submitted to the device
  void complete();  // the work is done: releases the sources and notes the time before the driver is told

  std::vector<SurfaceUse> sources;  // surfaces that the device reads until the work is done

 private:
  Ref<TileTask> task_;
  Context::Closure scheduled_, completed_;
};

// Passes are completed on this queue if a driver reports them on a thread of its own, which must not be blocked.
const Queue& render_completion_queue();

}  // namespace VL
