// Builds graphs of calls, and the digests that identify them.
#pragma once
#include <array>

#include "Quarn/Code.h"
#include "Quarn/Library.h"

namespace quarn {

using Digest = std::array<uint64_t, 2>;
struct DigestHash {
  size_t operator()(const Digest& d) const { return d[0]; }
};

// Digests of code, constants and calls. Names don't matter.
Digest digestOf(const Part&, uint64_t seed = 0);
Digest digestOf(const Graph&);

// Adds a call. Its inputs go to the function's parameters in order: a structure takes one of its type, or one for each
// member. Returns false with the reason in `message`.
bool addCall(Graph&, const Part&, const std::vector<Input>&, std::string& message);

// The graph that runs when a function is dispatched: a single call of the function, or the graph of a stitched function
// with its constants filled in. Returns null with the reason in `message`.
std::shared_ptr<const Graph> graphOf(const QRNFunction&, std::string& message);

}  // namespace quarn
