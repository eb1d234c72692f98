// What keeps a source from taking Clang past its stack or its memory, and from giving it orders.
#pragma once
#include "clang/Basic/SourceLocation.h"

namespace clang {
class CompilerInstance;
}

namespace quarn {

// Texts that nest or grow without end get a message. Of all pragmas only the one at this offset of the main file
// counts.
void limitText(clang::CompilerInstance&, unsigned ownPragma);
// The same for templates, once there is a parser.
void limitTemplates(clang::CompilerInstance&);

}  // namespace quarn
