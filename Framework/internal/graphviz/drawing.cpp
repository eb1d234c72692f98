/*
 * Turns a laid-out graph into pages of vector marks. setCanvas() adds a page and the other calls
 * draw on the last one, so it must come before them. A node becomes an outline with its label,
 * images, regions and badge; an edge becomes a curve or a polyline with links that lead from each
 * end to the other. Coordinates have y pointing up, as the outlines show.
 */
#include "graphviz/drawing.h"

#include <algorithm>
#include <cmath>

#include "Basework/Format.h"
#include "Glyphon/Page.h"
#include "graphviz/node.h"

namespace {

using glyphon::Segment, glyphon::Shape;
using Marks = std::vector<glyphon::Mark>;

glyphon::Color colorOf(const VLPWNode& node) {
  // Indexed by the value of the enum, so the order must match it. An entry is split into bytes and
  // scaled to 0 to 1: 0xFFCCCC gives 1, 0.8, 0.8.
  static constexpr uint32_t kColors[] = {0xCCCCCC, 0x999999, 0xD3D3D3, 0xFFCCCC, 0xFFDDDD, 0xCCFFCC,
                                         0xDDFFDD, 0xFFFFAA, 0xFFFFDD, 0xCCCCFF, 0xDDDDFF, 0xFFAAFF,
                                         0xFFDDFF, 0xCCFFFF, 0xDDFFFF, 0xFF88CC};
  const uint32_t rgb = kColors[static_cast<size_t>(node.color)];
  return {(rgb >> 16) / 255.0, (rgb >> 8 & 255) / 255.0, (rgb & 255) / 255.0};
}

// The outline of a node's box. Empty if the box is too small for the corners of its shape.
glyphon::Path outlineOf(const VLPWNode& node) {
  const LXRect f = node.contentFrame();
  const auto [w, h] = node.contentCornerSize();
  const double left = f.x, right = f.x + f.width, bottom = f.y, top = f.y + f.height, middle = f.y + f.height / 2;
  if (node.shape == VLPWShape::Rectangle) return GYPathWithRect(f);
  if (node.shape == VLPWShape::Rounded) return GYPathWithRoundedRect(f, {w, h});
  // With wider corners the left ones would pass the right ones and the outline would cross itself:
  // in a box 30 wide, corners of 16 would lie at 16 and 14.
  if (w > f.width / 2) return {};
  if (node.shape == VLPWShape::Hexagon) {
    const LXPoint corners[] = {{left, middle},  {left + w, top},     {right - w, top},
                               {right, middle}, {right - w, bottom}, {left + w, bottom}};
    return GYPathWithPolygon(corners);
  }
  // Checked only here, as a hexagon has no vertical sides to shorten.
  if (h > f.height / 2) return {};
  const LXPoint corners[] = {{left, top - h},     {left + w, top},     {right - w, top},   {right, top - h},
                             {right, bottom + h}, {right - w, bottom}, {left + w, bottom}, {left, bottom + h}};
  return GYPathWithPolygon(corners);
}

glyphon::Pattern checkerboard(const LXRect& rect) {
  const auto square = [](const LXRect& r, double gray) {
    return Shape{.path = GYPathWithRect(r), .fill = glyphon::Color{gray, gray, gray}, .stroked = false};
  };
  // A white cell of 16 by 16 with gray squares at the lower right and upper left, which touch at
  // the centre.
  return {rect, {16, 16}, {square({0, 0, 16, 16}, 1), square({8, 0, 8, 8}, 0.8), square({0, 8, 8, 8}, 0.8)}};
}

void drawImages(Marks& marks, const VLPWNode& node) {
  const LXRect frame = node.imagesFrame();
  double x = frame.x;
  for (const auto& [image, pixels] : node.images()) {
    const double width = pixels.width * kVLPWNodeContentScale, height = pixels.height * kVLPWNodeContentScale;
    const LXRect box{x, frame.y + (frame.height - height) / 2, width, height};
    // Goes below the picture, so that transparent parts show the pattern. If no picture can be
    // made, the pattern stays alone and keeps its place in the row.
    marks.push_back(checkerboard(box));
    if (auto picture =
            GYPictureWithImage(image, box, static_cast<size_t>(pixels.width), static_cast<size_t>(pixels.height)))
      marks.push_back(std::move(*picture));
    x += width + kVLPWNodeContentMargin;
  }
}

void drawRois(Marks& marks, const VLPWNode& node) {
  if (node.rois().empty()) return;
  const LXRect frame = node.roisFrame(), bounds = node.sketchBounds();
  const auto outline = [&](const LXRect& r) {
    // Moves the corner of the sketch's bounds to that of the frame, without scaling: with a frame
    // at x = 100 and bounds at -20, a region at 0 is drawn at 120.
    return GYPathWithRect(LXRectOffset(r, frame.x - bounds.x, frame.y - bounds.y));
  };
  // The extent is dashed, to tell it from the solid regions. It is left out if null, and also if
  // the node has no regions.
  if (!LXRectIsNull(node.extent())) marks.push_back(Shape{.path = outline(node.extent()), .dash = {4, 2}});
  for (const LXRect& roi : node.rois()) marks.push_back(Shape{outline(roi)});
}

void drawBadge(Marks& marks, const VLPWNode& node) {
  const LXRect badge = node.badgeFrame();
  const double radius = std::min(badge.width, badge.height) / 2;
  marks.push_back(Shape{GYPathWithRoundedRect(badge, {radius, radius}), colorOf(node)});
  marks.push_back(glyphon::Text{node.titleText(), node.titleFrame()});
}

// The unit vector between two points; 0 if they are equal.
LXPoint direction(LXPoint from, LXPoint to) {
  const double length = std::hypot(to.x - from.x, to.y - from.y);
  return length > 0 ? LXPoint{(to.x - from.x) / length, (to.y - from.y) / length} : LXPoint{};
}
LXPoint moved(LXPoint p, double distance, LXPoint way) { return {p.x + distance * way.x, p.y + distance * way.y}; }

// Where the line from the box's centre to the point crosses the border.
LXPoint borderTowards(const LXRect& box, LXPoint p) {
  const LXPoint center{LXRectGetMidX(box), LXRectGetMidY(box)}, d{p.x - center.x, p.y - center.y};
  // `t` is the part of the way to the point at which the nearer side is hit. For a box of 100 by
  // 40 around 0 and the point (200, 40) it is min(0.25, 0.5), which gives (50, 10) on the right
  // side. Starting at 1 returns a point inside the box unchanged.
  double t = 1;
  if (d.x != 0) t = std::min(t, box.width / 2 / std::abs(d.x));
  if (d.y != 0) t = std::min(t, box.height / 2 / std::abs(d.y));
  return moved(center, t, d);
}

void hyperlink(Marks& marks, const PWNode* from, LXPoint start, const PWNode* to, LXPoint end) {
  // The order of the two addresses is part of the name, so the links of an edge's two directions
  // lead to different destinations.
  const std::string name = bwFormat("%p to %p", static_cast<const void*>(from), static_cast<const void*>(to));
  marks.push_back(glyphon::Destination{name, end});
  marks.push_back(glyphon::Link{name, {start.x - 10, start.y - 10, 20, 20}});
}

void drawPolyline(Marks& marks, std::span<const LXPoint> points) {
  constexpr double kHeadLength = 8, kHeadHalfWidth = 2;
  // Needs at least two points.
  const LXPoint tip = points.back(), way = direction(points[points.size() - 2], tip), side{-way.y, way.x};
  const LXPoint base = moved(tip, -kHeadLength, way);
  glyphon::Path line;
  for (const LXPoint p : points) line.push_back({line.empty() ? Segment::Move : Segment::Line, p});
  // The line ends at the base of the arrowhead, so it doesn't show beside the tip. For an edge
  // from (0, 0) to (0, 100) it stops at (0, 92), and the head is 4 wide there.
  line.back().to = base;
  marks.push_back(Shape{std::move(line)});
  // If the last two points are equal there is no direction to point the head in.
  if (way == LXPoint{}) return;
  const LXPoint head[] = {tip, moved(base, kHeadHalfWidth, side), moved(base, -kHeadHalfWidth, side)};
  marks.push_back(Shape{.path = GYPathWithPolygon(head), .fill = glyphon::Color{}, .stroked = false});
}

void drawCubicSpline(Marks& marks, std::vector<LXPoint> p) {
  // A point beyond each end makes the curve leave and arrive upright.
  const size_t n = p.size();
  p.push_back({p[n - 1].x, p[n - 1].y + (p[n - 2].y > p[n - 1].y ? -1 : 1)});
  // Shifts the given points up by one index. The curve therefore starts at p[1], and the loop
  // reads up to p[n + 1], the point added at the end.
  p.insert(p.begin(), {p[0].x, p[0].y + (p[0].y > p[1].y ? 1 : -1)});
  glyphon::Path curve{{Segment::Move, p[1]}};
  for (size_t i = 1; i < n; ++i) {
    const auto [c1, c2] = LXCubicSplineGetControlPoints(p[i - 1], p[i], p[i + 1], p[i + 2]);
    curve.push_back({Segment::Curve, p[i + 1], c1, c2});
  }
  marks.push_back(Shape{std::move(curve)});
}

}  // namespace

