// One caller at a time renders with a context or changes it.
#pragma once
#include "core/held-turns.h"
#include "core/log.h"
#include "render/context.h"

inline constexpr const char* kInsideOwnRender =
    "A VLContext can't be used from inside its own providers and processors.";

// Calls the function when the context's turn has come; logs, where it never would.
template <class F>
void inTurn(VL::Context& context, const char* method, F&& f) {
  if (VL::HeldTurn::isHeld(context.index()))
    return vl_logger_api().log(BWLog::Error, "%{public}s %{public}s", method, kInsideOwnRender);
  const std::lock_guard turn(context.turn);
  const VL::HeldTurn held(context.index());
  f();
}
