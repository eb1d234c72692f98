#pragma once
#include "Basework/LibraryUse.h"

// Around each compile that a driver does, within a use of the driver. Compilers, which drivers may share, make static
// objects as they meet new work. These end before what the host made earlier, whose destructors may still render with
// what was compiled. So whoever ends the process compiles nothing more once it comes to them.
class BWCompilerUse : public BWLibraryUse<class BWCompilers> {
 public:
  BWCompilerUse() : BWLibraryUse(std::nothrow) {}
  ~BWCompilerUse() {
    if (*this) heedExit();
  }
};
