#include "redeye/hull-engine/closure.h"

#include "redeye/bitmap/lookup.h"
#include "redeye/hull-engine/bent-trace.h"

namespace VL::RedEye::HullEngine {
namespace {

struct Cut {
  size_t count = 0;  // points to remove
  double gap = 0;    // distance from the new end to the opposite one, before that is cut
};

// The cut in the first half of a chain that brings its start nearest to its end, if that is nearer than `gap`.
Cut cutAtStart(const Points& chain, double chainLength, double gap) {
  const LXPoint end = chain.back();
  // The last points of the chain are near its end anyway: they don't count.
  const double uncutGap = length(end - chain.front());
  size_t bound = chain.size() - 1;
  while (bound > 0 && length(chain[bound] - end) <= uncutGap) bound--;

  Cut best{0, gap};
  double walked = 0;
  for (size_t i = 1; i + 1 < bound; i++) {
    walked += length(chain[i] - chain[i - 1]);
    if (walked >= chainLength / 2) break;
    if (const double distance = length(chain[i] - end); distance < best.gap) best = {i, distance};
  }
  return best;
}

}  // namespace

std::optional<Points> closedOutline(const Thread& thread, const Bitmap& gradient) {
  Points outline;
  double chainLength = 0;
  for (const EdgePoint& p : thread.points) {
    if (!outline.empty()) chainLength += length(p.position - outline.back());
    outline.push_back(p.position);
  }

  const double gap = length(outline.back() - outline.front());
  const Cut head = cutAtStart(outline, chainLength, gap);
  const Cut tail = cutAtStart(Points(outline.rbegin(), outline.rend()), chainLength, head.gap);
  if (head.count + tail.count == 0 && gap >= 0.2 * chainLength)
    return thread.closed ? std::optional(outline) : std::nullopt;
  if (head.count + tail.count >= outline.size()) return std::nullopt;
  outline = Points(outline.begin() + ptrdiff_t(head.count), outline.end() - ptrdiff_t(tail.count));

  // The bridge follows the gradient itself, not the edge. Where it leads nowhere, the straight line closes the outline.
  const auto bridge = bentTrace(outline.back(), outline.front(), [&](LXPoint p) {
    const auto field = bilinearFloat4LookupComponents(gradient, float(p.x), float(p.y));
    return LXPoint{field[0], field[1]};
  });
  if (bridge) outline.insert(outline.end(), bridge->begin(), bridge->end());
  return outline;
}

}  // namespace VL::RedEye::HullEngine
