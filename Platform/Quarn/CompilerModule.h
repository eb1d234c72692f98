// The way to the compiler. It is opened on first need and runs on threads with a stack of their own, as many at a time
// as ask for it. A lack of memory says nothing about a program and must not be remembered with it: it is thrown, as
// std::bad_alloc.
#pragma once
#include "Quarn/Code.h"

namespace quarn {

bool hasCompiler();   // whether it is installed; no longer once it couldn't be opened
void openCompiler();  // what the first program would wait for; throws as above
// False leaves the reason: the compiler's messages, or why there is no compiler.
bool compileSource(const Header&, std::string_view source, std::string_view arguments, LibraryCode&,
                   std::string& messages);
bool buildProgram(const Graph&, int level, std::string& object, std::string& messages);
bool precompile(const Header&, std::string& file, std::string& messages);

}  // namespace quarn
