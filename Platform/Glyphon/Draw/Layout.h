// Lays out text with pango, for cairo to draw.
#pragma once
#include <pango/pangocairo.h>

#include <span>

#include "Basework/Process/Owned.h"
#include "Glyphon/DrawModule.h"

namespace glyphon {

using Surface = BWOwned<cairo_surface_t, cairo_surface_destroy>;
using Cairo = BWOwned<cairo_t, cairo_destroy>;
using Layout = BWOwned<PangoLayout, g_object_unref>;
using Places = BWOwned<PangoLayoutIter, pango_layout_iter_free>;

// The layout may only be used on this thread. `ends` receives the offset in the text at which each run ends.
Layout layoutOf(std::span<const Run>, std::vector<int>* ends = nullptr);
// False if a font is missing or can't be opened. Pango would then draw a box for each letter.
bool hasItsFonts(PangoLayout*);
std::string validText(const std::string&);  // replaces invalid UTF-8 by the replacement character
inline double points(int pangoUnits) { return static_cast<double>(pangoUnits) / PANGO_SCALE; }

}  // namespace glyphon
