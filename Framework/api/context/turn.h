// One caller at a time renders with a context or changes it.
#pragma once
#include "Work/Priority.h"
#include "core/held-turns.h"
#include "core/log.h"
#include "device/context.h"

inline constexpr const char* kInsideOwnRender =
    "A VLContext can't be used from inside its own providers and processors.";

// Calls the function when the context's turn has come; logs, where it never would: contexts that render for one
// another's providers can't be used in a circle either.
template <class F>
void inTurn(VL::Context& context, const char* method, F&& f) {
  const auto turn = VL::HeldTurn::isHeld(context.index()) ? VL::Context::Turn() : context.takeTurn();
  if (!turn) return vl_logger_api().log(BWLog::Error, "%{public}s %{public}s", method, kInsideOwnRender);
  const work::PriorityScope priority(context.priority());
  const VL::HeldTurn held(context.index());
  f();
}

// After a render that has thrown. What was handed to the device may be writing the caller's memory, and what the
// context keeps may be half made.
inline void windUp(VL::Context& context) {
  context.renderMode = VL::Context::RenderMode::Render;
  context.after_render();
  context.waitForCompletion();
  context.unset_destination();
  context.invalidate_switch_dictionary();
  context.clear_caches();
}
