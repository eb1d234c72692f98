#pragma once
#include "Basework/Process/LeakedSingleton.h"
#include "Basework/Process/Module.h"
#include "Glyphon/DrawModule.h"
#include "Work/Stack.h"

namespace glyphon {

// The function table that the drawing module exports under the name `symbol`. If the module can't be opened, this
// returns null, with the reason in `problem`.
template <class Functions>
const Functions* drawing(const char* symbol, std::string& problem) {
  static BWLeakedSingleton<const Functions> singleton;
  return singleton.get([&] {
    constexpr size_t kStackForFontconfig = 1 << 20;  // fontconfig needs this much, and some threads have less
    const auto* module = static_cast<const DrawModule*>(bwOpenModule(kDrawModule, kModuleSymbol, problem));
    if (module) work::callWithStack(kStackForFontconfig, module->begin);
    return module ? static_cast<const Functions*>(bwOpenModule(kDrawModule, symbol, problem)) : nullptr;
  });
}

}  // namespace glyphon
