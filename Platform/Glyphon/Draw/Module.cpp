// Measures and draws texts.
#include <algorithm>
#include <climits>
#include <cmath>

#include "Glyphon/Draw/Layout.h"
#include "Glyphon/PageModule.h"

namespace {

using namespace glyphon;

Layout layoutOf(const Passage& passage, std::vector<int>* ends = nullptr) {
  Layout layout = layoutOf(std::span(passage.runs), ends);
  constexpr PangoAlignment kAlignments[] = {PANGO_ALIGN_LEFT, PANGO_ALIGN_CENTER, PANGO_ALIGN_RIGHT};
  pango_layout_set_alignment(layout.get(), kAlignments[static_cast<int>(passage.alignment)]);
  return layout;
}

bool measure(const Passage& passage, Measure& m) {
  const Layout layout = layoutOf(passage);
  if (!hasItsFonts(layout.get())) return false;
  PangoRectangle ink, all;
  pango_layout_get_extents(layout.get(), &ink, &all);
  double outside = 0;
  for (const Run& run : passage.runs) outside = std::max(outside, run.outlineWidth / 2);
  m = {points(all.width), points(all.height)};
  if (ink.width <= 0 || ink.height <= 0) return true;
  m.inkLeft = points(ink.x) - outside, m.inkRight = points(ink.x + ink.width) + outside;
  m.inkTop = points(ink.y) - outside, m.inkBottom = points(ink.y + ink.height) + outside;
  return true;
}

void drawOutlines(cairo_t* cairo, PangoLayout* layout, const std::vector<Run>& runs, const std::vector<int>& ends) {
  cairo_set_line_join(cairo, CAIRO_LINE_JOIN_ROUND);
  const Places at(pango_layout_get_iter(layout));
  do {
    const PangoLayoutRun* glyphs = pango_layout_iter_get_run_readonly(at.get());
    if (!glyphs) continue;  // the end of a line
    const Run& run = runs[static_cast<size_t>(std::ranges::upper_bound(ends, glyphs->item->offset) - ends.begin())];
    if (run.outlineWidth <= 0) continue;
    PangoRectangle place;
    pango_layout_iter_get_run_extents(at.get(), nullptr, &place);
    cairo_move_to(cairo, points(place.x), points(pango_layout_iter_get_baseline(at.get())));
    pango_cairo_glyph_string_path(cairo, glyphs->item->analysis.font, glyphs->glyphs);
    const auto& [red, green, blue, alpha] = run.outline.value_or(run.color);
    cairo_set_source_rgba(cairo, red, green, blue, alpha);
    cairo_set_line_width(cairo, run.outlineWidth);
    cairo_stroke(cairo);
  } while (pango_layout_iter_next_run(at.get()));
}

// Glyphs are set on whole rows, up to half a pixel from where they belong. Where that would push some out of a bitmap
// that has just enough room for them, the text moves until they come to stand on the next row.
double withinRows(PangoLayout* layout, double y, double scale, double height) {
  constexpr double kUnseen = 0.02;
  PangoRectangle ink;
  pango_layout_get_extents(layout, &ink, nullptr);
  const Places lines(pango_layout_get_iter(layout));
  const double first = points(pango_layout_iter_get_baseline(lines.get())) * scale;
  while (pango_layout_iter_next_line(lines.get())) continue;
  const double last = points(pango_layout_iter_get_baseline(lines.get())) * scale;
  const auto above = [&](double top) { return first - points(ink.y) * scale - std::round(top + first); };
  const auto below = [&](double top) {
    return std::round(top + last) - last + points(ink.y + ink.height) * scale - height;
  };
  const auto fits = [&](double top) { return above(top) < kUnseen && below(top) < kUnseen; };
  if (fits(y)) return y;
  constexpr double kJustBeyond = 0.501;
  for (const double moved : {std::round(y + last) - kJustBeyond - last, std::round(y + first) + kJustBeyond - first})
    if (fits(moved)) return moved;
  return y;
}

bool draw(const Passage& passage, double x, double y, double scale, uint8_t* pixels, size_t width, size_t height,
          size_t rowBytes) {
  if (width > kLongestBitmapSide || height > kLongestBitmapSide || rowBytes > INT_MAX) return false;
  const Surface surface(cairo_image_surface_create_for_data(pixels, CAIRO_FORMAT_ARGB32, static_cast<int>(width),
                                                            static_cast<int>(height), static_cast<int>(rowBytes)));
  const Cairo cairo(cairo_create(surface.get()));
  // An outline lies between a letter and its ground, which are layouts of their own.
  Passage ground = passage, letters = passage;
  for (Run& run : ground.runs) run.color = {}, run.underlines = 0;
  for (Run& run : letters.runs) run.background = {};
  std::vector<int> ends;
  const Layout layout = layoutOf(letters, &ends);
  if (!hasItsFonts(layout.get())) return false;
  const bool hasGround = std::ranges::any_of(passage.runs, [](const Run& run) { return run.background.has_value(); });
  cairo_translate(cairo.get(), x, hasGround ? y : withinRows(layout.get(), y, scale, static_cast<double>(height)));
  cairo_scale(cairo.get(), scale, scale);
  if (hasGround) pango_cairo_show_layout(cairo.get(), layoutOf(ground).get());
  drawOutlines(cairo.get(), layout.get(), passage.runs, ends);
  pango_cairo_show_layout(cairo.get(), layout.get());
  cairo_surface_flush(surface.get());
  return cairo_status(cairo.get()) == CAIRO_STATUS_SUCCESS;
}

}  // namespace

extern "C" __attribute__((visibility("default"))) const glyphon::DrawModule glyphon_module = {&measure, &draw};
