// Pages of shapes, texts and pictures as plain data, and the functions of the drawing module for them. Lengths are in
// points, and y grows upwards.
#pragma once
#include <array>
#include <optional>
#include <variant>
#include <vector>

#include "Glyphon/DrawModule.h"
#include "Lattix/Geometry.h"

namespace glyphon {

using Color = std::array<double, 3>;  // sRGB

struct Segment {
  enum Kind { Move, Line, Curve, Close } kind;
  LXPoint to = {}, control1 = {}, control2 = {};
};
using Path = std::vector<Segment>;

// Filled if it has a fill colour, then stroked in black, one point wide.
struct Shape {
  Path path;
  std::optional<Color> fill = {};
  bool stroked = true;
  std::vector<double> dash = {};  // lengths of dashes and gaps in turn; empty for a solid line
};

// Fills the rectangle with copies of a cell, starting at the rectangle's origin.
struct Pattern {
  LXRect rect;
  LXSize step;
  std::vector<Shape> cell;
};

struct Paragraph {
  Run run;
  bool centered = false;  // centres the lines relative to each other
  double lineHeight = 1;  // a factor on the font's own line height
};
struct Text {
  Paragraph paragraph;
  LXRect frame;  // the text starts at its top left corner, and is neither wrapped nor clipped
};

struct Picture {
  LXRect rect;
  size_t width = 0, height = 0;
  std::vector<uint8_t> pixels;  // premultiplied BGRA8 in sRGB, top row first
};

// In a PDF document, a link leads to the first destination of its name on the same page. Bitmaps ignore both.
struct Destination {
  std::string name;
  LXPoint point;
};
struct Link {
  std::string destination;
  LXRect rect;
};

using Mark = std::variant<Shape, Pattern, Text, Picture, Destination, Link>;

struct Page {
  LXRect mediaBox;
  std::vector<Mark> marks = {};  // in drawing order, so later ones lie on top
};

struct Document {
  std::string title, creator;
  std::vector<Page> pages;
};

struct PageModule {
  LXSize (*measure)(const Paragraph&);
  // Draws over BGRA8 pixels, with no padding between the rows.
  bool (*draw)(const Page&, double scale, uint8_t* pixels, size_t width, size_t height);
  bool (*writePDF)(const Document&, std::string& bytes);
};

inline constexpr const char* kPageModuleSymbol = "glyphon_page_module";
inline constexpr size_t kLongestBitmapSide = 32767;

}  // namespace glyphon
