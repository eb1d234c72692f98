#include "redeye/hull-engine/threads.h"

#include "redeye/bitmap/best-few.h"

namespace VL::RedEye::HullEngine {
namespace {

constexpr size_t kNone = SIZE_MAX;

// The nearest point that continues the edge.
size_t successorOf(const Edges& edges, size_t i, const RepairSettings& settings) {
  const EdgePoint& p = edges.points[i];
  size_t nearest = kNone;
  double least = HUGE_VAL;
  edges.forEachNear(i, settings.capture, [&](size_t j) {
    const auto misalignment = p.misalignmentTo(edges.points[j]);
    const double distance = length(edges.points[j].position - p.position);
    if (misalignment && *misalignment < settings.alignmentTolerance && distance < least) {
      least = distance;
      nearest = j;
    }
  });
  return nearest;
}

struct Link {
  size_t first;  // the first point of the chain
  size_t previous = kNone, next = kNone, numberPreceding = 0;
};

// Of two chains that lead to one point, the longer gets it and all that follows it. No chain becomes a ring.
void linkUp(std::vector<Link>& links, size_t i, size_t j) {
  if (links[j].numberPreceding > links[i].numberPreceding + 1 || links[i].first == links[j].first) return;
  if (links[j].previous != kNone) links[links[j].previous].next = kNone;
  links[i].next = j;
  links[j].previous = i;
  for (; j != kNone; i = j, j = links[j].next) {
    links[j].first = links[i].first;
    links[j].numberPreceding = links[i].numberPreceding + 1;
  }
}

// Joins the end of one thread to the start of another, or to its own, after dropping some points of each.
struct Connection {
  size_t index1, drop1, index2, drop2;
  double score;
};
using ConnectionHopper = BestFew<Connection, 20, Smallest<&Connection::score>>;

// Returns how badly two threads connect after the points are dropped; lower is better. Nothing if a thread has no
// points left, or if its edge doesn't continue in the other.
std::optional<double> connectionScore(const Thread& from, size_t drop1, const Thread& to, size_t drop2) {
  if (drop1 >= from.points.size() || drop2 >= to.points.size()) return std::nullopt;
  const EdgePoint &a = from.points[from.points.size() - 1 - drop1], &b = to.points[drop2];
  const auto misalignment = a.misalignmentTo(b);
  if (!misalignment) return std::nullopt;
  return *misalignment * 0.333 + length(b.position - a.position);
}

// A thread that was joined to another keeps its place, without points, so that indices hold.
class Connector {
 public:
  Connector(std::vector<Thread>& threads, const BitmapRect& image, double threshold)
      : threads_(threads), starts_(image), threshold_(threshold) {
    for (const Thread& thread : threads) starts_.insert(thread.points.front().position);
  }

  // Makes the best connections that there are now. False when no more are to be looked for.
  bool round() {
    ConnectionHopper hopper = candidates();
    bool metStale = false, connected = false;
    for (size_t i = 0; i < hopper.size(); i++) {
      const Connection c = hopper[i];
      if (!metStale && c.score > threshold_) return false;
      if (connectionScore(threads_[c.index1], c.drop1, threads_[c.index2], c.drop2) != c.score) {
        metStale = true;
        continue;
      }
      connect(c);
      connected = true;
      // The end and the start that were joined are taken, and the second thread's end is now that of the first.
      for (size_t j = hopper.size() - 1; j > i; j--) {
        if (hopper[j].index1 == c.index1 || hopper[j].index2 == c.index2)
          hopper.erase(j);
        else if (hopper[j].index1 == c.index2)
          hopper[j].index1 = c.index1;
      }
    }
    return connected;
  }

 private:
  bool isOpen(size_t i) const { return !threads_[i].points.empty() && !threads_[i].closed; }

  ConnectionHopper candidates() const {
    ConnectionHopper hopper;
    for (size_t s = 0; s < threads_.size(); s++) {
      if (!isOpen(s)) continue;
      const LXPoint end = threads_[s].points.back().position;
      starts_.forEachAround(end, 2 * threshold_, [&](size_t t) {
        if (isOpen(t) && length(threads_[t].points.front().position - end) <= 2 * threshold_)
          addCandidates(s, t, hopper);
      });
    }
    return hopper;
  }

  void addCandidates(size_t s, size_t t, ConnectionHopper& hopper) const {
    const Thread &from = threads_[s], &to = threads_[t];
    for (size_t dropped = 0; dropped <= 10 && (s != t || dropped + 3 <= from.points.size()); dropped++)
      for (size_t drop1 = 0; drop1 <= dropped; drop1++) {
        const size_t drop2 = dropped - drop1;
        if (2 * drop1 > from.points.size() || 2 * drop2 > to.points.size()) continue;
        if (const auto score = connectionScore(from, drop1, to, drop2)) hopper.insert({s, drop1, t, drop2, *score});
      }
  }

  void connect(const Connection& c) {
    if (c.index1 == c.index2) {
      threads_[c.index1].closed = true;
      return;
    }
    std::vector<EdgePoint>&from = threads_[c.index1].points, &to = threads_[c.index2].points;
    from.resize(from.size() - c.drop1);
    from.insert(from.end(), to.begin() + ptrdiff_t(c.drop2), to.end());
    to.clear();
  }

  std::vector<Thread>& threads_;
  EdgeGrid starts_;
  double threshold_;
};

}  // namespace

std::vector<Thread> findThreads(const Edges& edges, const RepairSettings& settings) {
  std::vector<Link> links;
  for (size_t i = 0; i < edges.points.size(); i++) links.push_back({i});
  for (size_t i = 0; i < links.size(); i++)
    if (const size_t j = successorOf(edges, i, settings); j != kNone) linkUp(links, i, j);

  std::vector<Thread> threads;
  for (size_t first = 0; first < links.size(); first++) {
    if (links[first].previous != kNone || links[first].next == kNone) continue;
    Thread& thread = threads.emplace_back();
    for (size_t i = first; i != kNone; i = links[i].next) thread.points.push_back(edges.points[i]);
  }
  return threads;
}

void connectThreads(std::vector<Thread>& threads, const BitmapRect& image, float connectThreshold) {
  for (Connector connector(threads, image, connectThreshold); connector.round();) continue;
  std::erase_if(threads, [](const Thread& thread) { return thread.points.empty(); });
}

}  // namespace VL::RedEye::HullEngine
