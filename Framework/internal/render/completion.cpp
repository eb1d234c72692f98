/*
 * Calls a pass's two callbacks in order and at most once each, by emptying each closure before it
 * is called.
 */
#include "render/completion.h"

#include "core/clock.h"

namespace VL {

void Completion::fail(const std::string& reason) const {
  if (!reason.empty()) task_->setTaskError(bwFormat("Render failed because %s.", reason));
}

void Completion::schedule() {
  if (scheduled_) std::exchange(scheduled_, nullptr)();
}

void Completion::complete() {
  schedule();
  if (!completed_) return;
  sources.clear();
  task_->completionTime = now();
  std::exchange(completed_, nullptr)();
}

// The queue is never destroyed, so it can still be used while the process exits.
const Queue& render_completion_queue() {
  static const Queue& queue = *new Queue(work::Queue::create("VL::RenderCompletionQueue"));
  return queue;
}

}  // namespace VL
