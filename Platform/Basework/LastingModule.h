#pragma once
#include "Basework/Lasting.h"
#include "Basework/Module.h"

// A module's functions, for good once they are there. Null leaves the reason; `tell`, if given, follows the first
// failure.
template <class Functions>
const Functions* bwLastingModule(const std::string& file, const char* symbol, std::string& problem, auto&&... tell) {
  static BWLasting<const Functions> lasting;
  return lasting.get([&] { return static_cast<const Functions*>(bwOpenModule(file, symbol, problem)); }, tell...);
}
