// Draws pages into bitmaps and PDF documents.
#include <cairo-pdf.h>

#include <cmath>
#include <set>

#include "Glyphon/Draw/Layout.h"
#include "Glyphon/PageModule.h"

namespace {

using namespace glyphon;
using CairoPattern = BWOwned<cairo_pattern_t, cairo_pattern_destroy>;

// No width is set, so lines break only where the text says so, and centering is relative to the
// widest line. The line height is a factor, and pango keeps its usual spacing for 0.
Layout layoutOfParagraph(const Paragraph& paragraph) {
  Layout layout = layoutOf({&paragraph.run, 1});
  if (paragraph.centered) pango_layout_set_alignment(layout.get(), PANGO_ALIGN_CENTER);
  pango_layout_set_line_spacing(layout.get(), static_cast<float>(paragraph.lineHeight));
  return layout;
}

// Takes the logical extents, not the ink, so spaces count too. Text is painted from the same
// layout function, which keeps both in agreement.
LXSize measure(const Paragraph& paragraph) {
  PangoRectangle all;
  pango_layout_get_extents(layoutOfParagraph(paragraph).get(), nullptr, &all);
  return {points(all.width), points(all.height)};
}

// Moves the origin to the rectangle's top left corner and lets y grow downwards, as texts and pictures need it.
void enter(cairo_t* c, const LXRect& r) {
  // For {10, 20, 100, 50}, the origin moves to (10, 70), and a local y of 50 lands on 20, the
  // bottom edge.
  cairo_translate(c, r.x, r.y + r.height);
  cairo_scale(c, 1, -1);
}

void paint(cairo_t* c, const Shape& shape) {
  for (const auto& [kind, to, c1, c2] : shape.path) switch (kind) {
      case Segment::Move: cairo_move_to(c, to.x, to.y); break;
      case Segment::Line: cairo_line_to(c, to.x, to.y); break;
      case Segment::Curve: cairo_curve_to(c, c1.x, c1.y, c2.x, c2.y, to.x, to.y); break;
      case Segment::Close: cairo_close_path(c); break;
    }
  // Filling keeps the path, because the stroke may still need it.
  if (shape.fill) {
    cairo_set_source_rgb(c, (*shape.fill)[0], (*shape.fill)[1], (*shape.fill)[2]);
    cairo_fill_preserve(c);
  }
  // Both ways out leave an empty path. cairo_restore doesn't bring back an earlier path, so
  // segments left here would join those of the next mark.
  if (!shape.stroked) return cairo_new_path(c);
  cairo_set_source_rgb(c, 0, 0, 0);
  cairo_set_line_width(c, 1);
  // An empty array turns dashes off.
  cairo_set_dash(c, shape.dash.data(), static_cast<int>(shape.dash.size()), 0);
  cairo_stroke(c);
}

void paint(cairo_t* c, const Pattern& pattern) {
  const cairo_rectangle_t step{0, 0, pattern.step.width, pattern.step.height};
  // Records drawing operations instead of pixels, and the step's size limits the cell.
  const Surface cell(cairo_recording_surface_create(CAIRO_CONTENT_COLOR_ALPHA, &step));
  for (const Shape& shape : pattern.cell) paint(Cairo(cairo_create(cell.get())).get(), shape);
  const CairoPattern copies(cairo_pattern_create_for_surface(cell.get()));
  cairo_pattern_set_extend(copies.get(), CAIRO_EXTEND_REPEAT);
  // Has to come before cairo_set_source, which ties the pattern to the coordinates in force at
  // that moment. The first cell then starts at the rectangle's corner.
  cairo_translate(c, pattern.rect.x, pattern.rect.y);
  cairo_set_source(c, copies.get());
  cairo_rectangle(c, 0, 0, pattern.rect.width, pattern.rect.height);
  cairo_fill(c);
}

void paint(cairo_t* c, const Text& text) {
  enter(c, text.frame);
  // Pango starts at the current point, or at the origin if there is none. This relies on earlier
  // marks having cleared their paths.
  pango_cairo_show_layout(c, layoutOfParagraph(text.paragraph).get());
  cairo_new_path(c);
}

void paint(cairo_t* c, const Picture& picture) {
  const int width = static_cast<int>(picture.width), height = static_cast<int>(picture.height);
  // Uses the picture's own memory, with rows of four bytes per pixel and no padding. Cairo only
  // reads from it, as it is a source here.
  const Surface pixels(cairo_image_surface_create_for_data(const_cast<uint8_t*>(picture.pixels.data()),
                                                           CAIRO_FORMAT_ARGB32, width, height, width * 4));
  enter(c, picture.rect);
  // A picture 200 pixels wide in a rectangle of width 50 is scaled by 0.25.
  cairo_scale(c, picture.rect.width / width, picture.rect.height / height);
  cairo_set_source_surface(c, pixels.get(), 0, 0);
  cairo_paint(c);
}

// These leave no ink, but std::visit needs an overload for them. In PDF documents, tagLinks
// handles them.
void paint(cairo_t*, const Destination&) {}
void paint(cairo_t*, const Link&) {}

void paintPage(cairo_t* c, const Page& page, double scale) {
  for (const Mark& mark : page.marks) {
    cairo_save(c);
    // Flips the page, whose y grows upwards. With a media box of {0, 0, 612, 792} and a scale of
    // 2, the point (0, 792) goes to (0, 0), and (0, 0) to (0, 1584).
    cairo_scale(c, scale, -scale);
    cairo_translate(c, -page.mediaBox.x, -(page.mediaBox.y + page.mediaBox.height));
    std::visit([&](const auto& m) { paint(c, m); }, mark);
    cairo_restore(c);
  }
}

// Adds destinations and links to a page of a PDF document. Tags have their origin in the page's top left corner. Their
// numbers are integers, because cairo parses them by the host's locale, which may have a decimal comma.
void tagLinks(cairo_t* c, const Page& page, size_t pageNumber) {
  const auto whole = [](double v) { return std::to_string(std::lround(v)); };
  const auto x = [&](double v) { return whole(v - page.mediaBox.x); };
  const auto y = [&](double v) { return whole(page.mediaBox.y + page.mediaBox.height - v); };
  // The page number keeps equal names on different pages apart, so a link leads only to a
  // destination on its own page.
  const auto quoted = [&](const std::string& name) { return "'" + std::to_string(pageNumber) + " " + name + "'"; };
  const auto tag = [&](const char* kind, const std::string& attributes) {
    cairo_tag_begin(c, kind, attributes.c_str());
    cairo_tag_end(c, kind);
  };
  // Destinations are collected first, since a link may come before its target. The first of
  // several equal names counts, and links without a target are left out.
  std::set<std::string_view> names;
  for (const Mark& mark : page.marks)
    if (const auto* d = std::get_if<Destination>(&mark); d && names.insert(d->name).second)
      tag(CAIRO_TAG_DEST, "name=" + quoted(d->name) + " x=" + x(d->point.x) + " y=" + y(d->point.y));
  for (const Mark& mark : page.marks)
    if (const auto* link = std::get_if<Link>(&mark); link && names.contains(link->destination)) {
      const LXRect& r = link->rect;
      // The top edge is r.y + r.height: on a page 792 high, a link at y 700 with height 20 gets
      // 72.
      tag(CAIRO_TAG_LINK, "dest=" + quoted(link->destination) + " rect=[" + x(r.x) + " " + y(r.y + r.height) + " " +
                              whole(r.width) + " " + whole(r.height) + "]");
    }
}

// Doesn't clear the bitmap, so the page is drawn over what it holds.
bool draw(const Page& page, double scale, uint8_t* pixels, size_t width, size_t height) {
  const Surface surface(cairo_image_surface_create_for_data(pixels, CAIRO_FORMAT_ARGB32, static_cast<int>(width),
                                                            static_cast<int>(height), static_cast<int>(width * 4)));
  const Cairo cairo(cairo_create(surface.get()));
  paintPage(cairo.get(), page, scale);
  cairo_surface_flush(surface.get());
  // Cairo keeps its first error and ignores later calls, so one check at the end is enough.
  return cairo_status(cairo.get()) == CAIRO_STATUS_SUCCESS;
}

// Exceptions mustn't pass through cairo's C code, so a lack of memory becomes a status, which
// makes writePDF fail.
cairo_status_t append(void* bytes, const unsigned char* more, unsigned count) try {
  static_cast<std::string*>(bytes)->append(reinterpret_cast<const char*>(more), count);
  return CAIRO_STATUS_SUCCESS;
} catch (const std::bad_alloc&) {
  return CAIRO_STATUS_WRITE_ERROR;
}

bool writePDF(const Document& document, std::string& bytes) {
  // The size of 1 by 1 is replaced before anything is drawn on a page. After a failure, `bytes`
  // may hold part of a document.
  const Surface surface(cairo_pdf_surface_create_for_stream(append, &bytes, 1, 1));
  cairo_pdf_surface_set_metadata(surface.get(), CAIRO_PDF_METADATA_TITLE, validText(document.title).c_str());
  cairo_pdf_surface_set_metadata(surface.get(), CAIRO_PDF_METADATA_CREATOR, validText(document.creator).c_str());
  size_t number = 0;
  for (const Page& page : document.pages) {
    cairo_pdf_surface_set_size(surface.get(), page.mediaBox.width, page.mediaBox.height);
    const Cairo cairo(cairo_create(surface.get()));
    paintPage(cairo.get(), page, 1);
    tagLinks(cairo.get(), page, ++number);
    cairo_show_page(cairo.get());
    if (cairo_status(cairo.get()) != CAIRO_STATUS_SUCCESS) return false;
  }
  // Finishing writes the rest of the document through `append`, so the status is only final
  // afterwards.
  cairo_surface_finish(surface.get());
  return cairo_surface_status(surface.get()) == CAIRO_STATUS_SUCCESS;
}

}  // namespace

// C linkage and default visibility let the table be found by its plain name in a shared library.
extern "C" __attribute__((visibility("default")))
const glyphon::PageModule glyphon_page_module = {&measure, &draw, &writePDF};
