/*
 * Checks the layout of graphs by their geometry rather than by fixed coordinates. A graph renders
 * into Drawing, which records the canvas, boxes and edge paths, and the helpers then look for
 * overlaps and crossings in the record. Random graphs come from numbered seeds, so a failure can
 * be repeated with the seed that it prints.
 */
#include <gtest/gtest.h>

#include "Plotwork/Graph.h"
#include "support/dice.h"

namespace {

// Boxes and paths are appended and never cleared, so a Drawing describes one graph only if it is
// used for one rendering that draws.
struct Drawing : PWRenderer {
  Drawing() { separation = {30, 60}; }
  bool setCanvas(uint32_t width, uint32_t height) override {
    canvas = {0, 0, static_cast<double>(width), static_cast<double>(height)};
    return true;
  }
  void drawNode(const PWNode& node) override { boxes.push_back(node.frame()); }
  void drawEdge(const PWEdge& edge, std::span<const LXPoint> path) override {
    edges.push_back(edge);
    paths.emplace_back(path.begin(), path.end());
  }

  LXRect canvas;
  std::vector<LXRect> boxes;
  // Runs parallel to paths: edges[i] names the nodes that paths[i] should connect.
  std::vector<PWEdge> edges;
  std::vector<std::vector<LXPoint>> paths;
};

// Adds access by number: the base takes ownership of each node, and the list keeps plain pointers
// in the order of adding, so they must not be used after the graph is gone.
struct Graph : PWGraph {
  void add(double width, double height) {
    auto node = std::make_unique<PWNode>();
    node->size = {width, height};
    nodes.push_back(&addNode(std::move(node)));
  }
  void join(int from, int to) { addEdge(*nodes[static_cast<size_t>(from)], *nodes[static_cast<size_t>(to)]); }
  std::vector<const PWNode*> nodes;
};

// Fills the graph with a random tree and `moreEdges` further edges. Returns the number of edges.
int fill(Graph& graph, Dice& dice, int moreEdges) {
  // At least two nodes, or the range from 1 to count - 1 below would be empty.
  const int count = dice.between(2, 30);
  for (int i = 0; i < count; ++i) graph.add(dice.between(10, 400), dice.between(10, 200));
  // Each node is joined to one with a smaller number. That connects all of them and rules out
  // cycles, which rendering refuses. The further edges keep to the same direction and may repeat
  // an edge.
  for (int i = 1; i < count; ++i) graph.join(i, dice.between(0, i - 1));
  for (int i = 0; i < moreEdges; ++i) {
    const int from = dice.between(1, count - 1);
    graph.join(from, dice.between(0, from - 1));
  }
  return count - 1 + moreEdges;
}

// Two segments cross if the ends of each lie on opposite sides of the other's line. For
// (0,0)-(2,2) and (0,2)-(2,0) the sides are 4 and -4, whose product -16 is below the limit.
// Segments that merely touch or share an end give about 0 and don't count, so edges may meet at a
// node.
bool cross(LXPoint a, LXPoint b, LXPoint c, LXPoint d) {
  const auto apart = [](LXPoint p, LXPoint q, LXPoint r, LXPoint s) {
    const auto side = [&](LXPoint t) { return (q.x - p.x) * (t.y - p.y) - (q.y - p.y) * (t.x - p.x); };
    return side(r) * side(s) < -1e-6;
  };
  return apart(a, b, c, d) && apart(c, d, a, b);
}

// The box shrinks by 0.01 first, since edges end on its border. A segment through a rectangle has
// an end inside or crosses a diagonal, so two diagonals replace four sides.
bool meets(LXPoint a, LXPoint b, const LXRect& box) {
  const LXRect r = LXRectInset(box, 0.01, 0.01);
  const double right = r.x + r.width, top = r.y + r.height;
  return LXRectContainsPoint(r, a) || LXRectContainsPoint(r, b) || cross(a, b, {r.x, r.y}, {right, top}) ||
         cross(a, b, {right, r.y}, {r.x, top});
}

// Compares each pair of paths once, segment by segment, and never a path with itself.
int crossings(const Drawing& drawing) {
  int count = 0;
  for (size_t i = 0; i < drawing.paths.size(); ++i)
    for (size_t j = 0; j < i; ++j) {
      const auto &p = drawing.paths[i], &q = drawing.paths[j];
      for (size_t a = 1; a < p.size(); ++a)
        for (size_t b = 1; b < q.size(); ++b) count += cross(p[a - 1], p[a], q[b - 1], q[b]);
    }
  return count;
}

TEST(Layout, KeepsBoxesApartAndLeadsEdgesUpwardsBetweenThem) {
  for (const uint32_t seed : seeds(100)) {
    SCOPED_TRACE(seed);
    Dice dice(seed);
    Graph graph;
    const int edges = fill(graph, dice, dice.between(0, 30));
    graph.add(50, 50);  // joined to nothing
    Drawing drawing;
    ASSERT_TRUE(graph.render(drawing));
    ASSERT_EQ(std::ssize(drawing.paths), edges);
    for (size_t i = 0; i < drawing.boxes.size(); ++i) {
      ASSERT_TRUE(LXRectContainsRect(LXRectInset(drawing.canvas, -1e-6, -1e-6), drawing.boxes[i]));
      for (size_t j = 0; j < i; ++j) ASSERT_FALSE(LXRectIntersectsRect(drawing.boxes[i], drawing.boxes[j]));
    }
    for (size_t i = 0; i < drawing.paths.size(); ++i) {
      const auto& path = drawing.paths[i];
      // The negative inset widens the box by 0.01, so that an end on the border passes despite
      // rounding.
      ASSERT_TRUE(LXRectContainsPoint(LXRectInset(drawing.edges[i].from->frame(), -0.01, -0.01), path.front()));
      ASSERT_TRUE(LXRectContainsPoint(LXRectInset(drawing.edges[i].to->frame(), -0.01, -0.01), path.back()));
      for (size_t k = 1; k < path.size(); ++k) {
        // Strictly greater: no piece of an edge may be level or turn back.
        ASSERT_GT(path[k].y, path[k - 1].y);
        for (const LXRect& box : drawing.boxes) ASSERT_FALSE(meets(path[k - 1], path[k], box));
      }
    }
  }
}

TEST(Layout, DrawsTreesWithoutCrossings) {
  for (const uint32_t seed : seeds(100)) {
    Dice dice(seed);
    Graph graph;
    // Without further edges the graph is a tree, which can always be drawn without crossings.
    fill(graph, dice, 0);
    Drawing drawing;
    graph.render(drawing);
    ASSERT_EQ(crossings(drawing), 0) << seed;
  }
}

TEST(Layout, UntanglesAnInputThatTheOuterBranchesShare) {
  Graph graph;
  for (int i = 0; i < 7; ++i) graph.add(50, 20);
  // Nodes 1, 2 and 3 lead to 0, and 4 leads to both 1 and 3. In the order 1, 2, 3 the edge from 5
  // to 2 would have to cross an edge of 4, so the layout must move 2 to the outside.
  for (const auto& [from, to] : {std::pair{1, 0}, {2, 0}, {3, 0}, {4, 1}, {5, 2}, {4, 3}, {6, 3}}) graph.join(from, to);
  Drawing drawing;
  graph.render(drawing);
  EXPECT_EQ(crossings(drawing), 0);
}

TEST(Layout, TakesLongChains) {
  // The second case also joins node 0 to every fourth node, which makes edges that pass up to
  // hundreds of boxes.
  for (const auto& [steps, shared] : {std::pair{10000, false}, {1000, true}}) {
    Graph graph;
    for (int i = 0; i < steps; ++i) graph.add(100, 40);
    for (int i = 1; i < steps; ++i) {
      graph.join(i - 1, i);
      if (shared && i % 4 == 0) graph.join(0, i);
    }
    Drawing drawing;
    ASSERT_TRUE(graph.render(drawing));
    // Boxes of height 40 with gaps of 60 between them: 40 * steps + 60 * (steps - 1), which is
    // 999,940 for 10,000 steps.
    EXPECT_EQ(drawing.canvas.height, steps * 100 - 60);
    EXPECT_LE(drawing.canvas.width, shared ? 6000 : 101);
  }
}

TEST(Layout, TakesAnEmptyGraphAndRefusesACycle) {
  Graph graph;
  Drawing drawing;
  EXPECT_TRUE(graph.render(drawing));
  for (int i = 0; i < 2; ++i) graph.add(10, 10);
  graph.join(0, 1);
  graph.join(1, 0);
  EXPECT_FALSE(graph.render(drawing));
  // The cycle is refused before any node is drawn. The empty graph rendered earlier left no boxes
  // either, so sharing the Drawing does no harm.
  EXPECT_TRUE(drawing.boxes.empty());
}

}  // namespace
