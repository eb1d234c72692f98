#pragma once
#include "Quarn/Code.h"

namespace llvm {
class Module;
}

namespace quarn {

// Gives each function of the library its own bitcode, with all that it calls inlined and cleaned up once and for all.
// False leaves a message: a function that calls itself can't be inlined.
bool separate(llvm::Module&, const std::vector<ConstantUse>&, LibraryCode&, std::string& messages);

}  // namespace quarn
