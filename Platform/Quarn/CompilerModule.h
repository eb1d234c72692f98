// Access to the compiler's modules, which are opened on first use. All functions are thread-safe, and several threads
// can compile at a time. If memory runs out they throw std::bad_alloc: unlike a compile error, that must not be
// remembered for the program.
#pragma once
#include "Quarn/Code.h"

namespace quarn {

bool hasCompiler();   // whether the compiler is installed, and didn't fail to open
void openCompiler();  // opens the compiler before the first program needs it; may throw std::bad_alloc
// These return false with the reason in `messages`: those of the compiler, or why there is no compiler.
bool compileSource(const Header&, std::string_view source, std::string_view arguments, LibraryCode&,
                   std::string& messages);
bool buildProgram(const Graph&, int level, std::string& object, std::string& messages);
bool precompile(const Header&, std::string& file, std::string& messages);

}  // namespace quarn
