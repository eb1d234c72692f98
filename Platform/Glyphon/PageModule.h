// Pages of shapes, texts and pictures as plain data, and what the module that draws does with them. Lengths are points,
// and y grows upwards.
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

// Filled, then outlined in black, one point wide.
struct Shape {
  Path path;
  std::optional<Color> fill = {};
  bool stroked = true;
  std::vector<double> dash = {};  // lengths on and off
};

// Copies of a cell fill the rectangle, from its origin on.
struct Pattern {
  LXRect rect;
  LXSize step;
  std::vector<Shape> cell;
};

struct Paragraph {
  Run run;
  bool centered = false;  // the lines among one another
  double lineHeight = 1;  // times that of the font
};
struct Text {
  Paragraph paragraph;
  LXRect frame;  // it begins at the top left corner
};

struct Picture {
  LXRect rect;
  size_t width = 0, height = 0;
  std::vector<uint8_t> pixels;  // BGRA8 in sRGB, premultiplied, top row first
};

// In a document, a link leads to the first destination of its name on the same page. Bitmaps show neither.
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
  std::vector<Mark> marks = {};  // later ones lie on top
};

struct Document {
  std::string title, creator;
  std::vector<Page> pages;
};

struct PageModule {
  LXSize (*measure)(const Paragraph&);
  // Over BGRA8 pixels without gaps between the rows.
  bool (*draw)(const Page&, double scale, uint8_t* pixels, size_t width, size_t height);
  bool (*writePDF)(const Document&, std::string& bytes);
};

inline constexpr const char* kPageModuleSymbol = "glyphon_page_module";
inline constexpr size_t kLongestBitmapSide = 32767;

}  // namespace glyphon
