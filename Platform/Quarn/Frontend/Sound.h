// Handles what C++ allows but programs for GPUs don't have: recursion, calls through pointers, divisions that stop the
// process, and start-up code.
#pragma once
#include <string>
#include <vector>

namespace llvm {
class Module;
}

namespace quarn {

// Whether all calls can be inlined: none is recursive, and the result isn't too large.
bool canBeInlined(llvm::Module&, std::string& messages);
// Whether inlining has left no calls that the device can't run, such as those through pointers, and the variables fit a
// thread's stack.
bool isSelfContained(llvm::Module&, std::string& messages);

// Integers are divided by 1 instead of 0, and where the quotient would overflow.
void guardDivisions(llvm::Module&);

// Programs have no start-up code, so constants whose values are computed get them at the start of each exported
// function. callInitialisers() adds the calls for that, and returns the names of the constants. After inlining,
// makeLocal() turns these constants into variables of the function.
std::vector<std::string> callInitialisers(llvm::Module&);
void makeLocal(llvm::Module&, const std::vector<std::string>& constants);

}  // namespace quarn
