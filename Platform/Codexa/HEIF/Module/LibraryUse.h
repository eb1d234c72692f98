#pragma once
#include "Basework/LibraryUse.h"

// Around all that uses libheif.
class LibraryUse {
 public:
  LibraryUse();

 private:
  const BWLibraryUse<class HEIF> use_;
};
