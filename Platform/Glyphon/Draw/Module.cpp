// Measures and draws text.
#include <cairo-ft.h>
#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <climits>
#include <cmath>

#include "Glyphon/Draw/Layout.h"
#include "Glyphon/PageModule.h"

namespace {

using namespace glyphon;

Layout layoutOf(const Passage& passage, std::vector<int>* ends = nullptr) {
  Layout layout = layoutOf(std::span(passage.runs), ends);
  constexpr PangoAlignment kAlignments[] = {PANGO_ALIGN_LEFT, PANGO_ALIGN_LEFT, PANGO_ALIGN_CENTER, PANGO_ALIGN_RIGHT};
  pango_layout_set_alignment(layout.get(), kAlignments[static_cast<int>(passage.alignment)]);
  // Pango then swaps left and right for right-to-left text, which is only wanted for natural alignment. The letters are
  // in the right order either way.
  pango_layout_set_auto_dir(layout.get(), passage.alignment == Alignment::Natural);
  return layout;
}

// How far outlines reach beyond the letters.
double outsideOf(const Passage& passage) {
  double outside = 0;
  for (const Run& run : passage.runs) outside = std::max(outside, run.outlineWidth / 2);
  return outside;
}

// FreeType's limit for the size of letters, in pixels. After a larger one was asked for, cairo can't draw that font in
// any size, on any thread.
bool canBeDrawn(const Passage& passage, double scale) {
  constexpr double kLargest = 65535;
  return std::ranges::all_of(passage.runs, [=](const Run& run) { return run.size * std::max(scale, 1.0) <= kLargest; });
}

bool measure(const Passage& passage, Measure& m) {
  if (!canBeDrawn(passage, 1)) return false;
  const Layout layout = layoutOf(passage);
  if (!hasItsFonts(layout.get())) return false;
  PangoRectangle ink, all;
  pango_layout_get_extents(layout.get(), &ink, &all);
  m = {points(all.width), points(all.height)};
  if (ink.width <= 0 || ink.height <= 0) return true;
  const double outside = outsideOf(passage);
  m.inkLeft = points(ink.x) - outside, m.inkRight = points(ink.x + ink.width) + outside;
  m.inkTop = points(ink.y) - outside, m.inkBottom = points(ink.y + ink.height) + outside;
  return true;
}

// Calls `f` for each sequence of glyphs in one font, with the run that it belongs to. The current point is then its
// origin on the baseline, which is rounded to a whole row of pixels if `onRows`.
template <class F>
void forEachStretch(cairo_t* cairo, PangoLayout* layout, const std::vector<Run>& runs, const std::vector<int>& ends,
                    bool onRows, F f) {
  const Places at(pango_layout_get_iter(layout));
  do {
    const PangoLayoutRun* glyphs = pango_layout_iter_get_run(at.get());
    if (!glyphs) continue;  // `glyphs` is null at the end of a line
    PangoRectangle place;
    pango_layout_iter_get_run_extents(at.get(), nullptr, &place);
    double x = points(place.x), y = points(pango_layout_iter_get_baseline(at.get()));
    cairo_user_to_device(cairo, &x, &y);
    if (onRows) y = std::round(y);
    cairo_device_to_user(cairo, &x, &y);
    cairo_move_to(cairo, x, y);
    f(*glyphs, runs[static_cast<size_t>(std::ranges::upper_bound(ends, glyphs->item->offset) - ends.begin())]);
  } while (pango_layout_iter_next_run(at.get()));
}

void setColor(cairo_t* cairo, const RGBA& color) {
  cairo_set_source_rgba(cairo, color[0], color[1], color[2], color[3]);
}

void strokeOutline(cairo_t* cairo, const PangoLayoutRun& glyphs, const Run& run) {
  if (run.outlineWidth <= 0) return cairo_new_path(cairo);
  pango_cairo_glyph_string_path(cairo, glyphs.item->analysis.font, glyphs.glyphs);
  setColor(cairo, run.outline.value_or(run.color));
  cairo_set_line_width(cairo, run.outlineWidth);
  cairo_stroke(cairo);
}

std::span<PangoGlyphInfo> all(const PangoLayoutRun& glyphs) {
  return {glyphs.glyphs->glyphs, static_cast<size_t>(glyphs.glyphs->num_glyphs)};
}

// Whether the glyphs have outlines. Those of colour fonts and bitmap fonts have none, nor have the boxes that stand for
// missing letters.
bool haveShapes(const PangoLayoutRun& glyphs) {
  if (std::ranges::any_of(all(glyphs), [](const PangoGlyphInfo& g) { return g.glyph & PANGO_GLYPH_UNKNOWN_FLAG; }))
    return false;
  cairo_scaled_font_t* font = pango_cairo_font_get_scaled_font(PANGO_CAIRO_FONT(glyphs.item->analysis.font));
  const FT_Face face = cairo_ft_scaled_font_lock_face(font);
  if (!face) return false;
  const bool have = FT_IS_SCALABLE(face) && !FT_HAS_COLOR(face);
  cairo_ft_scaled_font_unlock_face(font);
  return have;
}

// Fills the outlines of the glyphs. Cairo's own glyphs are moved to whole columns of pixels, where small letters are
// spaced unevenly and don't fit their stroked outlines. The filled glyphs are removed from the layout, so only the
// others and the underlines remain to be drawn.
void fillShapes(cairo_t* cairo, const PangoLayoutRun& glyphs, const Run& run) {
  if (!haveShapes(glyphs)) return cairo_new_path(cairo);
  pango_cairo_glyph_string_path(cairo, glyphs.item->analysis.font, glyphs.glyphs);
  setColor(cairo, run.isHollow() ? RGBA{} : run.color);
  cairo_fill(cairo);
  for (PangoGlyphInfo& g : all(glyphs)) g.glyph = PANGO_GLYPH_EMPTY;
}

// Text is sharpest with its baselines on whole rows of pixels, which moves lines by up to half a pixel. Returns false
// if that would push ink out of a bitmap that has just enough room.
bool fitOnRows(PangoLayout* layout, double outside, double y, double scale, double height) {
  constexpr double kUnseen = 0.02;
  PangoRectangle ink;
  pango_layout_get_extents(layout, &ink, nullptr);
  const double highest = y + (points(ink.y) - outside) * scale;
  const double lowest = y + (points(ink.y + ink.height) + outside) * scale;
  const auto movement = [&](PangoLayoutIter* line) {
    const double baseline = y + points(pango_layout_iter_get_baseline(line)) * scale;
    return std::round(baseline) - baseline;
  };
  const Places lines(pango_layout_get_iter(layout));
  const double first = movement(lines.get());
  while (pango_layout_iter_next_line(lines.get())) continue;
  return highest + first > -kUnseen && lowest + movement(lines.get()) < height + kUnseen;
}

bool draw(const Passage& passage, double x, double y, double scale, uint8_t* pixels, size_t width, size_t height,
          size_t rowBytes) {
  if (width > kLongestBitmapSide || height > kLongestBitmapSide || rowBytes > INT_MAX) return false;
  if (!canBeDrawn(passage, scale)) return false;
  const Surface surface(cairo_image_surface_create_for_data(pixels, CAIRO_FORMAT_ARGB32, static_cast<int>(width),
                                                            static_cast<int>(height), static_cast<int>(rowBytes)));
  const Cairo cairo(cairo_create(surface.get()));
  cairo_set_line_join(cairo.get(), CAIRO_LINE_JOIN_ROUND);
  // Outlines are drawn between backgrounds and letters, so these two need a layout each.
  Passage ground = passage, letters = passage;
  for (Run& run : ground.runs) run.color = {}, run.underlines = 0;
  for (Run& run : letters.runs) run.background = {};
  std::vector<int> ends;
  const Layout layout = layoutOf(letters, &ends);
  if (!hasItsFonts(layout.get())) return false;
  const bool onRows = fitOnRows(layout.get(), outsideOf(passage), y, scale, static_cast<double>(height));
  cairo_translate(cairo.get(), x, y);
  cairo_scale(cairo.get(), scale, scale);
  if (std::ranges::any_of(passage.runs, [](const Run& run) { return run.background.has_value(); })) {
    // Each word and line has a background rectangle of its own. With antialiasing, there would be light
    // seams between them.
    cairo_set_antialias(cairo.get(), CAIRO_ANTIALIAS_NONE);
    pango_cairo_show_layout(cairo.get(), layoutOf(ground).get());
    cairo_set_antialias(cairo.get(), CAIRO_ANTIALIAS_DEFAULT);
  }
  for (const auto paint : {strokeOutline, fillShapes})
    forEachStretch(cairo.get(), layout.get(), passage.runs, ends, onRows,
                   [&](const PangoLayoutRun& glyphs, const Run& run) { paint(cairo.get(), glyphs, run); });
  pango_cairo_show_layout(cairo.get(), layout.get());
  cairo_surface_flush(surface.get());
  return cairo_status(cairo.get()) == CAIRO_STATUS_SUCCESS;
}

void begin() { FcInit(); }

}  // namespace

extern "C" __attribute__((visibility("default"))) const glyphon::DrawModule glyphon_module = {&measure, &draw, &begin};
