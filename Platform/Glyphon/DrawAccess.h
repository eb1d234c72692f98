#pragma once
#include "Basework/LeakedSingleton.h"
#include "Basework/Module.h"
#include "Glyphon/DrawModule.h"
#include "Work/Stack.h"

namespace glyphon {

// What the module that draws exports by that name, for good. Null leaves the reason.
template <class Functions>
const Functions* drawing(const char* symbol, std::string& problem) {
  static BWLeakedSingleton<const Functions> singleton;
  return singleton.get([&] {
    constexpr size_t kForFontsSettings = 1 << 20;  // some threads have less
    const auto* module = static_cast<const DrawModule*>(bwOpenModule(kDrawModule, kModuleSymbol, problem));
    if (module) work::callWithStack(kForFontsSettings, module->begin);
    return module ? static_cast<const Functions*>(bwOpenModule(kDrawModule, symbol, problem)) : nullptr;
  });
}

}  // namespace glyphon
