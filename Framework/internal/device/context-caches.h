// What a context keeps between renders.
#pragma once
#include "device/main-program.h"
#include "device/object-cache.h"

namespace VL {

struct ContextCaches {
  ObjectCache<MainProgram, ProgramDigest> programs{1024};
  ObjectCache<Object, uint64_t> renderGraphs{32};  // by the digest of the request
};

}  // namespace VL
