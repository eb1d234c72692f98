// Measures and draws texts.
#include <climits>

#include "Glyphon/Draw/Layout.h"
#include "Glyphon/PageModule.h"

namespace {

using namespace glyphon;

bool measure(std::span<const Run> runs, Measure& m) {
  PangoRectangle ink, all;
  pango_layout_get_extents(layoutOf(runs).get(), &ink, &all);
  m = {points(all.width), points(all.height), points(ink.x), points(ink.x + ink.width)};
  return true;
}

bool draw(std::span<const Run> runs, double x, double y, double scale, uint8_t* pixels, size_t width, size_t height,
          size_t rowBytes) {
  if (width > kLongestBitmapSide || height > kLongestBitmapSide || rowBytes > INT_MAX) return false;
  const Surface surface(cairo_image_surface_create_for_data(pixels, CAIRO_FORMAT_ARGB32, static_cast<int>(width),
                                                            static_cast<int>(height), static_cast<int>(rowBytes)));
  const Cairo cairo(cairo_create(surface.get()));
  cairo_translate(cairo.get(), x, y);
  cairo_scale(cairo.get(), scale, scale);
  pango_cairo_show_layout(cairo.get(), layoutOf(runs).get());
  cairo_surface_flush(surface.get());
  return cairo_status(cairo.get()) == CAIRO_STATUS_SUCCESS;
}

}  // namespace

extern "C" __attribute__((visibility("default"))) const glyphon::DrawModule glyphon_module = {&measure, &draw};
