// Each rank has a horizontal band, as high as its highest box. Edges are vertical within a band, and only move sideways
// between bands, so they never touch a box.
#include <algorithm>
#include <cmath>

#include "Plotwork/Layout.h"

namespace plotwork {

namespace {

// The x coordinate of the centre of each place.
class Columns {
 public:
  Columns(const Ranked& graph, const Rows& rows, std::span<const LXSize> sizes, double gap)
      : graph_(graph), sizes_(sizes), gap_(gap), x_(graph.rank.size()) {
    constexpr int kRounds = 3;
    for (int round = 0; round < kRounds; ++round) {
      for (const auto& row : rows) align(row, graph.above);
      for (size_t rank = rows.size(); rank-- > 0;) align(rows[rank], graph.below);
    }
    double left = INFINITY;
    for (const auto& row : rows) left = std::min(left, x_[row.front()] - halfWidth(row.front()));
    for (double& x : x_) x -= left;
    for (const auto& row : rows) width = std::max(width, x_[row.back()] + halfWidth(row.back()));
  }
  double operator[](uint32_t place) const { return x_[place]; }

  double width = 0;

 private:
  double halfWidth(uint32_t place) const { return graph_.isBend(place) ? 0 : sizes_[place].width / 2; }
  double distance(uint32_t a, uint32_t b) const {
    return halfWidth(a) + halfWidth(b) + (graph_.isBend(a) && graph_.isBend(b) ? gap_ / 3 : gap_);
  }

  // Moves each place as close to the mean x of its neighbours as the others in its row allow. Places that would get too
  // close to each other form a block, which moves to the weighted mean of their wishes.
  void align(const std::vector<uint32_t>& row, const Neighbors& side) {
    struct Block {
      double sum, weight;
      size_t end;
      double shift() const { return sum / weight; }
    };
    constexpr double kIndifferent = 0.01;
    std::vector<Block> blocks;
    std::vector<double> packed(row.size());  // positions if the row were a single block
    for (size_t i = 0; i < row.size(); ++i) {
      const auto neighbors = side[row[i]];
      if (i) packed[i] = packed[i - 1] + distance(row[i - 1], row[i]);
      double wish = neighbors.empty() ? x_[row[i]] : 0;
      for (const uint32_t neighbor : neighbors) wish += x_[neighbor] / static_cast<double>(neighbors.size());
      const double weight = neighbors.empty() ? kIndifferent : 1;
      Block block{(wish - packed[i]) * weight, weight, i + 1};
      for (; !blocks.empty() && blocks.back().shift() > block.shift(); blocks.pop_back()) {
        block.sum += blocks.back().sum;
        block.weight += blocks.back().weight;
      }
      blocks.push_back(block);
    }
    size_t i = 0;
    for (const Block& block : blocks)
      for (; i < block.end; ++i) x_[row[i]] = packed[i] + block.shift();
  }

  const Ranked& graph_;
  const std::span<const LXSize> sizes_;
  const double gap_;
  std::vector<double> x_;
};

struct Band {
  double bottom = 0, height = 0;
  double top() const { return bottom + height; }
};

std::vector<Band> bandsOf(const Ranked& graph, size_t ranks, std::span<const LXSize> sizes, double gap) {
  std::vector<Band> bands(ranks);
  for (size_t node = 0; node < sizes.size(); ++node) {
    Band& band = bands[graph.rank[node]];
    band.height = std::max(band.height, sizes[node].height);
  }
  for (size_t rank = ranks; rank-- > 1;) bands[rank - 1].bottom = bands[rank].top() + gap;
  return bands;
}

// The x at which each edge arrives at the bottom of its box. Edges are spread over the box's width, in the order of
// where they come from.
std::vector<double> portsOf(const Ranked& graph, const Columns& x, std::span<const LXSize> sizes,
                            std::span<const Link> edges) {
  std::vector<std::vector<std::pair<double, size_t>>> arrivals(graph.nodes);
  for (size_t i = 0; i < edges.size(); ++i) {
    const auto [from, to] = edges[i];
    const uint32_t bends = graph.rank[from] - graph.rank[to] - 1;
    arrivals[to].emplace_back(x[bends ? graph.firstBend[i] + bends - 1 : from], i);
  }
  std::vector<double> ports(edges.size());
  for (uint32_t node = 0; node < graph.nodes; ++node) {
    std::ranges::sort(arrivals[node]);
    const auto count = static_cast<double>(arrivals[node].size());
    double turn = 0;
    for (const auto& [from, edge] : arrivals[node])
      ports[edge] = x[node] + sizes[node].width * (++turn / (count + 1) - 0.5);
  }
  return ports;
}

// Appends a point, and removes the one before if it lies on a vertical line with its neighbours.
void extend(std::vector<LXPoint>& path, LXPoint p) {
  constexpr double kSame = 1e-6;
  const auto below = [&](LXPoint q) { return std::abs(q.x - p.x) < kSame; };
  if (path.size() >= 2 && below(path.back()) && below(path[path.size() - 2])) path.pop_back();
  if (path.empty() || p.y > path.back().y + kSame) path.push_back(p);
}

}  // namespace

Placement place(const Ranked& graph, const Rows& rows, std::span<const LXSize> sizes, std::span<const Link> edges,
                LXSize separation) {
  if (rows.empty()) return {};
  const Columns x(graph, rows, sizes, separation.width);
  const std::vector<Band> bands = bandsOf(graph, rows.size(), sizes, separation.height);
  Placement placed;
  placed.canvas = {x.width, bands.front().top()};
  for (uint32_t node = 0; node < graph.nodes; ++node) {
    const Band& band = bands[graph.rank[node]];
    placed.origins.push_back({x[node] - sizes[node].width / 2, band.bottom + (band.height - sizes[node].height) / 2});
  }

  const std::vector<double> ports = portsOf(graph, x, sizes, edges);
  const double approach = separation.height / 5;  // room for the arrowhead
  for (size_t i = 0; i < edges.size(); ++i) {
    const auto [from, to] = edges[i];
    std::vector<LXPoint>& path = placed.paths.emplace_back();
    extend(path, {x[from], placed.origins[from].y + sizes[from].height});
    extend(path, {x[from], bands[graph.rank[from]].top()});
    uint32_t bend = graph.firstBend[i];
    for (uint32_t rank = graph.rank[from] - 1; rank > graph.rank[to]; --rank, ++bend) {
      extend(path, {x[bend], bands[rank].bottom - approach});
      extend(path, {x[bend], bands[rank].top()});
    }
    extend(path, {ports[i], bands[graph.rank[to]].bottom - approach});
    path.push_back({ports[i], placed.origins[to].y});
  }
  return placed;
}

}  // namespace plotwork
