// A request that is rendered in parts, one after the other.
#pragma once
#include <span>

#include "render/render-task.h"
#include "render/tiles/parts.h"

namespace VL {

class JoinedTask {
 public:
  using RenderPart = std::function<Ref<RenderTask>(const Part&)>;
  JoinedTask(Context& context, RenderPart render) : context_(context), render_(std::move(render)) {}

  bool add(std::span<const Part>);   // renders more parts; false after an error, which ends the task
  Ref<RenderTask> finished() const;  // a task with the tiles of all parts, or the task of the part that failed

 private:
  void prepare_programs(const RenderTask& first, std::span<const Part> others) const;

  Context& context_;
  const RenderPart render_;
  Ref<RenderTask> task_;
};

}  // namespace VL
