#pragma once
#include "Basework/LeakedSingleton.h"
#include "Basework/Module.h"
#include "Glyphon/DrawModule.h"
#include "Work/Stack.h"

namespace glyphon {

// Returns the table of functions that the drawing module exports by that name. Null leaves the reason.
template <class Functions>
const Functions* drawing(const char* symbol, std::string& problem) {
  static BWLeakedSingleton<const Functions> singleton;
  return singleton.get([&] {
    constexpr size_t kStackForFontconfig = 1 << 20;  // some threads have less
    const auto* module = static_cast<const DrawModule*>(bwOpenModule(kDrawModule, kModuleSymbol, problem));
    if (module) work::callWithStack(kStackForFontconfig, module->begin);
    return module ? static_cast<const Functions*>(bwOpenModule(kDrawModule, symbol, problem)) : nullptr;
  });
}

}  // namespace glyphon
