// Results that several tiles of a request read, such as an image that a filter needs as a whole. They are computed for
// the first tile and kept for the others.
#pragma once
#include "graph/programs/program-node.h"
#include "render/textures/texture-manager.h"

namespace VL {

class SharedResults {
 public:
  // Announces a tile that will read the regions recorded below the root.
  void expect(ProgramNode& root);
  // Returns the result to one of the announced tiles; null for the first, and if the result was given up.
  Intermediate take(const ProgramNode&, const LXRect& region);
  bool is_awaited(const ProgramNode&, const LXRect& region) const;  // whether another tile will read the result
  void keep(const ProgramNode&, Intermediate);
  bool holds(const Intermediate&) const;
  void give_up();  // frees the memory; results that are needed again are computed again

 private:
  struct Key {
    NodeContentDigest digest;
    IRect region;
    Key(const ProgramNode& p, const LXRect& r) : digest(p.digest()), region(IRectFromLXRect(r)) {}
    bool operator<(const Key&) const;
  };
  struct Result {
    uint32_t readers = 0;
    Intermediate made;
  };
  std::map<Key, Result> results_;
};

}  // namespace VL
