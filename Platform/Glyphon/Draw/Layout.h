// Text as pango lays it out, for cairo to draw.
#pragma once
#include <pango/pangocairo.h>

#include <span>

#include "Basework/Owned.h"
#include "Glyphon/DrawModule.h"

namespace glyphon {

using Surface = BWOwned<cairo_surface_t, cairo_surface_destroy>;
using Cairo = BWOwned<cairo_t, cairo_destroy>;
using Layout = BWOwned<PangoLayout, g_object_unref>;
using Places = BWOwned<PangoLayoutIter, pango_layout_iter_free>;

// For this thread only. `ends` tells where in its text each run ends.
Layout layoutOf(std::span<const Run>, std::vector<int>* ends = nullptr);
bool hasItsFonts(PangoLayout*);  // where one is missing, or can't be opened, pango draws a box for each letter
std::string validText(const std::string&);  // what is not UTF-8 becomes the replacement character
inline double points(int pangoUnits) { return static_cast<double>(pangoUnits) / PANGO_SCALE; }

}  // namespace glyphon
