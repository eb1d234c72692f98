// Draws a graph on a page: coloured boxes, and black edges with hyperlinks between their ends.
#pragma once
#include "Glyphon/PageModule.h"
#include "graphviz/renderer.h"

class LXRenderer : public VLPWRenderer {
 public:
  bool setCanvas(uint32_t width, uint32_t height) override;  // begins a page
  void drawNode(const PWNode&) override;
  void drawEdge(const PWEdge&, std::span<const LXPoint> path) override;

  bool drawWithSplines = false;  // curves without arrow heads

 protected:
  explicit LXRenderer(const char* extension);

  std::vector<glyphon::Page> pages_;
};

struct LXControlPoints {
  LXPoint c1, c2;
};
// The control points of the curve from p1 to p2. At each end it follows the steeper of the two segments
// that meet there.
LXControlPoints LXCubicSplineGetControlPoints(LXPoint p0, LXPoint p1, LXPoint p2, LXPoint p3);
