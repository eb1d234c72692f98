// The base of images and render nodes: children, and traversals.
#pragma once
#include <map>
#include <unordered_set>
#include <vector>

#include "Lattix/Geometry.h"
#include "core/object.h"

namespace VL {

class GraphObject;

// How an image or a node is printed: on one line, or on several for a drawn graph, where inputs have numbers.
struct NodeText {
  bool compact = true;
  const std::map<const GraphObject*, int64_t>* numbers = nullptr;
};

class GraphObject : public Object {
 public:
  virtual int32_t child_count() const = 0;
  virtual GraphObject* child(int32_t i) const = 0;  // null past the end
  // The rectangle of a child that this object reads to compute `rect`, before the child's extent limits it.
  virtual LXRect roi_of_child(const LXRect& rect, int32_t i) const { return rect; }

  // Traversals have a stack of their own, so no graph is too deep. Blocks take (object, parent, depth, index).

  // Parents before children, child 0 first. An object that is reached twice is visited twice. The block returns true to
  // skip all below an object.
  template <class T, class Visit>
  static void traverse_preorder_stoppable(T* root, Visit&& visit) {
    if (!root) return;
    std::vector<Step<T>> stack;
    stack.reserve(64);
    stack.push_back({root});
    while (!stack.empty()) {
      const Step<T> step = stack.back();
      stack.pop_back();
      if (visit(step.object, step.parent, step.depth, step.index)) continue;
      for (int32_t i = step.object->child_count(); i-- > 0;)
        if (T* child = step.object->child(i)) stack.push_back({child, step.object, step.depth + 1, i});
    }
  }

  // Calls `before` on the way down and `after` on the way up, children before parents. `before` returns true to skip
  // the object with all below it.
  template <class T, class Before, class After>
  static void traverse_stoppable(T* root, Before&& before, After&& after) {
    if (!root) return;
    std::vector<Step<T>> stack{{root}};
    while (!stack.empty()) {
      const Step<T> step = stack.back();
      if (step.opened) {
        after(step.object, step.parent, step.depth, step.index);
        stack.pop_back();
      } else if (before(step.object, step.parent, step.depth, step.index)) {
        stack.pop_back();
      } else {
        stack.back().opened = true;
        for (int32_t i = 0, n = step.object->child_count(); i < n; ++i)
          if (T* child = step.object->child(i)) stack.push_back({child, step.object, step.depth + 1, i});
      }
    }
  }

  // Visits every object once, children before parents, with its number in that order.
  template <class T, class Visit>
  static void traverse_unique(T* root, Visit&& visit) {
    std::unordered_set<const T*> seen;
    seen.reserve(128);
    int32_t number = 0;
    traverse_stoppable(
        root, [&](T* object, T*, int32_t, int32_t) { return !seen.insert(object).second; },
        [&](T* object, T*, int32_t, int32_t) { visit(object, number++); });
  }

 private:
  template <class T>
  struct Step {
    T* object;
    T* parent = nullptr;
    int32_t depth = 0, index = 0;
    bool opened = false;
  };
};

}  // namespace VL
