#pragma once
#include "Basework/Module.h"
#include "Glyphon/DrawModule.h"
#include "Work/Fork.h"
#include "Work/LentThreads.h"
#include "Work/Stack.h"

namespace glyphon {

// Once the module is open: calls a function that uses pango, which ends the process when it is refused a thread. False,
// without the call, when there is none for it.
inline bool letPango(const std::function<void()>& call) {
  constexpr size_t kMostAtOnce = 4;
  [[maybe_unused]] static const bool isHeeded = [] {
    std::string problem;
    const auto* module = static_cast<const DrawModule*>(bwOpenModule(kDrawModule, kModuleSymbol, problem));
    constexpr size_t kForFontsSettings = 1 << 20;
    if (module) work::callWithStack(kForFontsSettings, [&] { module->begin(work::delayForks, work::allowForks); });
    return module;
  }();
  return work::lendThreads(kMostAtOnce, call);
}

}  // namespace glyphon
