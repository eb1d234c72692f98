#pragma once
#include "Quarn/Code.h"

namespace llvm {
class GlobalValue;
class Module;
}  // namespace llvm

namespace quarn {

bool isThunk(const llvm::GlobalValue&);  // whether this is a thunk, through which an exported function is called

// Gives each function of the library its own bitcode, with all that it calls inlined and simplified. Returns false with
// a message if the source needs what a device can't do.
bool separate(llvm::Module&, const std::vector<ConstantUse>&, LibraryCode&, std::string& messages);

}  // namespace quarn
