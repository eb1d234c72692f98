// Boxes joined by arrows, and where they go on a canvas whose y grows upwards. Every arrow leads upwards and passes
// between the boxes, and no boxes overlap. One thread uses a graph at a time.
#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "Lattix/Geometry.h"

class PWNode {
 public:
  virtual ~PWNode() = default;
  virtual void updateSize() {}  // called before a layout, for nodes whose size is costly to come by
  LXRect frame() const { return {origin.x, origin.y, size.width, size.height}; }

  LXSize size;
  LXPoint origin;  // the bottom left corner; the layout sets it

 private:
  friend class PWGraph;
  uint32_t index_ = 0;
};

struct PWEdge {
  const PWNode *from, *to;
};

class PWRenderer {
 public:
  virtual ~PWRenderer() = default;
  virtual bool setCanvas(uint32_t width, uint32_t height) = 0;  // false: nothing is drawn
  virtual void drawNode(const PWNode&) = 0;
  // From the top of one box to the bottom of the other. The last but one point lies below that box.
  virtual void drawEdge(const PWEdge&, std::span<const LXPoint> path) = 0;

  LXSize separation;  // between neighbouring boxes, and between their rows
  bool drawEdgesFirst = false;
  bool needsLayout = true;  // without one, the canvas and the paths are empty
};

class PWGraph {
 public:
  PWNode& addNode(std::unique_ptr<PWNode>);
  // Of nodes that were added. The edges into a node come from left to right where that causes no crossings.
  void addEdge(const PWNode& from, const PWNode& to) { edges_.push_back({&from, &to}); }
  // False when the renderer has no canvas, or the edges form a cycle.
  bool render(PWRenderer&);

 private:
  void draw(PWRenderer&, const std::vector<std::vector<LXPoint>>& paths) const;

  std::vector<std::unique_ptr<PWNode>> nodes_;
  std::vector<PWEdge> edges_;
};
