#include "render/joined-task.h"

#include "device/context.h"
#include "render/printing/graph-print.h"

namespace VL {

bool JoinedTask::add(std::span<const Part> parts) {
  for (const Part& part : parts) {
    const Ref<RenderTask> task = render_(part);
    const bool failed = !task->error().empty();
    if (failed && task_) task->isIndivisible = false;  // earlier parts have changed the destination
    if (failed || !task_)
      task_ = task;
    else
      task_->add(*task);
    if (failed) return false;
    if (&part == &parts.front()) prepare_programs(*task, parts.subspan(1));
  }
  return true;
}

// Parts that show other images need other programs. If the first part had to wait for the compiler, the programs of all
// others are compiled now, side by side, instead of one after another.
void JoinedTask::prepare_programs(const RenderTask& first, std::span<const Part> others) const {
  constexpr double kWorthPreparing = 0.05;  // seconds, as a graph takes some milliseconds to make
  if (others.size() < 2 || context_.renderMode != Context::RenderMode::Render ||
      !context_.traits().compilesBesideRenders || first.totalsSoFar().compile < kWorthPreparing)
    return;
  struct Preparing {
    Context& context;
    explicit Preparing(Context& c) : context(c) { context.renderMode = Context::RenderMode::PrepareOnly; }
    ~Preparing() { context.renderMode = Context::RenderMode::Render; }
  } const preparing(context_);
  for (const Part& part : others) render_(part);
}

Ref<RenderTask> JoinedTask::finished() const {
  if (!task_) return RenderTask::failed("No need to render");
  if (task_->error().empty()) dump_program_graph_post(*task_);
  return task_;
}

}  // namespace VL
