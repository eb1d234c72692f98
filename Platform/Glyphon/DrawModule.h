// What this layer and the module that draws say to each other: plain data and functions, so that the module links with
// nothing of the library.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace glyphon {

using RGBA = std::array<double, 4>;  // from 0 to 1, not multiplied with alpha

// A piece of text in one style. Lengths are points, which are pixels at a scale of 1.
struct Run {
  std::string text, font;
  double size = 12;
  RGBA color{0, 0, 0, 1};
  std::optional<RGBA> background = {};
  int underlines = 0;  // up to 2
  double letterSpacing = 0;
  double lineHeight = 0;             // times that of the font; 0 is as the font has it
  double outlineWidth = 0;           // of letters that are outlined
  std::optional<RGBA> outline = {};  // around filled letters; without it they are hollow
  bool isHollow() const { return outlineWidth > 0 && !outline; }
};

enum class Alignment { Natural, Left, Center, Right };  // of the lines; naturally, each begins where it is read from

struct Passage {
  std::vector<Run> runs;
  Alignment alignment = Alignment::Natural;
};

// Of the text as a whole, its top left corner at the origin. Ink can reach out of the size.
struct Measure {
  double width = 0, height = 0;
  double inkLeft = 0, inkRight = 0, inkTop = 0, inkBottom = 0;
};

struct DrawModule {
  bool (*measure)(const Passage&, Measure&);  // false where fonts are missing, or can't be opened in that size
  // Over 32-bit pixels as cairo has them, which are BGRA8. (x, y) is where the top left corner comes, in pixels from
  // the top left.
  bool (*draw)(const Passage&, double x, double y, double scale, uint8_t* pixels, size_t width, size_t height,
               size_t rowBytes);
  void (*begin)();  // call this first: loads fontconfig's settings, which takes up to 1 MB of stack
};

inline constexpr const char* kDrawModule = "glyphon-draw.so";
inline constexpr const char* kModuleSymbol = "glyphon_module";

}  // namespace glyphon
