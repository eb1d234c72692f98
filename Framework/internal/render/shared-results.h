// What several tiles of a request read alike, such as a picture that a filter needs as a whole: it is made for the
// first of them and kept for the others.
#pragma once
#include "graph/programs/program-node.h"
#include "render/texture-manager.h"

namespace VL {

class SharedResults {
 public:
  // A tile is going to read the regions that are recorded below the root.
  void expect(ProgramNode& root);
  // One of those readers has come. Nothing when it is the first, or the result was given up.
  Intermediate take(const ProgramNode&, const LXRect& region);
  bool is_awaited(const ProgramNode&, const LXRect& region) const;  // by readers to come
  void keep(const ProgramNode&, Intermediate);
  bool holds(const Intermediate&) const;
  void give_up();  // the memory; what is asked for again is made again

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
