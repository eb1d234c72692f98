// What a context keeps between renders.
#pragma once
#include "graph/node.h"
#include "render/main-program.h"
#include "render/object-cache.h"

namespace VL {

struct ContextCaches {
  ObjectCache<MainProgram, ProgramDigest> programs{1024};
  ObjectCache<Node, uint64_t> renderGraphs{32};  // by request
};

}  // namespace VL