LXControlPoints LXCubicSplineGetControlPoints(LXPoint p0, LXPoint p1, LXPoint p2, LXPoint p3) {
  // Of two unit vectors, the one with the smaller x is steeper. A zero vector from equal points
  // wins too, which leaves the control point on its end point.
  const auto steeper = [](LXPoint a, LXPoint b) { return std::abs(a.x) < std::abs(b.x) ? a : b; };
  const LXPoint own = direction(p1, p2);
  // A third of the distance, but no more than the height difference, so that flat pieces don't
  // bulge. From (0, 0) to (30, 40) it is 50 / 3, to (30, 4) it is 4, and 0 for a level piece.
  const double handle = std::fmin(std::abs(p2.y - p1.y), std::hypot(p2.x - p1.x, p2.y - p1.y) / 3);
  return {moved(p1, handle, steeper(direction(p0, p1), own)), moved(p2, -handle, steeper(own, direction(p2, p3)))};
}

LXRenderer::LXRenderer(const char* extension) : VLPWRenderer(extension) {
  separation = {30, 60};
  // drawEdge() cuts only the far end of a line at the border. Drawn later, the filled box covers
  // whatever part of the near end lies within it.
  drawEdgesFirst = true;
}

bool LXRenderer::setCanvas(uint32_t width, uint32_t height) {
  constexpr double kMargin = 20;
  // Each call starts another page, so earlier graphs are kept. The margin lies outside the canvas:
  // one of 200 by 100 gives a page from (-20, -20) with a size of 240 by 140.
  pages_.push_back({{-kMargin, -kMargin, width + 2 * kMargin, height + 2 * kMargin}});
  return true;
}

void LXRenderer::drawNode(const PWNode& box) {
  // The cast is unchecked, so the graph's nodes must all be of this class.
  const auto& node = static_cast<const VLPWNode&>(box);
  Marks& marks = pages_.back().marks;
  marks.push_back(Shape{outlineOf(node), colorOf(node)});
  marks.push_back(glyphon::Text{node.labelText(), node.labelFrame()});
  drawImages(marks, node);
  drawRois(marks, node);
  if (!node.title.empty()) drawBadge(marks, node);
}

void LXRenderer::drawEdge(const PWEdge& edge, std::span<const LXPoint> path) {
  Marks& marks = pages_.back().marks;
  std::vector<LXPoint> points(path.begin(), path.end());
  // Taken before the end is cut, since with two points points[1] is that end. The path must have
  // at least two.
  const LXPoint start = borderTowards(edge.from->frame(), points[1]);
  points.back() = borderTowards(edge.to->frame(), points[points.size() - 2]);
  hyperlink(marks, edge.from, start, edge.to, points.back());
  hyperlink(marks, edge.to, points.back(), edge.from, start);
  drawWithSplines ? drawCubicSpline(marks, std::move(points)) : drawPolyline(marks, points);
}
