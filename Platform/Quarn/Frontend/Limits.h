// Keeps a source from exhausting Clang's stack or memory, and from controlling Clang by pragmas.
#pragma once
#include "clang/Basic/SourceLocation.h"

namespace clang {
class CompilerInstance;
}

namespace quarn {

// Reports an error for texts that are nested too deeply or grow too long. Of all pragmas, only the one at the offset
// `ownPragma` of the main file is obeyed.
void limitText(clang::CompilerInstance&, unsigned ownPragma);
// Reports an error if a source instantiates too many templates. Call this when Clang's Sema exists.
void limitTemplates(clang::CompilerInstance&);

}  // namespace quarn
