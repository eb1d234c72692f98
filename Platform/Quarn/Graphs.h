// Graphs of calls: how they come about, and what they are told apart by.
#pragma once
#include <array>

#include "Quarn/Code.h"
#include "Quarn/Library.h"

namespace quarn {

using Digest = std::array<uint64_t, 2>;
struct DigestHash {
  size_t operator()(const Digest& d) const { return d[0]; }
};

// Of code, constants and calls, whatever they are called.
Digest digestOf(const Part&, uint64_t seed = 0);
Digest digestOf(const Graph&);

// Adds a call. Its inputs go to the function's parameters in order: a structure takes one of its type, or one for each
// member. False leaves the reason.
bool addCall(Graph&, const Part&, const std::vector<Input>&, std::string& message);

// What runs when the function is dispatched: itself, or the graph that it stands for with its constants filled in. Null
// leaves the reason.
std::shared_ptr<const Graph> graphOf(const QRNFunction&, std::string& message);

}  // namespace quarn
