#include "render/printing/overdraw.h"

#include <algorithm>
#include <set>

namespace VL {

// Sweeps over the vertical strips between neighbouring edges, and adds up the height that is covered in each.
uint64_t unionArea(const LXRectArray& rects) {
  std::set<double> edges;
  for (auto& r : rects) edges.insert({r.x, r.x + r.width});
  uint64_t area = 0;
  for (auto left = edges.begin(), right = edges.empty() ? left : std::next(left); right != edges.end();
       left = right++) {
    // -1 where a rectangle begins, 1 where it ends; at the same y, beginnings sort first.
    std::vector<std::pair<double, int>> events;
    for (auto& r : rects)
      if (r.x <= *left && *left < r.x + r.width) events.insert(events.end(), {{r.y, -1}, {r.y + r.height, 1}});
    std::sort(events.begin(), events.end());
    double start = 0, height = 0;
    int open = 0;
    for (auto& [y, step] : events) {
      if (!open) start = y;
      open -= step;
      if (!open) height += y - start;
    }
    area += static_cast<uint64_t>(height * (*right - *left));
  }
  return area;
}

}  // namespace VL
