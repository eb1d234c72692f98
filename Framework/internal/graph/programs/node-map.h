// The program-graph object that stands for each render node, while one program graph is built.
#pragma once
#include <map>

#include "graph/node.h"

namespace VL {

class NodeToNodeMap {
 public:
  Ref<Node> findAndRef(const Node* n) const {
    const auto found = map_.find(n);
    return found == map_.end() ? nullptr : found->second.program;
  }
  void add(Ref<Node> node, Ref<Node> program) {  // the first entry stays
    const Node* key = node.get();
    map_.try_emplace(key, std::move(node), std::move(program));
  }

 private:
  struct Entry {
    Ref<Node> node, program;  // the node stays alive, as its address is the key
  };
  std::map<const Node*, Entry> map_;
};

}  // namespace VL
