// C++ allows much that a device's program can't do, and a processor stops at things that a device takes in its stride.
#pragma once
#include <string>
#include <vector>

namespace llvm {
class Module;
}

namespace quarn {

// Whether all calls can be replaced by what they call: none recurs, and the result fits the memory.
bool canBeInlined(llvm::Module&, std::string& messages);
// Afterwards: whether the code stays within itself and its thread's stack.
bool isSelfContained(llvm::Module&, std::string& messages);

// Whole numbers that can't be divided are divided by 1.
void guardDivisions(llvm::Module&);

// Programs have no start-up code. Constants whose values take code get them at the start of each exported function,
// and, once that code is inlined, become its variables. The first gives their names for the second.
std::vector<std::string> callInitialisers(llvm::Module&);
void makeLocal(llvm::Module&, const std::vector<std::string>& constants);

}  // namespace quarn
