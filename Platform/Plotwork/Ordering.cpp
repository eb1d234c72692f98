#include <algorithm>

#include "Plotwork/Layout.h"

namespace plotwork {

namespace {

// The order in which a depth-first search from the top finds the places, first inputs first.
Rows rowsAsMet(const Ranked& graph) {
  Rows rows(graph.rank.empty() ? 0 : std::ranges::max(graph.rank) + 1);
  std::vector<bool> met(graph.rank.size());
  std::vector<uint32_t> stack;
  for (auto node = static_cast<uint32_t>(graph.nodes); node-- > 0;)
    if (graph.rank[node] == 0) stack.push_back(node);
  while (!stack.empty()) {
    const uint32_t place = stack.back();
    stack.pop_back();
    if (met[place]) continue;
    met[place] = true;
    rows[graph.rank[place]].push_back(place);
    stack.insert(stack.end(), graph.below[place].rbegin(), graph.below[place].rend());
  }
  return rows;
}

// Whether places with the same mean keep their order. Swapping them sometimes avoids crossings.
enum class Ties { Stay = 1, Swap = -1 };

class Order {
 public:
  explicit Order(const Ranked& graph) : rows(rowsAsMet(graph)), graph_(graph), column_(graph.rank.size()) {
    for (const auto& row : rows) number(row);
  }

  void sweepDown() {
    for (auto& row : rows) sortByMean(row, graph_.above, Ties::Stay);
  }
  void sweepUp(Ties ties) {
    for (size_t rank = rows.size(); rank-- > 0;) sortByMean(rows[rank], graph_.below, ties);
  }

  // Going along a row, a link crosses those earlier links that end further to the right. A Fenwick tree counts them.
  uint64_t crossings() const {
    uint64_t total = 0;
    std::vector<uint32_t> sums;
    for (size_t rank = 0; rank + 1 < rows.size(); ++rank) {
      const size_t width = rows[rank + 1].size();
      sums.assign(width + 1, 0);
      for (const uint32_t place : rows[rank]) {
        for (const uint32_t end : graph_.below[place])
          for (size_t i = width - column_[end] - 1; i > 0; i &= i - 1) total += sums[i];
        for (const uint32_t end : graph_.below[place])
          for (size_t i = width - column_[end]; i <= width; i += i & -i) ++sums[i];
      }
    }
    return total;
  }

  Rows rows;

 private:
  void number(const std::vector<uint32_t>& row) {
    for (uint32_t i = 0; i < row.size(); ++i) column_[row[i]] = i;
  }

  // Sorts a row by the mean column of each place's neighbours on one side. Places without neighbours there don't move.
  void sortByMean(std::vector<uint32_t>& row, const Neighbors& side, Ties ties) {
    struct Wish {
      double mean;
      int64_t turn;
      uint32_t place;
      auto operator<=>(const Wish&) const = default;
    };
    std::vector<Wish> wishes;
    for (const uint32_t place : row) {
      if (side[place].empty()) continue;
      double sum = 0;
      for (const uint32_t neighbor : side[place]) sum += column_[neighbor];
      wishes.push_back(
          {sum / static_cast<double>(side[place].size()), column_[place] * static_cast<int64_t>(ties), place});
    }
    if (std::is_sorted(wishes.begin(), wishes.end())) return;
    std::sort(wishes.begin(), wishes.end());
    auto next = wishes.begin();
    for (uint32_t& place : row)
      if (!side[place].empty()) place = next++->place;
    number(row);
  }

  const Ranked& graph_;
  std::vector<uint32_t> column_;
};

}  // namespace

Rows orderRanks(const Ranked& graph) {
  constexpr int kSweeps = 6;
  Order order(graph);
  Rows best = order.rows;
  uint64_t fewest = order.crossings();
  for (int sweep = 0; sweep < kSweeps && fewest > 0; ++sweep) {
    sweep % 2 ? order.sweepDown() : order.sweepUp(sweep == 2 ? Ties::Swap : Ties::Stay);
    if (const uint64_t crossings = order.crossings(); crossings < fewest) {
      fewest = crossings;
      best = order.rows;
    }
  }
  return best;
}

}  // namespace plotwork
