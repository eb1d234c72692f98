// What a backend owes the driver for one pass. The driver waits until each of its closures has been called, so whoever
// holds this can't forget them: they are called at the latest when it is destroyed.
#pragma once
#include <string>
#include <utility>
#include <vector>

#include "core/queue.h"
#include "device/context.h"
#include "device/surface-cache.h"
#include "render/tile-task.h"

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
  // The render fails "because" of it. Nothing for an empty reason.
  void fail(const std::string& reason) const;

  void schedule();  // the work is with the device
  void complete();  // it is done: the sources are given back and the time is noted before the driver hears of it

  std::vector<SurfaceUse> sources;  // what the device reads until then

 private:
  Ref<TileTask> task_;
  Context::Closure scheduled_, completed_;
};

// Where passes are completed when a driver reports them on a thread of its own, which must not be held up.
const Queue& render_completion_queue();

}  // namespace VL
