// Lays text out and draws it with pango and cairo.
#include <pango/pangocairo.h>

#include <climits>
#include <memory>

#include "Basework/Owned.h"
#include "Glyphon/DrawModule.h"

namespace {

using Object = BWOwned<void, g_object_unref>;
using FontOptions = BWOwned<cairo_font_options_t, cairo_font_options_destroy>;
using Surface = BWOwned<cairo_surface_t, cairo_surface_destroy>;
using Cairo = BWOwned<cairo_t, cairo_destroy>;
using Attributes = BWOwned<PangoAttrList, pango_attr_list_unref>;
using FontDescription = BWOwned<PangoFontDescription, pango_font_description_free>;

// Fonts for this thread alone: font maps can't be shared. Glyphs stand where the font says, not on whole pixels.
PangoContext* fonts() {
  static thread_local Object context;
  if (!context) {
    const Object map(pango_cairo_font_map_new());
    auto* fontMap = static_cast<PangoFontMap*>(map.get());
    pango_cairo_font_map_set_resolution(reinterpret_cast<PangoCairoFontMap*>(fontMap), 72);
    context.reset(pango_font_map_create_context(fontMap));
    const FontOptions options(cairo_font_options_create());
    cairo_font_options_set_hint_metrics(options.get(), CAIRO_HINT_METRICS_OFF);
    cairo_font_options_set_hint_style(options.get(), CAIRO_HINT_STYLE_NONE);
    cairo_font_options_set_antialias(options.get(), CAIRO_ANTIALIAS_GRAY);
    auto* c = static_cast<PangoContext*>(context.get());
    pango_cairo_context_set_font_options(c, options.get());
    pango_context_set_round_glyph_positions(c, FALSE);
  }
  return static_cast<PangoContext*>(context.get());
}

PangoLayout* layoutOf(std::span<const glyphon::Run> runs, Object& owner) {
  owner.reset(pango_layout_new(fonts()));
  auto* layout = static_cast<PangoLayout*>(owner.get());
  const Attributes attributes(pango_attr_list_new());
  std::string text;
  for (const auto& run : runs) {
    const auto start = static_cast<guint>(text.size());
    text += run.text;
    const auto add = [&](PangoAttribute* a) {
      a->start_index = start;
      a->end_index = static_cast<guint>(text.size());
      pango_attr_list_insert(attributes.get(), a);
    };
    const FontDescription font(pango_font_description_from_string(run.font.c_str()));
    pango_font_description_set_absolute_size(font.get(), run.size * PANGO_SCALE);
    add(pango_attr_font_desc_new(font.get()));
    const auto part = [&](int i) { return static_cast<guint16>(run.color[i] * 65535 + 0.5); };
    add(pango_attr_foreground_new(part(0), part(1), part(2)));
    add(pango_attr_foreground_alpha_new(std::max<guint16>(part(3), 1)));  // 0 would stand for "not set"
  }
  pango_layout_set_text(layout, text.data(), static_cast<int>(text.size()));
  pango_layout_set_attributes(layout, attributes.get());
  return layout;
}

bool measure(std::span<const glyphon::Run> runs, glyphon::Measure& m) {
  Object owner;
  PangoRectangle ink, all;
  pango_layout_get_extents(layoutOf(runs, owner), &ink, &all);
  const auto points = [](int units) { return static_cast<double>(units) / PANGO_SCALE; };
  m = {points(all.width), points(all.height), points(ink.x), points(ink.x + ink.width)};
  return true;
}

bool draw(std::span<const glyphon::Run> runs, double x, double y, double scale, uint8_t* pixels, size_t width,
          size_t height, size_t rowBytes) {
  constexpr size_t kMost = 32767;  // cairo's
  if (width > kMost || height > kMost || rowBytes > INT_MAX) return false;
  const Surface surface(cairo_image_surface_create_for_data(pixels, CAIRO_FORMAT_ARGB32, static_cast<int>(width),
                                                            static_cast<int>(height), static_cast<int>(rowBytes)));
  const Cairo cairo(cairo_create(surface.get()));
  cairo_translate(cairo.get(), x, y);
  cairo_scale(cairo.get(), scale, scale);
  Object owner;
  pango_cairo_show_layout(cairo.get(), layoutOf(runs, owner));
  cairo_surface_flush(surface.get());
  return cairo_status(cairo.get()) == CAIRO_STATUS_SUCCESS;
}

}  // namespace

extern "C" __attribute__((visibility("default"))) const glyphon::DrawModule glyphon_module = {&measure, &draw};
