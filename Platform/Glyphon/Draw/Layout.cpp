#include "Glyphon/Draw/Layout.h"

#include <algorithm>

namespace glyphon {

using Object = BWOwned<void, g_object_unref>;
using FontOptions = BWOwned<cairo_font_options_t, cairo_font_options_destroy>;
using Attributes = BWOwned<PangoAttrList, pango_attr_list_unref>;
using FontDescription = BWOwned<PangoFontDescription, pango_font_description_free>;

// Fonts for this thread alone: font maps can't be shared. Glyphs stand where the font says, not on whole pixels.
static PangoContext* fonts() {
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

std::string validText(const std::string& text) {
  return BWOwned<char, g_free>(g_utf8_make_valid(text.data(), static_cast<gssize>(text.size()))).get();
}

Layout layoutOf(std::span<const Run> runs) {
  Layout layout(pango_layout_new(fonts()));
  const Attributes attributes(pango_attr_list_new());
  std::string text;
  for (const auto& run : runs) {
    const auto start = static_cast<guint>(text.size());
    text += validText(run.text);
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
  pango_layout_set_text(layout.get(), text.data(), static_cast<int>(text.size()));
  pango_layout_set_attributes(layout.get(), attributes.get());
  return layout;
}

}  // namespace glyphon
