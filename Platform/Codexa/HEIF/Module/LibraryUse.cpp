#include "LibraryUse.h"

#include "Context.h"

[[maybe_unused]] static const bool heedsExit = BWLibraryUse<HEIF>::heedExit();

LibraryUse::LibraryUse() {
  // For good: a host that ends its own use of libheif would take the decoders and encoders away.
  [[maybe_unused]] static const bool once = (heif_init(nullptr), decodeIntoGray(), addHEVCDecoder(), true);
}
