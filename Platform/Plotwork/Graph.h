// Draws a graph as boxes joined by arrows, on a canvas whose y grows upwards. All arrows lead upwards and pass between
// the boxes, and no boxes overlap. Not thread-safe.
#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "Lattix/Geometry.h"

class PWNode {
 public:
  virtual ~PWNode() = default;
  virtual void updateSize() {}  // called before a layout, for nodes whose size is expensive to compute
  LXRect frame() const { return {origin.x, origin.y, size.width, size.height}; }

  LXSize size;
  LXPoint origin;  // the bottom left corner, which the layout sets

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
  virtual bool setCanvas(uint32_t width, uint32_t height) = 0;  // return false to draw nothing
  virtual void drawNode(const PWNode&) = 0;
  // The path leads from the top of one box to the bottom of the other. Its last part is vertical, for the arrowhead.
  virtual void drawEdge(const PWEdge&, std::span<const LXPoint> path) = 0;

  LXSize separation;  // gaps between neighbouring boxes, and between rows
  bool drawEdgesFirst = false;
  bool needsLayout = true;  // if false, render() passes an empty canvas and empty paths
};

class PWGraph {
 public:
  PWNode& addNode(std::unique_ptr<PWNode>);
  // Both nodes must have been added. Edges arrive at a node from left to right in the order of these calls, unless that
  // would cause crossings.
  void addEdge(const PWNode& from, const PWNode& to) { edges_.push_back({&from, &to}); }
  // Returns false if the renderer refuses the canvas, or the edges form a cycle.
  bool render(PWRenderer&);

 private:
  void draw(PWRenderer&, const std::vector<std::vector<LXPoint>>& paths) const;

  std::vector<std::unique_ptr<PWNode>> nodes_;
  std::vector<PWEdge> edges_;
};
