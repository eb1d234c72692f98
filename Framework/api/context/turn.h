// Lets one caller at a time render with a context or change it.
#pragma once
#include "Work/Priority.h"
#include "core/held-turns.h"
#include "core/log.h"
#include "device/context.h"

inline constexpr const char* kInsideOwnRender =
    "A VLContext can't be used from inside its own providers and processors.";

// Waits for the context, then calls the function. Logs an error if the wait would never end: inside a render of the
// same context, also if contexts render for each other's providers in a circle.
template <class F>
void inTurn(VL::Context& context, const char* method, F&& f) {
  const auto turn = VL::HeldTurn::isHeld(context.index()) ? VL::Context::Turn() : context.takeTurn();
  if (!turn) return vl_logger_api().log(BWLog::Error, "%{public}s %{public}s", method, kInsideOwnRender);
  const work::PriorityScope priority(context.priority());
  const VL::HeldTurn held(context.index());
  f();
}

// Cleans up after a render that threw an exception: waits for the device, which may still write the caller's memory,
// and clears the caches, which may hold unfinished images.
inline void windUp(VL::Context& context) {
  context.renderMode = VL::Context::RenderMode::Render;
  context.after_render();
  context.waitForCompletion();
  context.unset_destination();
  context.invalidate_switch_dictionary();
  context.clear_caches();
}
