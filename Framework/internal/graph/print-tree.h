// A graph as an indented tree. An object met again gets a number behind its line, and later only that.
#pragma once
#include <unordered_map>
#include <unordered_set>

#include "core/print.h"
#include "graph/graph-object.h"

namespace VL {

// The marks before an object's line: which branches above it are still open.
class TreeBranches {
 public:
  // The prefix for the object at this depth, which is child `index` of its parent and has `children` itself.
  std::string prefix(int32_t depth, int32_t index, int32_t children) {
    if (open_.size() <= static_cast<size_t>(depth)) open_.resize(static_cast<size_t>(depth) + 1);
    open_[static_cast<size_t>(depth)] = children;
    std::string marks;
    for (int32_t k = 0; k < depth; ++k) {
      int32_t& count = open_[static_cast<size_t>(k)];
      if (count <= 1)
        marks += "  ";
      else if (k < depth - 1)
        marks += "│ ";
      else if (index == count - 1)
        marks += "╰─", count = 0;
      else
        marks += "├─";
    }
    return marks;
  }

 private:
  std::vector<int32_t> open_;
};

// `line` writes the words of one object.
template <class T, class Line>
void print_tree(T* root, FILE* stream, Line&& line) {
  if (!root) return void(std::fputs("  NULL\n", stream));
  std::unordered_set<const T*> seen;
  std::unordered_map<const T*, int64_t> shared;
  GraphObject::traverse_preorder_stoppable(root, [&](T* object, T*, int32_t, int32_t) {
    if (seen.insert(object).second) return false;
    shared.try_emplace(object, static_cast<int64_t>(shared.size()));
    return true;
  });
  std::unordered_set<const T*> printed;
  TreeBranches branches;
  GraphObject::traverse_preorder_stoppable(root, [&](T* object, T*, int32_t depth, int32_t index) {
    fprintf(stream, "  %s", branches.prefix(depth, index, object->child_count()));
    const auto number = shared.find(object);
    if (!printed.insert(object).second) {
      fprintf(stream, "<%d>\n", number->second);
      return true;
    }
    line(object);
    if (number != shared.end()) fprintf(stream, " <%d>", number->second);
    fprintf(stream, "\n");
    return false;
  });
}

}  // namespace VL
